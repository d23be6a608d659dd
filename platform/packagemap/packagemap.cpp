/*
 * Answers questions about one package from its property tree: environment values, the sub files of
 * superfiles, its own elements by id, and whether the tree is well formed. The constructor keeps
 * the tree and hashes its text. `CResolvedPackage` then calls `loadEnvironment` and, for each base
 * in turn, `mergeEnvironment`, so values of the package come before those of its bases, and those
 * of earlier bases before later ones. The lookups and checks after that are const and only read
 * this state.
 */
#include "platform/packagemap/packagemap.h"
#include "platform/core/misspelt.h"
#include "platform/core/optionvalue.h"
#include "platform/tree/xml.h"

namespace {

constexpr const char *controlPrefix = "control:"; // of environment values that are attributes of the package

class NameList final : public CInterfaceOf<ISimpleNameList>
{
public:
    unsigned count() const override { return names.length(); }
    const char *item(unsigned idx) const override { return idx < names.length() ? names.item(idx) : nullptr; }

    StringArray names;
};

// The second attribute counts only if the first is absent. An empty first attribute still wins, so
// a setting with an empty "@id" is skipped even if it has a "@name".
const char *firstAttribute(const IPropertyTree &element, const char *name, const char *otherwise)
{
    const char *value = element.queryAttribute(name);
    return value ? value : element.queryAttribute(otherwise);
}

using Names = std::initializer_list<std::string_view>;

/// Returns false if the attribute has a value that would be taken for "false".
bool checkFlag(const IPropertyTree &package, const char *attribute, const char *packageId, StringArray &err)
{
    const char *value = package.queryAttribute(attribute);
    int64_t flag;
    double real;
    // `parseOption` returns null if it accepts the value, and otherwise the text of what it
    // wanted. An absent attribute passes.
    const char *wanted = value ? parseOption(OptionType::Bool, value, flag, real) : nullptr;
    if (wanted)
        err.append(StringBuffer()
                       .appendFormat("Package '%s': %s should be %s, not '%s'", packageId, attribute + 1, wanted, value)
                       .text());
    return !wanted;
}

/// Returns false if the element has other elements or attributes, which would never be read.
bool checkNames(const IPropertyTree &parent, const Names &elements, const Names &attributes, const char *packageId,
                StringArray &err)
{
    bool ok = true;
    const auto check = [&](const char *kind, const char *written, const Names &names) {
        MeantName name(written);
        for (std::string_view known : names)
            name.compare(known);
        // This compares the text with its case, so "superfile" is reported although "SuperFile" is
        // known.
        if (std::find(names.begin(), names.end(), written) != names.end())
            return;
        StringBuffer text;
        text.appendFormat("Package '%s' contains an unknown %s '%s'", packageId, kind, written);
        if (*kind == 'a')
            text.appendFormat(" of %s", parent.queryName());
        if (const std::string meant(name.queryMeant()); !meant.empty())
            text.appendFormat("; did you mean '%s'?", meant.c_str());
        err.append(text.text());
        // The loops below go on after a failure, so one run reports all unknown names of the
        // element.
        ok = false;
    };
    for (const IPropertyTree &element : eachMatch(parent, "*"))
        check("element", element.queryName(), elements);
    Owned<IPTreeAttributeIterator> attribute(parent.getAttributes());
    // The `+ 1` skips the "@". Names with the control prefix are let through because
    // `loadEnvironment` takes them whatever follows the prefix.
    for (bool more = attribute->first(); more; more = attribute->next())
        if (const char *name = attribute->queryName() + 1; strncmp(name, controlPrefix, strlen(controlPrefix)) != 0)
            check("attribute", name, attributes);
    return ok;
}

bool hasId(const IPropertyTree &element)
{
    const char *id = element.queryAttribute("@id");
    return id && *id;
}

} // namespace

const char *skipForeignOrRemote(const char *name)
{
    // For "foreign::s1::a::b" the search starts after "foreign::", finds the "::" behind "s1" and
    // returns "a::b". Without a second "::" the whole name is returned. The result points into the
    // argument, so it lives only as long as that does.
    for (const char *prefix : {"foreign::", "remote::"}) {
        if (!beginsWithNoCase(name, prefix))
            continue;
        const char *end = strstr(name + strlen(prefix), "::");
        return end ? end + 2 : name;
    }
    return name;
}

CPackageNode::CPackageNode(const IPropertyTree *tree) : node(tree)
{
    if (!tree)
        return;
    StringBuffer xml;
    toXML(tree, xml, 0, ptw_oneLine);
    // Without a tree the hash stays 0. `addBase` later mixes the hash of each base into this one,
    // so the order of the bases matters too.
    hash = hashBytes64(xml.length(), xml.text(), 0);
}

void CPackageNode::loadEnvironment()
{
    if (!node)
        return;
    for (const IPropertyTree &setting : eachMatch(*node, "Environment")) {
        const char *name = firstAttribute(setting, "@id", "@name");
        const char *value = firstAttribute(setting, "@val", "@value");
        // An empty value is stored as well, and then keeps a base from supplying its own. If a
        // name occurs twice, the later element wins.
        if (name && *name && value)
            environment[name] = value;
    }
    // Attributes are read after the elements, so they replace an element's value of the same name.
    // The key keeps its "control:" prefix.
    Owned<IPTreeAttributeIterator> attributes(node->getAttributes());
    for (bool more = attributes->first(); more; more = attributes->next()) {
        const char *name = attributes->queryName() + 1;
        if (!strncmp(name, controlPrefix, strlen(controlPrefix)) || !strcmp(name, "enableFieldTranslation"))
            environment[name] = attributes->queryValue();
    }
}

