// A Bloom filter tells, without a look at the leaves, that no row has certain values in some keyed fields. The writer
// of an index chooses the fields, and there can be several filters.
#pragma once

#include "platform/index/keyfile.h"
#include "platform/index/keyfilter.h"

namespace keyfile {

struct KeyPiece // where one field is in a key
{
    uint16_t offset, size;
};

// A filter is stored as the u16 number of its pieces, their offsets and sizes, the u16 number of bits that each value
// sets, and the bits.
class BloomBuilder
{
public:
    // There is no filter if the fields have more than `limit` different values.
    BloomBuilder(std::vector<KeyPiece> pieces, uint64_t limit, double probability)
        : pieces(std::move(pieces)), limit(limit), probability(probability)
    {
    }
    void add(const byte *key);
    // Returns false, and writes nothing, if there were too many values, or none.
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
    explicit BloomFilters(const KeyFile &file);
    // Returns false if no row has the values that `filter` wants.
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
