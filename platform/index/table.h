// Values of one width, sorted or not, without the bytes that are the same in all of them:
//   the first value; u16 number of the other columns; their u16 numbers, ascending; those bytes of each value.
// Sorted ones are searched as they stand.
#pragma once

#include "platform/core/types.h"
#include <algorithm>
#include <cstring>
#include <vector>

namespace keyfile {

template <class T> T load(const byte *at)
{
    T value;
    memcpy(&value, at, sizeof(T));
    return value;
}

// As memcpy, without a call for the sizes of most keys.
inline void copyShort(byte *to, const byte *from, size32_t size)
{
    const auto copyEnds = [&]<class T>(T first) { // which overlap
        const T last = load<T>(from + size - sizeof(T));
        first = load<T>(from);
        memcpy(to, &first, sizeof(T));
        memcpy(to + size - sizeof(T), &last, sizeof(T));
    };
    if (size - 8 <= 8)
        copyEnds(uint64_t());
    else if (size - 4 < 4)
        copyEnds(uint32_t());
    else
        memcpy(to, from, size);
}

// Reads up to 8 bytes behind its end: whoever holds a node has them.
class Table
{
public:
    // Up to 8 bytes side by side that are not the same in all values.
    struct Piece
    {
        uint64_t same, mask; // what stands behind them, and where they are in these 8
        unsigned at, size;
    };

    // What a condition on a number of up to 8 bytes asks of the bytes in it that are not the same in all values.
    struct Test
    {
        unsigned at, shift; // where these are, and behind how many other bits of the 8 bytes from there on
        uint64_t least, span;
    };

    Table() = default;
    Table(const byte *at, unsigned width, unsigned rows)
        : first(at), columns(at + width + 2), stride(load<uint16_t>(at + width)), width(width), rows(rows)
    {
        values = columns + 2 * stride;
    }
    // False: it does not lie before `end`, or its columns are not of this width.
    static bool isValid(const byte *at, const byte *end, unsigned width, unsigned rows);

    unsigned count() const { return rows; }
    const byte *end() const { return values + size_t(rows) * stride; }
    void get(unsigned row, byte *out) const
    {
        const byte *value = values + size_t(row) * stride;
        copyShort(out, first, width);
        for (unsigned i = 0; i < stride; i++)
            out[columnAt(i)] = value[i];
    }
    // For `replace` in that place: it gets the bytes that are the same in all.
    void startPlace(byte *out, std::vector<Piece> &pieces) const;
    // As `get`, for that row and those behind it, whose places are so far apart. May change 7 bytes behind a value.
    void replace(unsigned row, const std::vector<Piece> &pieces, byte *out, unsigned count = 1, size_t apart = 0) const
    {
        const byte *value = values + size_t(row) * stride;
        const size_t step = stride;
        for (const Piece piece : pieces) {
            const byte *from = value;
            byte *to = out + piece.at;
            for (unsigned i = 0; i < count; i++, from += step, to += apart) {
                const uint64_t bytes = piece.same | (load<uint64_t>(from) & piece.mask);
                memcpy(to, &bytes, sizeof(bytes));
            }
            value += piece.size;
        }
    }
    // Of up to 8 bytes, the first one lowest; above them stands anything. A file that is being changed may name any
    // columns: shifts are held within the number.
    uint64_t getShort(unsigned row) const
    {
        const byte *value = values + size_t(row) * stride;
        uint64_t whole = load<uint64_t>(first);
        if (!stride)
            return whole;
        const unsigned start = load<uint16_t>(columns), end = load<uint16_t>(columns + 2 * stride - 2) + 1;
        if (end - start == stride) { // side by side, as in most numbers
            const uint64_t mask = ~uint64_t(0) >> (64 - 8 * stride) % 64;
            const unsigned shift = 8 * start % 64;
            return (whole & ~(mask << shift)) | (load<uint64_t>(value) & mask) << shift;
        }
        for (unsigned i = 0; i < stride; i++) {
            const unsigned shift = 8 * load<uint16_t>(columns + 2 * i) % 64;
            whole = (whole & ~(uint64_t(0xFF) << shift)) | uint64_t(value[i]) << shift;
        }
        return whole;
    }
    // The first row that is not below `key`; with `behind` the first one above it. From `from` on, where all rows
    // before are known to be below; a `from` above 0 looks nearby first.
    unsigned find(const byte *key, bool behind = false, unsigned from = 0) const;
    // The same for a row that is not below `lowest`, with the number of those from it on that are not above `highest`.
    unsigned findStretch(const byte *lowest, const byte *highest, unsigned &count) const;
    // Adds what is to be tested on each row for a number at `offset` to lie within these bounds: nothing, if they hold
    // for all. False: it takes the whole number.
    bool addTest(size32_t offset, size32_t size, uint64_t least, uint64_t most, std::vector<Test> &tests) const;
    // The first row, from `from` to before `to`, that passes the tests; else `to`.
    unsigned findPassing(const std::vector<Test> &tests, unsigned from, unsigned to) const
    {
        const byte *value = values + size_t(from) * stride;
        for (; from < to; from++, value += stride) {
            bool passes = true;
            for (const Test &test : tests)
                passes &= (__builtin_bswap64(load<uint64_t>(value + test.at)) >> test.shift) - test.least <= test.span;
            if (passes)
                break;
        }
        return from;
    }
    // Of the way from a row to the next one, the part that leads to `key`: from 0 to 1, and only a guess.
    double partOfWay(const byte *key, unsigned row) const;

private:
    // Of a file that is being changed it may be any, so it is held within the row.
    unsigned columnAt(unsigned i) const { return std::min<unsigned>(load<uint16_t>(columns + 2 * i), width - 1); }

    unsigned columnOrEnd(unsigned i) const { return i < stride ? columnAt(i) : width; }

    class Search;
    unsigned find(const Search &search, unsigned from) const;
    unsigned countBelow(const Search &search, unsigned from) const;

    const byte *first = nullptr, *columns = nullptr, *values = nullptr;
    unsigned stride = 0, width = 0, rows = 0;
};

// Finds the columns while values are added.
class TableBuilder
{
public:
    explicit TableBuilder(unsigned width) : width(width), varies(width) {}

    void add(const byte *value);
    void clear();
    // A place to go back to
    void mark();
    void dropSinceMark();
    unsigned count() const { return rows; }
    const byte *value(unsigned row) const { return &values[size_t(row) * width]; }
    size_t size() const;
    byte *write(byte *out) const; // returns its end

private:
    unsigned width, rows = 0, markedRows = 0;
    std::vector<byte> values;
    std::vector<byte> varies, markedVaries; // for each column; not 0: its bytes are not all the same
};

} // namespace keyfile
