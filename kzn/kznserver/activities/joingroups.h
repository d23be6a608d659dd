#pragma once

#include "kzn/kznplan/keyedjoin.h"
#include "platform/rowmem/row.h"
#include "platform/threads/lock.h"

#include <deque>
#include <memory>
#include <vector>

/// A left row of a keyed join, with the matches that were found for it.
struct LookedUpRow
{
    const void *left = nullptr;           // owned by the lookup; null marks the end of a group of the input
    const void *const *matches = nullptr; // each after its header, in the order of the index
    size_t numMatches = 0;
    uint64_t candidates = 0; // number of keys that were looked at
};

/// Keeps the left rows of a keyed join in their order, while their matches arrive.
///
/// One thread looks rows up and adds them. The consumer takes the first row when it has all its answers. Answers of
/// agents arrive in between, and name their row by a token. No token is used twice. An answer fails the query if its
/// token names a row that awaits no answer.
class JoinGroups
{
public:
    void reset(); // frees what a run has left over

    // Called by the thread that reads the input
    uint64_t queryNextToken() const { return toToken(next); } // token of the group that is added next
    /// Adds a left row with the matches that are known already. Returns true if no other group is before it.
    bool add(quirnmem::OwnedRow left, unsigned pending, quirnmem::RowArray &matches, uint64_t candidates);
    bool addEnd(); // adds the end of a group of the input

    // Called by the thread that has an answer
    /// Takes the matches that a lookup has found. Returns true if the first group is complete now.
    bool endLookup(uint64_t token, uint64_t candidates, quirnmem::RowArray &matches);
    /// Call this for a key that leads to a record: the group then awaits one more answer. Changes the header of the key
    /// to the header of the request. Returns a new reference to the left row.
    quirnmem::OwnedRow expectRecord(KeyedJoinHeader &key);

    // Called by the consumer
    /// Returns the first group, or null if it still awaits an answer. The group is valid until you call this again with
    /// isLastDone set.
    LookedUpRow *queryComplete(bool isLastDone);
    bool hasNext() const { return numDone + 1 < complete.size(); } // whether another group is ready after the last one
    bool isEmpty();

private:
    struct Group : LookedUpRow
    {
        quirnmem::OwnedRow ownLeft;
        quirnmem::RowArray rows; // its matches, in the order in which they arrived
        unsigned pending = 0;    // number of answers that are awaited
        unsigned fetches = 0;    // number of records that were asked for

        void clear();
        void sortRows();
    };

    // The low bits of a token are the number of a record within its group.
    static constexpr unsigned bitsOfRecord = 24;
    static uint64_t toToken(uint64_t number) { return number << bitsOfRecord; }
    Group &find(uint64_t token) NEEDS_LOCK(crit);
    void takeComplete();

    // Used by the consumer only: groups that it has taken together
    std::vector<std::unique_ptr<Group>> complete;
    size_t numDone = 0; // number of these groups that the consumer is done with

    Mutex crit;
    std::deque<std::unique_ptr<Group>> groups GUARDED_BY(crit);
    std::vector<std::unique_ptr<Group>> unused GUARDED_BY(crit); // empty groups, kept for later rows
    /// Number of the next group. Groups that exist have the numbers before it. Only the thread that reads the input
    /// changes it.
    uint64_t next = 1;
};
