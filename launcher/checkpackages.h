#pragma once

// Checks whether engines can load a package map, before any of them tries.

#include "launcher/publishedqueries.h"
#include "platform/packagemap/packagemap.h"
#include "platform/packagemap/referencedfiles.h"
#include "platform/store/catalogue.h"
#include "platform/workunit/queryregistry.h"
#include "platform/workunit/workunit.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <set>
#include <string>
#include <vector>

class CheckedPackage : public CPackageNodeOf<IZorvPackage>
{
public:
    using CPackageNodeOf::CPackageNodeOf;
    RecordTranslationMode getSysFieldTranslationEnabled() const override { return RecordTranslationMode::None; }
    void checkPreload() override {} // the files need not be on this machine
};

/// Returns whether the package knows the file. Nodes ignore sub files that they do not find.
inline bool isKnownFile(const CheckedPackage &package, const char *name)
{
    if (!*name || package.resolveLocally() || package.defines("File", name) ||
        package.defines("SuperFile", skipForeignOrRemote(name)))
        return true;
    CDfsLogicalFileName logical;
    logical.set(name, false, true);
    return logical.isOsPath() || logical.namesOtherStore() || logical.namesRemoteStorage() ||
           Owned<IDistributedFile>(queryDistributedFileDirectory().lookup(logical, AccessMode::readRandom, true));
}

inline std::string normalizedName(const char *file) // null is allowed
{
    CDfsLogicalFileName logical;
    logical.set(file ? file : "", false, true);
    return logical.get();
}

/// Returns whether a package map defines a superfile of this name, which queries then read instead of the file. Throws
/// if a map names the file as a part of a superfile, because queries would continue without its rows.
inline bool isReplacedByMap(const char *file)
{
    Owned<IRemoteConnection> maps(querySDS().connect("PackageMaps", 0, StoreModeNone, storeTimeoutMs));
    const std::string name = normalizedName(file);
    bool isReplaced = false;
    if (!maps)
        return false;
    for (const IPropertyTree &map : eachMatch(maps->queryTree(), "PackageMap")) {
        for (const IPropertyTree &member : eachMatch(map, "//SubFile"))
            if (normalizedName(member.queryAttribute("@value")) == name)
                throwErrorf(MSGAUD_user, errorPackageId,
                            "%s is not removed, because the package map %s names it. First publish the map without "
                            "this file",
                            file, map.queryAttribute("@id"));
        for (const IPropertyTree &superFile : eachMatch(map, "//SuperFile"))
            isReplaced |= normalizedName(superFile.queryAttribute("@id")) == name;
    }
    return isReplaced;
}

/// Refuses to remove a file that a query reads, because the query could not be loaded after the next start of a node.
inline void checkIsUnused(const char *file)
{
    if (isReplacedByMap(file))
        return;
    const std::string name = normalizedName(file);
    forEachPublishedQuery([&](const char *, const char *query, const IConstWorkUnit &workunit) {
        Owned<IReferencedFileList> files(createReferencedFileList());
        files->gatherFromQuery(workunit, nullptr);
        for (unsigned i = 0; i < files->count(); ++i)
            if (normalizedName(files->item(i).queryName()) == name)
                throwErrorf(MSGAUD_user, errorPackageId,
                            "%s is not removed, because the query %s reads it. First remove the query", file, query);
    });
}

/// Returns the first of these libraries without which the query cannot run, or null.
inline const std::string *findCalled(const IConstWorkUnit &query, const std::vector<std::string> &libraries)
{
    const std::string *found = nullptr;
    forEachActivity(&query, [&](const IPropertyTree &node) {
        const char *called = node.queryText("att[@name='libname']/@value");
        if (called && node.readBool("hint[@name='required']/@value", true))
            for (const std::string &library : libraries)
                if (!found && equalNoCase(called, library.c_str()))
                    found = &library;
    });
    return found;
}

