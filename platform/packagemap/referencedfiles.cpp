/*
 * Lists the files that the activity graphs of a query read, and notes for each one whether it is
 * required and whether the package defines it. `gatherFromQuery` walks the nodes of the graphs,
 * `addNode` picks those that read files, and `addFile` normalises the name and merges repeated
 * uses into one entry. The list is not cleared between calls, so several queries can be gathered
 * into it.
 */
#include "platform/packagemap/referencedfiles.h"
#include "platform/loader/filenames.h"
#include "platform/packagemap/packagemap.h"
#include "platform/workunit/workunit.h"

namespace {

class ReferencedFile final : public CInterfaceOf<IReferencedFile>
{
public:
    ReferencedFile(const char *name, unsigned flags, const char *packageId)
        : name(name), flags(flags), packageId(packageId)
    {
    }
    const char *queryName() const override { return name.get(); }
    unsigned getFlags() const override { return flags; }
    const char *queryPackageId() const override { return packageId.get(); }
    // Flags are only added, so a file that was once required stays required.
    void addFlags(unsigned more) { flags |= more; }

private:
    StringAttr name;
    unsigned flags;
    StringAttr packageId;
};

/// The attributes of a node in a graph.
class NodeAttributes
{
public:
    explicit NodeAttributes(const IPropertyTree &node) : node(node) {}

    const char *query(const char *name) const
    {
        const IPropertyTree *found = node.findChild("att", "@name", name);
        return found ? found->queryAttribute("@value") : nullptr;
    }
    // Tells an attribute without a value from a missing one; `query` returns null for both.
    bool has(const char *name) const { return node.findChild("att", "@name", name) != nullptr; }
    bool isTrue(const char *name) const
    {
        const IPropertyTree *found = node.findChild("att", "@name", name);
        return found && found->readBool("@value");
    }

private:
    // Borrowed, so this object must not outlive the tree of the graph.
    const IPropertyTree &node;
};

class ReferencedFileList final : public CInterfaceOf<IReferencedFileList>
{
public:
    bool gatherFromQuery(const IConstWorkUnit &wu, const IZorvPackageMap &map, const char *queryId) override
    {
        // If no package matches, the files are still gathered, but without package flags, and the
        // result is false.
        return gatherFromQuery(wu, map.matchPackage(queryId));
    }
    bool gatherFromQuery(const IConstWorkUnit &wu, const IZorvPackage *package) override
    {
        for (unsigned i = 0; i < wu.numGraphs(GraphTypeActivities); i++) {
            Owned<IWorkUnitGraph> graph(wu.getGraph(i, GraphTypeActivities));
            Owned<IPropertyTree> tree(graph->getTree(false));
            // "//node" matches at any depth, so nodes inside subgraphs are found too.
            for (const IPropertyTree &node : eachMatch(tree.get(), "//node"))
                addNode(NodeAttributes(node), wu, package);
        }
        // The result tells whether the package is compulsory, not whether files were found.
        return package && package->isCompulsory();
    }
    unsigned count() const override { return files.length(); }
    const IReferencedFile &item(unsigned idx) const override { return *files.item(idx); }

private:
    void addNode(const NodeAttributes &node, const IConstWorkUnit &wu, const IZorvPackage *package)
    {
        const char *kind = node.query("_kind");
        if (!kind || !readsFiles(VundActivityKind(atoi(kind))))
            return;
        // The mere presence of the attribute excludes the name, whatever its value. File and index
        // are tested separately, because one node can add both.
        if (!node.has("_file_dynamic"))
            addFile(node.query("_fileName"), node.isTrue("_isOpt"), wu, package);
        if (!node.has("_indexFile_dynamic"))
            addFile(node.query("_indexFileName"), node.isTrue("_isIndexOpt"), wu, package);
    }
    void addFile(const char *given, bool optional, const IConstWorkUnit &wu, const IZorvPackage *package)
    {
        if (!given || !*given)
            return;
        StringBuffer expanded;
        expandLogicalFilename(expanded, given, &wu, false, true);
        const char *name = skipForeignOrRemote(expanded.text());
        // The name can be empty here although `given` was not: "foreign::s1::" leaves nothing
        // after the store.
        if (!*name)
            return;
        unsigned required = optional ? 0u : RefFileCompulsory;
        if (ReferencedFile *known = byName.getValue(name)) {
            // If one node reads the file as optional and another as required, it ends up required
            // in either order, since adding 0 changes nothing.
            known->addFlags(required);
            return;
        }
        unsigned defined = findInPackage(name, package);
        // `package` is not null here, because `findInPackage` sets `RefFileSuper` only for a
        // package it could ask.
        const char *packageId = defined & RefFileSuper ? package->locateSuperFile(name) : nullptr;
        Owned<ReferencedFile> file(new ReferencedFile(name, required | defined, packageId));
        // This must come before `detach`, which hands the reference to `files` and leaves `file`
        // empty.
        byName.setValue(name, file.get());
        files.append(file.detach());
    }
    static unsigned findInPackage(const char *name, const IZorvPackage *package)
    {
        // A cast across from the interface to the node class. It gives null for a null package and
        // for one that is not a `CPackageNode`.
        auto *node = dynamic_cast<const CPackageNode *>(package);
        if (!node)
            return 0;
        // `defines` also searches the bases. A name defined both as a superfile and as a file
        // counts as a superfile.
        if (node->defines("SuperFile", name))
            return RefFileInPackage | RefFileSuper;
        return node->defines("File", name) ? RefFileInPackage : 0u;
    }

    IArrayOf<ReferencedFile> files;
    CopyMapStringToMyClass<ReferencedFile> byName{true};
};

} // namespace

IReferencedFileList *createReferencedFileList() { return new ReferencedFileList; }
