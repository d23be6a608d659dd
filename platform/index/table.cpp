#include "platform/index/table.h"
#include "platform/index/search.h"
#include <algorithm>

namespace keyfile {

bool Table::isValid(const byte *at, const byte *end, unsigned width, unsigned rows)
{
    uint64_t room = end > at ? uint64_t(end - at) : 0;
    if (room < uint64_t(width) + 2)
        return false;
    const uint64_t stride = load<uint16_t>(at + width);
    if (stride > width || room < width + 2 + (2 + uint64_t(rows)) * stride)
        return false;
    int last = -1;
    for (const byte *column = at + width + 2; column < at + width + 2 + 2 * stride; column += 2) {
        int next = load<uint16_t>(column);
        if (next <= last || unsigned(next) >= width)
            return false;
        last = next;
    }
    return true;
}

void Table::startPlace(byte *out, std::vector<Piece> &pieces) const
{
    memcpy(out, first, width);
    pieces.clear();
    for (unsigned column = 0; column < stride; column += pieces.back().size) {
        const unsigned at = columnAt(column);
        unsigned size = std::min(stride - column, 8u);
        while (size > 1 && columnAt(column + size - 1) != at + size - 1) // columns ascend: those between are adjacent
            size--;
        const uint64_t mask = ~uint64_t(0) >> (64 - 8 * size);
        pieces.push_back({load<uint64_t>(first + at) & ~mask, mask, at, size});
    }
}

// Compares a key with the rows of a table. The first eight columns of a row are its `head`, a number. Most rows differ
// in it already, and the other columns are compared only if the heads are equal. Where all rows have the same byte and
// the key has another one, this byte decides about the rows that are equal to the key in all columns before it.
class Table::Search
{
public:
    Search(const Table &table, const byte *key, bool behind) : table(table), key(key), equalIsBelow(behind)
    {
        if ((table.width == 4 || table.width == 8) && table.stride && takeNumber())
            return;
        unsigned column = 0, taken = 0;
        uint64_t bytes = 0;
        for (;; taken++) {
            const unsigned stop = table.columnOrEnd(taken);
            if (column < stop && (column = passSame(column, stop)) < stop) {
                equalIsBelow = key[column] > table.first[column];
                hasEqual = false;
                break;
            }
            if (taken == table.stride || taken == 8)
                break;
            bytes = bytes << 8 | key[stop];
            column = stop + 1;
        }
        head = bytes;
        used = taken;
        rest = column;
        shift = 64 - 8 * used;
        hasRest = hasEqual && used < table.stride;
    }
    void goBehindEqual() { equalIsBelow = equalIsBelow || hasEqual; }
    bool decides() const { return used != 0; } // if not, the result is the same for all rows
    bool needsMoreThanHeads() const { return hasRest; }
    bool isBelow(unsigned row) const
    {
        uint64_t value = headOf(row);
        if (value != head)
            return value < head;
        if (hasRest)
            if (int order = compareRest(row))
                return order < 0;
        return equalIsBelow;
    }
    uint64_t headOf(unsigned row) const
    {
        return __builtin_bswap64(load<uint64_t>(table.values + size_t(row) * table.stride)) >> shift;
    }

    const Table &table;
    const byte *const key;
    uint64_t head;
    unsigned used, shift; // `used`: how many columns are in the head
    bool equalIsBelow;

private:
    // Most keys have 4 or 8 bytes, and are compared as one number. Returns false if the table cannot be right: then the
    // file was changed.
    bool takeNumber()
    {
        const unsigned stride = table.stride, width = table.width, start = table.columnAt(0);
        if (stride > width)
            return false;
        const uint64_t wanted = numberAt(key), first = numberAt(table.first);
        uint64_t mask = 0; // the bits of the columns
        head = 0;
        if (table.columnAt(stride - 1) - start == stride - 1) { // the columns are adjacent
            const unsigned behind = 8 * (width - start - stride);
            mask = ~uint64_t(0) >> (64 - 8 * stride) << behind;
            head = (wanted & mask) >> behind;
        } else {
            for (unsigned i = 0; i < stride; i++) {
                const unsigned behind = 8 * (width - 1 - table.columnAt(i));
                mask |= uint64_t(0xFF) << behind;
                head = head << 8 | (wanted >> behind & 0xFF);
            }
        }
        used = stride;
        hasRest = false;
        // The first byte that differs decides about the rows that are equal to the key in all columns before it.
        if (const uint64_t differs = (wanted ^ first) & ~mask) {
            const unsigned last = 63 - unsigned(__builtin_clzll(differs));
            equalIsBelow = wanted >> last & 1;
            hasEqual = false;
            for (uint64_t behind = mask & ((uint64_t(1) << last / 8 * 8) - 1); behind; behind >>= 8)
                used -= behind & 1;
            head = used ? head >> 8 * (stride - used) : 0;
        }
        shift = 64 - 8 * used;
        return true;
    }
    uint64_t numberAt(const byte *at) const
    {
        return table.width == 8 ? __builtin_bswap64(load<uint64_t>(at)) : __builtin_bswap32(load<uint32_t>(at));
    }
    // Returns the first column, from `column` on, in which the key differs from what all rows have, or `stop` if none
    // does.
    unsigned passSame(unsigned column, unsigned stop) const
    {
        while (column + 8 <= stop && load<uint64_t>(key + column) == load<uint64_t>(table.first + column))
            column += 8;
        while (column < stop && key[column] == table.first[column])
            column++;
        return column;
    }
    int compareRest(unsigned row) const;

