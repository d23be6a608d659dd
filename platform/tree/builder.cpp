#include "platform/tree/builder.h"

TreeBuilder::~TreeBuilder()
{
    for (size_t i = 0; i < childCount; ++i)
        children[i]->Release();
}

/// Few rows are better off as elements.
bool TreeBuilder::isRowToPack(std::string_view name) const
{
    constexpr size_t fewRows = 64;
    return packsRows && !open.empty() && childCount - open.back().children >= fewRows && sameName(name, "Row", true);
}

void TreeBuilder::begin(std::string_view name)
{
    if (!packed && isRowToPack(name))
        packed.take(new PackedElements);
    if (packed) {
        ++openPacked;
        return packed->begin(name);
    }
    open.push_back({names.size(), attributes.size(), childCount, 0});
    names.append(name);
}

void TreeBuilder::attribute(std::string_view bareName, std::string_view value)
{
    if (openPacked)
        return packed->attribute(bareName, value);
    size_t at = attributes.size();
    attributes.resize(at + Attribute::sizeFor(bareName.size() + 1, value.size()));
    Attribute::fill(attributes.data() + at, bareName, value);
    ++open.back().attributeCount;
}

void TreeBuilder::end(std::string_view content, bool binary, unsigned flags)
{
    if (openPacked) {
        --openPacked;
        return packed->end(content, binary);
    }
    Open element = open.back();
    ElementParts parts;
    parts.name = std::string_view(names).substr(element.name);
    parts.attributes = std::string_view(attributes).substr(element.attributes);
    parts.attributeCount = element.attributeCount;
    parts.content = content;
    parts.binary = binary;
    parts.children = {children.data() + element.children, childCount - element.children};
    const Owned<PackedElements> last = std::move(packed);
    parts.packed = last.get();

    childCount = element.children; // the new element owns them, even when it fails
    PTree *made = PTree::create(parts, flags, &room);
    if (childCount == children.size())
        children.push_back(made);
    else
        children[childCount] = made;
    ++childCount;
    open.pop_back();
    names.resize(element.name);
    attributes.resize(element.attributes);
}

PTree *TreeBuilder::detachRoot()
{
    if (childCount == 0)
        return nullptr;
    return children[--childCount];
}
