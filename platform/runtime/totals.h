#pragma once

// Counts and sums of rows, for helpers that aggregate.

#include "platform/runtime/order.h"
#include "platform/runtime/rowcopier.h"

// Fills rows of the format `totals`. They have the key fields, by the names that these have in the counted rows. Each
// other field is the sum of the rows' field of its name, or their number if they have none. A sum that its field cannot
// hold fails with 3109.
class RtlTotals
{
public:
    RtlTotals(const RtlRecord &rows, const char *key, const RtlRecord &totals);

    size32_t addFirst(ARowBuilder &out, const void *row) const; // makes the total's row
    size32_t add(ARowBuilder &total, const void *row) const;
    size32_t merge(ARowBuilder &total, const void *partial) const; // totals of other rows with the same key

    // Hash and compare a row with a total, and two totals
    RtlFieldOrder &queryRowOrder() { return rowsAndTotals; }
    RtlFieldOrder &queryTotalOrder() { return totalsAlone; }

private:
    struct Sum
    {
        unsigned field, added; // NotFound: the rows are counted
    };
    void planFirst();

    std::vector<unsigned> sources; // of each field of the totals, the one in the rows; NotFound: they are counted
    RtlRowCopier firstTotal;       // empty: copies cannot make it
    bool mayCutKeys = false;
    RtlFieldOrder rowsAndTotals, totalsAlone;
    const RtlRecord &rows, &totals;
    std::vector<Sum> sums;
};
