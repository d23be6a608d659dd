/*
 * Holds what the markup readers share: base64 conversion, the errors they throw, access to the
 * input in pieces, and a queue of events. A reader pulls pieces from MarkupInput and reports what
 * it finds to EventQueue, which copies names and values into its own storage. Later, deliver hands
 * these events to the receiver one at a time, in the order in which they were added. Offsets are
 * taken from the reader when an event is added, because the reader may have moved on before the
 * delivery.
 */
#include "platform/tree/markup.h"

#include <algorithm>
#include <array>

namespace {

constexpr char base64Digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr std::array<int8_t, 256> makeBase64Values()
{
    std::array<int8_t, 256> values{};
    // Zero cannot mark an invalid character, because it is the value of the digit A.
    values.fill(-1);
    for (int i = 0; i < 64; ++i)
        values[uint8_t(base64Digits[i])] = int8_t(i);
    return values;
}
constexpr std::array<int8_t, 256> base64Values = makeBase64Values();

class ReadException : public CInterfaceOf<IPTreeReadException>
{
public:
    ReadException(int code, StringBuffer &&message, const MarkupPosition &at)
        : code(code), message(std::move(message)), at(at)
    {
    }
    int errorCode() const override { return code; }
    StringBuffer &errorMessage(StringBuffer &out) const override { return out.append(message); }
    MessageAudience errorAudience() const override { return MSGAUD_user; }
    offset_t queryOffset() const override { return at.offset; }
    unsigned queryLine() const override { return unsigned(at.line); }

private:
    int code;
    StringBuffer message;
    MarkupPosition at;
};

} // namespace

void throwReadError(MarkupError kind, const MarkupPosition &at, const char *reason)
{
    StringBuffer message;
    // The reason is passed as an argument and not as the format, because it may contain names from
    // the input, and a percent sign in them must not be interpreted.
    message.appendFormat("%s error at line %u, column %u: %s", kind == errorXML ? "XML" : "JSON", unsigned(at.line),
                         unsigned(at.column), reason);
    throw static_cast<IPTreeReadException *>(new ReadException(kind, std::move(message), at));
}

// Also serves for limits other than depth, such as a text whose length does not fit. The position
// may then be a default one.
void throwTooDeep(const MarkupPosition &at)
{
    constexpr int errorTooDeep = 3013;
    throw static_cast<IPTreeReadException *>(
        new ReadException(errorTooDeep, StringBuffer("Tree nested too deeply or too large"), at));
}

void appendBase64(std::string_view bytes, StringBuffer &out)
{
    for (size_t i = 0; i < bytes.size(); i += 3) {
        size_t count = std::min<size_t>(3, bytes.size() - i);
        uint32_t group = 0;
        // The cast keeps bytes from 0x80 up from being extended with sign bits, which would
        // overwrite the bytes already in the group.
        for (size_t j = 0; j < 3; ++j)
            group = group << 8 | (j < count ? uint8_t(bytes[i + j]) : 0);
        char digits[4];
        // A group of n bytes has n + 1 digits, and the rest is padding. For example, the single
        // byte 0x41 gives the group 0x410000, whose first two digits are 16 and 16, so the result
        // is QQ==.
        for (int j = 0; j < 4; ++j)
            digits[j] = size_t(j) <= count ? base64Digits[group >> (18 - 6 * j) & 63] : '=';
        out.append(4, digits);
    }
}

// Blanks may stand anywhere, but the padding is required: QQ== gives one byte, while QQ fails.
// After a failure `out` may hold the bytes decoded so far. It is cleared first, so `text` must not
// refer to it.
bool decodeBase64(std::string_view text, std::string &out)
{
    out.clear();
    uint32_t group = 0;
    unsigned digits = 0, padding = 0;
    for (char c : text) {
        if (c == ' ' || c == '\n' || c == '\r' || c == '\t')
            continue;
        int value = base64Values[uint8_t(c)];
        // Padding can only take the place of the third and fourth digits. It counts as zero bits,
        // and the bytes it stands for are not written.
        if (c == '=' && (digits == 2 || digits == 3)) {
            ++padding;
            value = 0;
        } else if (value < 0 || padding) {
            return false;
        }
        group = group << 6 | unsigned(value);
        if (++digits < 4)
            continue;
        for (unsigned i = 0; i < 3 - padding; ++i)
            out.push_back(char(group >> (16 - 8 * i)));
        group = digits = 0;
        if (padding)
            digits = 4; // nothing may follow the padding
    }
    return digits == 0 || (digits == 4 && padding);
}

