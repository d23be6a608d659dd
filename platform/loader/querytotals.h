#pragma once

// Helpers that count and sum rows. This file is part of querylib.h.
//
// A field of the totals is the sum of the rows' field with the same name, and a field `rows` is the number of rows. For
// anything else, add a text: "towns = rows, largest = highest inhabitants, mean = inhabitants / towns".

#include "platform/loader/queryfiles.h"
#include "platform/runtime/totals.h"

#include <atomic>
#include <memory>
#include <string>

// Returns `made` without its counts of rows, which RtlTotals does not need: it takes each name for a count that the
// rows lack. So this function refuses all other names that they lack. Somebody has misspelt or renamed them.
inline std::string rtlWithoutCounts(const RtlRecord &rows, std::string_view key, const RtlRecord &totals,
                                    std::string_view made)
{
    std::string others;
    std::vector<unsigned> explained;
    for (std::string_view name = takeItem(key, ','); !name.empty(); name = takeItem(key, ','))
        explained.push_back(totals.findField(name));
    for (std::string_view one = takeItem(made, ','); !one.empty(); one = takeItem(made, ',')) {
        std::string_view how = one;
        const std::string_view name = takeItem(how, '=');
        explained.push_back(totals.findField(name));
        if (takeItem(how, '=') != "rows" || explained.back() == NotFound || rows.findField(name) != NotFound)
            others.append(one).append(",");
    }
    explained.push_back(totals.findField("rows"));
    for (unsigned i = 0; i < totals.countFields(); ++i)
        if (const char *name = totals.nameOf(i);
            rows.findField(name) == NotFound && std::find(explained.begin(), explained.end(), i) == explained.end())
            throwErrorf(
                MSGAUD_user, RtlErrBadLayout,
                "Totals: there is no field %s in \"%s\". Give it the name of the field that it sums. Only if it "
                "is the number of rows, write \"%s = rows\"",
                name, rows.queryLayout(), name);
    return others;
}

// The totals of one helper. They depend only on formats and texts, so they are planned once for all runs of the query.
// A library keeps its plans until it is unloaded, and parallel requests find them without a lock.
class PlannedTotals
{
public:
    PlannedTotals(IOutputMetaData *rows, const char *key, IOutputMetaData *totals, const char *made)
    {
        constexpr unsigned mostKept = 64; // a helper could make new texts or formats for each request
        static Kept kept;
        unsigned number = 0;
        for (plan = kept.newest; plan; plan = plan->older, ++number)
            if (plan->rows.get() == rows && plan->totals.get() == totals && plan->key == key && plan->made == made)
                return;
        auto own = std::make_unique<Plan>(rows, key, totals, made);
        plan = own.get();
        if (number >= mostKept) {
            unkept = std::move(own);
            return;
        }
        plan->older = kept.newest;
        while (!kept.newest.compare_exchange_weak(plan->older, plan)) {
        }
        own.release();
    }
    RtlTotals *operator->() const { return &plan->how; }

private:
    struct Plan // keeps both formats alive, so that no other format can get their addresses
    {
        Plan(IOutputMetaData *rows, const char *key, IOutputMetaData *totals, const char *made)
            : rows(rows), totals(totals), key(key), made(made),
              how(*rows->queryTypeInfo(), key, *totals->queryTypeInfo(),
                  rtlWithoutCounts(*rows->queryTypeInfo(), key, *totals->queryTypeInfo(), made).c_str())
        {
        }
        const Linked<IOutputMetaData> rows, totals;
        const std::string key, made;
        RtlTotals how;
        Plan *older = nullptr;
    };
    struct Kept // plans are only added, never removed
    {
        ~Kept()
        {
            for (Plan *plan = newest; plan;)
                delete std::exchange(plan, plan->older);
        }
        std::atomic<Plan *> newest{nullptr};
    };
    Plan *plan;
    std::unique_ptr<Plan> unkept;
};

template <class Base> class CTotalsOf : public Base, public Reads
{
public:
    template <class... Arguments>
    CTotalsOf(IOutputMetaData *rows, const char *key, IOutputMetaData *totals, const char *made, Arguments... arguments)
        : Base(arguments..., totals), Reads(rows), totals_(rows, key, totals, made)
    {
    }
    size32_t clearAggregate(ARowBuilder &out) override { return rtlDefaultRow(out, this->queryOutputMeta()); }
    size32_t processFirst(ARowBuilder &out, const void *row) override { return totals_->addFirst(out, row); }
    size32_t processNext(ARowBuilder &out, const void *row) override { return totals_->add(out, row); }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override { return totals_->merge(out, partial); }

protected:
    const PlannedTotals totals_;
};

template <class Base> class CTotalsByKeyOf : public CTotalsOf<Base>
{
public:
    using CTotalsOf<Base>::CTotalsOf;
    IHash *queryHash() override { return &this->totals_->queryRowOrder(); }
    ICompare *queryRowGroupCompare() override { return &this->totals_->queryRowOrder(); }
    IHash *queryGroupHash() override { return &this->totals_->queryTotalOrder(); }
    ICompare *queryGroupCompare() override { return &this->totals_->queryTotalOrder(); }
};

class Totals : public CTotalsOf<CVundArgOf<IHVundAggregateArg>> // aggregate: totals of all rows
{
public:
    explicit Totals(GivenFormat totals, const char *made = "") : Totals(formatOfInput(), totals, made) {}
    Totals(IOutputMetaData *rows, IOutputMetaData *totals, const char *made = "") : CTotalsOf(rows, "", totals, made) {}
};

class TotalsBy : public CTotalsByKeyOf<CVundArgOf<IHVundHashAggregateArg>> // hashaggregate: totals for each key
{
public:
    TotalsBy(const char *key, GivenFormat totals, const char *made = "") : TotalsBy(formatOfInput(), key, totals, made)
    {
    }
    TotalsBy(IOutputMetaData *rows, const char *key, IOutputMetaData *totals, const char *made = "")
        : CTotalsByKeyOf(rows, key, totals, made)
    {
    }
};

// indexgroupaggregate: computes the totals where the index is read, without making a row for each one that it reads.
class IndexTotals : public CTotalsByKeyOf<CReadOf<IHVundIndexGroupAggregateArg>>
{
public:
    IndexTotals(const char *file, IOutputMetaData *stored, const char *key, IOutputMetaData *totals,
                const char *made = "")
        : CTotalsByKeyOf(rtlDiskForm(stored), key, totals, made, file, stored)
    {
    }
};
