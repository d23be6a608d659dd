#include "kzn/kznplan/indexreadinfo.h"
#include "kzn/kznserver/activities/indexsource.h"
#include "platform/runtime/rowbuilder.h"

// An index read without agents: all keys that it needs are open in this process.
//
// A single row is what most queries ask for, so there is little between the graph and the key: what can be known
// beforehand the factory knows, and what one run needs the next one finds again.

namespace {

class CQuirnServerSimpleIndexReadActivity : public SourceActivity<>, public IIndexReadActivityInfo
{
public:
    CQuirnServerSimpleIndexReadActivity(IQuirnAgentContext *ctx, const CQuirnServerBaseIndexActivityFactory *factory,
                                        IProbeManager *probeManager)
        : SourceActivity(ctx, factory, probeManager), indexFactory(*factory), index(factory->index),
          stepping(helper, factory->flags)
    {
        helper.setCallback(&callback);
    }

    const void *nextRow() override
    {
        bool wasCompleteMatch = true;
        return nextRowGE(nullptr, 0, wasCompleteMatch, SmartStepExtra());
    }
    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (eof || (firstRead && !openKeys()) || accepted >= chooseNLimit)
            return endOfData();
        const Seek wanted = seek && numFields
                                ? Seek{stepping.mapSeek(seek, numFields, seekRoom), stepping.seekLength(numFields)}
                                : Seek{};
        bool found = wanted.value ? tlk->skipTo(stepping.queryOffset(), wanted.length, wanted.value) : tlk->nextMatch();
        for (; found; found = tlk->nextMatch()) {
            checkAbort();
            if (++keyedCount > keyedLimit) {
                helper.onKeyedLimitExceeded();
                break;
            }
            if (const void *row = makeRow(tlk->queryRow(), wanted, stepExtra.returnMismatches(), wasCompleteMatch))
                return row;
        }
        return endOfData();
    }
    void reset() override
    {
        SourceActivity::reset();
        releaseKeys();
        if (accepted)
            noteStatistic(StNumIndexAccepted, accepted);
        if (rejected)
            noteStatistic(StNumIndexRejected, rejected);
        accepted = rejected = 0;
        if (indexFactory.variableFileName) {
            varFileInfo.clear();
            index.clear();
            tlk.clear();
            variableInfoPending = false;
        }
    }

    IInputSteppingMeta *querySteppingMeta() override { return stepping.queryOffered(); }
    const IResolvedFile *queryVarFileInfo() const override { return varFileInfo.get(); }
    IIndexReadActivityInfo *queryIndexReadActivity() override
    {
        if (variableInfoPending)
            setVariableFileInfo();
        return this;
    }
    IKeyArray *getKeySet() const override { return index.keySet.getLink(); }
    const IResolvedFile *getVarFileInfo() const override { return varFileInfo.getLink(); }
    ITranslatorSet *getTranslators() const override { return index.translators.getLink(); }
    void mergeSegmentMonitors(IIndexReadContext *irc) const override { helper.createSegmentMonitors(irc); }
    IQuirnServerActivity *queryActivity() override { return this; }
    const RemoteActivityId &queryRemoteId() const override { return indexFactory.remoteId; }

protected:
    bool needsAllocator() const override { return true; }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        firstRead = true;
        keyedCount = 0;
        SourceActivity::doStart(parentExtractSize, parentExtract, paused);
        rowLimit = helper.getRowLimit();
        chooseNLimit = helper.getChooseNLimit();
        stepping.start(helper.querySteppedExtra(), chooseNLimit);
        eof = !helper.canMatchAny();
        variableInfoPending = indexFactory.variableFileName;
    }

