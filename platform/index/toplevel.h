// The top-level key of a distributed index whose parts hold ascending ranges of keys. It has a row for each part: the
// part's first key, and as file position the part's number. The last row has the highest key, and the number 0.
#pragma once

#include "platform/index/keyfile.h"
#include "platform/index/keyfilter.h"

namespace keyfile {

class TopLevelRanges
{
public:
    explicit TopLevelRanges(KeyFile &file); // reads the whole file

    unsigned count() const { return numEntries; }
    size32_t rowSize() const { return keySize + positionSize; }
    const byte *row(unsigned entry) const { return &rows[size_t(entry) * rowSize()]; }
    uint64_t part(unsigned entry) const { return __builtin_bswap64(load<uint64_t>(row(entry) + keySize)); }
    // Returns the first entry, from this one on, whose part can hold an allowed key, or count() if there is none.
    unsigned find(unsigned from, const KeyFilter &filter) const;

private:
    size32_t keySize;
    unsigned numEntries = 0;
    std::vector<byte> rows;
};

} // namespace keyfile
