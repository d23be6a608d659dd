#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/joins.h"
#include "kzn/kznserver/activities/lookuptable.h"
#include "kzn/kznserver/batches.h"
#include "kzn/kznserver/groups.h"

// LOOKUP JOIN, SMART JOIN and their DENORMALIZE forms: the right rows are kept in a table. The left rows keep their
// order and, except in smart joins, their groups.

namespace {

/// The right rows that have the key of the left row.
class LookupCandidates
{
public:
    void load(std::unique_ptr<LookupTable> loaded, IEngineRowAllocator &allocator)
    {
        table = std::move(loaded);
        collected.countFor(allocator);
    }
    void clear()
    {
        table.reset();
        collected.clear();
        drop();
    }
    bool isLoaded() const { return table != nullptr; }

    void start(const void *newLeft)
    {
        left = newLeft;
        scan(table->find(left));
        isCollected = false;
    }
    /// Collects the candidates, up to `most`, and returns their number.
    size_t collect(size_t most)
    {
        collected.clear();
        while (collected.size() < most) {
            const void *row = nextCandidate();
            if (!row)
                break;
            collected.push_back(row);
        }
        isCollected = true;
        scan({collected.data(), collected.size()});
        return collected.size();
    }
    void drop()
    {
        isCollected = true;
        scan({});
    }

    const void *nextCandidate() { return next != blockEnd || beginBlock() ? *next++ : nullptr; }
    void noteMatch() {}

private:
    void scan(FoundRows found)
    {
        rest = found;
        next = blockEnd = nullptr;
    }
    /// There may be very many candidates, so the check for the end of the run is done once for each block. Returns
    /// false if there are no more candidates.
    bool beginBlock()
    {
        constexpr size_t blockSize = 256;
        if (rest.empty() && !isCollected)
            rest = table->findNext(left);
        if (rest.empty())
            return false;
        if (rest.size() > blockSize)
            checkRun();
        const FoundRows block = rest.first(std::min(rest.size(), blockSize));
        next = block.data();
        blockEnd = next + block.size();
        rest = rest.subspan(block.size());
        return true;
    }

    std::unique_ptr<LookupTable> table;
    const void *left = nullptr; // borrowed
    const void *const *next = nullptr, *const *blockEnd = nullptr;
    FoundRows rest;                      // the candidates after the current block
    CountedList<const void *> collected; // borrowed
    bool isCollected = true;             // the table has no more candidates
};

class CQuirnServerLookupJoinActivity : public LimitedJoinActivity<ReturnsBatches<JoinInputs>, IHVundHashJoinArg>
{
public:
    CQuirnServerLookupJoinActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                   IProbeManager *probeManager, bool useFewTable)
        : LimitedJoinActivity(ctx, factory, probeManager), useFewTable(useFewTable)
    {
        keepCountsMatches = true;
    }

    void reset() override
    {
        LimitedJoinActivity::reset();
        candidates.clear();
        leftBatch.clear();
    }

protected:
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        const Choice choice(*this, wanted);
        ofConsumer = wanted;
        ReturnsBatches::nextBatch(batch, wanted);
        ofConsumer = {.most = 1};
    }
    const void *makeNext() override
    {
        if (!candidates.isLoaded())
            loadRight();
        for (;;) {
            const void *row = nullptr;
            if (left) {
                row = nextOfLeft(candidates);
            } else {
                if (!readLeft())
                    return nullptr;
                row = startCandidates();
            }
            if (row) {
                if (!(joinFlags & JFsmart))
                    leftRows.keep();
                return returned(row);
            }
        }
    }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        leftRows.start();
        candidates.clear();
        LimitedJoinActivity::doStart(parentExtractSize, parentExtract, paused);
        startLimitedJoin(input->queryOutputMeta(), input1->queryOutputMeta());
        if (!(joinFlags & JFmanylookup))
            keepLimit = 1;
    }

private:
    /// Reads the next left row. Returns false if a group or the whole input has ended.
    bool readLeft()
    {
        const void *row = leftRows.read(
            [this] {
                if (leftBatch.isEmpty())
                    fillLeft();
                return passesLeft() ? leftBatch.take() : leftBatch.look();
            },
            [] {});
        if (passesLeft())
            left.take(row);
        else
            left.borrow(row);
        beginLeft();
        return row;
    }
    void fillLeft()
    {
        constexpr unsigned atOnce = 32;
        RowDemand ofLeft = ofConsumer.ofInput(passesLeft());
        ofLeft.most = std::min(ofLeft.most, atOnce);
        leftBatch.fill(*inputStream, ofLeft);
    }
    void loadRight()
    {
        quirnmem::RowArray rows;
        readDegrouped(*inputStream1, [&](const void *row) { rows.append(row); });
        std::unique_ptr<LookupTable> table;
        if (!(joinFlags & (JFmatchrequired | JFmanylookup | JFtransformMaySkip))) {
            table = createDedupLookupTable(rows, helper, *rowAllocator);
        } else if (useFewTable) {
            table = createFewLookupTable(rows, helper, *rowAllocator);
        } else {
            if (!helper.isRightAlreadySorted())
                sortRight(rows);
            table = createManyLookupTable(rows, helper, *rowAllocator);
        }
        candidates.load(std::move(table), *rowAllocator);
    }
    void sortRight(quirnmem::RowArray &rows)
    {
        sortInParallel(const_cast<void **>(rows.begin()), rows.length(), *helper.queryRightCompare(), 1, true);
    }

    /// Returns the ONFAIL row if there are too many candidates.
    const void *startCandidates()
    {
        candidates.start(left.get());
        const size_t most = std::min(abortLimit, atmostLimit);
        if (most == UINT32_MAX || candidates.collect(most + 1) <= most)
            return nullptr;
        candidates.drop();
        if (atmostLimit < abortLimit) {
            noteAtmost();
            return nullptr;
        }
        Owned<IException> failure(limitExceeded([this] { failLimit(left.get(), input->queryOutputMeta()); }));
        const LeftRow failed(std::move(left));
        return failure ? joinException(failed.get(), failure.get()) : nullptr;
    }

    const bool useFewTable;
    KeptGroups leftRows;
    RowBatch leftBatch;
    RowDemand ofConsumer{.most = 1}; // what the consumer wants of the output
    LookupCandidates candidates;
};

class CQuirnServerLookupJoinActivityFactory : public CQuirnServerJoinActivityFactory
{
public:
    explicit CQuirnServerLookupJoinActivityFactory(const ActivityNode &node)
        : CQuirnServerJoinActivityFactory(node), useFewTable(node.tree.readBool("hint[@name='usefewtable']/@value"))
    {
        refuseFlags(JFfirst | JFfirstleft | JFfirstright | JFslidingmatch, "Invalid flags for lookup join activity");
        refuseFlags(JFrightouter, "A lookup join cannot keep rows of its second input that have no match: use a join");
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerLookupJoinActivity(ctx, this, probeManager, useFewTable);
    }

private:
    const bool useFewTable;
};

} // namespace

ServerActivityCreator *const createQuirnServerLookupJoinActivityFactory =
    createFactory<CQuirnServerLookupJoinActivityFactory>;
