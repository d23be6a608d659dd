#include "platform/streams/sortalgorithm.h"
#include "platform/core/atend.h"
#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/core/keptfailure.h"
#include "platform/rowmem/rowmem.h"
#include "platform/streams/rowbatch.h"
#include "platform/streams/spillfile.h"
#include "platform/threads/cpu.h"
#include "platform/threads/lock.h"

#include <algorithm>
#include <memory>
#include <vector>

using quirnmem::OwnedRow;
using quirnmem::RowArray;

namespace {

constexpr size_t fewRows = 10000; // fewer rows are not worth further threads

void sortRows(RowArray &rows, const ICompare &compare, bool inParallel, bool isCounted = false)
{
    const bool isLarge = rows.length() >= fewRows;
    sortInParallel(const_cast<void **>(rows.begin()), rows.length(), compare,
                   inParallel && isLarge ? getAffinityCpus() : 1, isCounted);
}

/// Collects the rows, then sorts them all.
class MemorySort : public CInterfaceOf<ISortAlgorithm>
{
public:
    MemorySort(ICompare *compare, quirnmem::IRowManager *manager, unsigned activityId, bool inParallel)
        : compare(*compare), rows(manager, activityId), inParallel(inParallel)
    {
    }

    void takeGroup(IEngineRowStream *input) override
    {
        reset();
        BatchReader unsorted(*input);
        while (const void *row = unsorted.nextRow(allRows)) {
            add(OwnedRow(row));
        }
        uint64_t begun = cycleCount();
        finishGroup();
        sortCycles += cycleCount() - begun;
    }
    /// Sorts whenever there are twice as many rows as wanted, and drops the later half. After that, most rows are
    /// dropped as soon as they arrive.
    void takeFirst(IEngineRowStream *input, uint64_t most) override
    {
        constexpr uint64_t fewest = 128; // sorting fewer rows at a time costs more per row
        if (most > fewRows)
            return takeGroup(input);
        reset();
        const size_t full = 2 * std::max(most, fewest);
        const void *last = nullptr; // the last row of those that are kept
        for (RowBatch batch; OwnedRow row{nextBefore(last, full - rows.length(), batch, *input)};) {
            rows.append(row.detach());
            if (rows.length() == full) {
                sortFirst(most);
                last = rows.item(most - 1);
            }
        }
        sortFirst(most);
    }
    const void *nextSorted() override
    {
        // How many rows ahead to load into the cache, as neighbours in the order are anywhere in memory.
        constexpr size_t ahead = 4;
        if (rows.length() > ahead)
            __builtin_prefetch(rows.item(ahead));
        return rows.length() ? rows.takeFirst() : nullptr;
    }
    void reset() override { rows.clear(); }
    void handOver(RowArray &out) override
    {
        if (!out.length()) {
            out.swap(rows);
            rows.clear();
            return;
        }
        out.ensure(out.length() + rows.length());
        while (rows.length())
            out.append(rows.takeFirst());
    }
    uint64_t elapsedCycles(bool resetToZero) override
    {
        return resetToZero ? std::exchange(sortCycles, 0) : sortCycles;
    }

protected:
    virtual void add(OwnedRow row) { rows.append(row.detach()); }
    virtual void finishGroup() { sortRows(rows, compare, inParallel, true); }

    const ICompare &compare;
    RowArray rows;
    const bool inParallel;

private:
    /// Returns the next row that comes before `last`, or null at the end of the group. Of equal rows the first ones are
    /// kept.
    const void *nextBefore(const void *last, size_t most, RowBatch &batch, IEngineRowStream &input) const
    {
        for (;;) {
            if (batch.isEmpty())
                batch.fill(input, {.most = unsigned(most), .expected = allRows, .order = &compare, .bound = last});
            OwnedRow row(batch.take());
            if (!row || !last || compare.docompare(row.get(), last) < 0)
                return row.detach();
        }
    }
    void sortFirst(size_t most)
    {
        const uint64_t begun = cycleCount();
        sortRows(rows, compare, false);
        rows.keepOnly([&, place = size_t(0)](const void *) mutable { return place++ < most; });
        sortCycles += cycleCount() - begun;
    }

