// Conditions on fields. A condition is a list of ranges in the stored form of its field. They are sorted and do not
// touch.

#include "platform/runtime/filter.h"
#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/core/runscope.h"
#include "platform/core/text.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/fieldranges.h"
#include "platform/runtime/filterconvert.h"
#include "platform/runtime/layout.h"
#include "platform/runtime/scalar.h"
#include "platform/runtime/storedfilter.h"
#include <algorithm>
#include <charconv>

namespace {

/// Most values come from a request. So these errors are for users, and have the HTTP status 400.
[[noreturn]] void failFilter(const char *reason, const char *near, MessageAudience audience = MSGAUD_user)
{
    throwErrorf(audience, RtlErrBadFilter, "Field filter: %s near '%.40s'", reason, near);
}

struct End // one end of a range
{
    std::vector<byte> value; // empty: no limit
    bool included = true;
    const byte *data() const { return value.empty() ? nullptr : value.data(); }
};
struct Range
{
    End low, high;
};

StringBuffer &appendQuoted(std::string_view text, StringBuffer &out)
{
    out.append('\'');
    for (char c : text) {
        if (c == '\'')
            out.append('\'');
        out.append(c);
    }
    return out.append('\'');
}

void describeValue(const RtlFieldType &type, const byte *value, StringBuffer &out)
{
    StringBuffer text;
    type.appendText(value, text);
    if (text.length() && (!type.isText() || !strpbrk(text.text(), ",.() '*")))
        out.append(text);
    else
        appendQuoted({text.text(), text.length()}, out);
}

/// Describes the range of a prefix filter, which has all texts with the same beginning.
bool describeBeginning(const RtlFieldType &type, const Range &range, StringBuffer &out)
{
    if (!type.isText() || !range.low.data() || !range.high.data())
        return false;
    std::string_view low = type.getText(range.low.data()), high = type.getText(range.high.data());
    if (!low.ends_with('\0') || !high.ends_with('\xff'))
        return false;
    low = low.substr(0, low.find_last_not_of('\0') + 1);
    high = high.substr(0, high.find_last_not_of('\xff') + 1);
    if (low != high)
        return false;
    rtlToUtf8(out, low.size(), low.data());
    out.append('*');
    return true;
}

class FieldFilter : public CInterfaceOf<IFieldFilter>
{
public:
    FieldFilter(const RtlRecord &record, unsigned number, std::vector<Range> given)
        : number(number), name(record.queryField(number).name), type(record.typeOf(number)), ranges(std::move(given))
    {
        normalize();
    }

