// A table stores values of one width, such as the keys of a leaf. A column is the same byte of each value. Columns in
// which all values are the same are stored only once:
//   the first value; the u16 number of the other columns; the u16 place of each of these, ascending; their bytes, value
//   by value.
// If the values are sorted, they can be searched in this form.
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

// Does the same as memcpy, but without a call for the sizes that most keys have.
inline void copyShort(byte *to, const byte *from, size32_t size)
{
    const auto copyEnds = [&]<class T>(T first) { // the two ends may overlap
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

// A table may read up to 8 bytes after its end. All who hold nodes make room for that.
class Table
{
public:
    // Up to 8 adjacent columns in which the values differ, and the bytes after them that make 8. `mask` has the bits of
    // the columns, and `same` the other bytes.
    struct Piece
    {
        uint64_t same, mask;
        unsigned at, size;
    };

    // Tells whether a number of up to 8 bytes is within bounds. It looks only at the bytes that differ, as a row stores
    // them: 8 bytes from `at` on, as a big-endian number, shifted to the right, have to be from `least` to `least +
    // span`.
    struct Test
    {
        unsigned at, shift;
        uint64_t least, span;
    };

    Table() = default;
    Table(const byte *at, unsigned width, unsigned rows)
        : first(at), columns(at + width + 2), stride(load<uint16_t>(at + width)), width(width), rows(rows)
    {
        values = columns + 2 * stride;
    }
    // Returns false if the table does not end before `end`, or has columns that are outside of the width.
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
    // Prepares a place for `replace`: writes the bytes that are the same in all values, and finds the others.
    void startPlace(byte *out, std::vector<Piece> &pieces) const;
    // Does the same as `get` for `count` rows, whose places were prepared by `startPlace` and are `apart` bytes apart.
    // May change 7 bytes after each value.
    void replace(unsigned row, const std::vector<Piece> &pieces, byte *out, unsigned count = 1, size_t apart = 0) const
    {
        const byte *value = values + size_t(row) * stride;
        const size_t step = stride;
        for (const Piece &piece : pieces) {
            const byte *from = value;
            byte *to = out + piece.at;
            const uint64_t same = piece.same, mask = piece.mask;
            value += piece.size;
            for (unsigned i = 0; i < count; i++, from += step, to += apart) {
                const uint64_t bytes = same | (load<uint64_t>(from) & mask);
                memcpy(to, &bytes, sizeof(bytes));
            }
        }
    }
    // Returns a value of up to 8 bytes as a little-endian number, whose higher bytes are undefined. A file that is
    // being changed may name any columns, so the shifts are kept within the number.
    uint64_t getShort(unsigned row) const
    {
        const byte *value = values + size_t(row) * stride;
        uint64_t whole = load<uint64_t>(first);
        if (!stride)
            return whole;
        const unsigned start = load<uint16_t>(columns), end = load<uint16_t>(columns + 2 * stride - 2) + 1;
        if (end - start == stride) { // adjacent columns, as in most numbers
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
    // Returns the first row that is not below `key`, or with `behind` the first one above it. All rows before `from`
    // have to be below. If `from` is not 0, this looks nearby first.
    unsigned find(const byte *key, bool behind = false, unsigned from = 0) const;
    // Returns the first row that is not below `lowest`. `count` gets how many rows, from there on, are not above
    // `highest`.
    unsigned findStretch(const byte *lowest, const byte *highest, unsigned &count) const;
    // Adds the test that tells whether a number at `offset` is within these bounds, unless it is in every row. Returns
    // false if there is no such test, so that the whole number has to be compared.
    bool addTest(size32_t offset, size32_t size, uint64_t least, uint64_t most, std::vector<Test> &tests) const;
    // Returns the first row from `from` on that passes the tests, or `to` if none before `to` does.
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
    // Guesses where `key` is between a row (0) and the next one (1).
    double partOfWay(const byte *key, unsigned row) const;

private:
    // A file that is being changed may name any column, so it is kept within the width.
    unsigned columnAt(unsigned i) const { return std::min<unsigned>(load<uint16_t>(columns + 2 * i), width - 1); }

    unsigned columnOrEnd(unsigned i) const { return i < stride ? columnAt(i) : width; }

    class Search;
    unsigned find(const Search &search, unsigned from, unsigned guess) const;

    const byte *first = nullptr, *columns = nullptr, *values = nullptr;
    unsigned stride = 0, width = 0, rows = 0;
};

// Builds a table. It finds out which columns differ while values are added.
class TableBuilder
{
public:
    explicit TableBuilder(unsigned width) : width(width), varies(width) {}

    void add(const byte *value);
    void clear();
    // `dropSinceMark` removes the values that were added after the last `mark`.
    void mark();
    void dropSinceMark();
    unsigned count() const { return rows; }
    const byte *value(unsigned row) const { return &values[size_t(row) * width]; }
    size_t size() const;
    byte *write(byte *out) const; // returns its end

private:
    unsigned width, rows = 0, markedRows = 0;
    std::vector<byte> values;
    std::vector<byte> varies, markedVaries; // not 0 for columns in which the values differ
};

} // namespace keyfile
