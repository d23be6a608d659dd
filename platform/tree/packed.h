#pragma once

#include "platform/core/buffer.h"
#include "platform/core/refcount.h"
#include "platform/tree/tree.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

class PTree;
class TreeBuilder;

/// For readers of XML and JSON: many elements of one name side by side stay packed until somebody asks for one.
constexpr PTreeReaderOptions ptr_packRows = PTreeReaderOptions(0x800);

struct NamedText
{
    std::string_view name, text;
};

/// Elements of one name as a reader found them, one behind another. Most rows of a large request are read once, from
/// first to last: this takes a fraction of the time and memory that a tree of them needs. Never changed once its reader
/// is through.
class PackedElements final : public CInterface
{
public:
    explicit PackedElements(std::string_view name) : name(name) {}
    std::string_view queryName() const { return name; }

    /// An element that has nothing but these children, each with nothing but a text. `sameNames`: as those of the one
    /// before.
    void addRecord(std::span<const NamedText> children, bool sameNames);
    void begin(std::string_view name);
    void attribute(std::string_view bareName, std::string_view value);
    void emptyObject();
    void end(std::string_view content, bool binary);

    class Reader;

private:
    enum Kind : uint8_t
    {
        kindBegin,
        kindAttribute,
        kindEmptyObject, // the element that ends next
        kindEnd,
        kindBinaryEnd,
        kindNames, // of the children of the records that follow, u32 count behind it
        kindRecord // their texts behind it, each with its u32 length
    };
    void add(Kind kind, std::string_view text);

    const std::string name;
    MemoryBuffer events; // most: the kind, u32 length and the text
    bool namesDue = true;
};

/// Goes over them once. The views last as long as they do.
class PackedElements::Reader
{
public:
    explicit Reader(const PackedElements &elements)
        : name(elements.name), at(elements.events.toByteArray()), last(at + elements.events.length())
    {
    }
    bool atEnd() const { return at == last; }
    /// The next element, when all it has are children that have nothing but a text. Else null, and it is still next.
    const std::vector<NamedText> *takeRecord();
    bool hasSameNames() const { return sameNames; }        // the latest record as the one before it
    PTree *takeElement(TreeBuilder &tree, unsigned flags); // a new reference, made by an empty builder

private:
    struct Event
    {
        Kind kind;
        std::string_view text;
    };
    Event next();
    std::string_view nextText();
    bool takeEvents();

    const std::string_view name;
    const byte *at, *const last;
    std::vector<NamedText> children; // of the latest record
    bool sameNames = false;
};
