/*
 * Writes elements one after another into a byte buffer and reads them back as records or as trees.
 * An element whose children have only a text can become a record of these texts, which relies on
 * the names written last before it; others become single events. The reader therefore has to go
 * from the start to the end and keeps the latest names in `children`. Lengths are copied with
 * memcpy, because they can lie at odd addresses.
 */
#include "platform/tree/packed.h"
#include "platform/tree/builder.h"
#include "platform/tree/reader.h"

#include <cstring>

// Returns the place after the text: "abc" takes 4 + 3 bytes. The caller must have reserved them.
static byte *store(byte *to, std::string_view text)
{
    const auto length = uint32_t(text.size());
    memcpy(to, &length, sizeof(length));
    if (length) // if the text is empty, its pointer may be null
        memcpy(to + sizeof(length), text.data(), length);
    return to + sizeof(length) + text.size();
}

byte *PackedElements::reserve(size_t length)
{
    // Tells the watch about growth in pieces of at least 65536 bytes rather than at each call.
    if (constexpr unsigned piece = 0x10000; events.length() - noted >= piece) {
        TreeMemoryWatch::note(events.length() - noted);
        noted = events.length();
    }
    // The pointer has to be used up before the buffer grows again, because this may move it.
    return static_cast<byte *>(events.reserve(length));
}

void PackedElements::add(Kind kind, std::string_view text)
{
    byte *to = reserve(sizeof(kind) + sizeof(uint32_t) + text.size());
    *to = kind;
    store(to + sizeof(kind), text);
}

void PackedElements::addRecord(std::span<const NamedText> children, bool sameNames)
{
    if (namesDue || !sameNames) {
        namesDue = false;
        events.append(byte(kindNames)).append(uint32_t(children.size()));
        for (const NamedText &child : children)
            store(reserve(sizeof(uint32_t) + child.name.size()), child.name);
    }
    // The size is summed up first, so that one call reserves everything and `to` stays valid in
    // the loop. The texts "ab" and "" need 1 + 6 + 4 = 11 bytes.
    size_t size = sizeof(kindRecord);
    for (const NamedText &child : children)
        size += sizeof(uint32_t) + child.text.size();
    byte *to = reserve(size);
    *to++ = kindRecord;
    for (const NamedText &child : children)
        to = store(to, child.text);
}

void PackedElements::begin(std::string_view name)
{
    // Reading an element from events can overwrite the names that the reader knows, so the next
    // record has to bring its own.
    namesDue = true;
    add(kindBegin, name);
}

void PackedElements::attribute(std::string_view bareName, std::string_view value)
{
    // An attribute takes two events, the name and then the value, which takeElement reads as a
    // pair.
    add(kindAttribute, bareName);
    add(kindAttribute, value);
}

void PackedElements::emptyObject() { add(kindEmptyObject, {}); }

void PackedElements::end(std::string_view content, bool binary) { add(binary ? kindBinaryEnd : kindEnd, content); }

std::string_view PackedElements::Reader::nextText()
{
    uint32_t length;
    memcpy(&length, at, sizeof(length));
    const std::string_view text(reinterpret_cast<const char *>(at) + sizeof(length), length);
    at += sizeof(length) + length;
    return text;
}

PackedElements::Reader::Event PackedElements::Reader::next()
{
    const Kind kind = Kind(*at++);
    return {kind, nextText()};
}

const std::vector<NamedText> *PackedElements::Reader::takeRecord()
{
    // A record without names before it uses those still in `children`, so only its texts are
    // replaced below.
    sameNames = *at == kindRecord;
    if (*at == kindNames) {
        uint32_t count;
        memcpy(&count, ++at, sizeof(count));
        at += sizeof(count);
        children.resize(count);
        for (NamedText &child : children)
            child.name = nextText();
    }
    if (*at != kindRecord)
        return takeEvents() ? &children : nullptr;
    ++at;
    for (NamedText &child : children)
        child.text = nextText();
    return &children;
}

bool PackedElements::Reader::takeEvents()
{
    // Accepts a begin, pairs of begin and end, and an end without content. A child with an
    // attribute, an element or binary content has something else after its begin; then `at` goes
    // back to the start. Names overwritten until then do not matter to later records, because
    // begin made the writer repeat them.
    const byte *const start = at;
    size_t count = 0;
    sameNames = true;
    next();
    for (Event child = next(); child.kind != kindEnd || !child.text.empty(); child = next()) {
        const Event end = child.kind == kindBegin ? next() : child;
        if (child.kind != kindBegin || end.kind != kindEnd) {
            at = start;
            return false;
        }
        if (count == children.size())
            children.emplace_back();
        NamedText &known = children[count++];
        sameNames = sameNames && known.name == child.text;
        known = {child.text, end.text};
    }
    // Two children after a record with three do not have the same names, even if both agree.
    sameNames = sameNames && count == children.size();
    children.resize(count);
    return true;
}

PTree *PackedElements::Reader::takeElement(TreeBuilder &tree, unsigned flags)
{
    if (takeRecord()) {
        tree.begin(name);
        for (const NamedText &child : children) {
            tree.begin(child.name);
            tree.end(child.text, false, flags);
        }
        tree.end({}, false, flags);
        return tree.detachRoot();
    }
    unsigned depth = 0;
    do {
        const Event event = next();
        if (event.kind == kindBegin) {
            // The outermost element takes the common name instead of the text of its event.
            tree.begin(depth++ ? event.text : name);
        } else if (event.kind == kindAttribute) {
            tree.attribute(event.text, next().text);
        } else if (event.kind == kindEmptyObject) {
            tree.emptyObject();
        } else {
            // Back at zero, the outermost element has ended, and the loop stops before the next
            // one.
            --depth;
            tree.end(event.text, event.kind == kindBinaryEnd, flags);
        }
    } while (depth);
    return tree.detachRoot();
}
