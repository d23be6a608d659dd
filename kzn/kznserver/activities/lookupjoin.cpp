#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/joins.h"
#include "kzn/kznserver/activities/rowtable.h"
#include "kzn/kznserver/batches.h"
#include "kzn/kznserver/groups.h"

// LOOKUP JOIN, SMART JOIN and their DENORMALIZE forms: the right rows are kept in a table. The left rows keep their
// order and, except in smart joins, their groups.

namespace {

/// The right rows, and those of them that have the key of the left row.
class LookupCandidates
{
public:
    /// `onlyFirst`: of the right rows with the same key, only the first one counts.
    void start(IHVundHashJoinArg &helper, IEngineRowAllocator &allocator, bool onlyFirst)
    {
        isUnique = onlyFirst;
        rows.countFor(allocator);
        numbers.countFor(allocator);
        leftHash = helper.queryLeftHash();
        rightHash = helper.queryRightHash();
        leftRightCompare = helper.queryLeftRightCompare();
        rightCompare = helper.queryRightCompare();
    }
    void clear()
    {
        rows.clear();
        numbers.clear();
    }

    void loadForRights(RowBatch &rights) const
    {
        if (isUnique)
            rows.loadFor(rights, *rightHash);
    }
    void add(quirnmem::OwnedRow row)
    {
        const unsigned hash = rightHash->hash(row.get());
        const auto matches = [&](size_t place) { return rightCompare->docompare(rows[place], row.get()) == 0; };
        if (!isUnique || rows.find(hash, matches) == RowTable::none)
            rows.add(hash, std::move(row));
    }

    void loadFor(RowBatch &lefts) const { rows.loadFor(lefts, *leftHash); }
    void find(const void *left)
    {
        const auto matches = [&](size_t place) { return leftRightCompare->docompare(left, rows[place]) == 0; };
        next = rows.find(leftHash->hash(left), matches);
        number = next == RowTable::none ? 0 : isUnique ? 1 : countFrom(next, matches);
    }
    bool areMoreThan(size_t limit) const { return number > limit; }
    void drop() { number = 0; }

    const void *nextCandidate()
    {
        checkStep();
        if (!number)
            return nullptr;
        const void *row = rows[next];
        if (--number)
            next = rows.nextInChain(next);
        return row;
    }
    void noteMatch() {}

private:
    /// Compares the rows with this key only once. Keys without a second row need no number.
    template <class Matches> uint32_t countFrom(size_t first, Matches matches)
    {
        if (!numbers.empty() && numbers[first])
            return numbers[first];
        const uint32_t found = rows.gather(first, matches);
        if (found > 1 && numbers.empty())
            numbers.resize(rows.size());
        if (!numbers.empty())
            numbers[first] = found;
        return found;
    }

    const IHash *leftHash = nullptr, *rightHash = nullptr;
    const ICompare *leftRightCompare = nullptr, *rightCompare = nullptr;
    bool isUnique = false;
    RowTable rows;
    CountedList<uint32_t> numbers; // for the first row of each key: how many there are; 0 if they were not counted yet
    // The next candidate, and how many there are from there on.
    size_t next = 0;
    uint32_t number = 0;
};

class CQuirnServerLookupJoinActivity : public LimitedJoinActivity<ReturnsBatches<JoinInputs>, IHVundHashJoinArg>
{
public:
    CQuirnServerLookupJoinActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                   IProbeManager *probeManager)
        : LimitedJoinActivity(ctx, factory, probeManager)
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
        if (!isLoaded)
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
        LimitedJoinActivity::doStart(parentExtractSize, parentExtract, paused);
        startLimitedJoin(input->queryOutputMeta(), input1->queryOutputMeta());
        candidates.start(helper, *rowAllocator, !(joinFlags & (JFmatchrequired | JFmanylookup | JFtransformMaySkip)));
        isLoaded = false;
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
        candidates.loadFor(leftBatch);
    }
    void loadRight()
    {
        readDegrouped(
            *inputStream1, [this](const void *row) { candidates.add(quirnmem::OwnedRow(row)); },
            [this](RowBatch &rights) { candidates.loadForRights(rights); });
        isLoaded = true;
    }

    /// Returns the ONFAIL row if there are too many candidates.
    const void *startCandidates()
    {
        candidates.find(left.get());
        const unsigned most = std::min(abortLimit, atmostLimit);
        if (most == UINT32_MAX || !candidates.areMoreThan(most))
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

    KeptGroups leftRows;
    RowBatch leftBatch;
    RowDemand ofConsumer{.most = 1}; // what the consumer wants of the output
    LookupCandidates candidates;
    bool isLoaded = false; // the candidates have all right rows
};

class CQuirnServerLookupJoinActivityFactory : public CQuirnServerJoinActivityFactory
{
public:
    explicit CQuirnServerLookupJoinActivityFactory(const ActivityNode &node) : CQuirnServerJoinActivityFactory(node)
    {
        refuseFlags(JFfirst | JFfirstleft | JFfirstright | JFslidingmatch, "Invalid flags for lookup join activity");
        refuseFlags(JFrightouter, "A lookup join cannot keep rows of its second input that have no match: use a join");
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerLookupJoinActivity(ctx, this, probeManager);
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerLookupJoinActivityFactory =
    createFactory<CQuirnServerLookupJoinActivityFactory>;
