#include "kzn/kznserver/activities/indexsource.h"
#include "kzn/kznserver/batches.h"
#include "platform/runtime/rowbuilder.h"

// An index read without agents: all keys that it needs are open in this process. If the index has several parts, or a
// package map combines several files, they are read one after another. A read that can seek merges them.
//
// Most queries ask for a single row, so there is little code between the graph and the key. The factory prepares
// whatever does not depend on the run, and each run keeps for the next one what it has created.

namespace {

class CQuirnServerSimpleIndexReadActivity final : public ReturnsBatches<IndexReadWithInfo<IndexSourceActivity>>,
                                                  public IKeySteps
{
public:
    CQuirnServerSimpleIndexReadActivity(IQuirnAgentContext *ctx, const CQuirnServerBaseIndexActivityFactory *factory,
                                        IProbeManager *probeManager)
        : ReturnsBatches(ctx, factory, probeManager), stepping(helper, factory->flags)
    {
    }

    const void *nextRowGE(const void *seek, unsigned numFields, bool &wasCompleteMatch,
                          const SmartStepExtra &stepExtra) override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (!seek || !numFields)
            return makeNext();
        const Seek wanted{stepping.mapSeek(seek, numFields, seekRoom), stepping.seekLength(numFields)};
        return readFrom(skipTo(wanted), wanted, stepExtra.returnMismatches(), wasCompleteMatch);
    }
    /// Returns null if there is a limit, because it would have to count only the rows that a seek returns.
    IKeySteps *queryKeySteps() override
    {
        const bool isLimited = rowLimit != NoLimit64 || keyedLimitOf(helper) != NoLimit64;
        return !isLimited && stepping.queryOffered() && stepping.isRowAsInKeys() ? this : nullptr;
    }
    const byte *seekKey(const byte *least, size32_t length) override
    {
        if (!skipTo(Seek{least, length})) {
            endOfData();
            return nullptr;
        }
        nextKey = keys->queryKey() + stepping.queryOffset();
        return nextKey;
    }
    /// The row that exceeds a limit is never skipped, so that it is read and fails.
    uint64_t skipRows(uint64_t count) override
    {
        uint64_t passed = 0;
        if ((indexFactory.flags & VIRkeepsrows) && !nextKey) {
            ActivityTimer timer(activityStats, timeActivities);
            if (!eof && firstRead && !openKeys())
                endOfData();
            if (!eof) {
                const uint64_t most = std::min(count, allowedRows());
                do
                    passed += keys->skipMatches(most - passed);
                while (passed < most && openNextFile());
            }
            keyedCount += passed;
            accepted += passed;
            processed += passed;
        }
        return passed + ReturnsBatches::skipRows(count - passed);
    }
    void reset() override
    {
        releaseKeys();
        if (indexFactory.variableFileName)
            keys.clear();
        ReturnsBatches::reset();
    }

    IInputSteppingMeta *querySteppingMeta() override { return stepping.queryOffered(); }

protected:
    bool needsAllocator() const override { return false; } // created when a row is kept
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        firstRead = true;
        nextKey = nullptr;
        keyedCount = 0;
        ReturnsBatches::doStart(parentExtractSize, parentExtract, paused);
        rowLimit = helper.getRowLimit();
        chooseNLimit = helper.getChooseNLimit();
        stepping.start(helper.querySteppedExtra(), chooseNLimit);
        eof = !helper.canMatchAny();
    }
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        if (nextKey)
            return ReturnsBatches::nextBatch(batch, wanted);
        ActivityTimer timer(activityStats, timeActivities);
        IEngineRowAllocator *allocator = wanted.allowsWritten(meta.getMetaFlags()) ? nullptr : useAllocator();
        const bool mayChoose = wanted.allowsChoice(meta.getMetaFlags());
        ChosenRows chosen(allocator, wanted);
        const auto take = [&](const byte *keyRow) {
            const auto write = [&](ARowBuilder &row) {
                bool isCandidate;
                return writeRow(row, keyRow, isCandidate);
            };
            quirnmem::OwnedRow row;
            const bool isMade = mayChoose ? chosen.make(write, row) : batch.make(allocator, meta, write);
            if (row)
                batch.add(row.detach());
            callback.finishedRow();
            rejected += !isMade;
            return isMade;
        };
        do {
            unsigned left = wanted.most;
            do
                if (!readSome(left, take)) {
                    endOfData();
                    return batch.addEnd();
                }
            while (left && !batch.isFull());
        } while (batch.isEmpty());
    }
    const void *makeNext() override
    {
        bool wasCompleteMatch = true;
        return readFrom(skipTo(Seek()), Seek(), false, wasCompleteMatch);
    }

