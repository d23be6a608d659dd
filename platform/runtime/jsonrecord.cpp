#include "platform/runtime/jsonrecord.h"
#include "platform/core/plainbytes.h"
#include "platform/core/text.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/scalar.h"
#include "platform/runtime/xmlwriter.h"
#include <charconv>
#include <cmath>

constexpr size_t longestName = 100, shortText = 100, mostDigits = 20;
constexpr size_t pieceOfName = 16; // most names fit into one block, and are copied at once

/// Collects the short texts of a row, so that they are appended to the reply together. Each member begins with a comma,
/// which is left out before the first one of its object.
class JsonRecord::Gathered
{
public:
    Gathered(StringBuffer &out, bool &hasMembers) : out(out), hasMembers(hasMembers) {}

    /// Returns where the next text has to be written. It may have up to `most` bytes. Call `end` with the end of the
    /// text.
    char *begin(size_t most)
    {
        if (most > size_t(std::end(room) - at))
            leave();
        return at;
    }
    void end(char *end) { at = end; }
    /// Moves the collected texts to the reply, and returns it so that others can append to it. Also called at the end.
    StringBuffer &leave()
    {
        const char *const from = at == room || std::exchange(hasMembers, true) ? room : room + 1;
        out.append(size_t(at - from), from);
        at = room;
        return out;
    }

private:
    StringBuffer &out;
    bool &hasMembers;
    char room[500], *at = room;
};

namespace {

/// Tells whether a text is the same in JSON. It gets eight bytes at a time. It only knows plain characters and those of
/// two bytes, which is enough for most names. For all others the answer is no.
class SameInJSON
{
public:
    bool take(uint64_t bytes)
    {
        const uint64_t odd = markOdd<'"', '\\'>(bytes);
        return !(odd | next) || takeOdd(bytes, odd);
    }
    bool isEnd() const { return !next; } // no character continues

private:
    /// The second byte of a character has the bit 0x80 but not 0x40. The first one has both. If it has 0x20, the
    /// character is longer. If it has none of 0x1E, the character is not allowed to have two bytes.
    bool takeOdd(uint64_t bytes, uint64_t odd)
    {
        constexpr uint64_t each = 0x0101010101010101;
        const uint64_t high = bytes & each * 0x80, first = high & bytes << 1;
        const uint64_t isLonger = bytes << 2, isShorter = ~((bytes & each * 0x1E) + each * 0x7F);
        const uint64_t second = first << 8 | next;
        next = first >> 56;
        return !((odd ^ high) | (high ^ first ^ second) | (first & (isLonger | isShorter)));
    }

    uint64_t next = 0; // 0x80: the next byte has to be the second one of a character
};

/// Copies a text, unless it may look different in JSON.
bool copySame(std::string_view text, char *to)
{
    const auto load = [](const char *from, auto bytes) {
        memcpy(&bytes, from, sizeof(bytes));
        return uint64_t(bytes);
    };
    const auto store = [](char *to, auto bytes) { memcpy(to, &bytes, sizeof(bytes)); };
    const char *const from = text.data();
    const size_t size = text.size(), rest = size % 8;
    SameInJSON same;
    for (size_t at = 0; at + 8 <= size; at += 8) {
        const uint64_t bytes = load(from + at, uint64_t());
        if (!same.take(bytes))
            return false;
        store(to + at, bytes);
    }
    if (!rest)
        return same.isEnd();
    uint64_t last = 0;
    if (size >= 8) { // the last eight bytes, some of which were copied already
        last = load(from + size - 8, uint64_t());
        store(to + size - 8, last);
        last >>= 64 - 8 * rest;
    } else if (size >= 4) {
        const uint64_t first = load(from, uint32_t()), second = load(from + size - 4, uint32_t());
        store(to, uint32_t(first));
        store(to + size - 4, uint32_t(second));
        last = first | second << (8 * (size - 4));
    } else {
        for (size_t at = 0; at < size; ++at) {
            to[at] = from[at];
            last |= uint64_t(uint8_t(from[at])) << (8 * at);
        }
    }
    constexpr uint64_t blanks = 0x2020202020202020;
    return same.take(last | blanks << (8 * rest));
}

/// The same for texts with longer characters, too.
bool copyLonger(std::string_view text, char *to)
{
    return plainJSONLength(text.size(), text.data()) == text.size() && memcpy(to, text.data(), text.size());
}

StringBuffer &appendText(std::string_view text, StringBuffer &out)
{
    for (;;) {
        const size_t same = plainJSONLength(text.size(), text.data());
        out.append(same, text.data());
        text.remove_prefix(same);
        if (text.empty())
            return out;
        if (uint8_t(text[0]) >= 0x80)
            break;
        encodeJSON(1, text.data(), out);
        text.remove_prefix(1);
    }
    if (rtlIsUtf8(text.size(), text.data()))
        return encodeJSON(text.size(), text.data(), out);
    StringBuffer converted;
    rtlToUtf8(converted, text.size(), text.data());
    return encodeJSON(converted.length(), converted.text(), out);
}

} // namespace

