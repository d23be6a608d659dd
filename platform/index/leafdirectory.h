// The leaves of a file by their lowest keys: one wide branch instead of several levels, made of all branches once they
// are in memory.
#pragma once

#include "platform/index/format.h"
#include <optional>
#include <vector>

namespace keyfile {

class LeafDirectory
{
public:
    // `branches`: all of them, as they are in the file.
    void build(const byte *branches, const FileTail &tail);

    unsigned count() const { return unsigned(leaves.size()); }
    uint32_t leaf(unsigned i) const { return leaves[i]; } // its node

    struct Found
    {
        unsigned leaf;
        double place; // in there, from 0 to 1, and only a guess
    };
    // The last leaf that can hold the first row that is not below `key`. None: only the branches can tell.
    std::optional<Found> find(const byte *key) const;

    // Calls for the memory that `find` looks at first.
    void bringNear(const byte *key) const;

private:
    unsigned shareOf(uint64_t head) const;
    uint64_t headOf(const byte *key) const;

    std::vector<uint64_t> heads; // of the lowest keys: their first bytes behind those that all have
    std::vector<uint32_t> leaves;
    // All heads from the lowest to the highest have as many equal shares as there are leaves: where each begins, and
    // the end.
    std::vector<uint32_t> firstOfShare;
    std::vector<byte> prefix; // of all lowest keys
    unsigned headSize = 0;
    bool isWhole = false; // nothing is behind a head
    double leavesPerHead = 0;
};

} // namespace keyfile
