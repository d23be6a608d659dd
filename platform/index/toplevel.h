// The top-level key of a distributed index whose parts hold ascending ranges of keys: for each part its first key and,
// as file position, its number; at the end the highest key, with number 0.
#pragma once

#include "platform/index/keyfile.h"
#include "platform/index/keyfilter.h"

namespace keyfile {

class TopLevelRanges
{
public:
    explicit TopLevelRanges(KeyFile &file); // reads all of it

    unsigned count() const { return numEntries; }
    size32_t rowSize() const { return keySize + positionSize; }
    const byte *row(unsigned entry) const { return &rows[size_t(entry) * rowSize()]; }
    uint64_t part(unsigned entry) const { return __builtin_bswap64(load<uint64_t>(row(entry) + keySize)); }
    // The first part, from this entry on, that can hold an allowed key; count() when none can.
    unsigned find(unsigned from, const KeyFilter &filter) const;

private:
    size32_t keySize;
    unsigned numEntries = 0;
    std::vector<byte> rows;
};

} // namespace keyfile
