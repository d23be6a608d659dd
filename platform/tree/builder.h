#pragma once

#include "platform/tree/element.h"
#include "platform/tree/packed.h"

#include <string>
#include <vector>

// Builds a tree from its elements in document order. Each element becomes one block of memory when it ends. Until then
// its parts are on stacks, with the innermost open element at the top.
class TreeBuilder
{
public:
    explicit TreeBuilder(bool packsRows = false) : packsRows(packsRows)
    {
        open.reserve(8); // few trees are deeper
    }
    TreeBuilder(const TreeBuilder &) = delete;
    TreeBuilder &operator=(const TreeBuilder &) = delete;
    ~TreeBuilder();

    void begin(std::string_view name);
    /// Adds to the innermost open element, at any time.
    void attribute(std::string_view bareName, std::string_view value);
    void emptyObject(); // the innermost open element was an empty JSON object
    void end(std::string_view content, bool binary, unsigned flags);

    /// Returns whether the next child would stay packed if it has this name. Such a child may be added as a record.
    bool packs(std::string_view name) const { return packsRows && !openPacked && !open.empty() && isToPack(name); }
    void addRecord(std::string_view name, std::span<const NamedText> children, bool sameNames)
    {
        openPack(name).addRecord(children, sameNames);
    }

    PTree *detachRoot(); // returns null if there was no element

private:
    struct Open
    {
        size_t name;
        size_t attributes;
        size_t children;
        unsigned attributeCount;
        size_t packedAt; // how many children come before the packed ones
        Owned<PackedElements> packed;
        bool isEmptyObject = false;
    };

    bool isToPack(std::string_view name) const;
    PackedElements &openPack(std::string_view name);

    const bool packsRows;
    unsigned openPacked = 0; // how many elements are open among the packed children of the innermost other open element
    ElementRoom room;
    std::vector<Open> open;
    std::string names;
    std::string attributes;
    std::vector<PTree *> children; // the first `childCount` are references that the builder owns
    size_t childCount = 0;
};