    unsigned getField() const override { return number; }
    bool isWild() const override { return ranges.size() == 1 && !ranges[0].low.data() && !ranges[0].high.data(); }
    unsigned getScore() const override { return isWild() ? 0 : type.size ? type.size : 5; }
    unsigned getNumRanges() const override { return unsigned(ranges.size()); }
    const byte *queryLow(unsigned range, bool &included) const override
    {
        included = ranges[range].low.included;
        return ranges[range].low.data();
    }
    const byte *queryHigh(unsigned range, bool &included) const override
    {
        included = ranges[range].high.included;
        return ranges[range].high.data();
    }
    int compareWithRange(const byte *value, unsigned range) const override
    {
        const Range &r = ranges[range];
        if (const byte *low = r.low.data()) {
            int order = type.compare(value, low);
            if (order < 0 || (!order && !r.low.included))
                return -1;
        }
        if (const byte *high = r.high.data()) {
            int order = type.compare(value, high);
            if (order > 0 || (!order && !r.high.included))
                return 1;
        }
        return 0;
    }
    bool matches(const byte *value) const override
    {
        unsigned low = 0, high = getNumRanges();
        while (low < high) {
            unsigned middle = low + (high - low) / 2;
            int order = compareWithRange(value, middle);
            if (!order)
                return true;
            if (order < 0)
                high = middle;
            else
                low = middle + 1;
        }
        return false;
    }
    StringBuffer &describe(StringBuffer &out) const override
    {
        out.append(name.c_str()).append('=');
        if (isWild())
            return out.append('*');
        for (size_t i = 0; i < ranges.size(); i++) {
            const Range &r = ranges[i];
            if (i)
                out.append(',');
            if (describeBeginning(type, r, out))
                continue;
            if (r.low.data() && r.high.data() && !type.compare(r.low.data(), r.high.data())) {
                describeValue(type, r.low.data(), out);
                continue;
            }
            if (!r.low.included)
                out.append('(');
            if (r.low.data())
                describeValue(type, r.low.data(), out);
            out.append("..");
            if (r.high.data())
                describeValue(type, r.high.data(), out);
            if (!r.high.included)
                out.append(')');
        }
        return out;
    }

private:
    bool isEmpty(const Range &r) const
    {
        if (!r.low.data() || !r.high.data())
            return false;
        int order = type.compare(r.low.data(), r.high.data());
        return order > 0 || (!order && !(r.low.included && r.high.included));
    }
    bool beginsBefore(const Range &left, const Range &right) const
    {
        if (!left.low.data() || !right.low.data())
            return !left.low.data() && right.low.data();
        int order = type.compare(left.low.data(), right.low.data());
        return order ? order < 0 : left.low.included && !right.low.included;
    }
    // Returns true if the next range begins inside the first one, or exactly where it ends.
    bool touches(const Range &first, const Range &next) const
    {
        if (!first.high.data() || !next.low.data())
            return true;
        int order = type.compare(next.low.data(), first.high.data());
        return order < 0 || (!order && (next.low.included || first.high.included));
    }
    bool endsBefore(const Range &left, const Range &right) const
    {
        if (!left.high.data() || !right.high.data())
            return left.high.data() && !right.high.data();
        int order = type.compare(left.high.data(), right.high.data());
        return order ? order < 0 : !left.high.included && right.high.included;
    }
    void normalize()
    {
        std::erase_if(ranges, [this](const Range &r) { return isEmpty(r); });
        if (ranges.size() < 2)
            return;
        std::stable_sort(ranges.begin(), ranges.end(),
                         [this](const Range &left, const Range &right) { return beginsBefore(left, right); });
        std::vector<Range> merged;
        for (Range &r : ranges) {
            if (merged.empty() || !touches(merged.back(), r))
                merged.push_back(std::move(r));
            else if (endsBefore(merged.back(), r))
                merged.back().high = std::move(r.high);
        }
        ranges = std::move(merged);
    }

    const unsigned number;
    const std::string &name;
    const RtlFieldType &type;
    std::vector<Range> ranges;
};

// ---- Values of one type as bounds in another ---------------------------------------------------------------------

/// Returns the bytes as the field stores them. If they are too long for a fixed field, they are cut between any two
/// bytes: a limit has to stay close to its value, but need not be valid text.
std::vector<byte> storedBytes(const RtlFieldType &type, std::string_view bytes)
{
    const size_t kept = type.size ? std::min<size_t>(type.size, bytes.size()) : bytes.size();
    std::vector<byte> stored(type.headerSize + (type.size ? type.size : kept), type.size && type.isText() ? ' ' : 0);
    if (!type.size) {
        const uint32_t length = uint32_t(kept);
        memcpy(stored.data(), &length, 4);
    }
    if (kept)
        memcpy(stored.data() + type.headerSize, bytes.data(), kept);
    return stored;
}

struct Bound
{
    // The nearest value that the type can hold; empty: all its values are on one side of the limit.
    std::vector<byte> value;
    int order = 0; // compares the limit with `value`, or with all values of the type
};

Bound convertBound(const RtlFieldType &to, const RtlFieldType &from, const byte *value)
{
    Bound bound;
    if (&to == &from) {
        bound.value.assign(value, value + from.valueSize(value));
        return bound;
    }
    // A bool is not stored as a number, because any number but 0 would then be true.
    if (to.kind == RtlTypeKind::boolean) {
        bound.value.push_back(from.getReal(value) >= 1);
    } else if (to.isNumber()) {
        bound.value.resize(to.size);
        bool fits = from.kind == RtlTypeKind::real ? rtlStoreNumber(to, bound.value.data(), rtlLoadReal(from, value))
                    : from.kind == RtlTypeKind::decimal
                        ? rtlStoreNumber(to, bound.value.data(),
                                         rtlLoadDecimal(value, from.size, from.precision, from.isSigned))
                        : rtlStoreNumber(to, bound.value.data(), rtlLoadInteger(from, value));
        if (!fits) {
            bound.value.clear();
            bound.order = from.getReal(value) < 0 ? -1 : 1;
            return bound;
        }
    } else {
        bound.value = storedBytes(to, from.getText(value));
    }
    bound.order = RtlFieldType::compare(from, value, to, bound.value.data());
    return bound;
}

// Returns false if no value of the type is within the range.
bool convertRange(const RtlFieldType &to, const RtlFieldType &from, const byte *low, bool lowIncluded, const byte *high,
                  bool highIncluded, std::vector<Range> &out)
{
    Range range;
    range.low.included = lowIncluded;
    range.high.included = highIncluded;
    if (low) {
        Bound bound = convertBound(to, from, low);
        if (bound.value.empty() && bound.order > 0)
            return false;
        if (bound.order)
            range.low.included = bound.order < 0;
        range.low.value = std::move(bound.value);
    }
    if (high) {
        Bound bound = convertBound(to, from, high);
        if (bound.value.empty() && bound.order < 0)
            return false;
        if (bound.order)
            range.high.included = bound.order > 0;
        range.high.value = std::move(bound.value);
    }
    out.push_back(std::move(range));
    return true;
}

// ---- Condition texts -------------------------------------------------------------------------------------------

class ConditionParser
{
public:
    ConditionParser(const RtlRecord &record, const char *condition) : record(record), at(condition) {}

