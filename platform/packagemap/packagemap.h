#pragma once

// Package maps define which data the published queries use. A package names files and superfiles, and sets environment
// values. It may have base packages, which are asked for what the package does not define itself.

#include "platform/core/containers.h"
#include "platform/core/hash.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/runtime/translationmode.h"
#include "platform/tree/tree.h"

#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <strings.h>
#include <vector>

/// The sub files of a superfile.
class ISimpleNameList : public IInterface
{
public:
    virtual unsigned count() const = 0;
    virtual const char *item(unsigned idx) const = 0; // null: there are no more
};

class IZorvPackage : public IInterface
{
public:
    [[nodiscard]] virtual ISimpleNameList *
    resolveSuperFile(const char *name) const = 0; // a new reference; null: it is not defined here
    virtual bool hasSuperFile(const char *name) const = 0;
    virtual const char *locateSuperFile(const char *name) const = 0; // the id of the package that defines it, or null
    virtual const char *queryEnv(const char *name) const = 0;
    virtual hash64_t hashEnvironment() const { return queryHash(); } // of all that queryEnv returns
    virtual RecordTranslationMode getEnableFieldTranslation() const = 0;
    virtual bool isCompulsory() const = 0;
    virtual bool isPreload() const = 0;
    virtual const IPropertyTree *queryTree() const = 0;
    virtual hash64_t queryHash() const = 0;
    virtual const char *queryId() const = 0;
};

class IZorvPackageMap : public IInterface
{
public:
    virtual const IZorvPackage *queryPackage(const char *name) const = 0; // finds a package by its id; case is ignored
    // Finds the package that serves a query of this name.
    virtual const IZorvPackage *matchPackage(const char *name) const = 0;
    virtual const char *queryPackageId() const = 0;
    virtual bool isActive() const = 0;
    /// Checks the map against its query set. Returns true if there are no errors. If `queriesToCheck` is empty, all
    /// queries are checked.
    virtual bool validate(const StringArray &queriesToCheck, const StringArray &queriesToIgnore, StringArray &warn,
                          StringArray &err, StringArray &unmatchedQueries, StringArray &unusedPackages,
                          StringArray &unmatchedFiles, bool ignoreOptionalFiles) const = 0;
    /// Adds the files that a query uses. They are "File" elements if the catalogue finds them, and "SuperFile" elements
    /// with their sub files if the package defines them.
    virtual void gatherFileMappingForQuery(const char *queryname, IPropertyTree *fileInfo) const = 0;
    virtual const StringArray &getPartIds() const = 0;
};

enum PackageError : int
{
    errorPackageLoop = 0,
    errorNoQuerySet = 5200,
    errorPackageId = 5201,
    errorNoBasePackage = 5203,
    errorNoQuery = 5204
};

/// Returns the name after "foreign::STORE::" or "remote::STORAGE::", in upper or lower case. Other names are returned
/// unchanged.
const char *skipForeignOrRemote(const char *name);
inline hash64_t pkgHash64Data(size32_t len, const void *data, hash64_t seed) { return hashBytes64(len, data, seed); }

/// One package as its own tree defines it. Many threads can read it after its map was loaded.
class CPackageNode : public CInterface
{
public:
    explicit CPackageNode(const IPropertyTree *tree); // takes a reference; the tree may be null

    /// Reads the values of "Environment" elements ("@id" or "@name", "@val" or "@value"), and the attributes
    /// "@control:..." and "@enableFieldTranslation" of the tree.
    void loadEnvironment();
    void mergeEnvironment(const CPackageNode *base); // only adds values that this package does not have

    ISimpleNameList *resolveSuperFile(const char *name) const;
    const char *queryEnv(const char *name) const;
    hash64_t hashEnvironment() const;
    RecordTranslationMode getEnableFieldTranslation() const;
    bool isCompulsory() const { return node && node->readBool("@compulsory"); }
    bool isPreload() const { return node && node->readBool("@preload"); }
    const IPropertyTree *queryTree() const { return node.get(); }
    hash64_t queryHash() const { return hash; }
    const char *queryId() const { return node ? node->queryAttribute("@id") : nullptr; }

    /// Finds the element of this kind with this "@id", and returns the elements `path` below it. Case is ignored in the
    /// id. Looks in this package first, and then in its bases, depth first. Returns null if none has it.
    virtual IPTreeIterator *lookupElements(const char *kind, const char *id, const char *path) const = 0;
    /// Returns true if this package, or one of its direct or indirect bases, has an element of this kind with this
    /// "@id". Case is ignored in the id.
    virtual bool defines(const char *kind, const char *id) const { return findOwn(kind, id) != nullptr; }
    virtual bool resolveLocally() const;
    virtual RecordTranslationMode getSysFieldTranslationEnabled() const = 0; // used if the package does not say it
    virtual const CPackageNode *queryRootPackage() const { return nullptr; }
    virtual void checkPreload() = 0; // loads the files of packages with "@preload"
    virtual bool validate(StringArray &warn, StringArray &err) const;

protected:
    /// Returns the element of this kind with this "@id", or null. Case is ignored in the id.
    IPropertyTree *findOwn(const char *kind, const char *id) const;

