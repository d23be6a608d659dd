#include "platform/tree/builder.h"
#include "platform/tree/json.h"

// Trees of requests whose query, and perhaps values, stand in a URL. Its names are names: none is parsed as a path.

IPropertyTree *createPTreeFromHttpParameters(const char *rootName, const NameValueSet &parameters, bool skipSettings,
                                             unsigned flags)
{
    TreeBuilder tree; // a form may bring any number of names: written one by one, attributes would take quadratic time
    tree.begin(rootName);
    parameters.forEach([&](const char *name, const char *value) {
        if (!*name || (skipSettings && name[0] == '.'))
            return;
        if (name[0] == '@' && name[1]) {
            tree.attribute(name + 1, value);
            return;
        }
        tree.begin(name);
        tree.end(value, false, flags);
    });
    tree.end({}, false, flags);
    return tree.detachRoot();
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
