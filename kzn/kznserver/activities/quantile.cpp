#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/relational.h"
#include "platform/streams/sortalgorithm.h"

// QUANTILE: returns the rows that divide each sorted group into parts of equal size, with or without the first and last
// row.

namespace {

/// The numbers of the quantiles that are wanted. If isAll is set, all of them are wanted.
struct QuantileRange
{
    bool isAll = true;
    std::vector<uint64_t> numbers;

    void read(IHVundQuantileArg &helper)
    {
        VundNumberList list;
        helper.getRange(list);
        RtlText owned(static_cast<char *>(list.numbers));
        isAll = list.isAll;
        numbers.resize(list.length / sizeof(uint64_t));
        if (!numbers.empty())
            memcpy(numbers.data(), owned.get(), numbers.size() * sizeof(uint64_t));
    }
    bool has(uint64_t number) const
    {
        return isAll || std::find(numbers.begin(), numbers.end(), number) != numbers.end();
    }
};

class CQuirnServerQuantileActivity : public CQuirnServerActivity
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (!eof) {
            if (!sorted.length() && !loadGroup()) {
                eof = true;
                break;
            }
            while (quantile <= numDivisions) {
                quirnmem::OwnedRow row(isSelected() ? makeRow() : nullptr);
                advance();
                if (row) {
                    anyThisGroup = true;
                    ++processed;
                    return row.detach();
                }
                checkAbort(); // there may be very many quantiles that are not wanted
            }
            sorted.clear();
            if (std::exchange(anyThisGroup, false))
                break;
        }
        return nullptr;
    }
    void reset() override
    {
        CQuirnServerActivity::reset();
        sorter.clear();
        sorted.clear();
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override
    {
        sorter.take(createMergeSortAlgorithm(helper.queryRowCompare()));
        flags = helper.getFlags();
        uint64_t wanted = helper.getNumDivisions();
        numDivisions = int64_t(wanted) > 0 ? wanted : 1;
        if (flags & TQFhasrange)
            range.read(helper);
        processedAny = anyThisGroup = eof = false;
    }

private:
    bool loadGroup()
    {
        if (flags & TQFlocalsorted) {
            while (const void *row = inputStream->nextRow())
                sorted.append(row);
        } else {
            sorter->takeGroup(inputStream);
            sorter->handOver(sorted);
        }
        if (!sorted.length()) {
            if (processedAny)
                return false;
            sorted.append(makeDefault());
        }
        processedAny = true;
        quantile = index = 0;
        remainder = (numDivisions - 1) / 2;
        lastIndex = noIndex;
        return true;
    }
    /// Makes the row that takes the place of an empty input. The transform needs a row in the format of the input, but
    /// a helper without its own default returns the default row of the output.
    const void *makeDefault()
    {
        RtlDynamicRowBuilder row(rowAllocator.get()), outputs(rowAllocator.get());
        const size32_t size = helper.createDefault(row);
        IOutputMetaData *const given = input->queryOutputMeta();
        const bool isOutputs = (flags & TQFneedtransform) && rtlDefaultRow(outputs, queryOutputMeta()) == size &&
                               !memcmp(row.row(), outputs.row(), size);
        if (!isOutputs)
            return row.finish(size);
        inputAllocator.take(createRowAllocator(given));
        RtlDynamicRowBuilder inputs(inputAllocator.get());
        return inputs.finish(rtlDefaultRow(inputs, given));
    }
    bool isSelected() const
    {
        if (quantile == 0)
            return flags & TQFfirst;
        if (quantile == numDivisions)
            return flags & TQFlast;
        return range.has(quantile);
    }
    /// Returns null if the row was returned already, or if the transform drops it.
    const void *makeRow()
    {
        if ((flags & TQFdedup) && index == lastIndex)
            return nullptr;
        lastIndex = index;
        const void *row = sorted.item(index);
        if (!(flags & TQFneedtransform)) {
            quirnmem::linkRow(row);
            return row;
        }
        return wrapped([&] {
            RtlDynamicRowBuilder builder(rowAllocator.get());
            size32_t size = helper.transform(builder, row, quantile);
            return size ? builder.finish(size) : nullptr;
        });
    }
    /// Moves to the next quantile. The index of quantile q of n is (q * count + (n - 1) / 2) / n, but at most that of
    /// the last row.
    void advance()
    {
        uint64_t count = sorted.length();
        index += count / numDivisions;
        remainder += count % numDivisions;
        if (remainder >= numDivisions) {
            ++index;
            remainder -= numDivisions;
        }
        index = std::min(index, count - 1);
        ++quantile;
    }

    static constexpr uint64_t noIndex = ~uint64_t(0);

    IHVundQuantileArg &helper = helperOf<IHVundQuantileArg>();
    unsigned flags = 0; // TQF... flags for this run
    Owned<ISortAlgorithm> sorter;
    Owned<IEngineRowAllocator> inputAllocator; // for the row that takes the place of an empty input
    QuantileRange range;
    quirnmem::RowArray sorted; // the current group
    uint64_t numDivisions = 1;
    uint64_t quantile = 0; // number of the next quantile, up to numDivisions
    uint64_t index = 0;    // index of its row in `sorted`
    uint64_t remainder = 0;
    uint64_t lastIndex = noIndex; // index of the last row returned
    bool processedAny = false;    // a group was loaded in this run
    bool anyThisGroup = false;    // a row of this group was returned
    bool eof = false;
};

} // namespace

ServerActivityCreator *const createQuirnServerQuantileActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerQuantileActivity>>;
