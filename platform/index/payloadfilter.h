// Tests the conditions on the payload of index rows, which is what follows the key. The payload is read where it is
// unpacked, so no row is made if the conditions are not met.
//
// For most values the first 8 bytes decide. They are compared as a number that is greater for greater values.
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

    // The conditions are on fields of the expected rows. They are not copied and have to outlive their use.
    void clear();
    void add(const IFieldFilter &filter) { conditions.push_back({filter.getField(), &filter, nullptr, 0}); }
    void add(const FieldRanges &ranges, unsigned i) { conditions.push_back({ranges.fieldOf(i), nullptr, &ranges, i}); }
    bool isEmpty() const { return conditions.empty(); }
    // Finds the fields in files that have this layout, and keys of that size. Null: all conditions are tested on
    // translated rows.
    void findFields(const RtlRecord *stored, size32_t keyedSize);
    // Call this when the values of the ranges have changed, but not their form. `findFields` does it, too.
    void noteValues();

    enum Answer
    {
        rejected,
        accepted,
        otherLayout // the payload does not have the layout that `findFields` was told
    };
    // Tests the conditions on fields that are stored as the query expects them. May read 8 bytes after the payload. If
    // the payload changes during the test, the answer is undefined.
    Answer test(const byte *payload, size32_t size)
    {
        if (numInPlace && !isMeasured(payload, size))
            return otherLayout;
        for (size_t i = 0; i < numInPlace; i++)
            if (!holdsInPlace(conditions[i], payload))
                return rejected;
        return accepted;
    }
    // Returns how many of these payloads, which have one size and are next to each other, `test` rejects before the
    // first one that it may accept. Only knows conditions on common numbers and texts, and returns 0 for others. May
    // read 8 bytes after the payloads.
    unsigned countRejected(const byte *payload, size32_t size, unsigned most) const
    {
        if (!numInPlace || !lengthsAt.empty() || tail != size)
            return 0;
        const Condition &c = conditions.front();
        const auto count = [&](auto numberAt) {
            unsigned i = 0;
            for (const byte *value = payload + c.delta; i < most && numberAt(value) - c.least > c.span; value += size)
                i++;
            return i;
        };
        if (c.form == Form::little)
            return count([&](const byte *value) { return numberOfLittle(c, value); });
        if (c.form == Form::big)
            return count([&](const byte *value) { return numberOfBig(c, value); });
        return 0;
    }
    // True if there are other conditions. `acceptsRow` tests these on a row that was made.
    bool needsRow() const { return numInPlace < conditions.size(); }
    bool acceptsRow(const byte *row);

private:
    enum class Form : byte // how the first bytes of a value become a number
    {
        little,
        big,      // big-endian, also texts and data of a fixed size
        decimal,  // the digits as `big`, and the sign before them
        real,     // in the order of the numbers, with NaN first
        variable, // as `big`, but after the length
        other     // not at all: the whole value is compared
    };
    struct Condition
    {
        unsigned field;
        const IFieldFilter *filter; // null: the condition is a range
        const FieldRanges *ranges;
        unsigned range;

        unsigned anchor = 0; // the variable field after which the field is stored, from 1 on; 0: it is after the key
        size32_t delta = 0;
        size32_t size = 0; // 0: the field has a variable size
        Form form = Form::other;
        byte unused = 0;      // how many bits of 8 bytes do not belong to the number
        bool isTruth = false; // a boolean, which is true if it is not 0
        uint64_t sign = 0;    // the sign bit of a signed number
        uint64_t padding = 0; // what short texts are filled up with

        // Numbers outside of [least, least + span] fail. Those in the sure part pass, which begins at least + sureFrom
        // and has `numSure` numbers. For the others, the whole value is compared.
        uint64_t least = 0, span = 0;
        uint64_t sureFrom = 0, numSure = 0;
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
    size32_t lengthOf(const Condition &c) const // of a variable field; call `isMeasured` first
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
    static uint64_t numberOfLittle(const Condition &c, const byte *bytes)
    {
        return (load<uint64_t>(bytes) << c.unused) ^ c.sign;
    }
    static uint64_t numberOfBig(const Condition &c, const byte *bytes)
    {
        return __builtin_bswap64(load<uint64_t>(bytes)) >> c.unused << c.unused;
    }
    static uint64_t numberOf(const Condition &c, const byte *bytes, size32_t length)
    {
        const uint64_t first = load<uint64_t>(bytes);
        if (c.form == Form::little)
            return numberOfLittle(c, bytes);
        if (c.form == Form::real)
            return numberOfReal(length == sizeof(float) ? double(load<float>(bytes)) : std::bit_cast<double>(first));
        if (c.form != Form::variable || length >= sizeof(first)) {
            const uint64_t number = numberOfBig(c, bytes);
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
    std::vector<Condition> conditions; // the first `numInPlace` are tested in the payload
    size_t numInPlace = 0;
    // The layout of the payload: for each variable field, how far its length ends after the variable field before it;
    // and in `tail`, how many bytes follow the last one.
    std::vector<size32_t> lengthsAt;
    size32_t tail = 0;
    std::vector<size32_t> ends; // where these fields end in the payload that is tested, from 1 on
    unsigned fieldsNeeded = 0;  // how many fields of a made row `acceptsRow` looks at
    RtlDynRow view;
    std::vector<byte> whole; // a copy of a variable value, because the stored one may change
};

} // namespace keyfile
