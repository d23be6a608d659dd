/*
 * Tests one row against a condition by acting as a writer of rows: each value written is compared
 * at once and not kept. After reset, the row is written into the matcher, and matched then tells
 * whether a value met the condition. Numeric fields are compared as long double if the condition's
 * value reads as a number, and as text otherwise. A matcher can also be serialized and built again
 * from the buffer.
 */
#include "platform/debugger/rowmatcher.h"
#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/debugger/debugger.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/record.h"

#include <cmath>
#include <iterator>

// The order has to be that of RowMatchKind, because parsing casts an index to the enum and
// describe uses the enum as an index: contains is at 2, the value of rowMatchContains.
static const char *const kindNames[] = {"equals", "differs", "contains", "less", "greater"};

RowMatchKind parseRowMatchKind(const char *text)
{
    for (unsigned i = 0; i < std::size(kindNames); ++i)
        if (equalNoCase(kindNames[i], text))
            return RowMatchKind(i);
    throwErrorf(errorDebugger, "Unknown condition %s", text);
}

namespace {

class RowMatcher : public CInterfaceOf<IRowMatcher>
{
public:
    RowMatcher(const char *field, RowMatchKind kind, const char *value, bool ignoreCase)
        : field(field), kind(kind), value(value ? value : ""), ignoreCase(ignoreCase),
          isNumber(readNumber(this->value.get(), number))
    {
        if (ignoreCase)
            this->value.set(lower(this->value.length(), this->value.get()).text());
    }

    bool canMatchAny(IOutputMetaData *meta) const override { return !field.get() || !meta || hasField(*meta); }
    void reset() override { found = false; }
    bool matched() const override { return found; }
    void serialize(MemoryBuffer &out) const override
    {
        // createRowMatcher reads the values back in this order. The separate flag tells it when to
        // pass a null field.
        out.append(byte(kind))
            .append(ignoreCase)
            .append(field.get() != nullptr)
            .append(field.get())
            .append(value.get());
    }
    void describe(IXmlWriter &out) const override
    {
        auto write = [&](const char *name, const char *text) { out.outputString(unsigned(strlen(text)), text, name); };
        if (field.get())
            write("@field", field.get());
        write("@condition", kindNames[kind]);
        write("@value", value.get());
        if (ignoreCase)
            out.outputBool(true, "@ignoreCase");
    }

    // Nesting is ignored, so a field is matched by its name at whatever depth it is written.
    void outputBeginNested(const char *, bool) override {}
    void outputEndNested(const char *) override {}
    void outputBeginArray(const char *) override {}
    void outputEndArray(const char *) override {}
    void outputString(unsigned len, const char *text, const char *name) override
    {
        if (isWanted(name))
            compare(len, text);
    }
    void outputBool(bool given, const char *name) override
    {
        outputString(given ? 4 : 5, given ? "true" : "false", name);
    }
    void outputInt(int64_t given, unsigned, const char *name) override
    {
        if (isWanted(name))
            compareNumber(given, StringBuffer().append(given));
    }
    void outputUInt(uint64_t given, unsigned, const char *name) override
    {
        if (isWanted(name))
            compareNumber(given, StringBuffer().append(given));
    }
    void outputReal(double given, const char *name) override
    {
        if (!isWanted(name))
            return;
        const StringBuffer text = StringBuffer().append(given);
        Number shortest = given; // what people mean when they write 0.1, which no double can hold
        // Where long double is wider than double, the double nearest to 0.1 differs from the 0.1
        // read from the condition. Reading the field's text in the same way makes the two equal.
        readNumber(text.text(), shortest);
        compareNumber(shortest, text);
    }
    void outputDecimal(const void *given, unsigned len, unsigned precision, bool isSigned, const char *name) override
    {
        if (!isWanted(name))
            return;
        StringBuffer text;
        isSigned ? outputXmlDecimal(given, len, precision, nullptr, text)
                 : outputXmlUDecimal(given, len, precision, nullptr, text);
        Number other = 0;
        readNumber(text.text(), other);
        compareNumber(other, text);
    }
    void outputData(unsigned len, const void *given, const char *name) override
    {
        // Binary data is compared by its hex digits, and as text even if they look like a number.
        compareText(StringBuffer().appendHex(len, given), name);
    }
    void outputQuoted(const char *) override {}

private:
    static StringBuffer lower(size_t length, const char *text)
    {
        StringBuffer out(length, text);
        out.toLowerCase();
        return out;
    }
    using Number = long double; // can hold all 64-bit integers

