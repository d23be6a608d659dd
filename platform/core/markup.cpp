// Reads and writes texts in XML, JSON and URLs.

#include "platform/core/plainbytes.h"
#include "platform/core/text.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

constexpr std::string_view replacementCharacter = "\xEF\xBF\xBD"; // U+FFFD

/// Returns the length of the UTF-8 character at the start of `text`, or 0 if XML and JSON cannot contain it.
unsigned characterLength(std::string_view text)
{
    // Bytes beyond the end read as 0, which continues no character. So a character that is cut off
    // is refused without reading past the text.
    auto byteAt = [&](size_t i) { return i < text.length() ? uint8_t(text[i]) : 0u; };
    auto continues = [&](size_t i) { return (byteAt(i) & 0xC0) == 0x80; };
    unsigned first = byteAt(0);
    unsigned second = byteAt(1);
    if (first < 0x80)
        return 1;
    // C0 and C1 are left out, because they could only start a needlessly long form of an ASCII
    // character.
    if (first >= 0xC2 && first <= 0xDF)
        return continues(1) ? 2 : 0;
    if (first >= 0xE0 && first <= 0xEF) {
        if (!continues(1) || !continues(2))
            return 0;
        // These three have the right shape but are still refused: characters that fit into two
        // bytes, the surrogates U+D800 to U+DFFF, and U+FFFE and U+FFFF. For example, EF BF BE
        // would be U+FFFE.
        bool tooLong = first == 0xE0 && second < 0xA0;
        bool surrogate = first == 0xED && second >= 0xA0;
        bool noCharacter = first == 0xEF && second == 0xBF && byteAt(2) >= 0xBE;
        return tooLong || surrogate || noCharacter ? 0 : 3;
    }
    if (first >= 0xF0 && first <= 0xF4) {
        if (!continues(1) || !continues(2) || !continues(3))
            return 0;
        // F0 with a second byte below 90 would be less than U+10000, and F4 with one from 90 on
        // would be more than U+10FFFF.
        bool outside = (first == 0xF0 && second < 0x90) || (first == 0xF4 && second >= 0x90);
        return outside ? 0 : 4;
    }
    return 0;
}

/// Copies the text piece by piece. `escape(c, out)` writes the special bytes and the control characters.
template <char... special, class Escape> StringBuffer &encode(std::string_view text, StringBuffer &out, Escape escape)
{
    // `plain` is the start of what is not copied yet, and `at` runs ahead of it. For "a<b" in XML,
    // "a" is copied at the "<", then the escape is written, and "b" follows after the loop.
    const char *plain = text.data();
    const char *end = plain + text.length();
    for (const char *at = plain; (at = skipPlain<special...>(at, end)) != end;) {
        bool ascii = uint8_t(*at) < 0x80;
        if (!ascii) {
            if (unsigned length = characterLength(std::string_view(at, size_t(end - at)))) {
                // A valid character stays part of the pending piece, so text in other languages is
                // also copied in long runs.
                at += length;
                continue;
            }
        }
        out.append(size_t(at - plain), plain);
        if (ascii)
            escape(*at, out);
        else
            out.append(replacementCharacter.length(), replacementCharacter.data());
        // Only one byte is skipped, even if it began a broken character. The two bytes E2 82 at
        // the end of a text therefore give two replacement characters.
        plain = ++at;
    }
    return out.append(size_t(end - plain), plain);
}

void escapeXML(char c, StringBuffer &out)
{
    switch (c) {
    case '&':
        out.append("&amp;");
        break;
    case '<':
        out.append("&lt;");
        break;
    case '>':
        out.append("&gt;");
        break;
    case '"':
        out.append("&quot;");
        break;
    case '\'':
        out.append("&apos;");
        break;
    // Tabs and line ends are written as numbers, because an XML parser turns them into blanks in
    // attribute values, and a carriage return into a line feed in any text.
    case '\t':
        out.append("&#9;");
        break;
    case '\n':
        out.append("&#10;");
        break;
    case '\r':
        out.append("&#13;");
        break;
    default:
        // XML 1.0 does not allow the other control characters, not even as a number, so they
        // cannot be kept.
        out.append(replacementCharacter.length(), replacementCharacter.data());
    }
}

void escapeJSON(char c, StringBuffer &out)
{
    switch (c) {
    case '"':
    case '\\':
        out.append('\\').append(c);
        break;
    case '\b':
        out.append("\\b");
        break;
    case '\f':
        out.append("\\f");
        break;
    case '\n':
        out.append("\\n");
        break;
    case '\r':
        out.append("\\r");
        break;
    case '\t':
        out.append("\\t");
        break;
    default:
        out.append("\\u00").appendHex(1, &c);
    }
}

/// Returns the value of a hexadecimal digit, or at least 16 if `c` is not a digit.
unsigned digitValue(char c)
{
    if (c >= '0' && c <= '9')
        return unsigned(c - '0');
    // This bit turns A to F into a to f, and no other character lands in that range.
    char lower = char(c | 0x20);
    return lower >= 'a' && lower <= 'f' ? unsigned(lower - 'a' + 10) : 16;
}

bool appendCharacter(unsigned code, StringBuffer &out)
{
    // Refuses zero, the surrogates and whatever is above the last Unicode character. Nothing has
    // been appended then, so the caller can keep the original text.
    if (code == 0 || code > 0x10FFFF || (code >= 0xD800 && code <= 0xDFFF))
        return false;
    if (code < 0x80) {
        out.append(char(code));
        return true;
    }
    // The number of bytes after the first one. U+20AC needs two: the first byte is E0 | 2 = E2,
    // and six bits each give 82 and AC.
    unsigned more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    constexpr unsigned lead[] = {0, 0xC0, 0xE0, 0xF0};
    out.append(char(lead[more] | code >> (6 * more)));
    while (more--)
        out.append(char(0x80 | ((code >> (6 * more)) & 0x3F)));
    return true;
}