    unsigned rest;        // the first column after the head
    bool hasEqual = true; // a row can be equal to the key
    bool hasRest;
};

int Table::Search::compareRest(unsigned row) const
{
    const byte *value = table.values + size_t(row) * table.stride;
    unsigned column = rest;
    for (unsigned i = used;; i++) {
        const unsigned stop = table.columnOrEnd(i), differs = passSame(column, stop);
        if (differs < stop)
            return int(table.first[differs]) - int(key[differs]);
        if (i == table.stride)
            return 0;
        if (int order = int(value[i]) - int(key[stop]))
            return order;
        column = stop + 1;
    }
}

unsigned Table::find(const byte *key, bool behind, unsigned from) const
{
    return from < rows ? find(Search(*this, key, behind), from) : rows;
}

unsigned Table::findStretch(const byte *lowest, const byte *highest, unsigned &count) const
{
    Search search(*this, lowest, false);
    const unsigned row = find(search, 0);
    if (row == rows) {
        count = 0;
    } else if (width == 8 ? load<uint64_t>(lowest) != load<uint64_t>(highest) : memcmp(lowest, highest, width) != 0) {
        count = find(highest, true, row) - row;
    } else {
        search.goBehindEqual();
        count = countBelow(search, row);
    }
    return row;
}

// Counts the rows from `from` on that are below the key; all rows before are. Looks at the next two first, because most
// keys are there once or not at all.
unsigned Table::countBelow(const Search &search, unsigned from) const
{
    for (unsigned number = 0; search.decides() && number < 2; number++)
        if (from + number == rows || !search.isBelow(from + number))
            return number;
    return find(search, from) - from;
}

unsigned Table::find(const Search &search, unsigned from) const
{
    if (!search.decides())
        return search.equalIsBelow ? rows : from;
    unsigned guess = from;
    if (!from) {
        uint64_t smallest = search.headOf(0), largest = search.headOf(rows - 1);
        if (search.head < smallest || search.head > largest)
            return search.head < smallest ? 0 : rows;
        if (smallest < largest) // in proportion to the heads
            guess = unsigned(double(search.head - smallest) / double(largest - smallest) * (rows - 1));
    }
    if (search.needsMoreThanHeads())
        return findFirst(from, rows, guess, [&](unsigned row) { return search.isBelow(row); });
    const uint64_t head = search.head;
    if (search.equalIsBelow)
        return findFirst(from, rows, guess, [&](unsigned row) { return search.headOf(row) <= head; });
    return findFirst(from, rows, guess, [&](unsigned row) { return search.headOf(row) < head; });
}

bool Table::addTest(size32_t offset, size32_t size, uint64_t least, uint64_t most, std::vector<Test> &tests) const
{
    unsigned from = 0, to;
    while (from < stride && columnAt(from) < offset)
        from++;
    for (to = from; to < stride && columnAt(to) < offset + size; to++) {
    }
    const uint64_t whole = __builtin_bswap64(load<uint64_t>(first + offset)) >> (64 - 8 * size);
    if (from == to) {
        if (whole < least || whole > most)
            tests.push_back({0, 63, 2, 0}); // never passes, because one bit is never 2
        return true;
    }
    const unsigned number = to - from, start = columnAt(from), end = start + number;
    if (columnAt(to - 1) + 1 != end || end > offset + size)
        return false;
    // `base` is the number with zeros in the columns that differ. So each row's number is `base` plus what it has in
    // these columns, shifted by `behind` bits.
    const unsigned behind = 8 * (offset + size - end);
    const uint64_t highest = ~uint64_t(0) >> (64 - 8 * number), base = whole & ~(highest << behind);
    const uint64_t low = least > base ? ((least - base - 1) >> behind) + 1 : 0;
    const uint64_t high = most >= base ? std::min((most - base) >> behind, highest) : 0;
    if (most < base || low > high)
        tests.push_back({0, 63, 2, 0});
    else if (low || high < highest)
        tests.push_back({from, 64 - 8 * number, low, high - low});
    return true;
}

double Table::partOfWay(const byte *key, unsigned row) const
{
    if (row + 1 >= rows)
        return 0.5;
    const Search search(*this, key, false);
    if (!search.decides())
        return 0.5;
    const uint64_t start = search.headOf(row), end = search.headOf(row + 1);
    if (search.head <= start || start >= end)
        return 0;
    return search.head >= end ? 1 : double(search.head - start) / double(end - start);
}

void TableBuilder::add(const byte *value)
{
    values.insert(values.end(), value, value + width);
    rows++;
    for (unsigned i = 0; i < width; i++)
        varies[i] |= value[i] ^ values[i];
}

void TableBuilder::clear()
{
    values.clear();
    std::fill(varies.begin(), varies.end(), 0);
    rows = 0;
}

void TableBuilder::mark()
{
    markedRows = rows;
    markedVaries = varies;
}

void TableBuilder::dropSinceMark()
{
    values.resize(size_t(markedRows) * width);
    varies = markedVaries;
    rows = markedRows;
}

size_t TableBuilder::size() const
{
    const auto same = size_t(std::count(varies.begin(), varies.end(), 0));
    return width + 2 + (width - same) * (2 + size_t(rows));
}

byte *TableBuilder::write(byte *out) const
{
    memcpy(out, values.data(), width);
    out += width;
    std::vector<uint16_t> columns;
    for (unsigned i = 0; i < width; i++)
        if (varies[i])
            columns.push_back(uint16_t(i));
    uint16_t number = uint16_t(columns.size());
    memcpy(out, &number, 2);
    if (number)
        memcpy(out + 2, columns.data(), 2 * columns.size());
    out += 2 + 2 * columns.size();
    for (unsigned row = 0; row < rows; row++)
        for (uint16_t column : columns)
            *out++ = values[size_t(row) * width + column];
    return out;
}

} // namespace keyfile
