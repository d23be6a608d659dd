#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/multiinput.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"

// MERGE: returns the rows of several sorted inputs in order, without groups.

namespace {

/// Holds the current row of each input. If rows are equal, the row from the input with the lower number comes first.
/// With dedup, equal rows from other inputs are dropped, but equal rows within one input are all kept.
class CQuirnServerMergeActivity : public CQuirnServerMultiInputActivity
{
public:
    using CQuirnServerMultiInputActivity::CQuirnServerMultiInputActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        if (std::exchange(first, false))
            buildHeap();
        else if (!mergeheap.empty())
            advance(0);
        if (mergeheap.empty())
            return nullptr;
        if (dedup)
            for (size_t child : {1, 2})
                while (child < mergeheap.size() && compare->docompare(rowAt(child), rowAt(0)) == 0)
                    advance(child);
        ++processed;
        return pending[mergeheap[0]].detach();
    }
    void reset() override
    {
        mergeheap.clear();
        pending.clear();
        CQuirnServerMultiInputActivity::reset();
    }

protected:
    void begin() override
    {
        first = true;
        pending.resize(numInputs());
        compare = helper.queryRowCompare();
        dedup = helper.dedup();
    }

private:
    bool pull(unsigned i)
    {
        pending[i].take(inputs[i].stream->nextRow());
        if (!pending[i])
            pending[i].take(inputs[i].stream->nextRow());
        return bool(pending[i]);
    }
    void buildHeap()
    {
        for (unsigned i = 0; i < numInputs(); ++i)
            if (pull(i))
                mergeheap.push_back(i);
        for (size_t parent = mergeheap.size() / 2; parent--;)
            siftDown(parent);
    }
    /// Reads the next row of the input at this place in the heap.
    void advance(size_t at)
    {
        if (!pull(mergeheap[at])) {
            mergeheap[at] = mergeheap.back();
            mergeheap.pop_back();
        }
        siftDown(at);
    }
    void siftDown(size_t at)
    {
        for (;;) {
            size_t child = 2 * at + 1;
            if (child >= mergeheap.size())
                return;
            if (child + 1 < mergeheap.size() && isBefore(child + 1, child))
                ++child;
            if (!isBefore(child, at))
                return;
            std::swap(mergeheap[at], mergeheap[child]);
            at = child;
        }
    }
    const void *rowAt(size_t at) const { return pending[mergeheap[at]].get(); }
    bool isBefore(size_t left, size_t right) const
    {
        int order = compare->docompare(rowAt(left), rowAt(right));
        return order < 0 || (order == 0 && mergeheap[left] < mergeheap[right]);
    }

    IHVundMergeArg &helper = helperOf<IHVundMergeArg>();
    const ICompare *compare = nullptr;
    bool dedup = false;
    std::vector<unsigned> mergeheap; // inputs that have not ended
    std::vector<quirnmem::OwnedRow> pending;
    bool first = true;
};

} // namespace

ServerActivityCreator *const createQuirnServerMergeActivityFactory =
    createFactory<SimpleMultiInputFactory<CQuirnServerMergeActivity>>;