/// Appends the character that an entity stands for. `name` is the text between & and ;
bool appendEntity(std::string_view name, StringBuffer &out)
{
    constexpr std::pair<std::string_view, char> named[] = {
        {"amp", '&'}, {"lt", '<'}, {"gt", '>'}, {"quot", '"'}, {"apos", '\''}};
    for (auto &[entity, c] : named)
        if (name == entity) {
            out.append(c);
            return true;
        }
    if (!name.starts_with('#'))
        return false;
    // Only a small x announces hexadecimal digits, as in XML. With "#X41" the X is refused as a
    // decimal digit.
    unsigned base = name.starts_with("#x") ? 16 : 10;
    name.remove_prefix(base == 16 ? 2 : 1);
    if (name.empty())
        return false;
    unsigned code = 0;
    for (char c : name) {
        unsigned digit = digitValue(c);
        // Checking `code` before it grows keeps the next step within 32 bits, however many digits
        // follow.
        if (digit >= base || code > 0x10FFFF)
            return false;
        code = code * base + digit;
    }
    return appendCharacter(code, out);
}

} // namespace

StringBuffer &encodeXML(size_t length, const char *text, StringBuffer &out)
{
    return encode<'&', '<', '>', '"', '\''>(std::string_view(text, length), out, escapeXML);
}

StringBuffer &encodeXML(const char *text, StringBuffer &out) { return text ? encodeXML(strlen(text), text, out) : out; }

StringBuffer &decodeXML(size_t length, const char *text, StringBuffer &out)
{
    constexpr size_t longestEntity = 16; // includes the leading zeros of a number
    std::string_view rest(text, length);
    while (!rest.empty()) {
        size_t plain = std::min(rest.find('&'), rest.length());
        out.append(plain, rest.data());
        rest.remove_prefix(plain);
        if (rest.empty())
            break;
        // Looks only at the next 16 bytes, including the & itself, so a text with many single &
        // signs is not searched to its end for each of them.
        size_t end = rest.substr(0, longestEntity).find(';');
        // `rest` starts with &, so `end` is at least 1 here. For "&lt;" it is 3, the name is "lt",
        // and four bytes are removed.
        if (end != rest.npos && appendEntity(rest.substr(1, end - 1), out)) {
            rest.remove_prefix(end + 1);
        } else {
            // What is no known entity stays as it was written. Output is not read again, so
            // "&amp;lt;" becomes "&lt;" and not "<".
            out.append('&');
            rest.remove_prefix(1);
        }
    }
    return out;
}

StringBuffer &encodeJSON(size_t length, const char *text, StringBuffer &out)
{
    return encode<'"', '\\'>(std::string_view(text, length), out, escapeJSON);
}

// Returns how many bytes at the start `encodeJSON` would copy unchanged. It stops at the first
// byte that needs an escape or starts no valid character, so the result equals `length` if the
// whole text is plain.
size_t plainJSONLength(size_t length, const char *text)
{
    const char *at = text, *const end = text + length;
    while ((at = skipPlain<'"', '\\'>(at, end)) != end && uint8_t(*at) >= 0x80)
        do { // there are usually several in a row
            const unsigned size = characterLength(std::string_view(at, size_t(end - at)));
            if (!size)
                return size_t(at - text);
            at += size;
        } while (at != end && uint8_t(*at) >= 0x80);
    return size_t(at - text);
}

StringBuffer &decodeURL(std::string_view text, StringBuffer &out, bool plusIsBlank)
{
    // Collects the bytes here, so that the buffer grows by up to 128 at a time and not by each
    // byte.
    char room[128];
    size_t used = 0;
    while (!text.empty()) {
        char c = text[0];
        size_t length = 1;
        // Needs two more bytes after the %. "%2F" becomes "/", but "%2" at the end and "%2G" stay
        // as they are.
        if (c == '%' && text.size() > 2) {
            const unsigned high = digitValue(text[1]), low = digitValue(text[2]);
            if (high < 16 && low < 16) {
                c = char(high * 16 + low);
                length = 3;
            }
        } else if (c == '+' && plusIsBlank) {
            // Applies only to a plus that was written as such; "%2B" has become a plus above and
            // remains one.
            c = ' ';
        }
        text.remove_prefix(length);
        room[used++] = c;
        if (used == sizeof(room))
            out.append(std::exchange(used, 0), room);
    }
    return out.append(used, room);
}

// The name is not escaped, so it must already be a valid XML name.
StringBuffer &appendXMLOpenTag(StringBuffer &out, const char *name) { return out.append('<').append(name).append('>'); }

StringBuffer &appendJSONName(StringBuffer &out, const char *name)
{
    // The last byte decides whether a value came before. After an opening brace there is no comma,
    // but after a blank there is one, so callers must not leave a blank behind the brace.
    if (!out.isEmpty() && !strchr("{[,:", out[out.length() - 1]))
        out.append(',');
    out.append('"');
    if (name)
        encodeJSON(strlen(name), name, out);
    return out.append("\": ");
}

bool checkParseUrlPathNodeValue(const char *node, const char *prefix, StringBuffer &value)
{
    std::string_view rest(node ? node : "");
    std::string_view tag(prefix ? prefix : "");
    if (!rest.starts_with(tag))
        return false;
    rest.remove_prefix(tag.length());
    // With the prefix "node", "node(abc)" appends "abc". Empty brackets are valid and append
    // nothing. When the result is false, `value` is unchanged.
    if (rest.length() < 2 || !rest.starts_with('(') || !rest.ends_with(')'))
        return false;
    value.append(rest.length() - 2, rest.data() + 1);
    return true;
}
