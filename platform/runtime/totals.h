#pragma once

// Computes counts, sums and other totals of rows, for helpers that aggregate.

#include "platform/runtime/order.h"
#include "platform/runtime/rowcopier.h"

// Fills rows of the format `totals`. Its key fields have the same names in the counted rows. `made` tells how some of
// the other fields are computed: "people = rows, oldest = highest age, youngest = lowest age, mean = ages / people".
// Here, `ages` and `people` are fields of the totals, too, and "rows" counts the rows. Each remaining field is the sum
// of the rows' field of the same name. If the rows have no such field, it is the number of rows, too. The helpers for
// authors refuse such a name, but published queries may still have some.
//
// Sums are exact, except for reals. A field that is too short for the digits that it has to sum is refused. If a sum
// becomes too large, it fails with 3109.
class RtlTotals
{
public:
    RtlTotals(const RtlRecord &rows, const char *key, const RtlRecord &totals, const char *made = "");

    size32_t addFirst(ARowBuilder &out, const void *row) const; // makes the row of the totals
    size32_t add(ARowBuilder &total, const void *row) const; // the engine computes quotients when all rows were added
    size32_t merge(ARowBuilder &total, const void *partial) const; // adds totals of other rows with the same key

    // Hash and compare a row with a total, or two totals.
    RtlFieldOrder &queryRowOrder() { return rowsAndTotals; }
    RtlFieldOrder &queryTotalOrder() { return totalsAlone; }

private:
    enum class Way : byte
    {
        key,
        counted,
        summed,
        lowest,
        highest,
        divided
    };
    struct Field // a field of the totals
    {
        Way way = Way::counted;
        unsigned source = NotFound;  // a field of the rows; for `divided`, a field of the totals
        unsigned divisor = NotFound; // a field of the totals
    };
    // Counts, sums or compares unsigned integers, the most common case. Returns false if there is no room for the
    // result.
    using Add = bool (*)(byte *total, const byte *more);
    struct Gathered // a field of the totals that each row adds to
    {
        const RtlField *total, *source; // `source` is a field of the rows, or null if they are counted
        Way way;
        bool isSameType;
        Add add;           // null: `gatherOther` has to do it
        size32_t to, from; // the offsets of both fields, for `add`; NotFound: they depend on the row
    };
    struct Quotient // all three are fields of the totals
    {
        const RtlField *total, *dividend, *divisor;
    };
    void readMade(const char *made);
    void check(unsigned field) const;
    void planFirst();
    void planOthers();
    static Add findAdd(Way, const RtlField &total, const RtlField *source);
    void gatherOther(const Gathered &, byte *total, const byte *row) const;
    static void gather(const Gathered &, byte *total, const RtlFieldType &, const byte *more);
    void divide(byte *total) const;

    std::vector<Field> fields;
    std::vector<Gathered> gathered;
    std::vector<Quotient> quotients;
    RtlRowCopier firstTotal; // empty: the first total cannot be made by copying
    bool mayCutKeys = false;
    RtlFieldOrder rowsAndTotals, totalsAlone;
    const RtlRecord &rows, &totals;
};
