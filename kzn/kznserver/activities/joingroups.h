#pragma once

#include "kzn/kznplan/keyedjoin.h"
#include "platform/rowmem/row.h"
#include "platform/threads/lock.h"

#include <deque>
#include <memory>
#include <vector>

/// A left row of a keyed join with what was found for it.
struct LookedUpRow
{
    const void *left = nullptr;           // of who looked it up; null: here a group of the input ends
    const void *const *matches = nullptr; // each behind its header, in the order of the index
    size_t numMatches = 0;
    uint64_t candidates = 0; // keys that were looked at
};

/// The left rows of a keyed join, in their order, while their matches arrive.
///
/// One thread looks rows up and adds them; the consumer takes the first one as soon as nothing more is awaited for it.
/// Answers of agents come in between and name a row by a token. None is used twice: one that is not wanted any more, or
/// was never sent, finds nothing and fails the query.
class JoinGroups
{
public:
    void reset(); // frees what a run has left

    // By the thread that reads the input
    uint64_t queryNextToken() const { return toToken(next); } // of the group that is added next
    /// With what is known already. True: no other group is before it.
    bool add(quirnmem::OwnedRow left, unsigned pending, quirnmem::RowArray &matches, uint64_t candidates);
    bool addEnd(); // of a group of the input

    // By whoever has an answer
    /// Takes the matches that the lookup has found. True: the first group is complete now.
    bool endLookup(uint64_t token, uint64_t candidates, quirnmem::RowArray &matches);
    /// For a key that leads to a record: one more answer is awaited. Its header becomes that of the request. Returns
    /// the left row, a new reference.
    quirnmem::OwnedRow expectRecord(KeyedJoinHeader &key);

    // By the consumer
    /// The first group, unless something is awaited for it. Stays until the next call that says it is done.
    LookedUpRow *queryComplete(bool isLastDone);
    bool isEmpty();

private:
    struct Group : LookedUpRow
    {
        quirnmem::OwnedRow ownLeft;
        quirnmem::RowArray rows; // its matches as they came
        unsigned pending = 0;    // answers that are awaited
        unsigned fetches = 0;    // records that were asked for

        void clear();
        void sortRows();
    };

    // Of the low bits, records have their number within the group.
    static constexpr unsigned bitsOfRecord = 24;
    static uint64_t toToken(uint64_t number) { return number << bitsOfRecord; }
    Group &find(uint64_t token) NEEDS_LOCK(crit);
    void takeComplete();

    // The consumer's: several groups that it took at once
    std::vector<std::unique_ptr<Group>> complete;
    size_t numDone = 0; // of these

    Mutex crit;
    std::deque<std::unique_ptr<Group>> groups GUARDED_BY(crit);
    std::vector<std::unique_ptr<Group>> unused GUARDED_BY(crit); // cleared ones, for later rows
    uint64_t next = 1; // number of the next group; those that are there go before it. Changed by the input's thread
};
