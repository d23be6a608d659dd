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

/// Tells the readers of XML and JSON to keep successive elements with the same name packed until somebody requests one
/// of them.
constexpr PTreeReaderOptions ptr_packRows = PTreeReaderOptions(0x800);

struct NamedText
{
    std::string_view name, text;
};

/// Stores successive elements with the same name in the form in which a reader found them. Most rows of a large request
/// are read only once, from the first to the last. For that, this needs only a fraction of the time and the memory of a
/// tree. It never changes after its reader has finished.
class PackedElements final : public CInterface
{
public:
    explicit PackedElements(std::string_view name) : name(name) {}
    std::string_view queryName() const { return name; }

    /// Adds an element whose children have only a text, and which has nothing else. `sameNames` means that the children
    /// have the same names as those of the previous record.
    void addRecord(std::span<const NamedText> children, bool sameNames);
    void begin(std::string_view name); ///< for the outermost, the name is known
    void attribute(std::string_view bareName, std::string_view value);
    void emptyObject();
    void end(std::string_view content, bool binary);

    class Reader;

private:
    enum Kind : uint8_t
    {
        kindBegin,
        kindAttribute,
        kindEmptyObject, // the element that ends next is an empty object
        kindEnd,
        kindBinaryEnd,
        kindNames, // the names of the children in the following records, after their u32 number
        kindRecord // the texts of the children, each after its u32 length
    };
    void add(Kind kind, std::string_view text);
    byte *reserve(size_t length);

    const std::string name;
    MemoryBuffer events; // most consist of the kind, a u32 length and the text
    bool namesDue = true;
    unsigned noted = 0; // how much of its memory the thread's watch knows
};

/// Reads the elements once. The returned texts are valid as long as the packed elements exist.
class PackedElements::Reader
{
public:
    explicit Reader(const PackedElements &elements)
        : name(elements.name), at(elements.events.toByteArray()), last(at + elements.events.length())
    {
    }
    bool atEnd() const { return at == last; }
    /// Returns the next element if it has only children with a text. Otherwise returns null and does not move on.
    const std::vector<NamedText> *takeRecord();
    bool hasSameNames() const { return sameNames; } // whether the latest record has the same names as the one before
    PTree *takeElement(TreeBuilder &tree, unsigned flags); // returns a new reference; `tree` has to be empty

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
    std::vector<NamedText> children; // the children of the latest record
    bool sameNames = false;
};
