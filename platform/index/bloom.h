// Bloom filters of an index: tell without a look at the leaves that no row has certain values in some keyed fields.
#pragma once

#include "platform/index/keyfile.h"
#include "platform/index/keyfilter.h"

namespace keyfile {

struct KeyPiece // of one field
{
    uint16_t offset, size;
};

// Stored as u16 number of pieces; their offsets and sizes; u16 number of bits that a value sets; the bits.
class BloomBuilder
{
public:
    // Without more different values than the limit.
    BloomBuilder(std::vector<KeyPiece> pieces, uint64_t limit, double probability)
        : pieces(std::move(pieces)), limit(limit), probability(probability)
    {
    }
    void add(const byte *key);
    // False: too many values, or none.
    bool write(std::vector<byte> &out);

private:
    void dropRepeated();

    const std::vector<KeyPiece> pieces;
    const uint64_t limit;
    const double probability;
    bool abandoned = false;
    std::vector<uint64_t> hashes;
    std::vector<byte> value;
};

class BloomFilters
{
public:
    explicit BloomFilters(const KeyFile &file); // reads them
    // False: no row has the values that the filter wants.
    bool mayHold(const KeyFilter &filter, IndexStats &stats) const;

private:
    struct Filter
    {
        std::vector<KeyPiece> pieces;
        size32_t valueSize = 0;
        unsigned bitsPerValue = 0;
        NodeBuffer bytes;
        const byte *bits = nullptr;
        uint64_t numBits = 0;
    };
    static bool parse(Filter &filter, size32_t size, size32_t keySize);

    std::vector<Filter> filters;
};

} // namespace keyfile