    Linked<const IPropertyTree> node;
    std::map<std::string, std::string, std::less<>> environment;
    hash64_t hash = 0;
};

/// Joins a package with the interface I, which has to be IZorvPackage or derived from it.
template <class I> class CPackageNodeOf : public CPackageNode, public I
{
public:
    using CPackageNode::CPackageNode;
    COUNT_THROUGH(CPackageNode)

    ISimpleNameList *resolveSuperFile(const char *name) const override { return CPackageNode::resolveSuperFile(name); }
    const char *queryEnv(const char *name) const override { return CPackageNode::queryEnv(name); }
    hash64_t hashEnvironment() const override { return CPackageNode::hashEnvironment(); }
    RecordTranslationMode getEnableFieldTranslation() const override
    {
        return CPackageNode::getEnableFieldTranslation();
    }
    bool isCompulsory() const override { return CPackageNode::isCompulsory(); }
    bool isPreload() const override { return CPackageNode::isPreload(); }
    const IPropertyTree *queryTree() const override { return CPackageNode::queryTree(); }
    hash64_t queryHash() const override { return CPackageNode::queryHash(); }
    const char *queryId() const override { return CPackageNode::queryId(); }
};

enum BaseResolution
{
    basesUnresolved = 0,
    basesResolving = 1, // if this state is found again, a package is its own base
    basesResolved = 2
};

/// A package T together with its base packages. T has to be a CPackageNode and an IZorvPackage.
template <class T> class CResolvedPackage : public T
{
public:
    using T::T;

    /// To be called once, by the thread that builds the map. Without a map, this only reads the environment.
    void resolveBases(const IZorvPackageMap *packages) { resolve(packages, 0); }

    unsigned getBaseCount() const { return bases.length(); }
    const CResolvedPackage *getBaseNode(unsigned idx) const // null: there are no more
    {
        return idx < bases.length() ? bases.item(idx) : nullptr;
    }

    IPTreeIterator *lookupElements(const char *kind, const char *id, const char *path) const override
    {
        if (const IPropertyTree *found = this->findOwn(kind, id))
            return found->getMatches(path);
        for (const CResolvedPackage *base : bases)
            if (IPTreeIterator *found = base->lookupElements(kind, id, path))
                return found;
        return nullptr;
    }
    bool defines(const char *kind, const char *id) const override
    {
        return this->findOwn(kind, id) ||
               std::any_of(bases.begin(), bases.end(), [&](auto *base) { return base->defines(kind, id); });
    }
    /// Looks in this package and in its direct bases, but not in their bases.
    const char *locateSuperFile(const char *name) const override
    {
        if (!name || !*name)
            return nullptr;
        const char *id = skipForeignOrRemote(name);
        if (this->findOwn("SuperFile", id))
            return this->queryId();
        for (const CResolvedPackage *base : bases)
            if (base->findOwn("SuperFile", id))
                return base->queryId();
        return nullptr;
    }
    bool hasSuperFile(const char *name) const override { return locateSuperFile(name) != nullptr; }

private:
    static constexpr unsigned maxBaseDepth = 1000; // resolving and looking up are recursive

    void resolve(const IZorvPackageMap *packages, unsigned depth)
    {
        if (baseResolution == basesResolved)
            return;
        if (baseResolution == basesResolving || depth > maxBaseDepth)
            refuseBases();
        this->loadEnvironment();
        if (!packages)
            return;
        if (this->node) {
            baseResolution = basesResolving;
            for (const IPropertyTree &base : eachMatch(*this->node, "Base"))
                addBase(base.queryAttribute("@id"), *packages, depth);
        }
        this->checkPreload();
        baseResolution = basesResolved;
    }
    void addBase(const char *id, const IZorvPackageMap &packages, unsigned depth)
    {
        if (!id || !*id)
            throwError(errorPackageId, "PACKAGE_ERROR: base element missing id attribute");
        // The map returns constant packages, but this is the thread that is still building them.
        auto *base = const_cast<CResolvedPackage *>(dynamic_cast<const CResolvedPackage *>(packages.queryPackage(id)));
        if (!base)
            throwErrorf(errorNoBasePackage, "PACKAGE_ERROR: base package %s not found", id);
        base->resolve(&packages, depth + 1);
        height = std::max(height, base->height + 1);
        if (height > maxBaseDepth)
            refuseBases();
        bases.append(linked(base));
        hash64_t baseHash = base->queryHash();
        this->hash = pkgHash64Data(sizeof(baseHash), &baseHash, this->hash);
        this->mergeEnvironment(base);
    }

    [[noreturn]] static void refuseBases()
    {
        throwError(errorPackageLoop, "PACKAGE_ERROR: circular or invalid base package definition");
    }

    IArrayOf<CResolvedPackage> bases;
    unsigned height = 0; // length of the longest chain of bases
    BaseResolution baseResolution = basesUnresolved;
};

