/*
 * Turns a sequence of output calls into XML, JSON or comma-separated text. Numbers and bools are
 * first made into text and then go through the writer's own writePlain, so that each format
 * decides how a named value looks. XML and JSON gather their text in a buffer, which goes to the
 * flusher between outermost items once it is long enough, and a last time from the destructor.
 * Both keep a stack of what is open, so each begin call needs its matching end call; the stack
 * decides about names, commas and line breaks.
 */
#include "platform/runtime/textwriters.h"
#include "platform/core/error.h"
#include "platform/observe/keepgoing.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/jsonrecord.h"
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>

namespace {

// A threshold, not a limit: it is tested only after an outermost item has ended, so one large item
// can make the text much longer than these 32768 bytes.
constexpr unsigned FlushLength = 32 << 10;

// A text of nothing but spaces gets length 0 here, and then counts as empty when the caller
// decides whether to leave it out.
unsigned trimmed(unsigned len, const char *text, unsigned flags)
{
    while ((flags & XWFtrim) && len && text[len - 1] == ' ')
        len--;
    return len;
}

constexpr std::array<bool, 256> makePlainCharacters()
{
    std::array<bool, 256> plain{};
    // Setting bit 32 turns capitals into small letters, so one range covers both: 'A' is 0x41 and
    // becomes 0x61.
    for (unsigned c = 0; c < 0x80; c++)
        plain[c] = (c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z') || c == '_';
    return plain;
}

// Returns how many characters at the start of a name are valid in both XML and JSON. Mostly these are all.
size_t plainLength(const char *name)
{
    static constexpr std::array<bool, 256> plain = makePlainCharacters();
    size_t length = 0;
    // The terminating zero is not plain, so the loop cannot run past the end. Callers look at the
    // character where it stopped to learn whether the whole name is plain.
    while (plain[uint8_t(name[length])])
        length++;
    return length;
}

// If the flusher offers a buffer of its own, the writer fills that one directly. The constructor
// then keeps no flusher, and flush does nothing.
StringBuffer &textOf(IXmlStreamFlusher *flusher, StringBuffer &own)
{
    StringBuffer *wanted = flusher ? flusher->queryText() : nullptr;
    return wanted ? *wanted : own;
}

} // namespace

// ---- Numbers ---------------------------------------------------------------------------------------------------

template <class N> void PlainValueWriter::writeNumber(const char *name, N value)
{
    // Enough for the longest results: 20 characters for a 64-bit integer and 24 for a double,
    // which gets the shortest text that reads back as the same value.
    char text[40];
    writePlain(name, {text, std::to_chars(text, std::end(text), value).ptr});
}
void PlainValueWriter::outputBool(bool value, const char *name) { writePlain(name, value ? "true" : "false"); }
void PlainValueWriter::outputInt(int64_t value, unsigned, const char *name) { writeNumber(name, value); }
void PlainValueWriter::outputUInt(uint64_t value, unsigned, const char *name) { writeNumber(name, value); }
void PlainValueWriter::outputReal(double value, const char *name) { writeNumber(name, value); }
void PlainValueWriter::outputDecimal(const void *value, unsigned len, unsigned precision, bool isSigned,
                                     const char *name)
{
    StringBuffer text;
    (isSigned ? outputXmlDecimal : outputXmlUDecimal)(value, len, precision, nullptr, text);
    writePlain(name, {text.text(), text.length()});
}

// ---- What has been written -------------------------------------------------------------------------------------

GatheringWriter::GatheringWriter(unsigned flags, unsigned initialIndent, IXmlStreamFlusher *flusher)
    : flags(flags), initialIndent(initialIndent), out(textOf(flusher, own)), flusher(&out == &own ? flusher : nullptr)
{
}

GatheringWriter::~GatheringWriter()
{
    // An exception that left the destructor would end the process, so a failure to write the rest
    // is only logged.
    try {
        flush(true);
    } catch (...) {
        logCaught("Could not write the rest of the output");
    }
}

void GatheringWriter::flush(bool closing)
{
    if (flusher)
        flusher->takeText(out, closing);
}

inline bool GatheringWriter::isFlushDue() const { return flusher && out.length() >= FlushLength; }

// ---- XML -------------------------------------------------------------------------------------------------------

void CommonXmlWriter::writeName(const char *name)
{
    // Letters and '_' sort after '9', so the last test turns away a leading digit. For example,
    // "2nd" takes the slow way below and becomes "_nd".
    if (size_t plain = plainLength(name); plain && !name[plain] && *name > '9') {
        out.append(plain, name);
        return;
    }
    // Bytes from 0x80 on are accepted anywhere, which keeps the characters of UTF-8 names whole.
    auto isFirst = [](unsigned char c) { return unsigned((c | 32) - 'a') < 26 || c == '_' || c == ':' || c >= 0x80; };
    for (const char *at = name; *at; at++) {
        unsigned char c = static_cast<unsigned char>(*at);
        bool valid = isFirst(c) || (at != name && (unsigned(c - '0') < 10 || c == '-' || c == '.'));
        out.append(valid ? *at : '_');
    }
    // An element must have a name, so an empty one becomes "_".
    if (!*name)
        out.append('_');
}

// A start tag stays open after outputBeginNested so that attributes can still be added. Whatever
// writes contents has to call this first.
void CommonXmlWriter::closeTag()
{
    if (tagOpen)
        out.append('>');
    tagOpen = false;
}

void CommonXmlWriter::startLine()
{
    if (flags & XWFnoindent)
        return;
    unsigned indent = initialIndent + nesting;
    // Outermost elements need no line break here, because endOutermost has already ended the line
    // before them. Inside an element, hasLines is noted so that its end tag gets a line of its own
    // too.
    if (nesting) {
        if (!elements.back().childLines)
            return;
        out.append('\n');
        elements.back().hasLines = true;
    }
    while (indent--)
        out.append(' ');
}

void CommonXmlWriter::endOutermost()
{
    if (nesting)
        return;
    if (!(flags & XWFnoindent))
        out.append('\n');
    if (isFlushDue())
        flush(false);
}

void CommonXmlWriter::outputBeginNested(const char *name, bool nestChildren)
{
    // Without a name there is no element; the matching outputEndNested must get a null name as
    // well, or the nesting would no longer agree.
    if (!name)
        return;
    amongItems = false;
    closeTag();
    // Has to come before the new element is pushed, because it looks at the parent's entry.
    startLine();
    out.append('<');
    writeName(name);
    tagOpen = true;
    // Children get lines of their own only if this element could have one, so once this is
    // switched off for an element, it stays off for everything inside it.
    bool mayHaveLines = !(flags & (XWFnoindent | XWFonlyindentroot)) && (!nesting || elements.back().childLines);
    elements.push_back({nestChildren && mayHaveLines});
    nesting++;
}

void CommonXmlWriter::outputEndNested(const char *name)
{
    if (!name)
        return;
    REQUIRE(nesting);
    nesting--;
    Element ended = elements.back();
    elements.pop_back();
    // The tag is still open only if nothing was written inside, so the element can end as "<a/>".
    // With XWFexpandempty it becomes "<a></a>".
    if (tagOpen && !(flags & XWFexpandempty)) {
        out.append("/>");
        tagOpen = false;
    } else {
        closeTag();
        if (ended.hasLines) {
            out.append('\n');
            for (unsigned i = initialIndent + nesting; i; i--)
                out.append(' ');
        }
        out.append("</");
        writeName(name);
        out.append('>');
    }
    endOutermost();
}

// The name selects the form: null adds text to the current element, a leading '@' makes an
// attribute, and anything else an element. Callers pass `encode` as false only for text that needs
// no escapes.
void CommonXmlWriter::writeValue(const char *name, std::string_view text, bool encode)
{
    auto writeText = [&] {
        if (encode)
            encodeXML(text.size(), text.data(), out);
        else
            out.append(text.size(), text.data());
    };
    if (!name) {
        closeTag();
        writeText();
    } else if (*name == '@') {
        // Attributes fit only into a start tag that is still open, so they must come before any
        // text or child.
        if (!tagOpen)
            throwUnexpected("attribute after an element's contents");
        out.append(' ');
        writeName(name + 1);
        out.append("=\"");
        writeText();
        out.append('"');
    } else {
        closeTag();
        startLine();
        out.append('<');
        writeName(name);
        if (!text.empty() || (flags & XWFexpandempty)) {
            out.append('>');
            writeText();
            out.append("</");
            writeName(name);
            out.append('>');
        } else {
            out.append("/>");
        }
        endOutermost();
    }
}

void CommonXmlWriter::outputString(unsigned len, const char *text, const char *name)
{
    len = trimmed(len, text, flags);
    // A text without a name is passed on even if it is empty, because it also closes the start
    // tag.
    if (!name || !isLeftOut(len))
        writeValue(name, {text, len}, true);
}
void CommonXmlWriter::outputReal(double value, const char *name)
{
    if (std::isfinite(value))
        return GatheringWriter::outputReal(value, name);
    // These are the spellings of XML Schema; the general way would write "nan" and "inf".
    writePlain(name, std::isnan(value) ? "NaN" : value < 0 ? "-INF" : "INF");
}
void CommonXmlWriter::outputData(unsigned len, const void *data, const char *name)
{
    if (isLeftOut(len))
        return;
    StringBuffer text;
    text.appendHex(len, data, true);
    writePlain(name, {text.text(), text.length()});
}
void CommonXmlWriter::outputQuoted(const char *text)
{
    closeTag();
    out.append(text);
}

// ---- JSON ------------------------------------------------------------------------------------------------------

CommonJsonWriter::CommonJsonWriter(unsigned flags, unsigned initialIndent, IXmlStreamFlusher *flusher)
    : GatheringWriter(flags, initialIndent, flusher)
{
    levels.reserve(8); // few results nest deeper than this
    // This bottom level is never removed, since both end calls require more than one level. So
    // levels.back() is valid at all times.
    levels.push_back({false});
}

void CommonJsonWriter::writeDelimiter()
{
    out.append(',');
    if (!isOutermost())
        return;
    out.append('\n');
    for (unsigned i = initialIndent; i; i--)
        out.append(' ');
}

inline void CommonJsonWriter::beginItem()
{
    // The exchange marks the level as used and tells whether it was already, so the first item
    // gets no comma.
    if (!std::exchange(levels.back().hasItems, true))
        return;
    if (flags & XWFnoindent)
        out.append(',');
    else
        writeDelimiter();
}

inline void CommonJsonWriter::beginItem(const char *name)
{
    beginItem();
    // Elements of an array have no names in JSON, so a given name is ignored there.
    if (!levels.back().isArray && name)
        writeName(name);
}

inline void CommonJsonWriter::endItem()
{
    if (isFlushDue() && isOutermost())
        flush(false);
}

// A '/' in a name opens an object for each part before the last: "a/b" gives "a": {"b": and leaves
// one brace open. For arrays, outputEndArray closes these braces.
void CommonJsonWriter::writeName(const char *name)
{
    if (size_t plain = plainLength(name); !name[plain]) {
        out.append('"').append(plain, name).append(3, "\": ");
        return;
    }
    for (const char *part = name;;) {
        const char *end = strchrnul(part, '/');
        out.append('"');
        encodeJSON(size_t(end - part), part, out);
        out.append("\": ");
        if (!*end)
            break;
        out.append('{');
        part = end + 1;
    }
}

void CommonJsonWriter::beginArrayLevel(bool hasItems)
{
    beginItem();
    levels.push_back({true, hasItems});
}

void CommonJsonWriter::endArrayLevel()
{
    REQUIRE(levels.size() > 1 && levels.back().isArray);
    levels.pop_back();
}

void CommonJsonWriter::outputBeginArray(const char *name)
{
    // Must be read before beginArrayLevel, which makes the new array the current level. That call
    // also writes the comma, so the name can follow only after it.
    bool named = !levels.back().isArray;
    beginArrayLevel();
    if (named)
        writeName(name);
    out.append('[');
}

void CommonJsonWriter::outputEndArray(const char *name)
{
    endArrayLevel();
    out.append(']');
    // Writes one '}' for each object that the name opened. So the name must not be null, and has
    // to be the one given to outputBeginArray.
    for (; *name; name++)
        if (*name == '/')
            out.append('}');
    endItem();
}

void CommonJsonWriter::outputBeginNested(const char *name, bool)
{
    beginItem(name);
    out.append('{');
    levels.push_back({false});
}

void CommonJsonWriter::outputEndNested(const char *)
{
    REQUIRE(levels.size() > 1 && !levels.back().isArray);
    levels.pop_back();
    out.append('}');
    endItem();
}

void CommonJsonWriter::writePlain(const char *name, std::string_view text)
{
    beginItem(name);
    out.append(text.size(), text.data());
    endItem();
}

void CommonJsonWriter::writeQuoted(const char *name, size_t length, const char *text)
{
    beginItem(name);
    out.append('"');
    encodeJSON(length, text, out);
    out.append('"');
    endItem();
}

void CommonJsonWriter::outputString(unsigned len, const char *text, const char *name)
{
    if (!text && !name)
        return; // the call ends a start tag, which JSON does not have
    len = trimmed(len, text, flags);
    // In an array, even an empty text is written, because leaving it out would shift the elements
    // after it.
    if (!len && (flags & XWFopt) && name && !levels.back().isArray)
        return;
    // If an element has attributes and a text, the text needs a name of its own.
    writeQuoted(name || levels.size() == 1 ? name : "#value", len, text);
}
void CommonJsonWriter::outputReal(double value, const char *name)
{
    // JSON has no notation for infinity or NaN.
    std::isfinite(value) ? GatheringWriter::outputReal(value, name) : writePlain(name, "null");
}
void CommonJsonWriter::outputData(unsigned len, const void *data, const char *name)
{
    if (!len && (flags & XWFopt) && !levels.back().isArray)
        return;
    StringBuffer text;
    text.appendHex(len, data, true);
    writeQuoted(name, text.length(), text.text());
}
void CommonJsonWriter::outputQuoted(const char *text) { out.append(text); }
bool CommonJsonWriter::outputRecord(const JsonRecord &record, const byte *row)
{
    // Fields need an object around them. Elsewhere this returns false without having written
    // anything.
    if (levels.size() == 1 || levels.back().isArray)
        return false;
    record.append(row, flags, levels.back().hasItems, out);
    return true;
}

IXmlWriterExt *createIXmlWriterExt(unsigned flags, unsigned initialIndent, IXmlStreamFlusher *flusher,
                                   XmlWriterType type)
{
    // Every other type gets the XML writer.
    if (type == WTJSONRootless)
        return new CommonJsonWriter(flags, initialIndent, flusher);
    return new CommonXmlWriter(flags, initialIndent, flusher);
}

// Leaves the array open for the rows; buildJsonFooter writes the ']'.
static void appendMember(StringBuffer &out, const char *name)
{
    out.append('"');
    encodeJSON(strlen(name), name, out).append("\": [");
}

StringBuffer &buildJsonHeader(StringBuffer &out, const char *header, const char *rowTag)
{
    // With the row tag "Row" and no header or footer given, the two functions write {"Row": [ and
    // ]}. A header of the caller's own needs a footer that closes what it opened.
    out.append(header ? header : "{");
    appendMember(out, rowTag);
    return out;
}
StringBuffer &buildJsonFooter(StringBuffer &out, const char *footer, const char *rowTag)
{
    return out.append(']').append(footer ? footer : "}");
}

// ---- Plain text ------------------------------------------------------------------------------------------------

StringBuffer &SimpleOutputWriter::nextField()
{
    // The comma is written before a field and not after it, so a line never ends with one. Both
    // clear and newline reset the flag for the next line.
    if (separatorDue)
        out.append(',');
    separatorDue = true;
    return out;
}
void SimpleOutputWriter::clear()
{
    out.clear();
    separatorDue = false;
}
void SimpleOutputWriter::newline()
{
    out.append('\n');
    separatorDue = false;
}
void SimpleOutputWriter::outputString(unsigned len, const char *text, const char *name)
{
    // With neither text nor name, the call only ends a start tag, and must not produce an empty
    // field.
    if (text || name)
        isCsv ? appendCsvText(nextField(), len, text) : nextField().append(len, text);
}
StringBuffer &appendCsvText(StringBuffer &out, size_t len, const char *text)
{
    std::string_view value(text, len);
    // Only a separator, a quote or a line break makes quotes necessary. Quotes inside are doubled:
    // a"b becomes "a""b".
    if (value.find_first_of(",\"\r\n") == value.npos)
        return out.append(len, text);
    out.append('"');
    for (char c : value)
        out.append(c == '"' ? "\"" : "").append(c);
    return out.append('"');
}
void SimpleOutputWriter::outputData(unsigned len, const void *data, const char *)
{
    nextField().appendHex(len, data, true);
}
void SimpleOutputWriter::outputQuoted(const char *text) { nextField().append(text); }
