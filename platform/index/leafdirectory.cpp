/*
 * Flattens the lowest keys of all leaves into sorted numbers, the heads, so that a lookup needs no
 * walk down the branches. A head has up to 8 bytes after the prefix that these keys share. To find
 * a key, its head is turned into a share by proportion, and a binary search within this share
 * gives the leaf. Until build has found leaves, find returns nothing.
 */
#include "platform/index/leafdirectory.h"
#include <algorithm>

namespace keyfile {

inline uint64_t LeafDirectory::headOf(const byte *key) const
{
    const size_t end = prefix.size() + headSize;
    // Loads the 8 bytes that end with the head. With a prefix of 6 bytes and a head of 2, the
    // shifts by 48 clear the prefix. An empty head must not come here, as a shift by 64 is
    // undefined.
    if (end >= 8 && headSize) // the shifts remove the bytes before the head
        return __builtin_bswap64(load<uint64_t>(key + end - 8)) << (64 - 8 * headSize) >> (64 - 8 * headSize);
    if (end == 4 && headSize == 4)
        return __builtin_bswap32(load<uint32_t>(key));
    uint64_t head = 0;
    for (unsigned i = 0; i < headSize; i++)
        head = head << 8 | key[prefix.size() + i];
    return head;
}

// A greater head never has a lower share.
inline unsigned LeafDirectory::shareOf(uint64_t head) const
{
    const uint64_t lowest = heads.front();
    const double proportion = head > lowest ? double(head - lowest) * leavesPerHead : 0;
    return unsigned(std::min(proportion, double(leaves.size() - 1)));
}

void LeafDirectory::build(const byte *branches, const FileTail &tail)
{
    const size_t nodeSize = tail.head.nodeSize, size = tail.root - tail.firstBranch;
    std::vector<byte> lowest(tail.keyedSize), key(tail.keyedSize);
    auto forEachBranch = [&](auto visit) { // visits those of the first level
        // The root is included, since it may be the only branch. A branch can span several nodes.
        for (size_t at = 0; at <= size && load<NodeHeader>(branches + at).level == 1;) {
            visit(BranchView(branches + at, tail));
            at += load<NodeHeader>(branches + at).span * nodeSize;
        }
    };
    size_t numLeaves = 0;
    forEachBranch([&](const BranchView &branch) {
        if (!numLeaves)
            branch.getKey(0, lowest.data());
        numLeaves += branch.count();
        branch.getKey(branch.count() - 1, key.data());
    });
    if (!numLeaves)
        return;
    // Keys are sorted, so what the first and the last have in common, those between them share,
    // too.
    if (tail.keyedSize > 8) // otherwise a head is the whole key
        prefix.assign(lowest.begin(), std::mismatch(lowest.begin(), lowest.end(), key.begin()).first);
    headSize = unsigned(std::min<size_t>(tail.keyedSize - prefix.size(), 8));
    isWhole = prefix.size() + headSize == tail.keyedSize;

    heads.reserve(numLeaves);
    leaves.reserve(numLeaves);
    forEachBranch([&](const BranchView &branch) {
        for (unsigned child = 0; child < branch.count(); child++) {
            branch.getKey(child, key.data());
            heads.push_back(headOf(key.data()));
            leaves.push_back(branch.child(child));
        }
    });
    const uint64_t range = heads.back() - heads.front();
    leavesPerHead = range ? double(numLeaves - 1) / double(range) : 0;
    firstOfShare.reserve(numLeaves + 1);
    // If four leaves have the shares 0, 0, 2 and 3, this gives 0, 2, 2, 3, and 4 at the end. Share
    // 1 is empty: it begins where share 2 does.
    for (unsigned i = 0; i < numLeaves; i++)
        while (firstOfShare.size() <= shareOf(heads[i]))
            firstOfShare.push_back(i);
    firstOfShare.resize(numLeaves + 1, uint32_t(numLeaves));
}

void LeafDirectory::bringNear(const byte *key) const
{
    if (leaves.empty())
        return;
    const unsigned share = shareOf(headOf(key));
    __builtin_prefetch(&firstOfShare[share]);
    __builtin_prefetch(&heads[share]); // there, where keys are spread evenly
    __builtin_prefetch(&leaves[share]);
}

std::optional<LeafDirectory::Found> LeafDirectory::find(const byte *key) const
{
    if (leaves.empty())
        return {};
    const unsigned last = count() - 1;
    if (!prefix.empty())
        if (const int order = memcmp(key, prefix.data(), prefix.size()))
            return Found{order < 0 ? 0 : last, 0.5};
    const uint64_t head = headOf(key);
    const unsigned share = shareOf(head);
    // Looks for the first head that is not below the wanted one. If the share has none, next ends
    // at the first leaf of a later share, whose head is higher.
    unsigned next = firstOfShare[share];
    for (unsigned end = firstOfShare[share + 1]; next < end;) {
        const unsigned middle = (next + end) / 2;
        const bool isBelow = heads[middle] < head;
        next = isBelow ? middle + 1 : next;
        end = isBelow ? end : middle;
    }
    if (next > last)
        return Found{last, 0.5};
    // The heads are equal, but the bytes after them may differ and decide the order.
    if (!isWhole && heads[next] == head)
        return {};
    if (!next)
        return Found{0, 0};
    // The leaf before is right even if the key equals the lowest key of the next one, because
    // equal keys may begin there. Between heads 100 and 200, a head of 150 gives the place 0.5.
    // The divisor is not 0, as start is below the wanted head.
    const uint64_t start = heads[next - 1];
    return Found{next - 1, double(head - start) / double(heads[next] - start)};
}

} // namespace keyfile