    // The whole text has to be a number: 12 is one, while 12a and an empty text are not, and such
    // a condition is compared as text. A condition of NaN is refused too, since it is neither less
    // nor greater than any number and decide would take it as equal.
    static bool readNumber(const char *text, Number &number)
    {
        char *end;
        number = strtold(text, &end);
        return end != text && !*end && !std::isnan(number);
    }
    bool hasField(IOutputMetaData &meta) const
    {
        const RtlRecord *record = meta.queryTypeInfo();
        if (!record)
            return true; // it is not known, so the field may be there
        for (unsigned i = 0; i < record->countFields(); ++i) {
            // A name with dots counts by its last part, so address.city has the field city.
            const char *name = record->nameOf(i), *dot = strrchr(name, '.');
            if (equalNoCase(dot ? dot + 1 : name, field.get()))
                return true;
        }
        for (unsigned i = 0; IOutputMetaData *child = meta.queryChildMeta(i); ++i)
            if (hasField(*child))
                return true;
        return false;
    }
    // Once a value has matched, later ones are skipped, so decide cannot set `found` back to
    // false. Without a field each named value is tried, and differs then holds as soon as one of
    // them differs.
    bool isWanted(const char *name) const { return !found && name && (!field.get() || equalNoCase(field.get(), name)); }
    void compareText(const StringBuffer &text, const char *name)
    {
        if (isWanted(name))
            compare(text.length(), text.text());
    }
    void compare(size_t length, const char *given)
    {
        const StringBuffer text = ignoreCase ? lower(length, given) : StringBuffer(length, given);
        if (kind == rowMatchContains)
            found = std::string_view(text.text(), text.length()).find(value.get()) != std::string_view::npos;
        else
            decide(strcmp(text.text(), value.get()));
    }
    // By value 9 is less than 10, though as text it would be greater. Contains works on the digits
    // instead: 1234 contains 23.
    void compareNumber(Number given, const StringBuffer &text)
    {
        if (kind == rowMatchContains || !isNumber)
            compare(text.length(), text.text());
        else
            decide((given > number) - (given < number));
    }
    void decide(int order)
    {
        found = kind == rowMatchEquals    ? order == 0
                : kind == rowMatchDiffers ? order != 0
                : kind == rowMatchLess    ? order < 0
                                          : order > 0;
    }

    const StringAttr field;
    const RowMatchKind kind;
    StringAttr value;
    const bool ignoreCase;
    // Has to be declared before isNumber, whose initializer calls readNumber and stores the result
    // here; in the other order the default of 0 would overwrite it. `value` has to precede both,
    // as it is the text being read.
    Number number = 0;
    const bool isNumber;
    bool found = false;
};

} // namespace

IRowMatcher *createRowMatcher(const char *field, RowMatchKind kind, const char *value, bool ignoreCase)
{
    return new RowMatcher(field, kind, value, ignoreCase);
}

IRowMatcher *createRowMatcher(MemoryBuffer &in)
{
    byte kind;
    bool ignoreCase, hasField;
    const char *field, *value;
    in.read(kind).read(ignoreCase).read(hasField).read(field).read(value);
    // The kind becomes an index into kindNames, so 5 and above are refused first.
    if (kind >= std::size(kindNames))
        throwErrorf(errorDebugger, "Unknown condition %u", kind);
    return new RowMatcher(hasField ? field : nullptr, RowMatchKind(kind), value, ignoreCase);
}
