/*
 * Runs a helper's transform over input rows, giving one output row or none for each. The plain
 * project works in strands: its processor serves rows singly or in batches, and input rows that a
 * batch fetched but did not use wait in a buffer for the next call. The two counting variants pull
 * rows one at a time through a common base, which numbers the rows of a group as the transform
 * gets them. Group state, and the counter where there is one, must be started before the first row
 * of a run is read.
 */
#include "platform/runtime/activities/project.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/latestart.h"
#include "kzn/kznserver/strands.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/rowbuilder.h"

// Activities that make at most one row from each input row.

namespace {

/// Returns the next row that is not dropped. `transform(builder, row)` returns the size of the new row, or 0 to drop
/// it.
template <class Transform, class NoteNewGroup>
const void *nextTransformed(KeptGroups &groups, IEngineRowStream &input, IEngineRowAllocator *allocator,
                            unsigned &processed, Transform transform, NoteNewGroup noteNewGroup)
{
    while (quirnmem::OwnedRow row = groups.next(input, noteNewGroup)) {
        RtlDynamicRowBuilder builder(allocator);
        // Size 0 skips both keep() and the count, so a group is marked as kept only once one of
        // its rows has really been made. The loop then tries the next input row.
        if (size32_t size = transform(builder, row.get())) {
            groups.keep();
            ++processed;
            return builder.finish(size);
        }
    }
    return nullptr;
}

// ---- PROJECT -----------------------------------------------------------------------------------------------------

class ProjectProcessor : public StrandProcessor
{
public:
    ProjectProcessor(CQuirnServerStrandedActivity &parent, IEngineRowStream *inputStream, IHVundProjectArg &helper,
                     const BorrowedOutputMetaData &meta)
        : StrandProcessor(parent, inputStream, true), helper(helper), meta(meta)
    {
    }
    void start() override
    {
        StrandProcessor::start();
        groups.start();
    }
    void reset() override
    {
        StrandProcessor::reset();
        // Without this, input rows left over from the old run would be the first ones returned in
        // the next run.
        inputRows.clear();
    }
    const void *nextRow() override
    {
        // These rows were taken from the input earlier, so they must go out before anything new is
        // read from inputStream, or the order would break. Asking for a batch of one sends them
        // through the batch path, which knows about inputRows.
        if (!inputRows.isEmpty()) { // rows that an earlier batch has left over
            RowBatch next;
            next.fill(*this, {.most = 1});
            return next.take();
        }
        ActivityTimer timer(activityStats, timeActivities);
        return nextTransformed(
            groups, *inputStream, rowAllocator.get(), processed,
            [this](ARowBuilder &out, const void *row) { return transform(out, row); }, [] {});
    }

protected:
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        IEngineRowAllocator *allocator = wanted.allowsWritten(meta.getMetaFlags()) ? nullptr : rowAllocator.get();
        const bool mayChoose = wanted.allowsChoice(meta.getMetaFlags());
        ChosenRows chosen(allocator, wanted);
        groups.nextBatch(batch, inputRows, *inputStream, wanted.ofInput(false), [&] {
            // Counts input rows tried, not rows made: with most = 3 and one row dropped, a pass
            // makes two. It is tested only after the first row, so most must be at least 1, since
            // 0 would wrap around.
            unsigned left = wanted.most;
            do {
                const void *row = inputRows.look();
                if (!row)
                    break;
                const auto write = [&](ARowBuilder &out) { return transform(out, row); };
                if (!mayChoose) {
                    processed += batch.make(allocator, meta, write);
                    // In a do-while loop this jumps to the condition, so the row still counts
                    // against `left` and a full batch still ends the pass.
                    continue;
                }
                quirnmem::OwnedRow made;
                // The count and the row are separate results: processed grows by what make()
                // returns, even when `made` stays empty and nothing joins the batch.
                processed += chosen.make(write, made);
                if (made)
                    batch.add(made.detach());
            } while (--left && !batch.isFull());
        });
    }

private:
    size32_t transform(ARowBuilder &out, const void *row)
    {
        return wrapped([&] { return helper.transform(out, row); });
    }

