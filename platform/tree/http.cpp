#include "platform/tree/element.h"
#include "platform/tree/json.h"

// Creates trees for requests whose query name, and possibly values, are in the URL. Names in a URL are never parsed as
// paths.

IPropertyTree *createPTreeFromHttpParameters(const char *rootName, const NameValueSet &parameters, bool skipSettings,
                                             unsigned flags)
{
    // A form can have any number of names. Adding the attributes one by one would take quadratic time.
    std::string attributes;
    unsigned attributeCount = 0;
    struct Children : std::vector<PTree *>
    {
        ~Children()
        {
            for (PTree *child : *this)
                child->Release();
        }
    } children;
    children.reserve(parameters.count());
    ElementRoom room; // reports its memory to the TreeMemoryWatch
    parameters.forEach([&](std::string_view name, std::string_view value) {
        if (name.empty() || (skipSettings && name[0] == '.'))
            return;
        if (name[0] == '@' && name.size() > 1) {
            Attribute::append(attributes, name.substr(1), value);
            ++attributeCount;
            return;
        }
        children.push_back(PTree::create({.name = name, .content = value}, flags, &room));
    });
    // The new root takes over the references, even if its creation fails.
    const std::vector<PTree *> given = std::move(children);
    return PTree::create(
        {.name = rootName, .attributes = attributes, .attributeCount = attributeCount, .children = given}, flags);
}

IPropertyTree *createPTreeFromHttpPath(const StringArray &nodes, IPropertyTree *taken, unsigned flags)
{
    Owned<IPropertyTree> content(taken);
    Owned<IPropertyTree> root(createPTree(nodes.length() ? nodes.item(0) : "", flags));
    if (!content)
        return root.detach();

    StringBuffer name;
    for (unsigned i = 1; i < nodes.length() && name.isEmpty(); ++i)
        if (const char *node = nodes.item(i); node && strncmp(node, "input(", 6) == 0)
            checkParseUrlPathNodeValue(node, "input", name);

    const PTree &from = *PTree::of(content.get());
    if (name.isEmpty() && from.nameView() == "__object__") {
        from.forEachAttribute(
            [&root](const Attribute &attribute) { root->setAttribute(attribute.name(), attribute.value()); });
        from.forEachChild([&root](PTree &child) {
            root->addChild(nullptr, linked(&child));
            return false;
        });
        return root.detach();
    }
    if (!name.isEmpty())
        content->rename(name.text());
    root->addChild(nullptr, content.detach());
    return root.detach();
}