private:
    struct Seek // the least bytes that a key has at the stepping offset
    {
        const byte *value = nullptr;
        size32_t length = 0;
    };

    /// Null: the row is not wanted.
    const void *makeRow(const byte *keyRow, const Seek &wanted, bool returnMismatches, bool &wasCompleteMatch)
    {
        RtlDynamicRowBuilder builder(rowAllocator.get());
        bool isCandidate = false;
        size32_t size = wrapped([&] {
            isCandidate = helper.canMatch(keyRow);
            return isCandidate ? helper.transform(builder, keyRow) : 0;
        });
        if (size) {
            if (++accepted > rowLimit)
                failLimit();
            ++processed;
        } else if (isCandidate && returnMismatches && wanted.value && (indexFactory.flags & VIRunfilteredtransform) &&
                   memcmp(keyRow + stepping.queryOffset(), wanted.value, wanted.length) != 0) {
            // Whoever seeks gets to know how far the rows have come without a match.
            builder.clear();
            size = wrapped([&] { return helper.unfilteredTransform(builder, keyRow); });
            wasCompleteMatch = false;
        }
        callback.finishedRow();
        if (size)
            return builder.finish(size);
        wasCompleteMatch = true;
        ++rejected;
        return nullptr;
    }
    void failLimit()
    {
        if (doTrace(traceLimitExceeded, traceDetailed))
            CTXLOG("onLimitExceeded line = %d", __LINE__);
        helper.onLimitExceeded();
        throwInternalError();
    }

    /// False: nothing is to be read.
    bool openKeys()
    {
        if (variableInfoPending)
            setVariableFileInfo();
        if (tlk)
            tlk->useKey(index.allKeys->queryKey(0));
        else if (!createManager())
            return false;
        firstRead = false;
        applyFilter(*tlk, helper);
        reportFilter(*tlk, *this, probeManager);
        keyedLimit = helper.getKeyedLimit();
        if (keyedLimit != NoLimit64 && (indexFactory.flags & VIRcountkeyedlimit)) {
            if (tlk->countMatches(keyedLimit) > keyedLimit) {
                helper.onKeyedLimitExceeded();
                return false;
            }
            keyedLimit = NoLimit64;
        }
        tlk->rewind(false);
        callback.setManager(tlk.get(), this);
        return true;
    }
    bool createManager()
    {
        index.joinKeys(stepping.isPossible());
        if (!index.allKeys->count())
            return false;
        const RtlRecord &record = indexFactory.format.record;
        tlk.take(isMerged()
                     ? createKeyMerger(record, index.allKeys.get(), stepping.queryOffset(), this, true, !isBlind())
                     : createLocalKeyManager(record, index.allKeys->queryKey(0), this, true, !isBlind()));
        tlk->useTranslator(index.queryTranslator(0));
        return true;
    }
    bool isMerged() const { return stepping.isPossible() || index.allKeys->count() > 1; }
    /// Also hands in what the manager counted. A merger is made for its keys.
    void releaseKeys()
    {
        callback.setManager(nullptr, nullptr);
        if (!tlk)
            return;
        tlk->useKey(nullptr);
        if (isMerged())
            tlk.clear();
    }
    const void *endOfData()
    {
        eof = true;
        callback.setManager(nullptr, nullptr);
        return nullptr;
    }
    void setVariableFileInfo()
    {
        variableInfoPending = false;
        RtlText name(helper.getFileName());
        varFileInfo.take(
            resolveLFNIndex(name.get(), indexFactory.flags & VIRoptional, indexFactory.isActivityCodeSigned()));
        indexFactory.openIndex(index, varFileInfo.get());
    }

    IHVundIndexReadArg &helper = helperOf<IHVundIndexReadArg>();
    const CQuirnServerBaseIndexActivityFactory &indexFactory;
    ReadIndex index;
    IndexStepping stepping;
    std::vector<byte> seekRoom;
    CIndexTransformCallback callback;
    Owned<IKeyManager> tlk; // for all runs, as long as they read the same file
    Owned<const IResolvedFile> varFileInfo;
    uint64_t rowLimit = 0, keyedLimit = 0, chooseNLimit = 0;
    uint64_t accepted = 0, rejected = 0, keyedCount = 0; // key rows read
    bool eof = false, firstRead = true, variableInfoPending = false;
};

} // namespace

IQuirnServerActivity *createQuirnServerSimpleIndexReadActivity(IQuirnAgentContext *ctx,
                                                               const CQuirnServerBaseIndexActivityFactory *factory,
                                                               IProbeManager *probeManager)
{
    return new CQuirnServerSimpleIndexReadActivity(ctx, factory, probeManager);
}
