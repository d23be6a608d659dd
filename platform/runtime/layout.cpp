// Layout texts come from query code, but also from files and other nodes. So length, depth, number of fields and sizes
// are limited, and names are checked.

#include "platform/runtime/layout.h"
#include "platform/core/error.h"
#include "platform/core/hash.h"
#include "platform/core/text.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/scalar.h"
#include <algorithm>
#include <unordered_set>

namespace {

constexpr size_t MaxLayoutText = 1 << 20;
// The outermost record has depth 0, so records can be nested 32 levels below it.
constexpr unsigned MaxDepth = 32;
constexpr unsigned MaxFields = 4096;
// Limits the smallest row of a record and also the size of a single field such as string20.
constexpr uint64_t MaxFixedPart = 16 << 20;
constexpr uint64_t MaxDefaultRows = 64 << 20; // the bytes of the default rows of a record and of all records within it

// Formats are made recursively, with one call for each level. Counting per thread lets a child continue with the counts
// of its parent.
thread_local unsigned layoutDepth = 0;
thread_local uint64_t defaultRowBytes = 0;
// Marks one call of parseLayout on this thread. Only the outermost scope sets the byte count to
// zero, so that nested records add to the sum of the record around them. The destructor also runs
// when a layout is rejected with an exception, which brings the depth back for the next layout.
struct LayoutScope
{
    LayoutScope()
    {
        if (!layoutDepth++)
            defaultRowBytes = 0;
    }
    ~LayoutScope() { layoutDepth--; }
};

// Folds ASCII letters only, whatever the locale is. So "Ö" and "ö" stay different in names.
char lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }
/// All bytes of letters such as "ö" count.
bool isLetter(char c) { return (lower(c) >= 'a' && lower(c) <= 'z') || c == '_' || byte(c) >= 0x80; }
bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

hash64_t hashName(std::string_view name)
{
    std::string folded(name);
    for (char &c : folded)
        c = lower(c);
    return hashBytes64(folded.size(), folded.data(), 0);
}

} // namespace

// Reads a layout text from left to right with one position, at, which the methods leave behind
// what they have taken. A record consists of fields, and a field of type, name and perhaps a
// virtual kind. Rows within a dataset or inline type are parsed separately through
// createRecordMeta. The text is not copied and has to outlive the parser.
class LayoutParser
{
public:
    LayoutParser(const char *text, unsigned depth) : at(text), depth(depth) {}

    // Expects an empty record, since fields, variables and datasets are added to what is there.
    // The last ';' may be left out.
    void parseRecord(RtlRecord &out)
    {
        if (depth > MaxDepth)
            fail("nested too deeply");
        // Names count as the same if their hashes are equal. This keeps hashes unique within a
        // record, so that findField can look for a hash alone.
        std::unordered_set<hash64_t> names;
        for (skipBlanks(); *at; skipBlanks()) {
            // Has to come before parseField, which would take "payload" for an unknown type.
            if (const char *behind = takesPayload()) {
                if (out.payload)
                    fail("second \"payload:\"");
                at = behind;
                out.payload = true;
                // For "int4 a; payload: string b" this is 1. If the marker comes first, it is 0.
                out.keyedFields = out.fields.size();
                continue;
            }
            if (out.fields.size() == MaxFields)
                fail("too many fields");
            RtlField field = parseField();
            if (!names.insert(field.nameHash).second)
                throwErrorf(RtlErrBadLayout, "Record layout: there are two fields called '%s'", field.name.c_str());
            out.fields.push_back(std::move(field));
            skipBlanks();
            if (*at == ';')
                at++;
            else if (*at)
                fail("';' expected");
        }
        // A payload marker alone is not enough. hasTrailingFileposition relies on there being a
        // last field.
        if (out.fields.empty())
            fail("no fields");
        if (!out.payload)
            out.keyedFields = out.fields.size();
        arrange(out);
        // describe needs the finished fields, and the checksum needs its text. Blanks of the
        // source do not get in, so "int4  a ;" and "int4 a" have the same layout and checksum.
        out.layout = describe(out);
        // A checksum of 0 becomes 1, so a parsed record never has 0 here.
        out.layoutCrc = std::max(1u, hashc(reinterpret_cast<const byte *>(out.layout.data()), out.layout.size(), 0));
    }