    uint64_t sortCycles = 0;
};

/// Writes its rows to disk, as a sorted part of a file, if the query's memory runs short. This can happen while it
/// collects rows, and also later, while they are read. Reading merges the parts and what is left in memory.
///
/// The request to release memory can come on any thread, even from an allocation by this object. Whoever works on the
/// rows holds `busy`. If a request finds it held, it is repeated later. So do not allocate rows while you hold `busy`.
class SpillingSort : public MemorySort, private quirnmem::IMemoryReliever
{
public:
    SpillingSort(ICompare *compare, quirnmem::IRowManager &manager, IOutputMetaData *format, ICodeContext *context,
                 const char *directory, unsigned activityId, bool inParallel)
        : MemorySort(compare, &manager, activityId, inParallel), manager(manager), activityId(activityId),
          file(format, context, directory, activityId)
    {
        manager.addReliever(this);
    }
    ~SpillingSort() override { manager.removeReliever(this); }

    void takeFirst(IEngineRowStream *input, uint64_t) override { takeGroup(input); }
    const void *nextSorted() override
    {
        if (heads.empty())
            return nextOfRest();
        OwnedRow next(nextOf(heads.front())); // this may fail, so it comes before any change
        std::pop_heap(heads.begin(), heads.end(), After{*this});
        OwnedRow row(std::exchange(heads.back().row, std::move(next)));
        if (heads.back().row)
            std::push_heap(heads.begin(), heads.end(), After{*this});
        else
            heads.pop_back();
        return row.detach();
    }
    void reset() override
    {
        Work work(*this);
        heads.clear();
        rest.reset();
        parts.clear();
        file.clear();
        isGathering = true;
        failure.clear();
        rows.clear();
    }
    void handOver(RowArray &out) override
    {
        while (OwnedRow row{nextSorted()})
            out.append(row.detach());
    }

private:
    struct Work
    {
        explicit Work(SpillingSort &sort) UNCHECKED_LOCKS : sort(sort)
        {
            sort.busy.enter();
            sort.worker.store(pthread_self(), std::memory_order_relaxed);
        }
        ~Work() UNCHECKED_LOCKS
        {
            sort.worker.store(0, std::memory_order_relaxed);
            sort.busy.leave();
        }
        SpillingSort &sort;
    };
    struct Part
    {
        offset_t start, end;
    };
    /// The next row of a part. The last part is the rest, which stayed in memory, because its rows arrived after all
    /// others.
    struct Head
    {
        OwnedRow row;
        unsigned part;
        std::unique_ptr<SpillFile::Reader> reader; // null: this is the rest
    };
    struct After
    {
        bool operator()(const Head &left, const Head &right) const
        {
            int order = sort.compare.docompare(left.row.get(), right.row.get());
            return order > 0 || (order == 0 && left.part > right.part);
        }
        SpillingSort &sort;
    };

    void add(OwnedRow row) override
    {
        while (size_t present = addInPlace(row))
            growRows(2 * present);
    }
    /// Adds the row and returns 0. If there is no room for it, returns how many rows there are instead.
    size_t addInPlace(OwnedRow &row)
    {
        constexpr size_t fewest = 32;
        Work work(*this);
        failure.throwIfAny();
        if (rows.isFull())
            return std::max(fewest, rows.length());
        rows.append(row.detach());
        return 0;
    }
    /// Makes room for more rows. The allocation of a larger array may itself send the rows to disk, and then the
    /// present array is large enough. If there is no single piece of memory of the wanted size, the rows go to disk,
    /// too.
    void growRows(size_t wanted)
    {
        RowArray larger(&manager, activityId);
        Owned<IException> lack = tryToMake(larger, wanted);
        Work work(*this);
        failure.throwIfAny();
        if (!rows.isFull())
            return;
        if (lack) {
            if (wanted <= manyRows)
                throw lack.detach();
            if (rows.length()) // otherwise the rows were written to disk to make room for this array
                spill();
            return;
        }
        while (rows.length())
            larger.append(rows.takeFirst());
        rows.swap(larger);
    }
    static Owned<IException> tryToMake(RowArray &array, size_t length)
    {
        try {
            array.ensure(length);
        } catch (IException *e) {
            Owned<IException> lack(e);
            if (e->errorCode() != errorOutOfMemory)
                throw lack.detach();
            return lack;
        }
        return {};
    }
    void finishGroup() override
    {
        std::vector<Head> opened;
        {
            Work work(*this);
            failure.throwIfAny();
            sortRows(rows, compare, inParallel);
            isGathering = false;
            for (const Part &part : parts)
                opened.push_back({OwnedRow(), unsigned(opened.size()), openPart(part)});
        }
        if (opened.empty())
            return;
        opened.push_back({OwnedRow(), unsigned(opened.size()), nullptr});
        for (Head &head : opened) // this needs memory, for which the rest may have to go to disk
            head.row.take(nextOf(head));
        std::erase_if(opened, [](const Head &head) { return !head.row; });
        std::make_heap(opened.begin(), opened.end(), After{*this});
        heads.swap(opened);
    }
    std::unique_ptr<SpillFile::Reader> openPart(const Part &part) const
    {
        return std::make_unique<SpillFile::Reader>(file, part.start, part.end);
    }
    const void *nextOf(Head &head) { return head.reader ? nextOf(*head.reader) : nextOfRest(); }
    static const void *nextOf(SpillFile::Reader &reader) { return reader.isAtEnd() ? nullptr : reader.next(); }
    const void *nextOfRest()
    {
        {
            Work work(*this);
            failure.throwIfAny();
            if (!rest)
                return MemorySort::nextSorted();
        }
        return nextOf(*rest);
    }

