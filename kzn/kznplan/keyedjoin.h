#pragma once

#include "platform/core/types.h"
#include "platform/runtime/activities/fetch.h"

#include <algorithm>
#include <climits>

/// Comes before every row of a keyed join, in requests, in replies and within the server. It is packed because rows may
/// be at any address.
struct __attribute__((packed)) KeyedJoinHeader
{
    static constexpr uint16_t noPart = 0xFFFF;

    uint64_t fpos;      // position of the record to which the key refers; at the end of a lookup, the number of
                        // candidate keys
    uint64_t thisGroup; // identifies the left row for the server. Agents return it unchanged
    uint16_t partNo;    // part of the index; noPart: the end of a lookup, or a fetch without a match, and no row
                        // follows

    bool isEnd() const { return partNo == noPart; }
    static const KeyedJoinHeader &of(const void *row) { return *static_cast<const KeyedJoinHeader *>(row); }
};
static_assert(sizeof(KeyedJoinHeader) == 18);

/// Begins what the server asks about a left row, after the part and the file.
struct __attribute__((packed)) KeyedJoinQuestion
{
    uint16_t numFiles; // how many files to search, from that one on
    uint64_t group;    // see KeyedJoinHeader::thisGroup
};

/// Counts the keys that were found for a left row so far.
struct KeyedJoinCount
{
    unsigned candidates = 0; // all keys that its filter has found
    unsigned matches = 0;    // the keys that also met the join's condition
};

/// Limits the keys that matter for a left row, as the helper wants it in a run. 0 means no limit.
struct KeyedJoinLimits
{
    KeyedJoinLimits() = default;
    explicit KeyedJoinLimits(IHVundKeyedJoinArg &helper); // the helper must have been started
    bool wantsKey(const KeyedJoinCount &found) const      // returns whether another key is wanted
    {
        return candidates ? found.candidates <= candidates : wantsRow(found);
    }
    // the row itself, not only the key
    bool wantsRow(const KeyedJoinCount &found) const { return !matches || found.matches < matches; }
    unsigned mostRows(const KeyedJoinCount &found) const // rows that are wanted in any case; may be 0
    {
        const uint64_t byKeys = candidates ? candidates + uint64_t(1) - found.candidates : UINT_MAX;
        return unsigned(std::min<uint64_t>({byKeys, matches ? matches - found.matches : UINT_MAX, UINT_MAX}));
    }

    unsigned candidates = 0;    // if there are more, the matches are dropped,
    bool failsWithMore = false; // or the query fails
    unsigned kept = 0;          // matches that the join uses
    unsigned matches = 0;       // matches that it has to see for that
};

/// With one of these flags, the index is only known during a run.
constexpr unsigned varIndexFlags = JFvarindexfilename | JFdynamicindexfilename | JFindexfromactivity;