    // Takes a type and stops right behind it. A size of 0 means that the length varies, and that
    // headerSize bytes stand in front of the value.
    RtlFieldType parseType()
    {
        skipBlanks();
        start = at;
        // A digit ends the word, so "int4" gives "int" and leaves "4" for takeNumber. Case matters
        // here, unlike in field names.
        std::string word = takeWhile([](char c) { return isLetter(c); });
        RtlFieldType type;
        // Types that contain others return early and make their own text, because parsing the
        // element of a set moves start.
        if (word == "set")
            return parseSet();
        if (word == "dataset" || word == "inline")
            return parseRows(word == "dataset");
        if (word == "bool") {
            type.size = 1;
        } else if (word == "int" || word == "unsigned" || word == "bigint" || word == "bigunsigned") {
            bool big = word[0] == 'b';
            type.kind = big ? RtlTypeKind::bigInteger : RtlTypeKind::integer;
            type.isSigned = word == "int" || word == "bigint";
            type.size = takeNumber(1, 8);
        } else if (word == "real") {
            type.kind = RtlTypeKind::real;
            type.isSigned = true;
            type.size = takeNumber(4, 8);
            if (type.size != 4 && type.size != 8)
                fail("bad width");
        } else if (word == "decimal" || word == "udecimal") {
            parseDecimalType(type, word[0] == 'd');
        } else if (word == "string" || word == "data") {
            type.kind = word == "string" ? RtlTypeKind::text : RtlTypeKind::data;
            if (isDigit(*at))
                type.size = takeNumber(1, MaxFixedPart);
            else
                type.headerSize = 4;
        } else {
            // Going back lets the message quote the word that was not understood.
            at = start;
            fail("unknown type");
        }
        type.text.assign(start, at);
        type.findQuickWays();
        return type;
    }

    void expectEnd()
    {
        skipBlanks();
        if (*at)
            fail("end expected");
    }

private:
    // Quotes up to 40 bytes from at, so at has to stand where the trouble is.
    [[noreturn]] void fail(const char *reason)
    {
        StringBuffer near;
        near.append(std::min<size_t>(40, strlen(at)), at);
        throwErrorf(RtlErrBadLayout, "Record layout: %s near '%s'", reason, near.text());
    }
    void skipBlanks()
    {
        while (isBlank(*at))
            at++;
    }
    template <class Test> std::string takeWhile(Test test)
    {
        const char *from = at;
        while (*at && test(*at))
            at++;
        return std::string(from, at);
    }
    unsigned takeNumber(unsigned least, unsigned most)
    {
        uint64_t value = 0;
        if (!isDigit(*at)) {
            // The text from start names the current type, so "int" without a size gets the hint
            // "int4".
            const std::string type(start, at);
            fail(("\"" + type + "\" needs a size, such as \"" + type + std::to_string(std::min(most, 4u)) + "\",")
                     .c_str());
        }
        // Refuses leading zeros as well, as in "int04".
        if (*at == '0')
            fail("bad width");
        // Stopping once the limit is exceeded keeps a long row of digits from overflowing. With a
        // limit of 8, "int123" stops at 12.
        while (isDigit(*at) && value <= most)
            value = value * 10 + unsigned(*at++ - '0');
        if (value < least || value > most)
            fail("bad width");
        return unsigned(value);
    }
    // Reads "payload" and a colon. No field can begin like this.
    const char *takesPayload() const
    {
        if (strncmp(at, "payload", 7))
            return nullptr;
        const char *behind = at + 7;
        while (isBlank(*behind))
            behind++;
        return *behind == ':' ? behind + 1 : nullptr;
    }