    IFieldFilter *parse()
    {
        const char *equals = strchr(at, '=');
        if (!equals)
            failFilter("'=' expected", at);
        const std::string name(trimBlanks({at, equals}));
        unsigned field = record.findField(name.c_str());
        if (field == NotFound)
            throwErrorf(name.empty() ? RtlErrBadFilter : RtlErrBadLayout,
                        "Field filter: there is no field '%.40s' in \"%s\"", name.c_str(), record.queryLayout());
        at = equals + 1;
        type = &record.typeOf(field);
        fieldName = record.nameOf(field);
        skipBlanks();
        if (*at == '*') {
            at++;
            skipBlanks();
            if (*at)
                failFilter("end expected", at);
            return createWildFilter(record, field);
        }
        if (type->hasRows() || type->kind == RtlTypeKind::set)
            failFilter("a set or a dataset cannot be filtered", name.c_str(), MSGAUD_programmer);
        std::vector<Range> ranges;
        while (*at) {
            parseRange(ranges);
            skipBlanks();
            if (*at == ',')
                at++;
            else if (*at)
                failFilter("',' expected", at);
        }
        return new FieldFilter(record, field, std::move(ranges));
    }

private:
    void skipBlanks()
    {
        while (*at == ' ')
            at++;
    }
    bool takes(const char *token)
    {
        skipBlanks();
        size_t length = strlen(token);
        if (strncmp(at, token, length))
            return false;
        at += length;
        return true;
    }

    void parseRange(std::vector<Range> &ranges)
    {
        bool lowIncluded = !takes("(");
        Scalar low = parseValue(), high;
        bool isRange = takes("..");
        if (isRange && *at == '.') // "1...5" would end at .5
            failFilter("only two dots expected", at);
        if (isRange)
            high = parseValue();
        else if (!low.given)
            failFilter("value expected", at);
        bool highIncluded = !takes(")");
        if (!isRange && !(lowIncluded && highIncluded))
            failFilter("range expected", at);
        const Scalar &end = isRange ? high : low;
        // Both ends may have been parsed as different types, so each one is converted separately.
        Range range;
        std::vector<Range> part;
        if (low.given) {
            if (!convertRange(*type, *low.type, low.value.data(), lowIncluded, nullptr, true, part))
                return;
            range.low = std::move(part.back().low);
        }
        if (end.given) {
            if (!convertRange(*type, *end.type, nullptr, true, end.value.data(), highIncluded, part))
                return;
            range.high = std::move(part.back().high);
        }
        ranges.push_back(std::move(range));
    }

    struct Scalar
    {
        bool given = false;
        const RtlFieldType *type = nullptr;
        std::vector<byte> value;
    };
    Scalar parseValue()
    {
        skipBlanks();
        std::string text;
        if (*at == '\'') {
            for (at++;; at++) {
                if (!*at)
                    failFilter("quote expected", text.c_str());
                if (*at == '\'' && *++at != '\'')
                    break;
                text += *at;
            }
            return toScalar(text);
        }
        while (*at && !strchr(",() '", *at) && strncmp(at, "..", 2))
            text += *at++;
        return text.empty() ? Scalar() : toScalar(text);
    }