bool JsonRecord::canWrite(const RtlRecord &record)
{
    for (unsigned i = 0; i < record.countFields(); i++)
        if (!record.typeOf(i).isSingle() || strchr(record.nameOf(i), '.') || strlen(record.nameOf(i)) > longestName)
            return false;
    return true;
}

static bool isQuoted(const RtlFieldType &type) { return type.isText() || type.kind == RtlTypeKind::data; }

JsonRecord::JsonRecord(const RtlRecord &record)
{
    for (const RtlField &field : record.queryFields()) {
        std::string start = ",\"" + field.name + (isQuoted(field.type) ? "\": \"" : "\": ");
        const size_t length = start.size();
        start.resize(length + pieceOfName);
        fields.push_back({std::move(start), length, field.type});
    }
}

/// Writes a comma and the name. Returns where the value has to be written.
inline char *JsonRecord::Field::begin(Gathered &row, size_t roomForValue) const
{
    char *const to = row.begin(start.size() + roomForValue);
    memcpy(to, start.data(), pieceOfName);
    for (size_t at = pieceOfName; at < length; at += pieceOfName)
        memcpy(to + at, start.data() + at, pieceOfName);
    return to + length;
}

void JsonRecord::append(const byte *value, unsigned flags, bool &hasMembers, StringBuffer &out) const
{
    const bool keepsEmpty = !(flags & XWFopt);
    Gathered row(out, hasMembers);
    for (const Field &field : fields) {
        const RtlFieldType &type = field.type;
        const size32_t size = type.valueSize(value);
        if (rtlIsInteger(type)) {
            char *const at = field.begin(row, mostDigits);
            const uint64_t number = rtlLoadWhole(type, value);
            row.end((type.isSigned ? std::to_chars(at, at + mostDigits, int64_t(number))
                                   : std::to_chars(at, at + mostDigits, number))
                        .ptr);
        } else if (type.isText()) {
            std::string_view text = type.getText(value);
            while ((flags & XWFtrim) && text.ends_with(' '))
                text.remove_suffix(1);
            if (keepsEmpty || !text.empty()) {
                char *const at = field.begin(row, shortText + 1);
                if (text.size() <= shortText && (copySame(text, at) || copyLonger(text, at))) {
                    at[text.size()] = '"';
                    row.end(at + text.size() + 1);
                } else {
                    row.end(at);
                    appendText(text, row.leave()).append('"');
                }
            }
        } else if (keepsEmpty || type.kind != RtlTypeKind::data || size != type.headerSize) {
            row.end(field.begin(row, 0));
            if (type.kind == RtlTypeKind::real && !std::isfinite(rtlLoadReal(type, value)))
                row.leave().append("null");
            else
                type.appendText(value, row.leave());
            if (type.kind == RtlTypeKind::data)
                row.leave().append('"');
        }
        value += size; // fields are next to each other
    }
    row.leave();
}