    void parseDecimalType(RtlFieldType &type, bool isSigned)
    {
        type.kind = RtlTypeKind::decimal;
        type.isSigned = isSigned;
        type.digits = byte(takeNumber(1, 32));
        // at moves on by one whichever test fails, so one step back restores it.
        if (*at++ != '_' || !isDigit(*at)) {
            at--;
            fail("digits after the point expected");
        }
        unsigned precision = 0;
        while (isDigit(*at) && precision <= type.digits)
            precision = precision * 10 + unsigned(*at++ - '0');
        if (precision > type.digits)
            fail("more digits after the point than in total");
        type.precision = byte(precision);
        // Two digits share a byte, and a sign takes half a byte. decimal4_2 needs (4 + 2) / 2 = 3
        // bytes, but udecimal4_2 only (4 + 1) / 2 = 2.
        type.size = isSigned ? (type.digits + 2) / 2 : (type.digits + 1) / 2;
    }
    RtlFieldType parseSet()
    {
        skipBlanks();
        if (*at != '<')
            fail("'<' expected");
        at++;
        auto element = std::make_shared<RtlFieldType>(parseType());
        if (element->hasRows() || element->kind == RtlTypeKind::set)
            fail("a set can only contain single values");
        skipBlanks();
        if (*at != '>')
            fail("'>' expected");
        at++;
        RtlFieldType type;
        type.kind = RtlTypeKind::set;
        // measure reads the length from the last 4 of these 5 bytes.
        type.headerSize = 5;
        type.text = "set<" + element->text + ">";
        type.element = std::move(element);
        return type;
    }
    RtlFieldType parseRows(bool inMemory)
    {
        skipBlanks();
        if (*at != '{')
            fail("'{' expected");
        const char *from = ++at;
        unsigned open = 1;
        // Names cannot contain braces, so counting them finds the end. Nesting that is too deep is
        // noticed here, before an inner record is made: at depth 30, two open braces pass and a
        // third fails.
        for (; *at; at++) {
            open += *at == '{';
            open -= *at == '}';
            if (!open)
                break;
            if (open + depth > MaxDepth)
                fail("nested too deeply");
        }
        if (!*at)
            fail("'}' expected");
        // A copy is needed because the child's parser reads up to a terminating zero, not up to a
        // brace.
        std::string inner(from, at++);
        RtlFieldType type;
        type.kind = inMemory ? RtlTypeKind::dataset : RtlTypeKind::inlined;
        type.child.take(createRecordMeta(inner.c_str()));
        const RtlRecord &child = *type.child->queryTypeInfo();
        // Inline rows hold all their bytes themselves, while a dataset field holds a pointer.
        // Inline types further down were checked when the child was made.
        if (!inMemory && child.hasDatasets())
            fail("inline rows cannot contain a dataset");
        // The number of rows and a pointer to them, in the order that queryRows reads. So the
        // field has a fixed size, however many rows there are.
        if (inMemory)
            type.size = 4 + 8;
        else
            type.headerSize = 4;
        type.text = std::string(inMemory ? "dataset{" : "inline{") + child.queryLayout() + "}";
        return type;
    }
    RtlField parseField()
    {
        RtlField field{};
        field.type = parseType();
        // A closing bracket is enough to separate type and name, as in "set<int4>ids". Other types
        // need a blank, so "int4a" is refused.
        if (!isBlank(*at) && !field.type.hasRows() && field.type.kind != RtlTypeKind::set)
            fail("field name expected");
        skipBlanks();
        if (!isLetter(*at))
            fail("field name expected");
        field.name = takeWhile([](char c) { return isLetter(c) || isDigit(c) || c == '-' || c == '.'; });
        // Each part between dots needs at least one character. The test for a letter has already
        // excluded a dot in front.
        if (field.name.back() == '.' || field.name.find("..") != std::string::npos)
            fail("bad field name");
        field.nameHash = hashName(field.name);
        skipBlanks();
        if (*at == '@')
            field.virtualKind = parseVirtual(field);
        return field;
    }
    RtlVirtual parseVirtual(const RtlField &field)
    {
        const RtlFieldType &type = field.type;
        const std::string kind = takeWhile([](char c) { return c == '@' || isLetter(c); });
        const bool isName = kind == "@filename", isLocal = kind == "@localfileposition";
        if (!isName && !isLocal && kind != "@fileposition")
            throwErrorf(RtlErrBadLayout,
                        "Record layout: there is no %s. Virtual fields have @fileposition, @localfileposition or "
                        "@filename",
                        kind.c_str());
        // A file name needs a string without a fixed size, and a position needs an integer of 8
        // bytes.
        if (isName ? !type.isText() || type.size : type.size != 8 || !rtlIsInteger(type))
            throwErrorf(RtlErrBadLayout, "Record layout: the type of %s has to be %s, because it is a %s",
                        field.name.c_str(), isName ? "string" : "unsigned8 or bigunsigned8", kind.c_str());
        return isName ? RtlVirtual::filename : isLocal ? RtlVirtual::localfileposition : RtlVirtual::fileposition;
    }