    /// Parses the text as a type that is wide enough to tell which values the field cannot hold.
    Scalar toScalar(const std::string &text) const { return type->isNumber() ? toNumber(text) : toBytes(text); }

    Scalar toBytes(std::string text) const
    {
        static const RtlFieldType anyText = parseFieldType("string"), anyData = parseFieldType("data");
        if (type->kind == RtlTypeKind::data) {
            const size32_t length = rtlDecodeHex(text, reinterpret_cast<byte *>(text.data()));
            if (length * 2 != text.size())
                failFilter("hexadecimal digits expected", text.c_str());
            text.resize(length);
        }
        Scalar scalar{true, type->isText() ? &anyText : &anyData, std::vector<byte>(4 + text.size())};
        const uint32_t length = uint32_t(text.size());
        memcpy(scalar.value.data(), &length, 4);
        memcpy(scalar.value.data() + 4, text.data(), length);
        return scalar;
    }

    /// Returns true if a field of this type stores these digits unchanged, provided that it has room for them.
    static bool isExactIn(const RtlFieldType &type, std::string_view text)
    {
        const bool isInteger = rtlIsInteger(type);
        if (!isInteger && type.kind != RtlTypeKind::decimal)
            return false;
        const auto areDigits = [](std::string_view part) {
            return !part.empty() && std::ranges::all_of(part, [](char c) { return c >= '0' && c <= '9'; });
        };
        text.remove_prefix(text.starts_with('-'));
        const size_t point = text.find('.');
        if (point == text.npos)
            return areDigits(text);
        const std::string_view fraction = text.substr(point + 1);
        return !isInteger && areDigits(text.substr(0, point)) && areDigits(fraction) &&
               fraction.size() <= type.precision;
    }

    /// The field is compared with exactly the number that was written. So this returns the first type that can hold it.
    /// Reals can hold any number, but round it.
    Scalar toNumber(const std::string &text) const
    {
        static const RtlFieldType forWhole[] = {parseFieldType("int8"), parseFieldType("unsigned8"),
                                                parseFieldType("decimal32_0"), parseFieldType("real8")},
                                  forFractions[] = {parseFieldType("decimal32_16"), parseFieldType("real8")};
        Scalar scalar{true, type, {}};
        auto holds = [&](const RtlFieldType &candidate) {
            scalar.type = &candidate;
            scalar.value.resize(candidate.size);
            return rtlStoreText(candidate, scalar.value.data(), text.data(), size32_t(text.size()));
        };
        if (isExactIn(*type, text) && holds(*type))
            return scalar;
        if (type->kind == RtlTypeKind::boolean && (text == "true" || text == "false")) {
            holds(*type);
            return scalar;
        }
        double parsed;
        const char *begin = text.c_str() + (text[0] == '+'), *end = text.c_str() + text.size();
        if (std::from_chars(begin, end, parsed).ptr != end)
            throwErrorf(MSGAUD_user, RtlErrBadFilter, "Field filter: %s is a number, but '%.40s' is not", fieldName,
                        text.c_str());
        if (type->kind == RtlTypeKind::real && holds(*type)) // the real stands for all numbers that are rounded to it
            return scalar;
        if (text.find_first_of(".eE") == text.npos)
            (void)std::ranges::any_of(forWhole, holds);
        else
            (void)std::ranges::any_of(forFractions, holds);
        return scalar;
    }

    const RtlRecord &record;
    const char *at;
    const RtlFieldType *type = nullptr;
    const char *fieldName = nullptr;
};

} // namespace

IFieldFilter *createFieldFilter(const RtlRecord &record, const char *condition)
{
    return ConditionParser(record, condition).parse();
}

IFieldFilter *createIntegerFilter(const RtlRecord &record, const char *name, int64_t low, int64_t high)
{
    FieldRanges usual;
    if (usual.addIntegers(record, name, low, high))
        return usual.createFilter(record, 0);
    StringBuffer condition(name); // for values that no field of the type can equal, and for unknown names
    condition.append('=').append(low);
    if (low != high)
        condition.append("..").append(high);
    return createFieldFilter(record, condition.text());
}

