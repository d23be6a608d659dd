#include "kzn/kznserver/activities/joingroups.h"
#include "kzn/kzn/errors.h"

#include <algorithm>

void JoinGroups::Group::sortRows()
{
    auto isBefore = [](const void *left, const void *right) {
        const KeyedJoinHeader &a = KeyedJoinHeader::of(left), &b = KeyedJoinHeader::of(right);
        return a.partNo != b.partNo ? a.partNo < b.partNo : a.thisGroup < b.thisGroup;
    };
    if (!std::is_sorted(rows.begin(), rows.end(), isBefore))
        std::stable_sort(rows.begin(), rows.end(), isBefore);
}

void JoinGroups::reset()
{
    std::lock_guard<std::mutex> block(crit);
    groups.clear();
}

bool JoinGroups::add(quirnmem::OwnedRow left, unsigned pending, quirnmem::RowArray &matches, uint64_t candidates)
{
    std::lock_guard<std::mutex> block(crit);
    ++next;
    Group &group = groups.emplace_back();
    group.left = std::move(left);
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
    const uint64_t back = next - (token >> bitsOfRecord);
    if (!back || back > groups.size() || !groups[groups.size() - back].pending)
        throwErrorf(errorInternal, "An agent answered for a row that is not being joined");
    return groups[groups.size() - back];
}

void JoinGroups::addMatch(const void *takenRow)
{
    quirnmem::OwnedRow row(takenRow);
    std::lock_guard<std::mutex> block(crit);
    find(KeyedJoinHeader::of(row.get()).thisGroup).rows.append(row.get());
    (void)row.detach();
}

bool JoinGroups::endLookup(uint64_t token, uint64_t candidates)
{
    std::lock_guard<std::mutex> block(crit);
    Group &group = find(token);
    group.candidates += candidates;
    return !--group.pending && &group == &groups.front();
}

quirnmem::OwnedRow JoinGroups::expectRecord(KeyedJoinHeader &key)
{
    constexpr unsigned lastRecord = (1u << bitsOfRecord) - 1; // those behind it stay as they come
    std::lock_guard<std::mutex> block(crit);
    Group &group = find(key.thisGroup);
    ++group.pending;
    key.thisGroup += std::min(group.fetches++, lastRecord);
    return quirnmem::OwnedRow(group.left.getLink());
}

JoinGroups::Group *JoinGroups::queryComplete(bool isLastDone)
{
    std::lock_guard<std::mutex> block(crit);
    if (isLastDone)
        groups.pop_front();
    return groups.empty() || groups.front().pending ? nullptr : &groups.front();
}

bool JoinGroups::isEmpty()
{
    std::lock_guard<std::mutex> block(crit);
    return groups.empty();
}
