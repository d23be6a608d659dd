/*
 * Bases for activities with two inputs, with any number, and with a selection made at run time.
 * They pass on stops, resets and statistics, so that a derived kind deals only with rows. Inputs
 * are set first, then their streams are connected, and only then are they started; junctions start
 * after all the inputs. The first of two inputs lives in the common base class, while the other
 * classes keep theirs in an array.
 */
#include "kzn/kznserver/multiinput.h"
#include "kzn/kzn/errors.h"
#include "platform/threads/parallel.h"

#include <algorithm>

// Either the activity's factory or the query's options can demand the order.
static bool shouldStartSequentially(const IQuirnServerActivityFactory *factory, IQuirnAgentContext *ctx)
{
    return factory->startInputsSequentially() || ctx->queryOptions().startInputsSequentially;
}

// ---- Starting several inputs -------------------------------------------------------------------------------------

/// Starts first the urgent inputs, then all slow ones in parallel, then the rest, unless they have to start in their
/// order. Null entries are skipped.
static void startAll(const UnownedArrayOf<IFinalQuirnInput> &inputs, bool inOrder, unsigned parentExtractSize,
                     const byte *parentExtract, bool paused)
{
    constexpr auto isSlow = QuirnSourceCharacteristics::slowDependencies,
                   isUrgent = QuirnSourceCharacteristics::urgentStart;
    UnownedArrayOf<IFinalQuirnInput> urgent, slow, simple;
    for (IFinalQuirnInput *input : inputs) {
        if (!input)
            continue;
        // When the order counts, all inputs are taken as simple and so start as listed. Otherwise
        // slow wins over urgent. For A simple, B slow, C urgent and D slow, C starts first, then B
        // and D together, then A.
        const auto kind = inOrder ? QuirnSourceCharacteristics::none : input->getSourceCharacteristics();
        (hasAny(kind, isSlow) ? slow : hasAny(kind, isUrgent) ? urgent : simple).append(input);
    }
    const auto start = [&](IFinalQuirnInput *input) { input->start(parentExtractSize, parentExtract, paused); };
    std::for_each(urgent.begin(), urgent.end(), start);
    // These starts run at the same time, so the lambda may share only what none of them changes.
    inParallel(slow.length(), slow.length(), [&](unsigned i) { start(slow.item(i)); });
    std::for_each(simple.begin(), simple.end(), start);
}

// ---- Two inputs --------------------------------------------------------------------------------------------------

CQuirnServerTwoInputActivity::CQuirnServerTwoInputActivity(IQuirnAgentContext *ctx,
                                                           const IQuirnServerActivityFactory *factory,
                                                           IProbeManager *probeManager)
    : CQuirnServerActivity(ctx, factory, probeManager), startInputsSequentially(shouldStartSequentially(factory, ctx))
{
}

void CQuirnServerTwoInputActivity::setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed)
{
    // Input 0 uses the base's input, stream and junction. That is why the methods below handle
    // only input 1 themselves and leave the rest to the base.
    if (idx == 0)
        CQuirnServerActivity::setInput(idx, newSourceIdx, borrowed);
    else if (idx == 1) {
        input1 = borrowed;
        sourceIdx1 = newSourceIdx;
    } else
        throwInputOutOfBounds();
}

void throwInputOutOfBounds(const char *file, unsigned line)
{
    throwErrorf(errorInput, "Internal error: setInput() parameter out of bounds at %s(%u)", sanitizeSourceFile(file),
                line);
}

IStrandJunction *CQuirnServerTwoInputActivity::getOutputStreams(IQuirnAgentContext *consumerCtx, unsigned idx,
                                                                UnownedArrayOf<IEngineRowStream> &streams,
                                                                const StrandOptions *consumerOptions,
                                                                bool consumerOrdered,
                                                                IOrderedCallbackCollection *orderedCallbacks)
{
    // Whether order matters is asked for input 1 separately. The base call then connects input 0.
    inputStream1 = connectSingleStream(ctx, input1, sourceIdx1, junction1, isInputOrdered(consumerOrdered, 1));
    return CQuirnServerActivity::getOutputStreams(consumerCtx, idx, streams, consumerOptions, consumerOrdered,
                                                  orderedCallbacks);
}

void CQuirnServerTwoInputActivity::startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    UnownedArrayOf<IFinalQuirnInput> inputs;
    // Either may be null; startAll skips it.
    inputs.append(input);
    inputs.append(input1);
    startAll(inputs, startInputsSequentially, parentExtractSize, parentExtract, paused);
    // Both junctions wait until both inputs have started.
    startJunction(junction.get());
    startJunction(junction1.get());
}

void CQuirnServerTwoInputActivity::stop()
{
    safeStop(inputStream1);
    CQuirnServerActivity::stop();
}

void CQuirnServerTwoInputActivity::reset()
{
    CQuirnServerActivity::reset();
    // The second input may be missing. Input 0 has been reset by the base.
    if (input1)
        input1->reset();
    resetJunction(junction1.get());
}

