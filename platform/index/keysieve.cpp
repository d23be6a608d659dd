/*
 * Rules out index files whose leaf in memory shows that no key lies in the filter's stretch.
 * `look` goes through up to 16 files in several passes, where one pass prefetches what a later one
 * reads, and leaves its answers in `mayMatch` for `findNext`. Whatever cannot be decided counts as
 * a possible match.
 */
#include "platform/index/keysieve.h"
#include <span>

namespace keyfile {

namespace {

struct Candidate
{
    const KeyFile *file = nullptr;
    const BranchBlock *branches = nullptr;
    const byte *leaf = nullptr; // the only one that can have the first match; null: it is not known
};

bool hasStretch(const KeyFile &file, const byte *leaf, const KeyFilter &filter)
{
    const Table keys = LeafView::keysOf(leaf, file.tail, file.endOfNodes());
    if (!keys.count() || leaf[0] != NodeLeaf)
        return true; // a reader has to say what is wrong
    unsigned found;
    const unsigned row = keys.findStretch(filter.firstKey(), filter.lastKey(), found);
    // If all keys here are below the stretch, it may still begin in the next leaf. With `firstRow`
    // 100 and 50 keys, `row` is 50: a file of 150 rows ends here, but one of 200 goes on.
    const bool isInNextLeaf = row == keys.count() && load<NodeHeader>(leaf).firstRow + row != file.tail.rows;
    return found || isInNextLeaf || !file.isWhole();
}

} // namespace

void KeySieve::look(IKeyIndexSet &keys, unsigned from, const KeyFilter &filter)
{
    Candidate candidates[atOnce];
    const byte *const wanted = filter.firstKey();
    const unsigned count = std::min(keys.count() - from, atOnce);
    for (unsigned i = 0; i < count; i++) {
        IKeyIndex *key = keys.queryKey(from + i);
        candidates[i].file = key ? openKeyOf(key)->queryOpenFile() : nullptr;
        __builtin_prefetch(candidates[i].file);
    }
    {
        LockScope hold(branchLooks.own());
        for (Candidate &next : std::span(candidates, count)) {
            // A file that fails this test keeps a null `leaf`, so it has to be read.
            if (next.file && next.file->tail.keyedSize == filter.keySize() && !next.file->tail.bloom)
                next.branches = next.file->queryBranches();
            if (next.branches)
                next.branches->leaves.bringNear(wanted);
        }
        for (Candidate &next : std::span(candidates, count))
            if (const auto found = next.branches ? next.branches->leaves.find(wanted) : std::nullopt) {
                next.leaf = next.file->queryChecked(next.branches->leaves.leaf(found->leaf));
                for (unsigned line = 0; line < 6; line++)
                    __builtin_prefetch(next.leaf + line * 64);
            }
    }
    first = from;
    for (unsigned i = 0; i < count; i++)
        mayMatch[i] = !candidates[i].leaf || hasStretch(*candidates[i].file, candidates[i].leaf, filter);
}

} // namespace keyfile