    // Computes the offset of each field, and a row with all defaults.
    void arrange(RtlRecord &out)
    {
        uint64_t since = 0, total = 0; // bytes since the last variable field, and of the smallest row
        for (RtlField &field : out.fields) {
            const RtlFieldType &type = field.type;
            // The anchor is the number of variable fields before this one, and delta counts from
            // the end of the last of them. In "int4 a; string b; int2 c", a has anchor 0 and delta
            // 0, b has 0 and 4, and c has 1 and 0. Their defaultAt is 0, 4 and 8.
            field.anchor = uint32_t(out.variables.size());
            field.delta = uint32_t(since);
            field.defaultAt = uint32_t(total);
            if (!type.size)
                out.variables.push_back({uint32_t(since), type.headerSize});
            since = type.size ? since + type.size : 0;
            total += type.size ? type.size : type.headerSize;
            // Testing in each round keeps both sums small enough for the casts above.
            if (total > MaxFixedPart)
                fail("rows too large");
            out.datasets += type.kind == RtlTypeKind::dataset;
        }
        // Fields are parsed before arrange runs, so records made within this one have already
        // added their bytes. After 64,000,000 bytes, a row of 16,000,000 more would exceed the
        // limit of 67,108,864.
        defaultRowBytes += total;
        if (defaultRowBytes > MaxDefaultRows)
            fail("rows too large");
        // The least number of bytes behind a field is known only when the total is. For a, b and c
        // above it is 6, 2 and 0.
        for (RtlField &field : out.fields)
            field.later =
                uint32_t(total) - field.defaultAt - (field.type.size ? field.type.size : field.type.headerSize);
        out.minSize = size32_t(total);
        out.tail = size32_t(since);
        // Zero bytes in their headers make variable fields empty.
        out.defaultRow.assign(total, 0);
        for (const RtlField &field : out.fields) {
            byte *value = &out.defaultRow[field.defaultAt];
            if (field.type.isNumber())
                rtlStoreNumber(field.type, value, RtlInteger());
            else if (field.type.isText() && field.type.size)
                memset(value, ' ', field.type.size);
        }
    }
    static std::string describe(const RtlRecord &record)
    {
        // Indexed by RtlVirtual, so the order has to match its values.
        static const char *const virtualNames[] = {"", " @fileposition", " @localfileposition", " @filename"};
        std::string text;
        for (unsigned i = 0; i < record.countFields(); i++) {
            const RtlField &field = record.queryField(i);
            if (i)
                text += "; ";
            if (record.hasPayload() && i == record.countKeyedFields())
                text += "payload: ";
            text += field.type.text + " " + field.name + virtualNames[unsigned(field.virtualKind)];
        }
        // The loop does not reach a marker behind the last field, so it would be lost from the
        // text without this.
        if (record.hasPayload() && record.countKeyedFields() == record.countFields())
            text += "; payload:";
        return text;
    }

    const char *at, *start = nullptr;
    unsigned depth;
};

void parseLayout(RtlRecord &out, const char *layout)
{
    if (!layout || strnlen(layout, MaxLayoutText + 1) > MaxLayoutText)
        throwErrorf(RtlErrBadLayout, "Record layout: %s near '%s'", layout ? "text too long" : "no text", "");
    // Has to come before the parser, because it counts this call. The outermost record then gets
    // the depth 1 - 1 = 0.
    LayoutScope scope;
    LayoutParser(layout, layoutDepth - 1).parseRecord(out);
}

// Reads a type that stands alone, such as "set<int4>". Blanks around it are allowed, but no field
// name. The pointer must not be null.
RtlFieldType parseFieldType(const char *type)
{
    LayoutParser parser(type, 0);
    RtlFieldType parsed = parser.parseType();
    parser.expectEnd();
    return parsed;
}

// A dataset field holds a pointer, which means nothing in a file, so its rows are laid out inline
// there.
std::string diskLayoutOf(const RtlRecord &record)
{
    // Names cannot have a brace, so each "dataset{" is a type.
    std::string text = record.queryLayout();
    // "inline" is one byte shorter, so 7 bytes lead just behind the brace, and nested datasets are
    // found too. "dataset{int4 a} rows" becomes "inline{int4 a} rows".
    for (size_t at = 0; (at = text.find("dataset{", at)) != std::string::npos; at += 7)
        text.replace(at, 7, "inline");
    return text;
}

// ---- RtlRecord -------------------------------------------------------------------------------------------------

unsigned RtlRecord::findField(std::string_view name) const
{
    for (unsigned i = 0; i < fields.size(); i++) // names mostly have the same case, which is faster to compare
        if (fields[i].name == name)
            return i;
    const std::string wanted(name);
    const hash64_t hash = hashName(name);
    for (unsigned i = 0; i < fields.size(); i++)
        if (fields[i].nameHash == hash && equalNoCase(fields[i].name.c_str(), wanted.c_str()))
            return i;
    return NotFound;
}