private:
    struct Seek // the smallest value that a key may have at the stepping offset
    {
        const byte *value = nullptr;
        size32_t length = 0;
    };

    bool isReadable() { return !eof && accepted < chooseNLimit && (!firstRead || openKeys()); }
    /// Goes to the next row that is not below `wanted`. Returns false if there is none.
    bool skipTo(const Seek &wanted)
    {
        if (!isReadable())
            return false;
        const byte *found = std::exchange(nextKey, nullptr);
        if (found && (!wanted.value || memcmp(found, wanted.value, wanted.length) >= 0))
            return true;
        return wanted.value ? keys->skipTo(stepping.queryOffset(), wanted.length, wanted.value) : nextMatch();
    }
    bool nextMatch()
    {
        do
            if (keys->nextMatch())
                return true;
        while (openNextFile());
        return false;
    }
    uint64_t allowedRows() const // number of rows that the limits still allow
    {
        return std::min(
            {keyedLimit - keyedCount, rowLimit - accepted, chooseNLimit - std::min(chooseNLimit, accepted)});
    }
    /// Passes several keys to `take`, but never more than may be wanted. `take` returns whether the key has made a row,
    /// and `count` is reduced by the number of rows. Returns false if there are no more keys.
    template <class Take> bool readSome(unsigned &count, const Take &take)
    {
        if (!isReadable())
            return false;
        const KeyRows rows =
            nextMatch() ? keys->readRows(unsigned(std::clamp<uint64_t>(allowedRows(), 1, count))) : KeyRows();
        for (unsigned i = 0; i < rows.count; ++i) {
            if (!countKey())
                return false;
            count -= take(rows[i]);
        }
        return rows.count;
    }
    /// Returns false if the key exceeds the limit.
    bool countKey()
    {
        if (isCheckedAt(keyedCount))
            checkAbort();
        if (++keyedCount <= keyedLimit)
            return true;
        helper.onKeyedLimitExceeded();
        return false;
    }
    /// Returns the first row that is wanted, beginning with the manager's current row. `found` says whether there is
    /// one.
    const void *readFrom(bool found, const Seek &wanted, bool returnMismatches, bool &wasCompleteMatch)
    {
        for (; found && countKey(); found = nextMatch())
            if (const void *row = makeRow(keys->queryRow(), wanted, returnMismatches, wasCompleteMatch))
                return row;
        return endOfData();
    }
    size32_t copyRow(ARowBuilder &out, const byte *keyRow) const
    {
        const size32_t size = meta.getRecordSize(keyRow);
        memcpy(out.need(size, "row"), keyRow, size);
        return size;
    }
    /// Returns 0 if the row is not wanted.
    size32_t writeRow(ARowBuilder &out, const byte *keyRow, bool &isCandidate)
    {
        const size32_t size = wrapped([&] {
            isCandidate = (indexFactory.flags & VIRkeepsrows) || helper.canMatch(keyRow);
            if (!isCandidate)
                return size32_t(0);
            return indexFactory.flags & VIRcopiesrows ? copyRow(out, keyRow) : helper.transform(out, keyRow);
        });
        if (size) {
            if (++accepted > rowLimit)
                endAtLimit(*this, [&] { helper.onLimitExceeded(); });
            ++processed;
        }
        return size;
    }
    IEngineRowAllocator *useAllocator()
    {
        if (!rowAllocator)
            ensureRowAllocator();
        return rowAllocator.get();
    }
    /// Returns null if the row is not wanted.
    const void *makeRow(const byte *keyRow, const Seek &wanted, bool returnMismatches, bool &wasCompleteMatch)
    {
        RtlDynamicRowBuilder builder(useAllocator());
        bool isCandidate;
        size32_t size = writeRow(builder, keyRow, isCandidate);
        if (!size && isCandidate && returnMismatches && wanted.value && (indexFactory.flags & VIRunfilteredtransform) &&
            memcmp(keyRow + stepping.queryOffset(), wanted.value, wanted.length) != 0) {
            // Return the row as a mismatch, so that the caller knows how far the read has come without a match.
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

    /// Returns false if there is nothing to read.
    bool openKeys()
    {
        findIndex();
        if (!index.allKeys)
            ownIndex.joinKeys(stepping.isPossible());
        if (!index.allKeys->count())
            return false;
        openManager();
        firstRead = false;
        reportFilter(*keys, *this, probeManager);
        keyedLimit = keyedLimitOf(helper);
        if (keyedLimit != NoLimit64 && (indexFactory.flags & VIRcountkeyedlimit)) {
            uint64_t total = keys->countMatches(keyedLimit);
            while (total <= keyedLimit && openNextFile())
                total += keys->countMatches(keyedLimit - total);
            if (total > keyedLimit) {
                helper.onKeyedLimitExceeded();
                return false;
            }
            keyedLimit = NoLimit64;
            openFirstFile();
        }
        keys->rewind(false);
        callback.setManager(keys.get(), this);
        return true;
    }
    /// A merger returns the rows of several files, or the rows for all leading values, in one order. It is not needed
    /// if only one value is wanted from one file, or if files are read one after another.
    void openManager()
    {
        const RtlRecord &record = indexFactory.format.record;
        file = 0;
        if (index.allKeys->count() == 1 || (!stepping.isPossible() && !indexFactory.isLocal)) {
            if (keys)
                keys->useKey(index.allKeys->queryKey(0));
            else
                useManager(createLocalKeyManager(record, index.allKeys->queryKey(0), this, true, !isBlind()));
            applyFilter(*keys, helper);
            if (!stepping.isPossible() || keys->isOrderedFrom(stepping.queryOffset()))
                return;
        }
        useManager(createKeyMerger(record, index.allKeys.get(), stepping.queryOffset(), this, true, !isBlind()));
        applyFilter(*keys, helper);
        isMerged = true;
    }
    /// Returns false if there is none, or if a merger reads all files at once.
    bool openNextFile()
    {
        const unsigned count = index.allKeys->count();
        if (isMerged || file + 1 >= count)
            return false;
        file = keys->findNextKey(*index.allKeys, file + 1);
        if (file == count)
            return false;
        keys->useKey(index.allKeys->queryKey(file));
        keys->rewind(false);
        return true;
    }
    void openFirstFile()
    {
        if (file)
            keys->useKey(index.allKeys->queryKey(file = 0));
    }
    void useManager(IKeyManager *taken)
    {
        keys.take(taken);
        keys->useTranslator(index.queryTranslator(0));
    }
    /// This also passes on what the manager has counted. A merger is made for certain keys, so it is not kept.
    void releaseKeys()
    {
        callback.setManager(nullptr, nullptr);
        if (!keys)
            return;
        keys->useKey(nullptr);
        if (std::exchange(isMerged, false))
            keys.clear();
    }
    const void *endOfData()
    {
        eof = true;
        callback.setManager(nullptr, nullptr);
        return nullptr;
    }

    IHVundIndexReadArg &helper = helperOf<IHVundIndexReadArg>();
    IndexStepping stepping;
    std::vector<byte> seekRoom;
    Owned<IKeyManager> keys; // kept for all runs that read the same file
    uint64_t rowLimit = 0, keyedLimit = 0, chooseNLimit = 0;
    uint64_t keyedCount = 0; // number of key rows read
    bool eof = false, firstRead = true;
    const byte *nextKey = nullptr; // result of `seekKey`; the manager is at this row already
    unsigned file = 0;             // the one that is being read, unless they are merged
    bool isMerged = false;
};

} // namespace

IQuirnServerActivity *createQuirnServerSimpleIndexReadActivity(IQuirnAgentContext *ctx,
                                                               const CQuirnServerBaseIndexActivityFactory *factory,
                                                               IProbeManager *probeManager)
{
    return new CQuirnServerSimpleIndexReadActivity(ctx, factory, probeManager);
}
