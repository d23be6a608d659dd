// The leaves of a file by their lowest keys: one step instead of one for each level of branches, of which it is made.
#pragma once

#include "platform/index/format.h"
#include <vector>

namespace keyfile {

class LeafDirectory
{
public:
    struct Leaf
    {
        uint64_t head; // of its lowest key: the first bytes behind those that all have
        uint32_t number;
        uint32_t branch, child; // the first-level branch, and the place in there
    };

    // `branches`: all of them, in memory, as they are in the file.
    void build(const byte *branches, const FileTail &tail);
    // Where the branches lead who looks for the first row that is not below `key`. Null: only they can tell. `place` is
    // that within the leaf, from 0 to 1, and only a guess.
    const Leaf *find(const byte *key, double &place) const;

private:
    uint64_t headOf(const byte *key) const;

    std::vector<Leaf> leaves;
    std::vector<byte> prefix; // of all lowest keys
    unsigned headSize = 0;
    bool isWhole = false; // nothing is behind a head
    double leavesPerHead = 0;
};

} // namespace keyfile
