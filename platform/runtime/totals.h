#pragma once

// Counts, sums and the like of rows, for helpers that aggregate.

#include "platform/runtime/order.h"
#include "platform/runtime/rowcopier.h"

// Fills rows of the format `totals`. They have the key fields, by the names that these have in the counted rows. `made`
// says what some of the others are: "oldest = highest age, youngest = lowest age, mean = ages / people", where `ages`
// and `people` are fields of the totals, too. Each field left is the sum of the rows' field of its name, or their
// number if they have none.
//
// Sums are exact, but for those that are reals: a field without room for the digits of what it sums is refused, and one
// that becomes too large fails with 3109.
class RtlTotals
{
public:
    RtlTotals(const RtlRecord &rows, const char *key, const RtlRecord &totals, const char *made = "");

    size32_t addFirst(ARowBuilder &out, const void *row) const; // makes the total's row
    size32_t add(ARowBuilder &total, const void *row) const;
    size32_t merge(ARowBuilder &total, const void *partial) const; // totals of other rows with the same key

    // Hash and compare a row with a total, and two totals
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
    struct Field // of the totals
    {
        Way way = Way::counted;
        unsigned source = NotFound;  // of the rows; divided: of the totals
        unsigned divisor = NotFound; // of the totals
    };
    // Counts, sums or compares whole numbers without a sign, as most are. False: there is no room for the result.
    using Add = bool (*)(byte *total, const byte *more);
    struct Gathered // a field of the totals that each row adds to
    {
        const RtlField *total, *source; // source: of the rows; null where these are counted
        Way way;
        bool isSameType;
        Add add;           // null: `gatherOther` does it
        size32_t to, from; // where both are, for `add`
    };
    struct Quotient // all of the totals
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
    RtlRowCopier firstTotal; // empty: copies cannot make it
    bool mayCutKeys = false;
    RtlFieldOrder rowsAndTotals, totalsAlone;
    const RtlRecord &rows, &totals;
};
