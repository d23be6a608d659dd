// Finds the leaf of a key in one step. It is made from all branches of a file once they are in memory, and replaces
// their levels by a single wide one.
#pragma once

#include "platform/index/format.h"
#include <optional>
#include <vector>

namespace keyfile {

class LeafDirectory
{
public:
    // `branches` are all branches, as they are in the file.
    void build(const byte *branches, const FileTail &tail);

    unsigned count() const { return unsigned(leaves.size()); }
    uint32_t leaf(unsigned i) const { return leaves[i]; } // the number of its node

    struct Found
    {
        unsigned leaf;
        double place; // a guess how far into the leaf the key is, from 0 to 1
    };
    // Returns the last leaf that can hold the first row whose key is not below `key`, or nothing if only the branches
    // can tell.
    std::optional<Found> find(const byte *key) const;

    // Prefetches the memory that `find` reads first.
    void bringNear(const byte *key) const;

private:
    unsigned shareOf(uint64_t head) const;
    uint64_t headOf(const byte *key) const;

    std::vector<uint64_t> heads; // the first bytes of each lowest key after `prefix`, as a number
    std::vector<uint32_t> leaves;
    // The numbers from the lowest head to the highest are divided into as many equal shares as there are leaves. This
    // has the first leaf of each share, and the number of leaves at the end.
    std::vector<uint32_t> firstOfShare;
    std::vector<byte> prefix; // the bytes that all lowest keys begin with
    unsigned headSize = 0;
    bool isWhole = false; // prefix and head are the whole key
    double leavesPerHead = 0;
};

} // namespace keyfile
