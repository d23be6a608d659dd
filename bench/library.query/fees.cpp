// Fees of each reader for the loans of the days `from` to `to`: the 20 highest.
#include "catalogue.h"
#include <cmath>

static const RowFormat cents("unsigned4 reader; int8 cents; unsigned4 loans"),
    sum("unsigned4 reader; decimal13_2 fees; unsigned4 loans");

struct Fees : CReadOf<IHVundIndexGroupAggregateArg>
{
    struct __attribute__((packed)) Sum // a row of `cents`
    {
        uint32_t reader;
        int64_t cents;
        uint32_t loans;
    };
    Fees() : CReadOf("library::loans_by_day", loansByDay, cents)
    {
        fromRequest("from", from);
        fromRequest("to", to);
    }
    void choose(Conditions &conditions) override { conditions.where("day", "'" + from + "'..'" + to + "'"); }
    IHash *queryHash() override { return &grouping.ofRows; }
    IHash *queryGroupHash() override { return &grouping.ofGroups; }
    ICompare *queryRowGroupCompare() override { return &grouping.ofBoth; }
    ICompare *queryGroupCompare() override { return &grouping.ofGroups; }
    size32_t clearAggregate(ARowBuilder &out) override { return rtlDefaultRow(out, cents); }
    size32_t add(ARowBuilder &out, Sum more)
    {
        Sum &sum = *reinterpret_cast<Sum *>(out.row());
        sum = {more.reader, sum.cents + more.cents, sum.loans + more.loans};
        return sizeof(Sum);
    }
    size32_t processNext(ARowBuilder &out, const void *row) override
    {
        RtlDynRow from = loansByDay.read(row);
        return add(out, {uint32_t(from.getUInt(1)), llround(from.getReal(2) * 100), 1});
    }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override
    {
        return add(out, *static_cast<const Sum *>(partial));
    }
    std::string from, to;
    Grouping grouping{loansByDay, "reader", cents};
};
struct InDecimals : CVundArgOf<IHVundProjectArg>
{
    InDecimals() : CVundArgOf(sum) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const Fees::Sum &from = *static_cast<const Fees::Sum *>(row);
        return sum.write(out).put(from.reader).put(double(from.cents) / 100).put(from.loans).finish();
    }
};

QUIRN_HELPER(2, Fees)
QUIRN_HELPER(3, Top(cents, "-cents, reader", 20))
QUIRN_HELPER(4, InDecimals)
QUIRN_RESULT(5, 0, "Fees", sum)
QUIRN_PROCESS("graph1")