/// The data that the checks of a map read. All of it is borrowed.
struct PackageMapContent
{
    const IZorvPackageMap &map;
    const char *querySet; // may be null
    std::vector<const CPackageNode *> packages;
};
bool validatePackageMap(const PackageMapContent &content, const StringArray &queriesToCheck,
                        const StringArray &queriesToIgnore, StringArray &warn, StringArray &err,
                        StringArray &unmatchedQueries, StringArray &unusedPackages, StringArray &unmatchedFiles,
                        bool ignoreOptionalFiles);
void gatherFileMapping(const PackageMapContent &content, const char *queryname, IPropertyTree *fileInfo);

/// The packages of one map. Each is a CResolvedPackage<T>, and is returned as an I. One thread loads the map. After
/// that, any number of threads can read it.
template <class T, class I> class CPackageMapOf : public CInterfaceOf<IZorvPackageMap>
{
public:
    using Package = CResolvedPackage<T>;

    CPackageMapOf(const char *packageId, const char *querySet, bool active)
        : packageId(packageId), querySet(querySet), active(active)
    {
    }

    void load(const IPropertyTree *map)
    {
        compulsory = map->readBool("@compulsory");
        loadPackages(*map);
        for (const IPropertyTree &part : eachMatch(map, "Part")) {
            const char *id = part.queryAttribute("@id");
            if (id && *id)
                parts.append(id);
            loadPackages(part);
        }
        for (auto &[id, package] : packages)
            package->resolveBases(this);
    }

    const I *queryResolvedPackage(const char *name) const { return findPackage(name); }
    const I *matchResolvedPackage(const char *name) const
    {
        if (!name || !*name)
            return nullptr;
        if (const Package *exact = findPackage(name))
            return exact;
        if (const Package *unnumbered = findPackage(withoutNumber(name).c_str()))
            return unnumbered;
        for (unsigned i = 0; i < wildMatches.length(); i++)
            if (WildMatch(name, wildMatches.item(i), true))
                return findPackage(wildIds.item(i));
        return nullptr;
    }

    const IZorvPackage *queryPackage(const char *name) const override { return queryResolvedPackage(name); }
    const IZorvPackage *matchPackage(const char *name) const override { return matchResolvedPackage(name); }
    const char *queryPackageId() const override { return packageId.get(); }
    bool isActive() const override { return active; }
    bool isCompulsory() const { return compulsory; }
    bool validate(const StringArray &queriesToCheck, const StringArray &queriesToIgnore, StringArray &warn,
                  StringArray &err, StringArray &unmatchedQueries, StringArray &unusedPackages,
                  StringArray &unmatchedFiles, bool ignoreOptionalFiles) const override
    {
        return validatePackageMap(content(), queriesToCheck, queriesToIgnore, warn, err, unmatchedQueries,
                                  unusedPackages, unmatchedFiles, ignoreOptionalFiles);
    }
    void gatherFileMappingForQuery(const char *queryname, IPropertyTree *fileInfo) const override
    {
        gatherFileMapping(content(), queryname, fileInfo);
    }
    const StringArray &getPartIds() const override { return parts; }

private:
    struct IdOrder
    {
        using is_transparent = void;
        bool operator()(const std::string &a, const std::string &b) const { return (*this)(a, b.c_str()); }
        bool operator()(const std::string &a, const char *b) const { return strcasecmp(a.c_str(), b) < 0; }
        bool operator()(const char *a, const std::string &b) const { return strcasecmp(a, b.c_str()) < 0; }
    };

    void loadPackages(const IPropertyTree &parent)
    {
        for (const IPropertyTree &tree : eachMatch(parent, "Package")) {
            const char *id = tree.queryAttribute("@id");
            if (!id || !*id)
                throwError(errorPackageId, "Invalid package map - Package element missing id attribute");
            packages[id].take(new Package(&tree));
            const char *queries = tree.queryAttribute("@queries");
            if (queries && *queries) {
                wildMatches.append(queries);
                wildIds.append(id);
            }
        }
    }
    const Package *findPackage(const char *id) const
    {
        if (!id)
            return nullptr;
        auto found = packages.find(id);
        return found == packages.end() ? nullptr : found->second.get();
    }
    /// Removes the number, because the package "myquery" also serves "myquery.3".
    static std::string withoutNumber(const std::string &name)
    {
        size_t point = name.find_last_not_of("0123456789");
        return point != name.npos && point > 0 && name[point] == '.' ? name.substr(0, point) : name;
    }
    PackageMapContent content() const
    {
        PackageMapContent all{*this, querySet.get(), {}};
        for (auto &[id, package] : packages)
            all.packages.push_back(package.get());
        return all;
    }

    std::map<std::string, Owned<Package>, IdOrder> packages;
    StringAttr packageId, querySet;
    const bool active;
    bool compulsory = false;
    StringArray wildMatches, wildIds; // patterns of queries, and the package for each one at the same position
    StringArray parts;
};
