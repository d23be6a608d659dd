/*
 * Lets answers arrive in any order, yet hands the rows out in the order in which they were added.
 * add queues a group, expectRecord and endLookup raise and lower its count of awaited answers, and
 * queryComplete moves finished groups from the front of the queue into a batch that needs no lock.
 * For a key that leads to a record, expectRecord has to run before the endLookup of that key's
 * lookup, or the count could reach zero too early.
 */
#include "kzn/kznserver/activities/joingroups.h"
#include "kzn/kzn/errors.h"

#include <algorithm>

void JoinGroups::Group::clear()
{
    left = nullptr;
    ownLeft.clear();
    rows.clear();
    candidates = 0;
    pending = fetches = 0;
}

/// Sorts the matches into the order of the index: by parts, and within a part in the order of the keys.
void JoinGroups::Group::sortRows()
{
    auto isBefore = [](const void *left, const void *right) {
        const KeyedJoinHeader &a = KeyedJoinHeader::of(left), &b = KeyedJoinHeader::of(right);
        return a.partNo != b.partNo ? a.partNo < b.partNo : a.thisGroup < b.thisGroup;
    };
    if (!std::is_sorted(rows.begin(), rows.end(), isBefore))
        std::stable_sort(rows.begin(), rows.end(), isBefore);
    matches = rows.begin();
    numMatches = rows.length();
}

void JoinGroups::reset()
{
    // The counter next is not set back, so a token from an earlier run lies before all queued
    // groups and find refuses it.
    LockScope block(crit);
    groups.clear();
    complete.clear();
    numDone = 0;
}

bool JoinGroups::add(quirnmem::OwnedRow left, unsigned pending, quirnmem::RowArray &matches, uint64_t candidates)
{
    LockScope block(crit);
    if (unused.empty())
        unused.push_back(std::make_unique<Group>());
    groups.push_back(std::move(unused.back()));
    unused.pop_back();
    ++next;
    Group &group = *groups.back();
    group.ownLeft = std::move(left);
    group.left = group.ownLeft.get();
    group.rows.swap(matches);
    group.candidates = candidates;
    group.pending = pending;
    return groups.size() == 1;
}

bool JoinGroups::addEnd()
{
    quirnmem::RowArray none;
    return add({}, 0, none, 0);
}

JoinGroups::Group &JoinGroups::find(uint64_t token)
{
    // Counts back from the end of the queue: with next 8 and groups 5, 6 and 7 queued, a token of
    // group 6 gives back 2 and index 1. A number above next wraps to a huge value, which the size
    // check refuses.
    const uint64_t back = next - (token >> bitsOfRecord);
    if (!back || back > groups.size() || !groups[groups.size() - back]->pending)
        throwErrorf(errorInternal, "An agent answered for a row that is not being joined");
    return *groups[groups.size() - back];
}

bool JoinGroups::endLookup(uint64_t token, uint64_t candidates, quirnmem::RowArray &matches)
{
    LockScope block(crit);
    Group &group = find(token);
    // After the swap matches is empty, so the loop below has nothing left to move.
    if (!group.rows.length())
        group.rows.swap(matches);
    group.rows.ensure(group.rows.length() + matches.length());
    while (matches.length())
        group.rows.append(matches.takeFirst());
    group.candidates += candidates;
    return !--group.pending && &group == groups.front().get();
}

quirnmem::OwnedRow JoinGroups::expectRecord(KeyedJoinHeader &key)
{
    // Records with higher numbers keep the order in which they arrive.
    constexpr unsigned lastRecord = (1u << bitsOfRecord) - 1;
    LockScope block(crit);
    Group &group = find(key.thisGroup);
    ++group.pending;
    // The cap keeps the record number from carrying into the group number above it.
    key.thisGroup += std::min(group.fetches++, lastRecord);
    return quirnmem::OwnedRow(group.ownLeft.getLink());
}

LookedUpRow *JoinGroups::queryComplete(bool isLastDone)
{
    if (isLastDone)
        complete[numDone++]->clear();
    if (numDone == complete.size())
        takeComplete();
    if (complete.empty())
        return nullptr;
    complete[numDone]->sortRows();
    return complete[numDone].get();
}

/// Takes many groups at a time, because other threads need the lock for each row.
void JoinGroups::takeComplete()
{
    constexpr size_t most = 100, mostUnused = 5000;
    LockScope block(crit);
    for (std::unique_ptr<Group> &group : complete)
        if (unused.size() < mostUnused)
            unused.push_back(std::move(group));
    complete.clear();
    numDone = 0;
    // Stops at the first group that still awaits an answer, even if later ones are finished,
    // because that keeps the order.
    while (complete.size() < most && !groups.empty() && !groups.front()->pending) {
        complete.push_back(std::move(groups.front()));
        groups.pop_front();
    }
}

bool JoinGroups::isEmpty()
{
    LockScope block(crit);
    return groups.empty() && complete.empty();
}
