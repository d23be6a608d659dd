#pragma once

// Helpers that count and sum rows. Part of querylib.h.
//
// The format of the totals says what is made. With "string country; unsigned4 inhabitants; unsigned4 towns" and the key
// "country", rows that have the fields `country` and `inhabitants` are summed by the one, and counted as `towns`. Other
// fields are named in a text behind it: "largest = highest inhabitants, mean = inhabitants / towns".

#include "platform/loader/queryfiles.h"
#include "platform/runtime/totals.h"

template <class Base> class CTotalsOf : public Base
{
public:
    template <class... Arguments>
    CTotalsOf(IOutputMetaData *rows, const char *key, IOutputMetaData *totals, const char *made, Arguments... arguments)
        : Base(arguments..., totals), totals_(*rows->queryTypeInfo(), key, *totals->queryTypeInfo(), made)
    {
    }
    size32_t clearAggregate(ARowBuilder &out) override { return rtlDefaultRow(out, this->queryOutputMeta()); }
    size32_t processFirst(ARowBuilder &out, const void *row) override { return totals_.addFirst(out, row); }
    size32_t processNext(ARowBuilder &out, const void *row) override { return totals_.add(out, row); }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override { return totals_.merge(out, partial); }

protected:
    RtlTotals totals_;
};

template <class Base> class CTotalsByKeyOf : public CTotalsOf<Base>
{
public:
    using CTotalsOf<Base>::CTotalsOf;
    IHash *queryHash() override { return &this->totals_.queryRowOrder(); }
    ICompare *queryRowGroupCompare() override { return &this->totals_.queryRowOrder(); }
    IHash *queryGroupHash() override { return &this->totals_.queryTotalOrder(); }
    ICompare *queryGroupCompare() override { return &this->totals_.queryTotalOrder(); }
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
        : CTotalsByKeyOf(stored, key, totals, made, file, stored)
    {
    }
};