/// Refuses to remove libraries that other queries call, because these could not be loaded after that. Queries of other
/// query sets call them if no other set has a library of that name.
inline void checkAreNotCalled(const char *querySet, const std::vector<std::string> &removed)
{
    Owned<IRemoteConnection> all(querySDS().connect("QuerySets", 0, StoreModeNone, storeTimeoutMs));
    if (!all)
        return;
    std::vector<std::string> onlyHere = removed;
    for (const IPropertyTree &set : eachMatch(all->queryTree(), "QuerySet"))
        if (const char *other = set.queryAttribute("@id"); strcmp(other, querySet) != 0)
            std::erase_if(onlyHere, [&](const std::string &library) {
                return bool(Owned<IPropertyTree>(resolveQueryAlias(other, library.c_str())));
            });
    forEachPublishedQuery([&](const std::string &set, const char *id, const IConstWorkUnit &workunit) {
        const bool isOwn = set == querySet;
        const bool isRemoved = isOwn && std::any_of(removed.begin(), removed.end(), [&](const std::string &one) {
                                   return equalNoCase(one.c_str(), id);
                               });
        const std::string *called = isRemoved ? nullptr : findCalled(workunit, isOwn ? removed : onlyHere);
        if (called)
            throwErrorf(MSGAUD_user, errorPackageId,
                        "%s is not removed, because the query %s calls it. First remove the query", called->c_str(),
                        isOwn ? id : (set + "/" + id).c_str());
    });
}

inline void checkSubFiles(const CheckedPackage &package, StringArray &errors)
{
    for (const IPropertyTree &superFile : eachMatch(package.queryTree(), "SuperFile")) {
        const char *id = superFile.queryAttribute("@id");
        Owned<ISimpleNameList> names(package.resolveSuperFile(id));
        std::set<std::string> seen;
        for (unsigned i = 0; names && i < names->count(); ++i) {
            const char *name = names->item(i) ? names->item(i) : "";
            name += *name == '~';
            StringBuffer error;
            if (id && equalNoCase(name, id))
                error.appendFormat("the superfile %s contains itself", id);
            else if (!isKnownFile(package, name))
                error.appendFormat("there is no file %s, but the superfile %s names it", name, id);
            if (!error.isEmpty())
                errors.append(error.text());
            else if (!seen.insert(name).second)
                fprintf(stderr, "Note: the superfile %s names the file %s twice, so queries find its rows twice\n", id,
                        name);
        }
    }
}

/// Notes a package that no query uses. It may be meant for queries that are published later.
inline void noteUnusedPackage(const IPropertyTree &map, const char *id)
{
    const IPropertyTree *package = map.findChild("Package", "@id", id);
    const char *queries = package ? package->queryAttribute("@queries") : nullptr;
    if (queries && *queries)
        fprintf(stderr,
                "Note: no query uses the package %s. Its queries=\"%s\" has to be one pattern, such as \"price*\". "
                "Each query uses the first package whose pattern matches its name\n",
                id, queries);
    else
        fprintf(stderr, "Note: no query uses the package %s\n", id);
}

/// Throws if something is wrong. Writes possible mistakes to standard error. Adds the queries without a package.
inline void checkPackageMap(const IPropertyTree &tree, const char *file, const char *querySet, const char *id,
                            StringArray &unmatchedQueries)
{
    Owned<CPackageMapOf<CheckedPackage, CheckedPackage>> map(
        new CPackageMapOf<CheckedPackage, CheckedPackage>(id, querySet, true));
    map->load(&tree);
    StringArray all, none, warnings, errors, unusedPackages, unmatchedFiles;
    const bool hasQueries = bool(Owned<IPropertyTree>(getQueryRegistry(querySet)));
    for (const IPropertyTree &element : eachMatch(tree, "//Package")) {
        const CheckedPackage *package = map->queryResolvedPackage(element.queryAttribute("@id"));
        if (!package)
            continue;
        if (package->queryTree() != &element) {
            fprintf(stderr, "Note: the package %s is there twice. Only the last one counts\n", package->queryId());
            continue;
        }
        checkSubFiles(*package, errors);
        if (!hasQueries)
            package->validate(warnings, errors);
    }
    const bool isSound = !hasQueries || map->validate(all, none, warnings, errors, unmatchedQueries, unusedPackages,
                                                      unmatchedFiles, true);
    for (unsigned i = 0; i < warnings.length(); ++i)
        fprintf(stderr, "Note: %s\n", warnings.item(i));
    for (unsigned i = 0; i < unusedPackages.length(); ++i)
        noteUnusedPackage(tree, unusedPackages.item(i));
    if (isSound && !errors.length())
        return;
    StringBuffer text;
    for (unsigned i = 0; i < errors.length(); ++i)
        text.append(i ? "; " : "").append(errors.item(i));
    throwErrorf(MSGAUD_user, errorPackageId, "%s is not published: %s", file, text.text());
}