void CPackageNode::mergeEnvironment(const CPackageNode *base)
{
    // A range insert leaves existing keys alone. The base must be resolved before this call, since
    // only then does its map include the values of its own bases.
    environment.insert(base->environment.begin(), base->environment.end());
}

ISimpleNameList *CPackageNode::resolveSuperFile(const char *name) const
{
    if (!node || !name || !*name)
        return nullptr;
    // The store is removed from both names before they are compared, so "foreign::s1::a" finds the
    // id "a".
    name = skipForeignOrRemote(name);
    for (const IPropertyTree &superFile : eachMatch(*node, "SuperFile")) {
        const char *id = superFile.queryAttribute("@id");
        if (!id || !equalNoCase(skipForeignOrRemote(id), name))
            continue;
        // The first match decides. A superfile without sub files gives an empty list, while null
        // means that this package does not define it. Bases are not asked.
        Owned<NameList> found(new NameList);
        for (const IPropertyTree &subFile : eachMatch(superFile, "SubFile")) {
            const char *value = subFile.queryAttribute("@value");
            found->names.append(value ? value : subFile.queryText(nullptr));
        }
        return found.detach();
    }
    return nullptr;
}

// Returns the first match in the order of the tree, which `validate` relies on to find duplicates.
// The element is borrowed from the tree.
IPropertyTree *CPackageNode::findOwn(const char *kind, const char *id) const
{
    if (node)
        for (IPropertyTree &element : eachMatch(*node, kind))
            if (const char *own = element.queryAttribute("@id"); own && equalNoCase(own, id))
                return &element;
    return nullptr;
}

const char *CPackageNode::queryEnv(const char *name) const
{
    // The name must not be null, because a `string_view` cannot be made from null. The result
    // points into the map and needs no release.
    auto found = environment.find(std::string_view(name));
    return found == environment.end() ? nullptr : found->second.c_str();
}

hash64_t CPackageNode::hashEnvironment() const
{
    hash64_t value = 0;
    // The map is sorted by name, so the order of loading does not change the hash. The zero bytes
    // keep the parts apart: without them, "ab" = "c" and "a" = "bc" would both be hashed as "abc".
    for (const auto &[name, text] : environment)
        for (const std::string *part : {&name, &text}) // with their zero bytes
            value = hashBytes64(part->size() + 1, part->c_str(), value);
    return value;
}

RecordTranslationMode CPackageNode::getEnableFieldTranslation() const
{
    // The prefixed name is asked first. The values of the bases are already merged here, so either
    // name may come from a base.
    const char *mode = queryEnv("control:enableFieldTranslation");
    if (!mode)
        mode = queryEnv("enableFieldTranslation");
    return mode ? getTranslationMode(mode, false) : getSysFieldTranslationEnabled();
}

// A compulsory package never resolves locally, even if "@resolveLocally" is set. Without a tree
// the answer is true.
bool CPackageNode::resolveLocally() const { return !node || (!isCompulsory() && node->readBool("@resolveLocally")); }

bool CPackageNode::validate(StringArray &warn, StringArray &err) const
{
    if (!node)
        return true;
    const char *packageId = hasId(*node) ? queryId() : "";
    StringBuffer text;
    bool ok = checkNames(*node, {"Base", "Environment", "File", "SuperFile", "att"},
                         {"id", "queries", "preload", "compulsory", "resolveLocally", "enableFieldTranslation"},
                         packageId, err);
    // `&=` still calls the check when `ok` is already false. With `&&` the first error would hide
    // the later ones.
    for (const char *flag : {"@preload", "@compulsory", "@resolveLocally"})
        ok &= checkFlag(*node, flag, packageId, err);
    for (const IPropertyTree &base : eachMatch(*node, "Base"))
        ok &= checkNames(base, {}, {"id"}, packageId, err);
    for (const IPropertyTree &setting : eachMatch(*node, "Environment"))
        ok &= checkNames(setting, {}, {"id", "name", "val", "value"}, packageId, err);
    for (const IPropertyTree &superFile : eachMatch(*node, "SuperFile")) {
        ok &= checkNames(superFile, {"SubFile", "MemIndex"}, {"id"}, packageId, err);
        for (const IPropertyTree &subFile : eachMatch(superFile, "SubFile"))
            ok &= checkNames(subFile, {}, {"value"}, packageId, err);
    }
    for (const char *kind : {"SuperFile", "File"}) {
        for (const IPropertyTree &file : eachMatch(*node, kind)) {
            text.clear();
            // This has to come before `findOwn`, which needs an id to compare.
            if (!hasId(file)) {
                text.appendFormat("Package '%s' contains %s element with no id attribute", packageId, kind);
                err.append(text.text());
                ok = false;
            } else if (findOwn(kind, file.queryAttribute("@id")) != &file) {
                // `findOwn` returns the first element with the id, so a different address means a
                // repeated one. With the ids "a" and "A", the second is reported, because case is
                // ignored.
                text.appendFormat("Package '%s' has the %s '%s' twice, but queries read only the first one. Put what "
                                  "both contain into one",
                                  packageId, kind, file.queryAttribute("@id"));
                err.append(text.text());
                ok = false;
            } else if (*kind == 'S' && !file.queryChildNamed("SubFile")) {
                // This is only a warning, so `ok` stays as it is.
                text.appendFormat("Package '%s' SuperFile '%s' has no sub files", packageId,
                                  file.queryAttribute("@id"));
                warn.append(text.text());
            }
        }
    }
    return ok;
}
