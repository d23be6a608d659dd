#pragma once

// Helpers that count and sum rows. Part of querylib.h.
//
// The format of the totals says what is made. With "string country; unsigned4 inhabitants; unsigned4 towns" and the key
// "country", rows that have the fields `country` and `inhabitants` are summed by the one, and counted as `towns`. Other
// fields are named in a text behind it: "largest = highest inhabitants, mean = inhabitants / towns".

#include "platform/loader/queryfiles.h"
#include "platform/runtime/totals.h"

#include <atomic>
#include <memory>
#include <string>

// The totals of one helper. They are planned once for all runs of the query, as they depend on formats and texts alone:
// a library keeps the plans that it has made until it is unloaded, and requests side by side find them without a lock.
class PlannedTotals
{
public:
    PlannedTotals(IOutputMetaData *rows, const char *key, IOutputMetaData *totals, const char *made)
    {
        constexpr unsigned mostKept = 64; // a helper could make its texts or formats anew for each request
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
    struct Plan // keeps both formats, so that no others come to lie where they are
    {
        Plan(IOutputMetaData *rows, const char *key, IOutputMetaData *totals, const char *made)
            : rows(rows), totals(totals), key(key), made(made),
              how(*rows->queryTypeInfo(), key, *totals->queryTypeInfo(), made)
        {
        }
        const Linked<IOutputMetaData> rows, totals;
        const std::string key, made;
        RtlTotals how;
        Plan *older = nullptr;
    };
    struct Kept // only added to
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

template <class Base> class CTotalsOf : public Base
{
public:
    template <class... Arguments>
    CTotalsOf(IOutputMetaData *rows, const char *key, IOutputMetaData *totals, const char *made, Arguments... arguments)
        : Base(arguments..., totals), totals_(rows, key, totals, made)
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

class Totals : public CTotalsOf<CVundArgOf<IHVundAggregateArg>> // aggregate: of all rows
{
public:
    Totals(IOutputMetaData *rows, IOutputMetaData *totals, const char *made = "") : CTotalsOf(rows, "", totals, made) {}
};

class TotalsBy : public CTotalsByKeyOf<CVundArgOf<IHVundHashAggregateArg>> // hashaggregate
{
public:
    TotalsBy(IOutputMetaData *rows, const char *key, IOutputMetaData *totals, const char *made = "")
        : CTotalsByKeyOf(rows, key, totals, made)
    {
    }
};

class IndexTotals : public CTotalsByKeyOf<CReadOf<IHVundIndexGroupAggregateArg>> // indexgroupaggregate: without a row
{                                                                                // for each that it reads
public:
    IndexTotals(const char *file, IOutputMetaData *stored, const char *key, IOutputMetaData *totals,
                const char *made = "")
        : CTotalsByKeyOf(rtlDiskForm(stored), key, totals, made, file, stored)
    {
    }
};
