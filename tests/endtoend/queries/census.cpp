// Reads a file and an index that are spread over the channels: what has the request's `key`, in order.
#include "platform/core/buffer.h"
#include <querylib.h>

static const RowFormat pair("unsigned4 key; unsigned4 amount");
static const RowFormat indexed("bigunsigned4 key; payload: string name; bigunsigned8 place @fileposition");

static const RtlRecord &recordOf(const RowFormat &format)
{
    return *static_cast<IOutputMetaData *>(format)->queryTypeInfo();
}
static RtlFieldOrder byAmount(recordOf(pair), "amount"), byName(recordOf(indexed), "name");

// The request's key, which travels to the agents.
template <class Arg> struct ByKey : CVundArgOf<Arg>
{
    using CVundArgOf<Arg>::CVundArgOf;
    void onCreate(ICodeContext *ctx, IHVundArg *parent, MemoryBuffer *extra) override
    {
        CVundArgOf<Arg>::onCreate(ctx, parent, extra);
        if (!extra)
            key = requestInt(ctx, "key");
    }
    void serializeCreateContext(MemoryBuffer &out) override { out.append(key); }
    void readCreateContext(MemoryBuffer &in) override { in.read(key); }
    void filterBy(const RowFormat &format, IIndexReadContext *filters)
    {
        filters->append(FFnone, createFieldFilter(recordOf(format), ("key=" + std::to_string(key)).c_str()));
    }
    int64_t key = 0;
};

struct Rows : ByKey<IHVundDiskReadArg>
{
    Rows() : ByKey(pair) {}
    char *getFileName() override { return rtlCopyText("census::rows"); }
    IOutputMetaData *queryDiskRecordSize() override { return pair; }
    void createSegmentMonitors(IIndexReadContext *filters) override { filterBy(pair, filters); }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        return pair.write(out).put(pair.read(row).getUInt(0)).put(pair.read(row).getUInt(1)).finish();
    }
};

// How many rows there are, and the sum of their amounts.
struct Total : ByKey<IHVundDiskAggregateArg>
{
    Total() : ByKey(pair) {}
    char *getFileName() override { return rtlCopyText("census::rows"); }
    IOutputMetaData *queryDiskRecordSize() override { return pair; }
    void createSegmentMonitors(IIndexReadContext *filters) override { filterBy(pair, filters); }
    size32_t clearAggregate(ARowBuilder &out) override { return rtlDefaultRow(out, pair); }
    void processRow(ARowBuilder &out, const void *row) override { add(out, 1, pair.read(row).getUInt(1)); }
    size32_t mergeAggregate(ARowBuilder &out, const void *part) override
    {
        return add(out, pair.read(part).getUInt(0), pair.read(part).getUInt(1));
    }
    size32_t add(ARowBuilder &out, uint64_t count, uint64_t sum)
    {
        const uint64_t counted = pair.read(out.row()).getUInt(0), summed = pair.read(out.row()).getUInt(1);
        return pair.write(out).put(counted + count).put(summed + sum).finish();
    }
    bool processedAny() override { return true; }
};

struct Names : ByKey<IHVundIndexReadArg>
{
    Names() : ByKey(indexed) {}
    unsigned getFlags() override { return VIRnewfilters; }
    char *getFileName() override { return rtlCopyText("census::names"); }
    IOutputMetaData *queryDiskRecordSize() override { return indexed; }
    void createSegmentMonitors(IIndexReadContext *filters) override { filterBy(indexed, filters); }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const RtlDynRow from = indexed.read(row);
        return indexed.write(out).put(from.getUInt(0)).put(from.getText(1)).put(from.getUInt(2)).finish();
    }
    size32_t mapOutputToInput(ARowBuilder &, const void *, unsigned) override { return 0; }
};

template <RtlFieldOrder *order, const RowFormat *format> struct Sort : CVundArgOf<IHVundSortArg>
{
    Sort() : CVundArgOf(*format) {}
    ICompare *queryRowCompare() override { return order; }
};
struct SortRows : Sort<&byAmount, &pair>
{
};
struct SortNames : Sort<&byName, &indexed>
{
};

QUIRN_HELPER(2, Rows)
QUIRN_HELPER(3, SortRows)
QUIRN_RESULT(4, 0, "Rows", pair)
QUIRN_HELPER(5, Total)
QUIRN_RESULT(6, 1, "Total", pair)
QUIRN_HELPER(7, Names)
QUIRN_HELPER(8, SortNames)
QUIRN_RESULT(9, 2, "Names", indexed)
QUIRN_PROCESS("graph1")