// Tries the position likely first, which saves the search if two records have their fields in the
// same order. It may be out of range. Only hashes are compared.
unsigned RtlRecord::findField(const RtlField &named, unsigned likely) const
{
    if (likely < fields.size() && fields[likely].nameHash == named.nameHash)
        return likely;
    for (unsigned i = 0; i < fields.size(); i++)
        if (fields[i].nameHash == named.nameHash)
            return i;
    return NotFound;
}

// count has to be at least 1. Behind a fixed field, the end has the same anchor. Behind a variable
// one, it is delta 0 of the next anchor, since only the row itself tells where that is.
RtlFieldSpan RtlRecord::spanOf(unsigned first, unsigned count) const
{
    const RtlField &last = fields[first + count - 1];
    const RtlPlace end =
        last.type.size ? RtlPlace{last.anchor, last.delta + last.type.size} : RtlPlace{last.anchor + 1, 0};
    return {count, fields[first], end};
}

// Returns the size of the row, or NotFound if it needs more than the available bytes. For "int4 a;
// string b; int2 c" with 3 bytes in b, this is 4 + 4 + 3 + 2 = 13.
size32_t RtlRecord::measure(const void *row, size32_t available) const
{
    uint64_t end = 0;
    for (const Variable &variable : variables) {
        // The sum has 64 bits, so a length near 4 GB cannot wrap round and pass the tests. The
        // header has to fit before its length is read, and then the value.
        end += variable.delta + variable.header;
        if (end > available)
            return NotFound;
        uint32_t length;
        memcpy(&length, static_cast<const byte *>(row) + end - 4, 4);
        end += length;
        if (end > available)
            return NotFound;
    }
    end += tail;
    return end <= available ? size32_t(end) : NotFound;
}

bool RtlRecord::hasTrailingFileposition() const
{
    const RtlField &last = fields.back();
    return last.virtualKind == RtlVirtual::fileposition && last.type.size == 8;
}

bool RtlRecord::hasVirtualFields() const
{
    return std::any_of(fields.begin(), fields.end(),
                       [](const RtlField &f) { return f.virtualKind != RtlVirtual::none; });
}

// ---- RtlDynRow -------------------------------------------------------------------------------------------------

void rtlThrowNoField(const RtlRecord &record, unsigned field)
{
    throwErrorf(MSGAUD_user, RtlErrBadLayout,
                "There is no field %u in \"%s\", which has %u fields. The first one has the number 0", field,
                record.queryLayout(), record.countFields());
}

// Keeps the pointer, so the row has to stay valid while it is used. Only the ends that the first
// numFields fields need are located, and the anchor of the last of these fields is their number.
// With all fields, the end of the last variable one is included.
void RtlDynRow::setRow(const void *newRow, unsigned numFields)
{
    row = static_cast<const byte *>(newRow);
    locate(numFields >= record.countFields() ? record.queryVariables().size()
           : numFields                       ? record.queryField(numFields - 1).anchor
                                             : 0);
}

// Rounds up, so that one end per step makes at most mostEnds of them. A record without variable
// fields gets 0.
size_t RtlDynRow::stepOf(const RtlRecord &record) { return (record.queryVariables().size() + mostEnds - 1) / mostEnds; }

// Goes on from an end that is already known instead of from the start of the row. The callback
// overwrites end each time, so the last one reported remains.
size32_t RtlDynRow::findEnd(const RtlRecord &record, const byte *row, size_t known, size32_t end, size_t wanted)
{
    record.findEnds(
        row, wanted, [&](size_t, size32_t next) { end = next; }, known, end);
    return end;
}

const byte **RtlDynRow::queryRows(unsigned field, size32_t &count) const
{
    const byte *value = queryField(field);
    // Inline rows have their bytes in place, and the code below would take these for a pointer.
    if (record.typeOf(field).kind != RtlTypeKind::dataset)
        throwErrorf(MSGAUD_user, RtlErrBadLayout,
                    "queryRows needs a dataset, but field %s has the type %s. If this is a row of a file, use its "
                    "datasets in a project after the read",
                    record.nameOf(field), record.typeOf(field).text.c_str());
    const byte **rows;
    // Fields are packed without alignment, for example at byte 1 behind a bool, so the values are
    // copied out instead of read through a cast pointer.
    memcpy(&count, value, 4);
    memcpy(&rows, value + 4, 8);
    return rows;
}
