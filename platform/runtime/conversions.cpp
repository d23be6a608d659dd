/*
 * Converts texts between UTF-8, UTF-16, single bytes and numbers, and extracts tagged parts of
 * error and event texts. countValid is the common scanner: rtlIsUtf8 tests whether it reaches the
 * end, and rtlToUtf8 uses it to copy valid runs and to replace the single bad byte behind each.
 * Functions with a `char *&` or `UChar *&` output allocate a block even for an empty result.
 * Outputs of fixed size are filled up with blanks and get no zero byte.
 */
#include "platform/runtime/conversions.h"
#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/core/hash.h"
#include "platform/core/text.h"
#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <string>
#include <unicode/ustring.h>
#include <unicode/utf8.h>

static void *allocate(size_t size)
{
    // malloc(0) may return null, so at least one byte is requested. Then null can only mean that
    // memory ran out.
    void *block = malloc(size ? size : 1);
    if (!block)
        throwOutOfMemory(size);
    return block;
}

// ---- Hashes and numbers ----------------------------------------------------------------------------------------

hash64_t rtlHash64Data(size32_t len, const void *data, hash64_t seed) { return hashBytes64(len, data, seed); }
hash64_t rtlHash64VStr(const char *text, hash64_t seed) { return hashBytes64(text ? strlen(text) : 0, text, seed); }

int64_t rtlStrToInt8(size32_t len, const char *text)
{
    const char *end = text + len;
    while (text < end && *text == ' ')
        text++;
    bool negative = text < end && *text == '-';
    if (text < end && (*text == '-' || *text == '+'))
        text++;
    // The magnitude is collected without a sign. A negative number may be one larger, because
    // INT64_MIN has no positive counterpart.
    uint64_t limit = uint64_t(INT64_MAX) + negative, value = 0;
    for (; text < end && *text >= '0' && *text <= '9'; text++) {
        unsigned digit = unsigned(*text - '0');
        // Tests before multiplying, so `value` cannot wrap. With the positive limit
        // 9223372036854775807 and value 922337203685477580, the digit 7 still fits, but 8 gives
        // (limit - 8) / 10 = 922337203685477579, which is less than value, so INT64_MAX is
        // returned.
        if (value > (limit - digit) / 10)
            return negative ? INT64_MIN : INT64_MAX;
        value = value * 10 + digit;
    }
    // Negated as unsigned, because a magnitude of 2^63 does not fit into int64_t before the sign
    // is applied.
    return int64_t(negative ? 0 - value : value);
}

// ---- UTF-8 -----------------------------------------------------------------------------------------------------

// Returns the length of the character at `at`, or 0 if it is not valid UTF-8.
static size32_t characterLength(const uint8_t *at, size32_t left)
{
    if (*at < 0x80)
        return 1;
    int32_t next = 0;
    UChar32 c;
    // The bound keeps U8_NEXT from reading behind the text if the last character is incomplete;
    // `c` is then negative.
    U8_NEXT(at, next, int32_t(std::min(left, 4u)), c);
    return c < 0 ? 0 : size32_t(next);
}

// Returns the size of the longest valid start of the text, so a result below `len` is the position
// of the first bad byte.
static size32_t countValid(size32_t len, const char *text)
{
    const uint8_t *bytes = reinterpret_cast<const uint8_t *>(text);
    size32_t at = 0;
    while (at < len) {
        if (len - at >= 8) {
            uint64_t eight;
            memcpy(&eight, bytes + at, 8);
            // Counts the ASCII bytes before the first byte with its high bit set; the lowest byte
            // of `eight` must be the first of the text. If byte 3 is the first such byte, bit 31
            // is the lowest one set and 31 / 8 = 3 bytes are skipped. Without any, countr_zero
            // gives 64, so all 8 are skipped. A result of 0 means that a longer character starts
            // here.
            if (const unsigned ascii = unsigned(std::countr_zero(eight & 0x8080808080808080ULL)) / 8) {
                at += ascii;
                continue;
            }
        } else if (bytes[at] < 0x80) {
            at++;
            continue;
        }
        size32_t length = characterLength(bytes + at, len - at);
        if (!length)
            break;
        at += length;
    }
    return at;
}

