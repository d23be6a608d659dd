#pragma once

// Conditions of the usual kind: fields of a fixed size that want one value each, or all from one to another. A join
// has other ones for each of its rows, so they are stored values in a place that is used again, and not objects.

#include "platform/runtime/filter.h"

class FieldRanges
{
public:
    FieldRanges() {}
    FieldRanges(const FieldRanges &other) { *this = other; }
    FieldRanges &operator=(const FieldRanges &other) // what is in use
    {
        memcpy(ranges, other.ranges, other.numRanges * sizeof(Range));
        memcpy(values, other.values, other.used);
        numRanges = other.numRanges;
        used = other.used;
        return *this;
    }

    // The condition that createIntegerFilter or createTextFilter makes. False: it is none of these, or there is no
    // place for it.
    bool addIntegers(const RtlRecord &, const char *field, int64_t low, int64_t high);
    bool addTexts(const RtlRecord &, const char *field, std::string_view low, std::string_view high);
    bool add(const RtlRecord &, const IFieldFilter &); // the same, of any condition
    IFieldFilter *createFilter(const RtlRecord &, unsigned i) const;
    void clear() { numRanges = used = 0; }

    // In the order of their fields
    unsigned count() const { return numRanges; }
    unsigned fieldOf(unsigned i) const { return ranges[i].field; }
    bool isSingle(unsigned i) const { return ranges[i].isSingle; }             // one value
    const byte *lowAndHigh(unsigned i) const { return values + ranges[i].at; } // one behind the other

private:
    struct Range
    {
        uint32_t field;
        uint16_t at;
        bool isSingle;
    };
    static constexpr unsigned mostRanges = 8, roomForValues = 256;

    unsigned findField(const RtlRecord &, const char *name) const;
    bool hasRoom(size32_t size) const { return numRanges < mostRanges && used + 2 * uint64_t(size) <= roomForValues; }
    void addRange(unsigned field, size32_t size, bool isSingle);

    uint32_t numRanges = 0, used = 0; // bytes of the values
    Range ranges[mostRanges];
    byte values[roomForValues + sizeof(uint64_t)]; // a number may be written as 8 bytes
};