// ---- Input ---------------------------------------------------------------------------------------------------------

MarkupInput::MarkupInput(size32_t len, const char *text) : left(text, len)
{
    // In such a text the last zero byte is half of a character and must stay. Otherwise a final
    // zero is taken for a terminator that was included in the length.
    const bool isWide = len > 1 && (text[1] == 0 || text[0] == '\xFF'); // the text is UTF-16 with the lower byte first
    if (!isWide && !left.empty() && left.back() == 0)
        left.remove_suffix(1);
}

// An empty piece means the end. A piece from a stream has at most 64 KiB and is overwritten by the
// next call, while a piece from memory refers to the caller's text.
std::string_view MarkupInput::next(size_t atMost)
{
    if (source) {
        buffer.resize(std::min<size_t>(atMost, 0x10000));
        return {buffer.data(), source->read(buffer.size(), buffer.data())};
    }
    std::string_view piece = left.substr(0, atMost);
    left.remove_prefix(piece.size());
    return piece;
}

// ---- Events --------------------------------------------------------------------------------------------------------

size_t EventQueue::keep(std::string_view text)
{
    // Events store offsets instead of pointers, because the texts may move when more are added.
    size_t at = texts.size();
    texts.reserve(at + text.size() + 1); // a long text is not moved for its zero byte
    texts.append(text).push_back('\0');
    return at;
}

void EventQueue::add(Kind kind, size_t name, std::string_view value, bool binary, offset_t offset)
{
    // The length is stored as well, because a value may contain zero bytes, so its terminator does
    // not tell where it ends.
    size_t valueAt = keep(value);
    events.push_back({kind, binary, name, valueAt, value.size(), offset});
}

void EventQueue::begin(std::string_view name)
{
    open.push_back(openNames.size());
    // The names of open elements are kept apart from `texts`, which is cleared whenever the queue
    // runs empty, even if elements are still open.
    openNames.append(name).push_back('\0');
    add(kindBegin, keep(name), {}, false, reader->startOffset());
}

void EventQueue::attribute(std::string_view bareName, std::string_view value)
{
    size_t name = texts.size();
    // The sign is added without a terminator, so that it forms one name with the text after it: id
    // becomes @id.
    texts.push_back('@');
    keep(bareName);
    add(kindAttribute, name, value, false, reader->startOffset());
}

void EventQueue::beginContent()
{
    add(kindContent, keep(openNames.c_str() + open.back()), {}, false, reader->startOffset());
}

void EventQueue::end(std::string_view content, bool binary)
{
    // The name has to be copied before it is cut off. With a and bc open, `openNames` holds five
    // bytes and bc starts at 2, so cutting back to 2 leaves just a and its terminator.
    size_t name = keep(openNames.c_str() + open.back());
    openNames.resize(open.back());
    open.pop_back();
    add(kindEnd, name, content, binary, reader->endOffset());
}

void EventQueue::deliver(IPTreeNotifyEvent &to)
{
    // There must be an event left, as this is not checked. The event counts as taken before the
    // receiver is called, so it is not delivered again if the receiver throws.
    const Event event = events[taken++];
    const char *name = texts.c_str() + event.name;
    const char *value = texts.c_str() + event.value;
    last = event.offset;
    switch (event.kind) {
    case kindBegin:
        to.beginNode(name, event.offset);
        break;
    case kindAttribute:
        to.newAttribute(name, value);
        break;
    case kindContent:
        to.beginNodeContent(name);
        break;
    case kindEnd:
        to.endNode(name, size32_t(event.valueLength), value, event.binary, event.offset);
        break;
    case kindEmptyArray:
        to.emptyArray(name);
        break;
    }
    // The texts can only be dropped when no event is left that refers to them. So the receiver has
    // to copy names and values that it needs after the call.
    if (isEmpty()) {
        events.clear();
        texts.clear();
        taken = 0;
    }
}