bool rtlIsUtf8(size32_t len, const char *text) { return countValid(len, text) == len; }

/// The characters 0x80 to 0x9F of Windows-1252. All others are those of ISO-8859-1.
static constexpr UChar32 windowsCharacters[] = {0x20AC, 0x81,   0x201A, 0x192,  0x201E, 0x2026, 0x2020, 0x2021,
                                                0x2C6,  0x2030, 0x160,  0x2039, 0x152,  0x8D,   0x17D,  0x8F,
                                                0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                                0x2DC,  0x2122, 0x161,  0x203A, 0x153,  0x9D,   0x17E,  0x178};

StringBuffer &rtlToUtf8(StringBuffer &out, size32_t len, const char *text)
{
    // `valid` is one more than the number of valid bytes, so the loop also runs when the bad byte
    // comes first. For the bytes 61 80 62 it is 2: "a" is copied, 0x80 becomes U+20AC, and the
    // loop goes on with "b".
    while (size32_t valid = countValid(len, text) + 1) {
        out.append(valid - 1, text);
        if (valid > len)
            break;
        const uint8_t single = uint8_t(text[valid - 1]);
        char utf8[U8_MAX_LENGTH];
        unsigned length = 0;
        // A bad byte is at least 0x80, because ASCII is always valid, so the index cannot be
        // negative.
        U8_APPEND_UNSAFE(utf8, length, single < 0xA0 ? windowsCharacters[single - 0x80] : single);
        out.append(length, utf8);
        text += valid;
        len -= valid;
    }
    return out;
}

size32_t rtlCutUtf8(size32_t len, const char *utf8, size32_t room)
{
    if (len <= room)
        return len;
    // Goes back to the start of a character that would be cut.
    size32_t cut = room;
    // For the bytes 61 E2 82 AC and room 3, the cut moves from AC over 82 to E2 and the result is
    // 1. Three steps suffice, as a character has at most 3 continuation bytes.
    while (cut && room - cut < 3 && (utf8[cut] & 0xC0) == 0x80)
        cut--;
    // Still on a continuation byte means this is not valid UTF-8, so the text is simply cut at
    // `room`.
    return (utf8[cut] & 0xC0) == 0x80 ? room : cut;
}

// `len` must not exceed `room`, or the size for memset would wrap. Both callers cut the text
// first.
static void padded(size32_t room, char *target, size32_t len, const char *text)
{
    if (len)
        memcpy(target, text, len);
    memset(target + len, ' ', room - len);
}
void rtlUtf8ToStr(size32_t room, char *target, size32_t len, const char *utf8)
{
    padded(room, target, rtlCutUtf8(len, utf8, room), utf8);
}
void rtlStrToStr(size32_t room, char *target, size32_t len, const char *text)
{
    padded(room, target, std::min(len, room), text);
}

void rtlUtf8ToStrX(unsigned &outLen, char *&out, size32_t len, const char *utf8)
{
    out = static_cast<char *>(allocate(len));
    if (len)
        memcpy(out, utf8, len);
    outLen = len;
}

char *rtlUtf8ToVStr(size32_t len, const char *utf8)
{
    char *text = static_cast<char *>(allocate(size_t(len) + 1));
    if (len)
        memcpy(text, utf8, len);
    text[len] = 0;
    return text;
}

// ---- UTF-16 ----------------------------------------------------------------------------------------------------

constexpr UChar32 Replacement = 0xFFFD;

unsigned rtlUnicodeStrlen(const UChar *text) { return text ? unsigned(u_strlen(text)) : 0; }

