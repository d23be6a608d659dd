// Conditions on what stands behind the key, tested where the file has it: nothing is made of a row that fails them.
//
// Most values are decided by their first 8 bytes, taken as a number that ascends with them.
#pragma once

#include "platform/index/table.h"
#include "platform/runtime/fieldranges.h"
#include <bit>
#include <cmath>

namespace keyfile {

class PayloadFilter
{
public:
    explicit PayloadFilter(const RtlRecord &expected) : expected(expected), view(expected) {}

    // Conditions on fields of the expected rows. They are read where they are as long as they are used.
    void clear();
    void add(const IFieldFilter &filter) { conditions.push_back({filter.getField(), &filter, nullptr, 0}); }
    void add(const FieldRanges &ranges, unsigned i) { conditions.push_back({ranges.fieldOf(i), nullptr, &ranges, i}); }
    bool isEmpty() const { return conditions.empty(); }
    // Where files have these fields that have this layout and keys of that size. Null: their rows are to be translated
    // first, whatever is asked.
    void findFields(const RtlRecord *stored, size32_t keyedSize);
    // After that, and when the ranges are others of the same form.
    void noteValues();

    enum Answer
    {
        rejected,
        accepted,
        otherLayout // than the one that was named
    };
    // Of the conditions on fields that are stored as they are expected. May read 8 bytes behind the payload, which may
    // change meanwhile: then the answer is any.
    Answer test(const byte *payload, size32_t size)
    {
        if (numInPlace && !isMeasured(payload, size))
            return otherLayout;
        for (size_t i = 0; i < numInPlace; i++)
            if (!holdsInPlace(conditions[i], payload))
                return rejected;
        return accepted;
    }
    // There are others, which are tested on an expected row.
    bool needsRow() const { return numInPlace < conditions.size(); }
    bool acceptsRow(const byte *row);

private:
    enum class Form : byte // of a value, for its number
    {
        little,
        big,      // as texts and data of a fixed size
        decimal,  // the same of its digits, with the sign before them
        real,     // in the order of numbers: NaN first
        variable, // behind its length
        other     // has none
    };
    struct Condition
    {
        unsigned field;
        const IFieldFilter *filter; // or
        const FieldRanges *ranges;  // that one of them
        unsigned range;

        unsigned anchor = 0; // where it is stored: behind that variable field, from 1 on, or behind the key
        size32_t delta = 0;
        size32_t size = 0; // 0: variable
        Form form = Form::other;
        byte unused = 0;      // bits of 8 bytes from there on
        bool isTruth = false; // any byte but 0 is true
        uint64_t sign = 0;    // the bit, of those that have one
        uint64_t padding = 0; // of variable ones

        // A number fails that is not up to `span` above the least one. Next to an end it may fail as well.
        uint64_t least = 0, span = 0;
        uint64_t sureFrom = 0, numSure = 0; // above the least one
    };

    bool takeLayout(const RtlRecord &stored, size32_t keyedSize);
    bool findField(Condition &condition, const RtlRecord &stored, size32_t keyedSize) const;
    static void noteForm(Condition &condition, const RtlFieldType &type);
    static void noteValues(Condition &condition);
    static uint64_t numberOfEnd(const Condition &condition, const byte *value);
    bool isMeasured(const byte *payload, size32_t size)
    {
        uint64_t end = 0;
        for (size_t i = 0; i < lengthsAt.size(); i++) {
            end += lengthsAt[i];
            if (end > size)
                return false;
            end += load<uint32_t>(payload + end - sizeof(uint32_t));
            ends[i + 1] = size32_t(end);
        }
        return end + tail == size;
    }
    size32_t lengthOf(const Condition &c) const // of a variable field, as it was measured
    {
        return ends[c.anchor + 1] - ends[c.anchor] - c.delta - size32_t(sizeof(uint32_t));
    }
    static bool isNegative(const byte *decimal, size32_t size) { return (decimal[size - 1] & 0xF) == 0xD; }
    static uint64_t withSign(uint64_t digits, bool isNegative)
    {
        const uint64_t number = digits >> 1 | uint64_t(1) << 63;
        return isNegative && digits ? ~number : number;
    }
    static uint64_t numberOfReal(double value)
    {
        const auto bits = std::bit_cast<uint64_t>(value + 0.0); // -0 is 0
        if (std::isnan(value))
            return 0;
        return bits >> 63 ? ~bits : bits | uint64_t(1) << 63;
    }
    static uint64_t numberOf(const Condition &c, const byte *bytes, size32_t length)
    {
        const uint64_t first = load<uint64_t>(bytes);
        if (c.form == Form::little)
            return (first << c.unused) ^ c.sign;
        if (c.form == Form::real)
            return numberOfReal(length == sizeof(float) ? double(load<float>(bytes)) : std::bit_cast<double>(first));
        if (c.form != Form::variable || length >= sizeof(first)) {
            const uint64_t number = __builtin_bswap64(first) >> c.unused << c.unused;
            return c.form == Form::decimal ? withSign(number, isNegative(bytes, length)) : number;
        }
        const uint64_t absent = ~uint64_t(0) >> 8 * length;
        return (__builtin_bswap64(first) & ~absent) | (c.padding & absent);
    }
    bool holdsInPlace(const Condition &c, const byte *payload)
    {
        const byte *value = payload + ends[c.anchor] + c.delta;
        if (c.form == Form::other)
            return holdsWhole(c, value);
        const uint64_t number =
            c.form == Form::variable ? numberOf(c, value + sizeof(uint32_t), lengthOf(c)) : numberOf(c, value, c.size);
        const uint64_t above = number - c.least;
        return above <= c.span && (above - c.sureFrom < c.numSure || holdsWhole(c, value));
    }
    bool holdsWhole(const Condition &c, const byte *value);
    bool holds(const Condition &c, const byte *value) const;

    const RtlRecord &expected;
    std::vector<Condition> conditions; // those that are tested in place first
    size_t numInPlace = 0;
    // The stored payload: where the length of each variable field ends, behind the one before; the bytes behind the
    // last
    std::vector<size32_t> lengthsAt;
    size32_t tail = 0;
    std::vector<size32_t> ends; // of these fields in the row that is tested, from 1 on
    unsigned fieldsNeeded = 0;  // of an expected row
    RtlDynRow view;
    std::vector<byte> whole; // a variable value that may change where it is stored
};

} // namespace keyfile
