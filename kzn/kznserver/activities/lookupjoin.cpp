#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/joins.h"
#include "kzn/kznserver/activities/lookuptable.h"
#include "kzn/kznserver/batches.h"
#include "kzn/kznserver/groups.h"

// LOOKUP JOIN and SMART JOIN, and their DENORMALIZE forms: the right rows are held in a table. The left rows keep their
// order, and their groups except in smart joins.

namespace {

/// The right rows of the left row's key.
class LookupCandidates
{
public:
    void load(std::unique_ptr<LookupTable> loaded) { table = std::move(loaded); }
    void clear()
    {
        table.reset();
        collected.clear();
    }
    bool isLoaded() const { return table != nullptr; }

    void start(const void *newLeft)
    {
        left = newLeft;
        isFirst = true;
        isCollected = false;
    }
    /// Counts them, up to `most`.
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
        next = 0;
        return collected.size();
    }
    void drop() { collected.clear(); }

    const void *nextCandidate()
    {
        checkStep();
        if (isCollected)
            return next < collected.size() ? collected[next++] : nullptr;
        return std::exchange(isFirst, false) ? table->find(left) : table->next(left);
    }
    void noteMatch() {}

private:
    std::unique_ptr<LookupTable> table;
    const void *left = nullptr;          // borrowed
    std::vector<const void *> collected; // borrowed
    size_t next = 0;
    bool isFirst = false, isCollected = false;
};

class CQuirnServerLookupJoinActivity : public LimitedJoinActivity<ReturnsBatches<JoinInputs>, IHVundHashJoinArg>
{
public:
    CQuirnServerLookupJoinActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                   IProbeManager *probeManager, bool useFewTable)
        : LimitedJoinActivity(ctx, factory, probeManager), useFewTable(useFewTable)
    {
        REQUIRE(!rightOuterJoin);
        keepCountsMatches = true;
    }

    void reset() override
    {
        LimitedJoinActivity::reset();
        candidates.clear();
    }

protected:
    void nextBatch(RowBatch &batch, const RowDemand &wanted) override
    {
        const Choice choice(*this, wanted);
        ReturnsBatches::nextBatch(batch, wanted);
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
                startLeft(leftRows.next(*inputStream).detach());
                if (!left)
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
    void loadRight()
    {
        quirnmem::RowArray rows;
        readDegrouped(*inputStream1, [&](const void *row) { rows.append(row); });
        if (!(joinFlags & (JFmatchrequired | JFmanylookup | JFtransformMaySkip)))
            candidates.load(createDedupLookupTable(rows, helper));
        else if (useFewTable)
            candidates.load(createFewLookupTable(rows, helper));
        else {
            if (!helper.isRightAlreadySorted())
                sortRight(rows);
            candidates.load(createManyLookupTable(rows, helper));
        }
    }
    void sortRight(quirnmem::RowArray &rows)
    {
        sortInParallel(const_cast<void **>(rows.begin()), rows.length(), *helper.queryRightCompare(), 1); // stable
    }

    /// Returns the ONFAIL row when there are too many.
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
        quirnmem::OwnedRow failed(std::move(left));
        return failure ? joinException(failed.get(), failure.get()) : nullptr;
    }

    const bool useFewTable;
    KeptGroups leftRows;
    LookupCandidates candidates;
};

class CQuirnServerLookupJoinActivityFactory : public CQuirnServerJoinActivityFactory
{
public:
    explicit CQuirnServerLookupJoinActivityFactory(const ActivityNode &node)
        : CQuirnServerJoinActivityFactory(node), useFewTable(node.tree.readBool("hint[@name='usefewtable']/@value"))
    {
        refuseFlags(JFfirst | JFfirstleft | JFfirstright | JFslidingmatch, "Invalid flags for lookup join activity");
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerLookupJoinActivity(ctx, this, probeManager, useFewTable);
    }

private:
    const bool useFewTable;
};

} // namespace

IQuirnServerActivityFactory *createQuirnServerLookupJoinActivityFactory(const ActivityNode &node)
{
    return new CQuirnServerLookupJoinActivityFactory(node);
}
