#pragma once

#include "platform/core/types.h"
#include "platform/runtime/activities/fetch.h"

#include <algorithm>
#include <climits>

/// Stands in front of every row of a keyed join, in requests, in replies and within the server. Rows lie anywhere, so
/// this is packed.
struct __attribute__((packed)) KeyedJoinHeader
{
    static constexpr uint16_t noPart = 0xFFFF;

    uint64_t fpos;      // of the record that the key leads to; in the end of a lookup: how many keys were candidates
    uint64_t thisGroup; // names the left row to the server. Agents return it as it came
    uint16_t partNo;    // of the index; noPart: a lookup has ended, or a fetch without a match, and nothing follows

    bool isEnd() const { return partNo == noPart; }
    static const KeyedJoinHeader &of(const void *row) { return *static_cast<const KeyedJoinHeader *>(row); }
};
static_assert(sizeof(KeyedJoinHeader) == 18);

/// The keys of a left row so far.
struct KeyedJoinCount
{
    unsigned candidates = 0; // all that its filter has found
    unsigned matches = 0;    // those that the join's condition kept
};

/// Which keys of a left row matter. 0: no limit.
struct KeyedJoinLimits
{
    KeyedJoinLimits() = default;
    explicit KeyedJoinLimits(IHVundKeyedJoinArg &helper); // which was started
    bool wantsKey(const KeyedJoinCount &found) const      // one more
    {
        return candidates ? found.candidates <= candidates : wantsRow(found);
    }
    bool wantsRow(const KeyedJoinCount &found) const { return !matches || found.matches < matches; } // not only the key
    unsigned mostRows(const KeyedJoinCount &found) const // that are wanted in any case; 0: none is
    {
        const uint64_t byKeys = candidates ? candidates + uint64_t(1) - found.candidates : UINT_MAX;
        return unsigned(std::min<uint64_t>({byKeys, matches ? matches - found.matches : UINT_MAX, UINT_MAX}));
    }

    unsigned candidates = 0; // with more, the matches are dropped or the query fails
    unsigned matches = 0;
};

/// Only a run knows the index.
constexpr unsigned varIndexFlags = JFvarindexfilename | JFdynamicindexfilename | JFindexfromactivity;
