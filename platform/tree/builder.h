#pragma once

#include "platform/tree/element.h"
#include "platform/tree/packed.h"

#include <string>
#include <vector>

// Makes a tree from its elements in document order. Each element becomes one block when it ends, so what is known of
// the open ones waits on stacks: the innermost open element is always on top.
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
    void attribute(std::string_view bareName, std::string_view value); // of the innermost element, at any time
    void emptyObject();                                                // is what the innermost element came from
    void end(std::string_view content, bool binary, unsigned flags);

    /// Whether the next child, of this name, would stay packed. If so, it may be added as a record.
    bool packs(std::string_view name) const { return packsRows && !openPacked && !open.empty() && isToPack(name); }
    void addRecord(std::string_view name, std::span<const NamedText> children, bool sameNames)
    {
        openPack(name).addRecord(children, sameNames);
    }

    PTree *detachRoot(); // null: there was no element

private:
    struct Open
    {
        size_t name;
        size_t attributes;
        size_t children;
        unsigned attributeCount;
        size_t packedAt; // children before the packed ones
        Owned<PackedElements> packed;
        bool isEmptyObject = false;
    };

    bool isToPack(std::string_view name) const;
    PackedElements &openPack(std::string_view name);

    const bool packsRows;
    unsigned openPacked = 0; // elements among the packed children of the innermost one that is open outside of them
    ElementRoom room;
    std::vector<Open> open;
    std::string names;
    std::string attributes;
    std::vector<PTree *> children; // the first childCount are references held here
    size_t childCount = 0;
};
