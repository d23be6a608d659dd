#pragma once

#include "platform/core/buffer.h"
#include "platform/core/refcount.h"
#include "platform/tree/tree.h"

#include <string_view>
#include <vector>

class PTree;
class TreeBuilder;

/// For readers of XML and JSON: many elements "Row" side by side stay packed until somebody asks for one.
constexpr PTreeReaderOptions ptr_packRows = PTreeReaderOptions(0x800);

/// Elements as a reader found them, one behind another. Most rows of a large request are read once, from first to last:
/// this takes a fraction of the time and memory that a tree of them needs. Never changed once its reader is through.
class PackedElements final : public CInterface
{
public:
    void begin(std::string_view name);
    void attribute(std::string_view bareName, std::string_view value);
    void end(std::string_view content, bool binary);

    class Reader;

private:
    enum Kind : uint8_t
    {
        kindBegin,
        kindAttribute,
        kindEnd,
        kindBinaryEnd
    };
    void add(Kind kind, std::string_view text);

    MemoryBuffer events; // each: its kind, u32 length and the text
};

/// Goes over them once. The views last as long as they do.
class PackedElements::Reader
{
public:
    struct Field
    {
        std::string_view name, text;
    };

    explicit Reader(const PackedElements &elements)
        : at(elements.events.toByteArray()), last(at + elements.events.length())
    {
    }
    bool atEnd() const { return at == last; }
    /// The next element, when all it has are children that have nothing but a text. Else false, and it is still next.
    bool takeRecord(std::string_view &name, std::vector<Field> &fields);
    PTree *takeElement(TreeBuilder &tree, unsigned flags); // a new reference, made by an empty builder

private:
    struct Event
    {
        Kind kind;
        std::string_view text;
    };
    Event next();

    const byte *at, *const last;
};