    unsigned reliefCost() const override { return 10; }
    quirnmem::Relief relieve() override UNCHECKED_LOCKS
    {
        if (!busy.tryEnter()) {
            bool isMine = worker.load(std::memory_order_relaxed) == pthread_self();
            return isMine ? quirnmem::Relief::nothing : quirnmem::Relief::later;
        }
        const AtEnd leave([this]() UNCHECKED_LOCKS { busy.leave(); });
        failure.throwIfAny();
        try {
            if (!isWorthSpilling())
                return quirnmem::Relief::nothing;
            spill();
            if (!isGathering)
                rest = openPart(parts.back());
            return quirnmem::Relief::given;
        } catch (...) {
            failure.keepCurrent(); // the thread that collects or reads rows has to see it, too
        }
        failure.throwAgain();
    }
    /// Returns whether the rows would free enough memory. A few small rows would not.
    bool isWorthSpilling()
    {
        constexpr size_t manyBytes = 0x40000;
        size_t bytes = 0;
        if (rows.length() < manyRows)
            for (const void *row : rows)
                bytes += file.memoryOf(row);
        return rows.length() >= manyRows || bytes >= manyBytes;
    }
    /// Writes all rows to disk, and releases them only after that.
    void spill()
    {
        if (isGathering)
            sortRows(rows, compare, inParallel);
        const offset_t start = file.size();
        file.write(rows.begin(), rows.end());
        parts.push_back({start, file.size()});
        rows.clear();
    }

    static constexpr size_t manyRows = 64; // this many rows are worth writing, whatever their size
    quirnmem::IRowManager &manager;
    const unsigned activityId;
    BriefMutex busy;
    std::atomic<pthread_t> worker{0}; // the thread that holds `busy`, unless a request for memory does
    bool isGathering = true;
    KeptFailure failure; // the failure of a spill
    SpillFile file;      // holds all parts
    std::vector<Part> parts;
    std::vector<Head> heads; // a heap; empty if nothing was written to disk before reading began
    // The rows that were left in memory at that time, if they had to go to disk later
    std::unique_ptr<SpillFile::Reader> rest;
};

} // namespace

ISortAlgorithm *createMergeSortAlgorithm(ICompare *compare) { return new MemorySort(compare, nullptr, 0, false); }

ISortAlgorithm *createSortAlgorithm(QuirnSortAlgorithm algorithm, ICompare *compare, quirnmem::IRowManager &manager,
                                    IOutputMetaData *rowFormat, ICodeContext *context, const char *spillDirectory,
                                    unsigned activityId)
{
    REQUIRE(algorithm < unknownSortAlgorithm);
    bool inParallel = algorithm == parallelMergeSortAlgorithm || algorithm == spillingParallelMergeSortAlgorithm ||
                      algorithm >= parallelQuickSortAlgorithm;
    switch (algorithm) {
    case spillingQuickSortAlgorithm:
    case stableSpillingQuickSortAlgorithm:
    case spillingMergeSortAlgorithm:
    case spillingParallelMergeSortAlgorithm:
        return new SpillingSort(compare, manager, rowFormat, context, spillDirectory, activityId, inParallel);
    default:
        return new MemorySort(compare, &manager, activityId, inParallel);
    }
}