QuirnSourceCharacteristics CQuirnServerTwoInputActivity::getAllInputsCharacteristics() const
{
    // The flags are united, so one slow input is enough to make the whole set slow.
    QuirnSourceCharacteristics found = CQuirnServerActivity::getAllInputsCharacteristics();
    return input1 ? found | input1->getSourceCharacteristics() : found;
}

uint64_t CQuirnServerTwoInputActivity::queryInputCycles() const
{
    // A missing input counts as 0. With 300 and 500 cycles the result is 500 if there is a puller
    // and 800 if not.
    uint64_t ofInput0 = input ? input->queryTotalCycles() : 0;
    uint64_t ofInput1 = input1 ? input1->queryTotalCycles() : 0;
    // If input 0 is read ahead, both inputs run in parallel.
    return puller ? std::max(ofInput0, ofInput1) : ofInput0 + ofInput1;
}

// ---- Any number of inputs ----------------------------------------------------------------------------------------

void CQuirnServerMultiInputBaseActivity::setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed)
{
    REQUIRE_AS(idx < inputs.size(), "idx < numInputs && idx < numStreams");
    inputs[idx].input = borrowed;
    inputs[idx].sourceIdx = newSourceIdx;
    // Forces connectInputStreams to connect this input anew, since it leaves existing streams
    // alone.
    inputs[idx].stream = nullptr;
}

void CQuirnServerMultiInputBaseActivity::connectInputStreams(bool consumerOrdered)
{
    // A repeated call connects only those inputs that have no stream yet, such as those replaced
    // by setInput.
    for (Input &each : inputs)
        if (!each.stream)
            each.stream = connectSingleStream(ctx, each.input, each.sourceIdx, each.junction, consumerOrdered);
    CQuirnServerActivity::connectInputStreams(consumerOrdered);
}

void CQuirnServerMultiInputBaseActivity::stop()
{
    for (const Input &each : inputs)
        safeStop(each.stream);
    CQuirnServerActivity::stop();
}

void CQuirnServerMultiInputBaseActivity::reset()
{
    CQuirnServerActivity::reset();
    for (const Input &each : inputs)
        if (each.input)
            each.input->reset();
    // A second loop, so that no junction is reset before all inputs have been.
    for (const Input &each : inputs)
        resetJunction(each.junction.get());
}

QuirnSourceCharacteristics CQuirnServerMultiInputBaseActivity::getAllInputsCharacteristics() const
{
    // Starts from none and not from the base's value, because the inputs of this class are all in
    // the array.
    QuirnSourceCharacteristics found = QuirnSourceCharacteristics::none;
    for (const Input &each : inputs)
        if (each.input)
            found |= each.input->getSourceCharacteristics();
    return found;
}

uint64_t CQuirnServerMultiInputBaseActivity::queryInputCycles() const
{
    // A plain sum, which treats the inputs as if they ran one after another.
    uint64_t sum = 0;
    for (const Input &each : inputs)
        if (each.input)
            sum += each.input->queryTotalCycles();
    return sum;
}

// Adds the starting of all inputs to its base. A kind that starts only some of them derives from
// the base instead.
CQuirnServerMultiInputActivity::CQuirnServerMultiInputActivity(IQuirnAgentContext *ctx,
                                                               const IQuirnServerActivityFactory *factory,
                                                               IProbeManager *probeManager, unsigned numInputs)
    : CQuirnServerMultiInputBaseActivity(ctx, factory, probeManager, numInputs),
      startInputsSequentially(shouldStartSequentially(factory, ctx))
{
}

void CQuirnServerMultiInputActivity::startInputs(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    UnownedArrayOf<IFinalQuirnInput> all;
    // Null entries are passed on as well, since startAll skips them.
    for (const Input &each : inputs)
        all.append(each.input);
    startAll(all, startInputsSequentially, parentExtractSize, parentExtract, paused);
    // A loop of its own, so that every input has started before the first junction does.
    for (const Input &each : inputs)
        startJunction(each.junction.get());
}

// ---- A selection of the inputs -----------------------------------------------------------------------------------

uint64_t CQuirnServerNWayInputBaseActivity::queryInputCycles() const
{
    // Counts only what was selected, which may include inputs of others. Entries in selected must
    // have an input, as it is used without a check here and in reset.
    uint64_t ofInputs = 0;
    for (const Selected &each : selected)
        ofInputs += each.input->queryTotalCycles();
    return ofInputs;
}

void CQuirnServerNWayInputBaseActivity::reset()
{
    // Resets the activity's own inputs, selected or not. One that is also selected is reset again
    // below, so a reset must be repeatable.
    CQuirnServerMultiInputBaseActivity::reset();
    for (const Selected &each : selected) // a kind may also select inputs that are not its own
        each.input->reset();
    // Emptied last, because the loop above needs the entries. The next run has to make its
    // selection again.
    selected.clear();
}

// A kind that returns rows itself has to override this.
const void *CQuirnServerNWayInputBaseActivity::nextRow() { throwInternalError(); }