IFieldFilter *createTextFilter(const RtlRecord &record, const char *name, std::string_view low, std::string_view high)
{
    const unsigned field = record.findField(name);
    if (field != NotFound && record.typeOf(field).isText()) {
        const RtlFieldType &type = record.typeOf(field);
        if (!type.size || std::max(low.size(), high.size()) <= type.size)
            return createRangeFilter(record, field, storedBytes(type, low), storedBytes(type, high));
        static const RtlFieldType anyText = parseFieldType("string");
        std::vector<Range> ranges;
        convertRange(type, anyText, storedBytes(anyText, low).data(), true, storedBytes(anyText, high).data(), true,
                     ranges);
        return new FieldFilter(record, field, std::move(ranges));
    }
    StringBuffer condition(name);
    appendQuoted(low, condition.append('='));
    if (low != high)
        appendQuoted(high, condition.append(".."));
    return createFieldFilter(record, condition.text());
}

IFieldFilter *createRangeFilter(const RtlRecord &record, unsigned field, std::vector<byte> low, std::vector<byte> high)
{
    std::vector<Range> ranges(1);
    ranges[0].low.value = std::move(low);
    ranges[0].high.value = std::move(high);
    return new FieldFilter(record, field, std::move(ranges));
}

/// Data is written in hex, possibly with an odd number of digits.
static IFieldFilter *createDataPrefixFilter(const RtlRecord &record, const char *name, const std::string &begin)
{
    constexpr size_t enough = 16; // for data of variable size, where shorter values come first
    const size_t size = 2 * record.typeOf(record.findField(name)).size, odd = begin.size() % 2,
                 rest = std::max(size, begin.size()) - begin.size();
    return createTextFilter(record, name, begin + std::string(size ? rest : odd, '0'),
                            begin + std::string(size ? rest : enough + odd, 'f'));
}

IFieldFilter *createPrefixFilter(const RtlRecord &record, const char *name, std::string_view begin)
{
    std::string_view untrimmed = name;
    const unsigned field = record.findField(takeItem(untrimmed, '='));
    if (field != NotFound && record.typeOf(field).kind == RtlTypeKind::data)
        return createDataPrefixFilter(record, record.nameOf(field), std::string(begin));
    if (field == NotFound || !record.typeOf(field).isText() ||
        (record.typeOf(field).size && begin.size() >= record.typeOf(field).size))
        return createTextFilter(record, name, begin, begin);
    const RtlFieldType &type = record.typeOf(field);
    constexpr size_t enough = 8; // for a text of variable size
    const size_t rest = type.size ? type.size - begin.size() : enough;
    const auto continuedBy = [&](char c) { return storedBytes(type, std::string(begin) + std::string(rest, c)); };
    // Short texts are padded with blanks, and there are characters below the blank.
    return createRangeFilter(record, field, continuedBy('\0'), continuedBy('\xff'));
}

IFieldFilter *createValueFilter(const RtlRecord &record, unsigned field, size32_t len, const void *value)
{
    REQUIRE(field < record.countFields());
    const RtlFieldType &type = record.typeOf(field);
    if (type.hasRows() || type.kind == RtlTypeKind::set)
        failFilter("a set or a dataset cannot be filtered", record.nameOf(field), MSGAUD_programmer);
    const auto *given = static_cast<const byte *>(value);
    std::vector<byte> stored(given, given + len);
    if (type.isText() && type.size > len)
        stored.resize(type.size, ' ');
    if (type.measure(stored.data(), size32_t(stored.size())) != stored.size())
        failFilter("value of another size", record.nameOf(field), MSGAUD_programmer);
    return createRangeFilter(record, field, stored, stored);
}

IFieldFilter *createWildFilter(const RtlRecord &record, unsigned field)
{
    REQUIRE(field < record.countFields());
    return new FieldFilter(record, field, std::vector<Range>(1));
}

// ---- Conditions as bytes -----------------------------------------------------------------------------------------
// u32 field, u32 number of ranges, and for each range a byte of RangeFlags and its two ends, or its only value. An end
// is its u32 size and its value; the size of an open end is 0.

enum RangeFlags : byte
{
    lowIncluded = 1,
    highIncluded = 2,
    oneValue = 4 // used for lists of many keys
};

static void serializeEnd(const RtlFieldType &type, const byte *value, MemoryBuffer &out)
{
    const size32_t size = value ? type.valueSize(value) : 0;
    out.append(size).append(size, value);
}

