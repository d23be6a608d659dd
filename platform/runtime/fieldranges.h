#pragma once

// Conditions of the usual kind: fields of a fixed size that want one value each, or all from one to another. A join
// has other ones for each of its rows, so they are stored values in a place that is used again, and not objects.

#include "platform/runtime/filter.h"

/// The values stand where they do in a row of the record, once for the lowest and once for the highest ones: those of
/// the leading fields of an index are what its keys are compared with.
class FieldRanges
{
public:
    FieldRanges() {}
    FieldRanges(const FieldRanges &other) { *this = other; }
    FieldRanges &operator=(const FieldRanges &other) // what is in use
    {
        form = other.queryForm();
        numRanges = numKnown = other.numRanges;
        frontEnd = other.frontEnd;
        behindEnd = other.behindEnd;
        memcpy(ranges, other.ranges, sizeof(ranges)); // quicker than some
        copyValues(other, 0, frontEnd);
        copyValues(other, front, behindEnd);
        return *this;
    }

    // The condition that createIntegerFilter, createTextFilter or createPrefixFilter makes. False: it is none of these,
    // or there is no place for it.
    bool addIntegers(const RtlRecord &, const char *field, int64_t low, int64_t high);
    // As the condition that names them by their shortest texts
    bool addReals(const RtlRecord &, const char *field, double low, double high);
    bool addTexts(const RtlRecord &, const char *field, std::string_view low, std::string_view high);
    bool addPrefix(const RtlRecord &, const char *field, std::string_view begin);
    bool add(const RtlRecord &, const IFieldFilter &); // the same, of any condition
    IFieldFilter *createFilter(const RtlRecord &, unsigned i) const;
    void clear()
    {
        if (numKnown != numRanges)
            forgetOthers();
        numRanges = 0; // the next ones are mostly on the same fields
    }

    // In the order of their fields
    unsigned count() const { return numRanges; }
    unsigned fieldOf(unsigned i) const { return ranges[i].field; }
    bool isSingle(unsigned i) const { return ranges[i].isSingle; } // one value
    const byte *low(unsigned i) const { return lowest + ranges[i].at; }
    const byte *high(unsigned i) const { return highest + ranges[i].at; }

    /// Which fields they are on, and which of these want one value. Others on the same record that are alike in this
    /// have the same ones in the row. 0: there are none.
    uint64_t queryForm() const { return numRanges ? form >> 8 * (numKnown - numRanges) : 0; }
    /// The start of the lowest and of the highest row, as far as there are conditions.
    const byte *lowestRow() const { return lowest; }
    const byte *highestRow() const { return highest; }
    bool isInRow(unsigned i) const { return ranges[i].at < front; }

private:
    struct Range
    {
        uint16_t field, at, size;
        bool isSingle;
    };
    // Values that cannot stand in their place have one behind it: those far behind in the row, behind fields of any
    // size, and of a field that has a condition already.
    static constexpr unsigned front = 128, room = 192;
    static constexpr unsigned mostRanges = 8, mostField = 126; // a byte of the form for each range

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
        for (; from < end; from += sizeof(uint64_t)) { // may copy some bytes more
            memcpy(lowest + from, other.lowest + from, sizeof(uint64_t));
            memcpy(highest + from, other.highest + from, sizeof(uint64_t));
        }
    }

    uint64_t form = 0; // of all that are known
    uint32_t numRanges = 0;
    uint32_t numKnown = 0;                    // and those that followed before the last `clear`
    uint16_t frontEnd = 0, behindEnd = front; // of their values
    Range ranges[mostRanges];
    byte lowest[room + sizeof(uint64_t)], highest[room + sizeof(uint64_t)]; // numbers are written as 8 bytes
};
