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
    pieces.reserve(4); // most keys have no more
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
    Search(const Table &table, const byte *key, bool behind) : table(table), isNumber(takeSpans())
    {
        isNumber ? lookForNumber(key, behind) : lookForBytes(key, behind);
    }
    // Looks for another key. It is quick if it is equal to the present one or if keys are numbers.
    void lookFor(const byte *other, bool behind)
    {
        if (isNumber)
            lookForNumber(other, behind);
        else if (!behind || memcmp(key, other, table.width))
            lookForBytes(other, behind);
        else if (hasEqual && !equalIsBelow)
            passEqual();
    }
    bool decides() const { return used != 0; } // if not, the result is the same for all rows
    bool needsMoreThanHeads() const { return hasRest; }
    bool isBelow(unsigned row) const
    {
        const uint64_t value = headOf(row);
        if (value != head || !hasRest)
            return value < head;
        const int order = compareRest(row);
        return order ? order < 0 : equalIsBelow;
    }
    uint64_t headOf(unsigned row) const { return headAt(table.values + size_t(row) * table.stride, shift); }
    static uint64_t headAt(const byte *value, unsigned shift)
    {
        return __builtin_bswap64(load<uint64_t>(value)) >> shift;
    }
    // Guesses the first row that is not below the key, in proportion to the heads.
    unsigned guess() const
    {
        const uint64_t smallest = headOf(0), largest = headOf(table.rows - 1);
        if (head <= smallest || head >= largest)
            return head <= smallest ? 0 : table.rows - 1;
        return unsigned(double(head - smallest) / double(largest - smallest) * (table.rows - 1));
    }

    const Table &table;
    uint64_t head;     // rows with a lower one are below the key; if there is no rest, no others are
    unsigned used = 0; // how many columns are in the head
    unsigned shift;
    bool equalIsBelow; // whether rows are below that are equal in all columns that were compared

private:
    // Most keys have 4 or 8 bytes, and their columns are one or two spans of adjacent bytes, as in keys of two fields.
    // They are compared as numbers. Returns false for other keys, and if the table cannot be right: then the file was
    // changed.
    bool takeSpans()
    {
        const unsigned stride = table.stride, width = table.width;
        if ((width != 4 && width != 8) || !stride || stride > width)
            return false;
        const unsigned start = table.columnAt(0), end = table.columnAt(stride - 1) + 1;
        unsigned first = stride; // the size of the first span
        if (end - start != stride) {
            unsigned next = start; // where the second span starts
            for (first = 0; first < stride && next == start + first; first++)
                next = table.columnAt(first + 1);
            const unsigned second = stride - first;
            if (!second || next < start + first || end - next != second)
                return false;
            spans[1] = {~uint64_t(0) >> (64 - 8 * second) << 8 * (width - end), 8 * (width - end)};
        }
        const unsigned behind = 8 * (width - start - first);
        spans[0] = {~uint64_t(0) >> (64 - 8 * first) << behind, behind - 8 * (stride - first)};
        shift = 64 - 8 * stride;
        hasRest = false;
        return true;
    }
    void lookForNumber(const byte *wanted, bool behind)
    {
        used = table.stride;
        equalIsBelow = false;
        uint64_t least = numberAt(wanted);
        if (behind && !++least)
            return passAll();
        // Raise it to the next number that has the bytes that all rows have.
        const uint64_t same = ~(spans[0].mask | spans[1].mask);
        if (const uint64_t differs = (least ^ numberAt(table.first)) & same) {
            const uint64_t fromThere = ~uint64_t(0) >> __builtin_clzll(differs), before = least & ~fromThere;
            const bool areRowsLower = least & (fromThere ^ fromThere >> 1);
            least = areRowsLower ? (before | fromThere | same) + 1 : before;
            if (areRowsLower && !least)
                return passAll();
        }
        head = (least & spans[0].mask) >> spans[0].shift | (least & spans[1].mask) >> spans[1].shift;
    }
    uint64_t numberAt(const byte *at) const
    {
        return table.width == 8 ? __builtin_bswap64(load<uint64_t>(at)) : __builtin_bswap32(load<uint32_t>(at));
    }
    void lookForBytes(const byte *wanted, bool behind)
    {
        key = wanted;
        equalIsBelow = behind;
        hasEqual = true;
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
        if (equalIsBelow && !hasRest)
            passEqual();
    }
    void passEqual()
    {
        equalIsBelow = true;
        if (!hasRest && !++head)
            passAll();
    }
    void passAll()
    {
        used = 0;
        equalIsBelow = true;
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

    bool hasRest;
    struct Span // tells how the columns get from the bits of a number to the head
    {
        uint64_t mask = 0;
        unsigned shift = 0;
    };
    Span spans[2];
    const bool isNumber;
    // These are for keys that are no numbers.
    const byte *key;
    unsigned rest; // the first column after the head
    bool hasEqual; // a row can be equal to the key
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
    if (from >= rows)
        return rows;
    const Search search(*this, key, behind);
    return find(search, from, from || !search.decides() ? from : search.guess());
}

unsigned Table::findStretch(const byte *lowest, const byte *highest, unsigned &count) const
{
    Search search(*this, lowest, false);
    const unsigned row = find(search, 0, search.decides() ? search.guess() : 0);
    count = 0;
    if (row == rows)
        return row;
    search.lookFor(highest, true);
    // Most keys are there once or not at all.
    while (count < 2 && row + count < rows && search.decides() && search.isBelow(row + count))
        count++;
    if (count == 2 || !search.decides())
        count = find(search, row, row) - row;
    return row;
}

inline unsigned Table::find(const Search &search, unsigned from, unsigned guess) const
{
    if (!search.decides())
        return search.equalIsBelow ? rows : from;
    if (search.needsMoreThanHeads())
        return findFirst(from, rows, guess, [&](unsigned row) { return search.isBelow(row); });
    return findFirst(from, rows, guess,
                     [at = values, step = size_t(stride), shift = search.shift, head = search.head](unsigned row) {
                         return Search::headAt(at + row * step, shift) < head;
                     });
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