    IHVundProjectArg &helper;
    const BorrowedOutputMetaData &meta; // owned by the activity
    KeptGroups groups;
    RowBatch inputRows; // input rows for the current batch, or left over from it
};

class CQuirnServerStrandedProjectActivity : public CQuirnServerStrandedActivity
{
public:
    using CQuirnServerStrandedActivity::CQuirnServerStrandedActivity;

    StrandProcessor *createStrandProcessor(IEngineRowStream *instream) override
    {
        return new ProjectProcessor(*this, instream, helperOf<IHVundProjectArg>(), meta);
    }
    // restart() renews strand 0 and nothing else, so it is allowed only with exactly one strand,
    // no splitter and no dependencies.
    bool canRestart() const override { return numStrands() == 1 && !splitter && dependencies.empty(); }
    void restart(const byte *parentExtract) override
    {
        CQuirnServerStrandedActivity::restart(parentExtract);
        // The reset comes first because it drops leftover input rows, which start() does not do.
        strands.item(0)->reset();
        strands.item(0)->start();
    }
};

// ---- With a counter ----------------------------------------------------------------------------------------------

/// Base of COUNT PROJECT and FILTER PROJECT. Their transform gets the number of the input row in its group, which
/// begins at 1.
template <class Helper, class Base> class CountingProject : public Base
{
public:
    using Base::Base;

protected:
    bool needsAllocator() const override { return true; }
    // Has to run once per run before the first nextTransformed(), or numbering would go on from
    // the previous run.
    void startCounting()
    {
        groups.start();
        recordCount = 0;
    }
    const void *nextTransformed()
    {
        auto transform = [this](ARowBuilder &out, const void *row) {
            // The counter goes up before the call and also for rows that the transform drops. If
            // the second of three rows is dropped, the transform still sees 1, 2 and 3, and the
            // next group begins at 1 again.
            return this->wrapped([&] { return helper.transform(out, row, ++recordCount); });
        };
        // The leading :: is needed because this member has the same name as the free template and
        // would hide it.
        return ::nextTransformed(groups, *this->inputStream, this->rowAllocator.get(), this->processed, transform,
                                 [this] { recordCount = 0; });
    }

    Helper &helper = this->template helperOf<Helper>();

private:
    KeptGroups groups;
    uint64_t recordCount = 0; // number of input rows in the group so far
};

class CQuirnServerProjectActivity : public CountingProject<IHVundCountProjectArg, CQuirnServerActivity>
{
public:
    using CountingProject::CountingProject;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return nextTransformed();
    }

protected:
    void begin() override { startCounting(); }
};

class CQuirnServerFilterProjectActivity : public CountingProject<IHVundFilterProjectArg, CQuirnServerLateStartActivity>
{
public:
    using CountingProject::CountingProject;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        // Once eof is set, the input is not touched at all.
        return eof ? nullptr : nextTransformed();
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        startCounting();
        CQuirnServerLateStartActivity::doStart(parentExtractSize, parentExtract, paused);
        // canMatchAny() is asked on each start, after the base class has received the parent
        // extract, so the answer may differ from run to run.
        lateStart(parentExtractSize, parentExtract, helper.canMatchAny());
    }
};

// ---- Factories ---------------------------------------------------------------------------------------------------

class CQuirnServerProjectActivityFactory : public CQuirnServerActivityFactory
{
public:
    explicit CQuirnServerProjectActivityFactory(const ActivityNode &node)
        : CQuirnServerActivityFactory(node), strandOptions(node.tree)
    {
        optStableInput = kind == VAKcountproject; // the counter depends on the order
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        // Only the plain project may be split into strands. The counting one keeps a single
        // recordCount per activity, which needs to see the rows of a group one after another.
        if (kind == VAKproject)
            return new CQuirnServerStrandedProjectActivity(ctx, this, probeManager, strandOptions);
        return new CQuirnServerProjectActivity(ctx, this, probeManager);
    }

private:
    const StrandOptions strandOptions;
};

} // namespace

ServerActivityCreator *const createQuirnServerProjectActivityFactory =
    createFactory<CQuirnServerProjectActivityFactory>;
ServerActivityCreator *const createQuirnServerFilterProjectActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerFilterProjectActivity>>;