void serializeFilter(const RtlRecord &record, const IFieldFilter &filter, MemoryBuffer &out)
{
    const RtlFieldType &type = record.typeOf(filter.getField());
    out.append(filter.getField()).append(filter.getNumRanges());
    for (unsigned i = 0; i < filter.getNumRanges(); ++i) {
        bool hasLow, hasHigh;
        const byte *low = filter.queryLow(i, hasLow), *high = filter.queryHigh(i, hasHigh);
        const bool isOne = low && high && hasLow && hasHigh && !type.compare(low, high);
        out.append(byte((hasLow ? lowIncluded : 0) | (hasHigh ? highIncluded : 0) | (isOne ? oneValue : 0)));
        serializeEnd(type, low, out);
        if (!isOne)
            serializeEnd(type, high, out);
    }
}

static std::vector<byte> deserializeEnd(const RtlFieldType &type, MemoryBuffer &in)
{
    size32_t size;
    in.read(size);
    const auto *value = static_cast<const byte *>(in.take(size));
    if (size && type.measure(value, size) != size)
        failFilter("value of another size", type.text.c_str());
    return {value, value + size};
}

IFieldFilter *deserializeFilter(const RtlRecord &record, MemoryBuffer &in)
{
    unsigned field, numRanges;
    in.read(field).read(numRanges);
    REQUIRE(field < record.countFields());
    const RtlFieldType &type = record.typeOf(field);
    std::vector<Range> ranges;
    for (; numRanges; --numRanges) {
        byte flags;
        in.read(flags);
        Range &range = ranges.emplace_back();
        range.low = {deserializeEnd(type, in), bool(flags & lowIncluded)};
        range.high = {flags & oneValue ? range.low.value : deserializeEnd(type, in), bool(flags & highIncluded)};
        if ((type.hasRows() || type.kind == RtlTypeKind::set) && (range.low.data() || range.high.data()))
            failFilter("a set or a dataset cannot be filtered", record.nameOf(field));
    }
    return new FieldFilter(record, field, std::move(ranges));
}

const IFieldFilter *convertFilter(const IFieldFilter &filter, const RtlFieldType &from, const RtlRecord &to,
                                  unsigned toField)
{
    std::vector<Range> ranges;
    for (unsigned i = 0; i < filter.getNumRanges(); i++) {
        bool lowIncluded, highIncluded;
        const byte *low = filter.queryLow(i, lowIncluded), *high = filter.queryHigh(i, highIncluded);
        convertRange(to.typeOf(toField), from, low, lowIncluded, high, highIncluded, ranges);
    }
    return new FieldFilter(to, toField, std::move(ranges));
}

const IFieldFilter *createEmptyFilter(const RtlRecord &record, unsigned field)
{
    return new FieldFilter(record, field, {});
}

// ---- RowFilter -------------------------------------------------------------------------------------------------

void RowFilter::addFilter(const IFieldFilter *taken)
{
    filters.emplace_back(taken);
    fieldsNeeded = std::max(fieldsNeeded, taken->getField() + 1);
}

void RowFilter::clear()
{
    filters.clear();
    fieldsNeeded = 0;
}

const IFieldFilter *RowFilter::findFilter(unsigned field) const
{
    for (const auto &filter : filters)
        if (filter->getField() == field)
            return filter.get();
    return nullptr;
}

bool RowFilter::matches(const RtlDynRow &row) const
{
    return std::all_of(filters.begin(), filters.end(),
                       [&row](const auto &filter) { return filter->matches(row.queryField(filter->getField())); });
}

void RowFilter::recalcFieldsNeeded()
{
    fieldsNeeded = 0;
    for (const auto &filter : filters)
        fieldsNeeded = std::max(fieldsNeeded, filter->getField() + 1);
}

void RowFilter::extractMemKeyFilter(const UnsignedArray &sortFields, RowFilter &out)
{
    for (unsigned field : sortFields) {
        auto found = std::find_if(filters.begin(), filters.end(),
                                  [field](const auto &filter) { return filter->getField() == field; });
        if (found == filters.end())
            break;
        out.addFilter(found->detach());
        filters.erase(found);
    }
    recalcFieldsNeeded();
}

// ---- RowCursor -------------------------------------------------------------------------------------------------

