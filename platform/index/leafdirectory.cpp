#include "platform/index/leafdirectory.h"
#include "platform/index/search.h"
#include <algorithm>

namespace keyfile {

void LeafDirectory::build(const byte *branches, const FileTail &tail)
{
    const size_t nodeSize = tail.head.nodeSize, size = tail.root - tail.firstBranch;
    std::vector<byte> lowest(tail.keyedSize), key(tail.keyedSize);
    auto forEachBranch = [&](auto visit) { // of the first level
        for (size_t at = 0; at <= size && load<NodeHeader>(branches + at).level == 1;) {
            visit(BranchView(branches + at, tail), uint32_t((tail.firstBranch + at) / nodeSize));
            at += load<NodeHeader>(branches + at).span * nodeSize;
        }
    };
    size_t numLeaves = 0;
    forEachBranch([&](const BranchView &branch, uint32_t) {
        if (!numLeaves)
            branch.getKey(0, lowest.data());
        numLeaves += branch.count();
        branch.getKey(branch.count() - 1, key.data());
    });
    if (!numLeaves)
        return;
    prefix.assign(lowest.begin(), std::mismatch(lowest.begin(), lowest.end(), key.begin()).first);
    headSize = unsigned(std::min<size_t>(tail.keyedSize - prefix.size(), 8));
    isWhole = prefix.size() + headSize == tail.keyedSize;

    leaves.reserve(numLeaves);
    forEachBranch([&](const BranchView &branch, uint32_t number) {
        for (unsigned child = 0; child < branch.count(); child++) {
            branch.getKey(child, key.data());
            leaves.push_back({headOf(key.data()), branch.child(child), number, child});
        }
    });
    const uint64_t range = leaves.back().head - leaves[0].head;
    leavesPerHead = range ? double(numLeaves - 1) / double(range) : 0;
}

uint64_t LeafDirectory::headOf(const byte *key) const
{
    uint64_t head = 0;
    for (unsigned i = 0; i < headSize; i++)
        head = head << 8 | key[prefix.size() + i];
    return head;
}

const LeafDirectory::Leaf *LeafDirectory::find(const byte *key, double &place) const
{
    if (leaves.empty())
        return nullptr;
    const Leaf *const first = leaves.data(), *const last = first + leaves.size() - 1;
    place = 0.5;
    if (!prefix.empty())
        if (const int order = memcmp(key, prefix.data(), prefix.size()))
            return order < 0 ? first : last;
    const uint64_t head = headOf(key);
    const double guess = head > first->head ? double(head - first->head) * leavesPerHead : 0; // by proportion
    const unsigned next = findFirst(0, unsigned(leaves.size()), unsigned(std::min(guess, double(last - first))),
                                    [&](unsigned i) { return first[i].head < head; });
    if (next == leaves.size())
        return last;
    if (!isWhole && first[next].head == head)
        return nullptr;
    if (!next)
        return first;
    const uint64_t start = first[next - 1].head;
    place = double(head - start) / double(first[next].head - start);
    return first + next - 1;
}

} // namespace keyfile
