// Reads a file and an index that are spread over the channels: what has the request's `key`, in order.
#include <querylib.h>

static const RowFormat pair("unsigned4 key; unsigned4 amount");
static const RowFormat indexed("bigunsigned4 key; payload: string name; bigunsigned8 place @fileposition");

template <class Read> struct ByKey : Read
{
    ByKey(const char *file, IOutputMetaData *format) : Read(file, format, format) { this->fromRequest("key", key); }
    void choose(Conditions &conditions) override { conditions.equals("key", key); }
    int64_t key = 0;
};

// How many rows there are, and the sum of their amounts.
struct Total : ByKey<CReadOf<IHVundDiskAggregateArg>>
{
    Total() : ByKey("census::rows", pair) {}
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

QUIRN_HELPER(2, ByKey<DiskRead>("census::rows", pair))
QUIRN_HELPER(3, Sort(pair, "amount"))
QUIRN_RESULT(4, 0, "Rows", pair)
QUIRN_HELPER(5, Total)
QUIRN_RESULT(6, 1, "Total", pair)
QUIRN_HELPER(7, ByKey<IndexRead>("census::names", indexed))
QUIRN_HELPER(8, Sort(indexed, "name"))
QUIRN_RESULT(9, 2, "Names", indexed)
QUIRN_PROCESS("graph1")