RowCursor::RowCursor(const RtlRecord &record, const UnsignedArray &sortFields, const RowFilter &filter)
{
    for (unsigned field : sortFields) {
        const IFieldFilter *condition = filter.findFilter(field);
        if (!condition)
            break;
        Wanted &next = wanted.emplace_back();
        next.filter.set(condition);
        next.field = field;
        next.type = &record.typeOf(field);
        fieldsNeeded = std::max(fieldsNeeded, field + 1);
    }
}

int RowCursor::compareWithWanted(const RtlDynRow &row) const
{
    for (const Wanted &next : wanted) {
        if (!next.value)
            return 1;
        if (int order = next.type->compare(row.queryField(next.field), next.value))
            return order;
        if (!next.included)
            return -1;
    }
    return 0;
}

void RowCursor::toRange(size_t sortField, unsigned range)
{
    Wanted &next = wanted[sortField];
    next.value = next.filter->queryLow(range, next.included);
}

void RowCursor::restartBehind(size_t sortField)
{
    while (++sortField < wanted.size())
        toRange(sortField, 0);
}

bool RowCursor::toFirst()
{
    ended = std::any_of(wanted.begin(), wanted.end(), [](const Wanted &w) { return !w.filter->getNumRanges(); });
    if (!ended)
        restartBehind(size_t(-1));
    return !ended;
}

// Wants the row's own values in all sort fields before `sortField`.
void RowCursor::pinBefore(size_t sortField, const RtlDynRow &row)
{
    for (size_t i = 0; i < sortField; i++) {
        Wanted &same = wanted[i];
        const byte *held = row.queryField(same.field);
        same.copy.assign(held, held + same.type->valueSize(held));
        same.value = same.copy.data();
        same.included = true;
    }
}

// No later row with the same values up to the sort field can match. So this wants the next higher value in this field,
// or in an earlier one.
void RowCursor::stepOver(size_t sortField, const RtlDynRow &row)
{
    for (size_t i = sortField + 1; i--;) {
        Wanted &next = wanted[i];
        const byte *value = row.queryField(next.field);
        unsigned range = 0;
        while (next.filter->compareWithRange(value, range) > 0)
            range++;
        bool highIncluded;
        const byte *high = next.filter->queryHigh(range, highIncluded);
        if (!high || next.type->compare(value, high) < 0) {
            next.copy.assign(value, value + next.type->valueSize(value));
            next.value = next.copy.data();
            next.included = false;
            pinBefore(i, row);
            restartBehind(i);
            return;
        }
        if (range + 1 < next.filter->getNumRanges()) {
            toRange(i, range + 1);
            pinBefore(i, row);
            restartBehind(i);
            return;
        }
    }
    ended = true;
}

bool RowCursor::advanceTo(const RtlDynRow &row)
{
    for (size_t i = 0; i < wanted.size(); i++) {
        Wanted &next = wanted[i];
        const byte *value = row.queryField(next.field);
        unsigned range = 0, numRanges = next.filter->getNumRanges();
        int order = 1;
        while (range < numRanges && (order = next.filter->compareWithRange(value, range)) > 0)
            range++;
        if (!order)
            continue;
        if (order > 0) {
            if (i)
                stepOver(i - 1, row);
            else
                ended = true;
            return false;
        }
        // The value is below a range. So the start of the range is wanted, with the row's values in all fields before.
        pinBefore(i, row);
        toRange(i, range);
        restartBehind(i);
        return false;
    }
    return true;
}

// ---- KeySearcher -----------------------------------------------------------------------------------------------

KeySearcher::KeySearcher(const RtlRecord &record, const UnsignedArray &sortFields, const RowFilter &filter,
                         ISourceRowCursor *rows)
    : view(record), cursor(record, sortFields, filter), rows(rows)
{
}

bool KeySearcher::next()
{
    checkStep();
    const byte *row;
    if (started) {
        row = rows->next();
    } else {
        started = true;
        if (!cursor.toFirst())
            return false;
        row = rows->findNext(cursor);
    }
    while (row) {
        view.setRow(row, cursor.countFieldsNeeded());
        if (cursor.advanceTo(view))
            return true;
        if (cursor.atEnd())
            return false;
        checkStep();
        row = rows->findNext(cursor);
    }
    return false;
}
