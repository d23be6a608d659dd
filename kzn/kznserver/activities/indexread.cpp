/*
 * Returns the matching rows of an index, from agents and from keys read in this process. `doStart`
 * reads the limits and lets `processAllKeys` hand out the keys; each one that is read here becomes
 * a lazy reader, which `remote` asks for rows like any other source. Callers take rows through
 * `nextRow`, or skip ahead to a position through `nextRowGE`. `serializeSkipInfo` writes such a
 * position for the agents, together with later ones if they are known.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/remoteindex.h"
#include "kzn/kznserver/simpleactivities.h"
#include "platform/runtime/rowbuilder.h"

// INDEX READ through agents. The read that needs no agents is in simpleindexread.cpp.

namespace {

class CQuirnServerIndexReadActivity : public IndexReadWithInfo<CQuirnServerIndexReadBaseActivity<IHVundIndexReadArg>>
{
public:
    CQuirnServerIndexReadActivity(IQuirnAgentContext *ctx, const CQuirnServerBaseIndexActivityFactory *factory,
                                  IProbeManager *probeManager, unsigned maxSeekLookahead)
        : IndexReadWithInfo(ctx, factory, probeManager), stepping(readHelper, factory->flags),
          maxSeekLookahead(maxSeekLookahead)
    {
        seekGEOffset = stepping.queryOffset();
        // Skipping ahead needs one sorted stream, so the adaptor is told the order by which to
        // merge its sources.
        if (stepping.isPossible())
            remote.setMergeOrder(stepping.queryOrder());
    }

    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        if (!seek || !numFields)
            return nextRow();
        ActivityTimer timer(activityStats, timeActivities);
        // `wanted` may point into `seekRoom`, so that room must stay unchanged until the call
        // returns.
        const RemoteSeek wanted{seek, stepping.mapSeek(seek, numFields, seekRoom), numFields,
                                stepping.seekLength(numFields), stepExtra};
        const void *row = wrapped([&] { return remote.nextRowGE(wanted, wasCompleteMatch); });
        if (row && wasCompleteMatch)
            ++processed;
        return row;
    }
    IInputSteppingMeta *querySteppingMeta() override { return stepping.queryOffered(); }
    bool isNextHere() const override { return !isLimited && remote.isNextHere(); }
    void serializeSkipInfo(MemoryBuffer &out, unsigned seekLen, const void *rawSeek, unsigned numFields,
                           const void *seek, const SmartStepExtra &stepExtra) const override;
    void reset() override
    {
        IndexReadWithInfo::reset();
        // The results given to the adaptor refer to these readers, so the base is reset first.
        localReaders.clear();
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        IndexReadWithInfo::doStart(parentExtractSize, parentExtract, paused);
        const uint64_t chooseNLimit = readHelper.getChooseNLimit();
        stepping.start(readHelper.querySteppedExtra(), chooseNLimit);
        stepping.setDistributed();
        keyedLimit = keyedLimitOf(readHelper);
        const uint64_t rowLimit = readHelper.getRowLimit();
        isLimited = rowLimit != NoLimit64 || keyedLimit != NoLimit64;
        if (!paused) // if it is paused, only the index is wanted
            processAllKeys(rowLimit, keyedLimit, chooseNLimit);
    }
    bool processSingleKey(Owned<IKeyManager> keys, bool) override
    {
        // Nothing is read yet. The vector holds pointers so that a reader keeps its address when
        // the vector grows, because the result refers to it.
        localReaders.push_back(std::make_unique<LazyLocalKeyReader>(*this, std::move(keys)));
        remote.injectResult(Owned<IMessageResult>(createLocalRowsResult(*localReaders.back())));
        return true;
    }

private:
    /// Reads a key while its rows are asked for, in place of an agent's reply. The adaptor counts the rows.
    class LazyLocalKeyReader : public ILocalRowSource
    {
    public:
        LazyLocalKeyReader(CQuirnServerIndexReadActivity &owner, Owned<IKeyManager> keys)
            : owner(owner), keys(std::move(keys))
        {
        }
        const void *nextLocalRow(bool &isEnd) override
        {
            // All readers share the owner's callback and may be asked in turn, so each call binds
            // it to its own key and only until it returns.
            TransformCallbackAssociation association(owner.callback, keys.get(), &owner);
            while (keys->nextMatch()) {
                owner.checkAbort();
                // `keysRead` belongs to the owner, so the limit holds for all local keys together.
                // With a limit of 10, reading 6 rows of one key and 5 of another passes it.
                if (++owner.keysRead > owner.keyedLimit)
                    owner.endAtLimit(true);
                const byte *keyRow = keys->queryRow();
                RtlDynamicRowBuilder builder(owner.rowAllocator.get());
                // A size of 0 means no row, either because `canMatch` refused the key row or
                // because the transform gave nothing. The loop then tries the next key row.
                const size32_t size =
                    owner.readHelper.canMatch(keyRow) ? owner.readHelper.transform(builder, keyRow) : 0;
                owner.callback.finishedRow();
                if (size) {
                    ++owner.accepted;
                    return builder.finish(size);
                }
                ++owner.rejected;
            }
            isEnd = true;
            return nullptr;
        }

    private:
        CQuirnServerIndexReadActivity &owner;
        const Owned<IKeyManager> keys;
    };

    IndexStepping stepping;
    std::vector<byte> seekRoom;
    // Whether a limit counts the returned rows. Then this read and others must not tell each other their next keys: the
    // number of rows would depend on what has arrived.
    bool isLimited = false;
    const unsigned maxSeekLookahead; // number of values that a request may have; 0 if only its size is limited
    std::vector<std::unique_ptr<LazyLocalKeyReader>> localReaders;
};

/// Writes the position to seek for the agent's half of the read.
void CQuirnServerIndexReadActivity::serializeSkipInfo(MemoryBuffer &out, unsigned seekLen, const void *rawSeek,
                                                      unsigned numFields, const void *seek,
                                                      const SmartStepExtra &stepExtra) const
{
    // The layout is three 16 bit numbers, whether the list is complete, the number of seeks, and
    // then the seeks with `seekLen` bytes each. The number is first written as 0 and set at the
    // end, when it is known.
    out.append(uint16_t(numFields)).append(uint16_t(seekLen)).append(uint16_t(stepExtra.queryFlags()));
    IMultipleStepSeekInfo *seeks = isLimited ? nullptr : stepExtra.queryExtraSeeks();
    if (seeks) {
        constexpr unsigned maxBytes = 40000;
        // With a `seekLen` of 8 there is room for 40000 / 8 = 5000 seeks, and a hint of 100 lowers
        // this to 100. `seekLen` must not be 0.
        unsigned maximum = maxBytes / seekLen;
        if (maxSeekLookahead)
            maximum = std::min(maximum, maxSeekLookahead);
        seeks->ensureFilled(seek, numFields, maximum);
    }
    out.append(seeks && seeks->isComplete());
    const unsigned countPlace = out.length();
    out.append(0u).append(seekLen, rawSeek);
    unsigned count = 1;
    std::vector<byte> room;
    for (unsigned i = 0; seeks && i < seeks->ordinality(); ++i) {
        const byte *value = stepping.mapSeek(seeks->querySeek(i), numFields, room);
        // Each value is compared with the last one written, at the end of `out`, so the seeks go
        // out in rising byte order without duplicates. If the first is 5, the values 5, 7, 7, 9
        // add only 7 and 9, and `count` becomes 3.
        if (memcmp(value, out.toByteArray() + out.length() - seekLen, seekLen) <= 0)
            continue;
        out.append(seekLen, value);
        ++count;
    }
    out.writeAt(countPlace, count);
}

class CQuirnServerIndexReadActivityFactory : public CQuirnServerBaseIndexActivityFactory
{
public:
    explicit CQuirnServerIndexReadActivityFactory(const ActivityNode &node)
        : CQuirnServerBaseIndexActivityFactory(node),
          maxSeekLookahead(unsigned(node.tree.readInt("hint[@name='maxseeklookahead']/@value")))
    {
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        // An index known to be empty needs no read at all, so this is asked first. Agents are used
        // only if the read cannot be done here.
        if (isKnownToBeEmpty())
            return createQuirnServerNullActivity(ctx, this, probeManager);
        if (isReadHere())
            return createQuirnServerSimpleIndexReadActivity(ctx, this, probeManager);
        return new CQuirnServerIndexReadActivity(ctx, this, probeManager, maxSeekLookahead);
    }

private:
    const unsigned maxSeekLookahead;
};

} // namespace

ServerActivityCreator *const createQuirnServerIndexReadActivityFactory =
    createFactory<CQuirnServerIndexReadActivityFactory>;
