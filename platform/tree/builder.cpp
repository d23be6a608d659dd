/*
 * Turns begin, attribute and end calls into finished elements. An open element keeps offsets into
 * shared stacks of names, attributes and children; end() builds the element from what lies above
 * those offsets and then cuts the stacks back. Rows that repeat a name can go to a packed list of
 * their parent instead, and until such a row ends, further calls are passed on to that list.
 */
#include "platform/tree/builder.h"

TreeBuilder::~TreeBuilder()
{
    for (size_t i = 0; i < childCount; ++i)
        children[i]->Release();
}

/// Returns whether the next child should be packed. A few children are better as elements. So is a second list of rows,
/// because an element can only have one packed list.
bool TreeBuilder::isToPack(std::string_view name) const
{
    constexpr size_t few = 4;
    const Open &parent = open.back();
    const size_t before = childCount - parent.children;
    // After four children named "row", the fifth is packed and packedAt is 4. If another element
    // follows the packed rows, `before` becomes 5, and later rows are elements again.
    if (parent.packed)
        return before == parent.packedAt && name == parent.packed->queryName();
    return before >= few && children[childCount - 1]->nameView() == name;
}

PackedElements &TreeBuilder::openPack(std::string_view name)
{
    Open &parent = open.back();
    if (!parent.packed) {
        parent.packed.take(new PackedElements(name));
        parent.packedAt = childCount - parent.children;
    }
    return *parent.packed;
}

void TreeBuilder::begin(std::string_view name)
{
    // Inside a packed row, nested elements go to the same list, whatever their names are.
    if (openPacked || packs(name)) {
        openPack(name).begin(openPacked ? name : std::string_view()); // a long list does not repeat its name
        ++openPacked;
        return;
    }
    open.push_back({names.size(), attributes.size(), childCount, 0, 0, {}});
    names.append(name);
}

void TreeBuilder::attribute(std::string_view bareName, std::string_view value)
{
    if (openPacked)
        return open.back().packed->attribute(bareName, value);
    Attribute::append(attributes, bareName, value);
    ++open.back().attributeCount;
}

void TreeBuilder::emptyObject()
{
    if (openPacked)
        open.back().packed->emptyObject();
    else
        open.back().isEmptyObject = true;
}

void TreeBuilder::end(std::string_view content, bool binary, unsigned flags)
{
    if (openPacked) {
        --openPacked;
        return open.back().packed->end(content, binary);
    }
    const Open element = std::move(open.back());
    const ElementParts parts{
        .name = std::string_view(names).substr(element.name),
        .attributes = std::string_view(attributes).substr(element.attributes),
        .attributeCount = element.attributeCount,
        .content = content,
        .binary = binary,
        .children = {children.data() + element.children, childCount - element.children},
        .packed = element.packed.get(),
        .packedAt = element.packedAt,
        .isEmptyObject = element.isEmptyObject,
    };

    childCount = element.children; // the new element owns these children, even if its creation fails
    PTree *made = PTree::create(parts, flags, &room);
    if (childCount == children.size())
        children.push_back(made);
    else
        children[childCount] = made;
    ++childCount;
    open.pop_back();
    // The views in `parts` point into these strings, so they are cut only after the creation.
    names.resize(element.name);
    attributes.resize(element.attributes);
}

PTree *TreeBuilder::detachRoot()
{
    if (childCount == 0)
        return nullptr;
    // Lowering the count passes the reference to the caller; the destructor no longer releases it.
    return children[--childCount];
}
