#pragma once

// Holds the most common conditions: on fields of fixed size, each with a single value or a range. A join has new
// conditions for each of its rows. So these are stored as values in memory that is reused, and not as objects.

#include "platform/runtime/filter.h"

/// The values have the same offsets as in a row of the record. There is one image of a row for the lower ends, and one
/// for the upper ends. The keys of an index are compared directly with the values of the leading fields.
class FieldRanges
{
public:
    FieldRanges() {}
    FieldRanges(const FieldRanges &other) { *this = other; }
    FieldRanges &operator=(const FieldRanges &other) // copies only what is in use
    {
        form = other.queryForm();
        numRanges = numKnown = other.numRanges;
        frontEnd = other.frontEnd;
        behindEnd = other.behindEnd;
        memcpy(ranges, other.ranges, sizeof(ranges)); // copying all is faster than copying some
        copyValues(other, 0, frontEnd);
        copyValues(other, front, behindEnd);
        return *this;
    }

    // These add the same condition that createIntegerFilter, createTextFilter or createPrefixFilter makes. They return
    // false if it is of another kind or if there is no room for it.
    bool addIntegers(const RtlRecord &, const char *field, int64_t low, int64_t high);
    // Adds the condition that names both ends by their shortest texts.
    bool addReals(const RtlRecord &, const char *field, double low, double high);
    bool addTexts(const RtlRecord &, const char *field, std::string_view low, std::string_view high);
    bool addPrefix(const RtlRecord &, const char *field, std::string_view begin);
    bool add(const RtlRecord &, const IFieldFilter &); // does the same for any condition
    IFieldFilter *createFilter(const RtlRecord &, unsigned i) const;
    void clear()
    {
        if (numKnown != numRanges)
            forgetOthers();
        numRanges = 0; // the next conditions are mostly on the same fields
    }

    // Conditions are in the order of their fields.
    unsigned count() const { return numRanges; }
    unsigned fieldOf(unsigned i) const { return ranges[i].field; }
    bool isSingle(unsigned i) const { return ranges[i].isSingle; } // whether it wants a single value
    const byte *low(unsigned i) const { return lowest + ranges[i].at; }
    const byte *high(unsigned i) const { return highest + ranges[i].at; }

    /// Tells which fields have conditions, and which of these want a single value. If two objects for the same record
    /// return the same number, isInRow is true for the same conditions of both. 0: there are no conditions.
    uint64_t queryForm() const { return numRanges ? form >> 8 * (numKnown - numRanges) : 0; }
    /// These return the start of the lowest and of the highest row. Only fields with conditions have values.
    const byte *lowestRow() const { return lowest; }
    const byte *highestRow() const { return highest; }
    bool isInRow(unsigned i) const { return ranges[i].at < front; }

private:
    struct Range
    {
        uint16_t field, at, size;
        bool isSingle;
    };
    // Some values cannot be at the offset that they have in a row: those far from its start, those after a field of
    // variable size, and those of a field that has a condition already. They are stored after the image of the row.
    static constexpr unsigned front = 128, room = 192;
    static constexpr unsigned mostRanges = 8, mostField = 126; // the form has a byte for each range

    const Range *findExpected(const RtlRecord &, const char *name) const;
    unsigned findField(const RtlRecord &, const char *name) const;
    unsigned findPlace(const RtlRecord &, unsigned field) const;
    template <class Write> bool addWritten(const RtlRecord &, const char *name, Write write);
    void addRange(const Range *expected, const Range &added)
    {
        if (expected && expected->isSingle == added.isSingle)
            ++numRanges;
        else
            insertRange(added);
    }
    void insertRange(const Range &added);
    void noteEnd(const Range &range)
    {
        uint16_t &end = range.at < front ? frontEnd : behindEnd;
        end = std::max(end, uint16_t(range.at + range.size));
    }
    void forgetOthers();
    void copyValues(const FieldRanges &other, unsigned from, unsigned end)
    {
        for (; from < end; from += sizeof(uint64_t)) { // may copy a few bytes more
            memcpy(lowest + from, other.lowest + from, sizeof(uint64_t));
            memcpy(highest + from, other.highest + from, sizeof(uint64_t));
        }
    }

    uint64_t form = 0; // the form of all ranges that are known
    uint32_t numRanges = 0;
    uint32_t numKnown = 0;                    // includes ranges from before the last `clear`
    uint16_t frontEnd = 0, behindEnd = front; // ends of their values
    Range ranges[mostRanges];
    byte lowest[room + sizeof(uint64_t)], highest[room + sizeof(uint64_t)]; // numbers are written as 8 bytes
};
