#include "platform/tree/packed.h"
#include "platform/tree/builder.h"

#include <cstring>

void PackedElements::add(Kind kind, std::string_view text)
{
    const auto length = uint32_t(text.size());
    auto *to = static_cast<byte *>(events.reserve(sizeof(kind) + sizeof(length) + text.size()));
    *to = kind;
    memcpy(to + sizeof(kind), &length, sizeof(length));
    memcpy(to + sizeof(kind) + sizeof(length), text.data(), text.size());
}

void PackedElements::begin(std::string_view name) { add(kindBegin, name); }

void PackedElements::attribute(std::string_view bareName, std::string_view value)
{
    add(kindAttribute, bareName);
    add(kindAttribute, value);
}

void PackedElements::end(std::string_view content, bool binary) { add(binary ? kindBinaryEnd : kindEnd, content); }

PackedElements::Reader::Event PackedElements::Reader::next()
{
    uint32_t length;
    const Kind kind = Kind(*at);
    memcpy(&length, at + sizeof(kind), sizeof(length));
    at += sizeof(kind) + sizeof(length);
    const std::string_view text(reinterpret_cast<const char *>(at), length);
    at += length;
    return {kind, text};
}

bool PackedElements::Reader::takeRecord(std::string_view &name, std::vector<Field> &fields)
{
    const byte *const start = at;
    fields.clear();
    name = next().text;
    for (;;) {
        const Event field = next();
        if (field.kind == kindEnd && field.text.empty())
            return true;
        const Event end = field.kind == kindBegin ? next() : field;
        if (field.kind != kindBegin || end.kind != kindEnd) {
            at = start;
            return false;
        }
        fields.push_back({field.text, end.text});
    }
}

PTree *PackedElements::Reader::takeElement(TreeBuilder &tree, unsigned flags)
{
    unsigned depth = 0;
    do {
        const Event event = next();
        if (event.kind == kindBegin) {
            ++depth;
            tree.begin(event.text);
        } else if (event.kind == kindAttribute) {
            tree.attribute(event.text, next().text);
        } else {
            --depth;
            tree.end(event.text, event.kind == kindBinaryEnd, flags);
        }
    } while (depth);
    return tree.detachRoot();
}