void rtlUtf8ToUnicodeX(unsigned &units, UChar *&out, size32_t len, const char *utf8)
{
    // No UTF-8 text has more UTF-16 units than bytes.
    UChar *target = static_cast<UChar *>(allocate((size_t(len) + 1) * sizeof(UChar)));
    UErrorCode status = U_ZERO_ERROR;
    int32_t length = 0;
    // ICU takes lengths as int32_t, and the capacity is one more than `len`.
    if (len <= INT32_MAX - 1)
        u_strFromUTF8WithSub(target, int32_t(len + 1), &length, utf8 ? utf8 : "", int32_t(len), Replacement, nullptr,
                             &status);
    if (len > INT32_MAX - 1 || U_FAILURE(status)) {
        // The outputs are set only after success, so the block has to be freed here.
        free(target);
        throwOutOfMemory(uint64_t(len) * sizeof(UChar));
    }
    target[length] = 0;
    out = target;
    units = unsigned(length);
}

void rtlUnicodeToUtf8X(unsigned &outLen, char *&out, unsigned units, const UChar *text)
{
    // One unit needs at most 3 bytes, and a surrogate pair needs 4 for its two units. The limit
    // keeps the capacity within int32_t.
    if (units > INT32_MAX / 3)
        throwOutOfMemory(uint64_t(units) * 3);
    char *target = static_cast<char *>(allocate(size_t(units) * 3));
    UErrorCode status = U_ZERO_ERROR;
    int32_t length = 0;
    if (units)
        u_strToUTF8WithSub(target, int32_t(units * 3), &length, text, int32_t(units), Replacement, nullptr, &status);
    // A completely filled target only gives a warning about the missing zero byte, which U_SUCCESS
    // accepts.
    REQUIRE(U_SUCCESS(status));
    out = target;
    outLen = unsigned(length);
}

void serializeFixedData(size32_t len, const void *data, MemoryBuffer &out) { out.append(len, data); }

// ---- Texts with tags -------------------------------------------------------------------------------------------

// Finds the contents of the first element `tag` in a text. Returns false if there is none.
static bool findElement(std::string_view text, const std::string &tag, std::string_view &contents)
{
    // `open` has no ">", so that elements with attributes are found too. The check behind it keeps
    // "<text" from matching "<textual>".
    std::string open = "<" + tag, close = "</" + tag + ">";
    for (size_t at = 0; (at = text.find(open, at)) != text.npos; at += open.size()) {
        size_t behind = at + open.size();
        if (behind >= text.size() || !strchr("> \t\r\n/", text[behind]))
            continue; // this element has a longer name
        size_t end = text.find('>', behind);
        if (end == text.npos)
            return false;
        if (text[end - 1] == '/') {
            contents = {};
            return true;
        }
        // Nesting is not tracked: the contents end at the first closing tag of this name.
        size_t finish = text.find(close, end + 1);
        if (finish == text.npos)
            return false;
        contents = text.substr(end + 1, finish - end - 1);
        return true;
    }
    return false;
}

void rtlExtractTag(unsigned &outLen, char *&out, const char *text, const char *tag, const char *rootTag)
{
    std::string_view whole = text ? text : "", contents;
    if (!tag || whole.empty() || whole.front() != '<') {
        rtlUtf8ToStrX(outLen, out, size32_t(whole.size()), whole.data());
        return;
    }
    StringBuffer decoded;
    std::string_view root = whole;
    // The search for `tag` is limited to the contents of the root element, or covers the whole
    // text if `rootTag` is null. The views point into `text`; only the contents found are decoded.
    if ((!rootTag || findElement(whole, rootTag, root)) && findElement(root, tag, contents))
        decodeXML(contents.size(), contents.data(), decoded);
    rtlUtf8ToStrX(outLen, out, decoded.length(), decoded.text());
}

void rtlExceptionExtract(unsigned &outLen, char *&out, const char *text, const char *tag)
{
    // A null tag is replaced here, so it does not return the whole text as it would in
    // rtlExtractTag.
    rtlExtractTag(outLen, out, text, tag ? tag : "text", "Error");
}
