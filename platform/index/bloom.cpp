#include "platform/index/bloom.h"
#include "platform/core/hash.h"
#include <algorithm>
#include <cmath>

namespace keyfile {

constexpr unsigned maxBitsPerValue = 32;

// The bits of a value are an arithmetic series. Its start and its step come from the hash of the value.
template <class F> static bool forEachBit(uint64_t hash, unsigned bitsPerValue, uint64_t numBits, F visit)
{
    const uint64_t step = hash >> 32 | 1;
    for (unsigned i = 0; i < bitsPerValue; i++, hash += step * 0x9E3779B97F4A7C15)
        if (!visit(uint64_t((unsigned __int128)hash * numBits >> 64)))
            return false;
    return true;
}

// ---- Building ------------------------------------------------------------------------------------------------------

void BloomBuilder::add(const byte *key)
{
    if (abandoned)
        return;
    value.clear();
    for (KeyPiece piece : pieces)
        value.insert(value.end(), key + piece.offset, key + piece.offset + piece.size);
    const uint64_t hash = hashBytes64(value.size(), value.data(), 0);
    if (!hashes.empty() && hashes.back() == hash)
        return;
    hashes.push_back(hash);
    if (hashes.size() / 2 > limit)
        dropRepeated();
}

void BloomBuilder::dropRepeated()
{
    std::sort(hashes.begin(), hashes.end());
    hashes.erase(std::unique(hashes.begin(), hashes.end()), hashes.end());
    abandoned = hashes.size() > limit;
    if (abandoned)
        std::vector<uint64_t>().swap(hashes);
}

bool BloomBuilder::write(std::vector<byte> &out)
{
    dropRepeated();
    if (hashes.empty())
        return false;
    const double log2 = std::log(2), wrong = std::clamp(probability, 1e-6, 0.5);
    const double bitsEach = -std::log(wrong) / (log2 * log2);
    const uint64_t size = uint64_t(double(hashes.size()) * bitsEach / 8) + 8;
    if (size > maxBlobSize / 2)
        return false;
    const uint16_t numPieces = uint16_t(pieces.size()), bitsPerValue = uint16_t(std::lround(bitsEach * log2));
    auto append = [&out](const void *bytes, size_t length) {
        out.insert(out.end(), static_cast<const byte *>(bytes), static_cast<const byte *>(bytes) + length);
    };
    append(&numPieces, 2);
    append(pieces.data(), pieces.size() * sizeof(KeyPiece));
    append(&bitsPerValue, 2);
    const size_t start = out.size();
    out.resize(start + size);
    for (uint64_t hash : hashes)
        forEachBit(hash, bitsPerValue, size * 8, [&](uint64_t bit) {
            out[start + bit / 8] |= byte(1 << bit % 8);
            return true;
        });
    return true;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

BloomFilters::BloomFilters(const KeyFile &file)
{
    NodeRef ref;
    file.readAside(ref, NodeBloom, file.tail.bloom);
    BlobView stored(ref.get());
    const uint32_t node = file.nodeAt(file.tail.bloom);
    filters.resize(stored.count());
    for (unsigned i = 0; i < stored.count(); i++) {
        size32_t size;
        file.expand(stored, i, node, size, filters[i].bytes);
        if (!parse(filters[i], size, file.tail.keyedSize))
            file.throwDamaged(node);
    }
}

bool BloomFilters::parse(Filter &filter, size32_t size, size32_t keySize)
{
    const byte *at = filter.bytes.get();
    const size_t numPieces = size < 4 ? 0 : load<uint16_t>(at), head = 4 + numPieces * sizeof(KeyPiece);
    if (!numPieces || size <= head)
        return false;
    filter.pieces.resize(numPieces);
    memcpy(filter.pieces.data(), at + 2, numPieces * sizeof(KeyPiece));
    for (KeyPiece piece : filter.pieces) {
        if (unsigned(piece.offset) + piece.size > keySize)
            return false;
        filter.valueSize += piece.size;
    }
    filter.bitsPerValue = load<uint16_t>(at + head - 2);
    filter.bits = at + head;
    filter.numBits = uint64_t(size - head) * 8;
    return filter.bitsPerValue <= maxBitsPerValue;
}

bool BloomFilters::mayHold(const KeyFilter &wanted, IndexStats &stats) const
{
    std::vector<byte> value;
    for (const Filter &filter : filters) {
        value.resize(filter.valueSize);
        byte *at = value.data();
        bool isSingle = true;
        for (KeyPiece piece : filter.pieces) {
            isSingle = isSingle && wanted.isSingleValue(piece.offset, piece.size, at);
            at += piece.size;
        }
        if (!isSingle) {
            stats.bloomSkips++;
            continue;
        }
        const bool found = forEachBit(hashBytes64(value.size(), value.data(), 0), filter.bitsPerValue, filter.numBits,
                                      [&](uint64_t bit) { return filter.bits[bit / 8] >> bit % 8 & 1; });
        (found ? stats.bloomAccepts : stats.bloomRejects)++;
        if (!found)
            return false;
    }
    return true;
}

} // namespace keyfile
