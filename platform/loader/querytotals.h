#pragma once

// Helpers that count and sum rows. This file is part of querylib.h.
//
// The format of the totals says what is computed. For example, take "string country; unsigned4 inhabitants; unsigned4
// towns", the key "country", and rows that have the fields `country` and `inhabitants`. Then `inhabitants` is the sum
// of that field for each country, and `towns` is the number of rows, as the rows have no such field. For anything else,
// add a text: "largest = highest inhabitants, mean = inhabitants / towns".

#include "platform/loader/queryfiles.h"
#include "platform/runtime/totals.h"

#include <atomic>
#include <memory>
#include <string>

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
              how(*rows->queryTypeInfo(), key, *totals->queryTypeInfo(), made)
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
