#pragma once

// Checks whether engines can load a package map, before any of them tries.

#include "platform/packagemap/packagemap.h"
#include "platform/store/catalogue.h"
#include "platform/workunit/queryregistry.h"

#include <cstdio>
#include <set>
#include <string>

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
    constexpr unsigned timeoutMs = 30000;
    return logical.isOsPath() || logical.namesOtherStore() || logical.namesRemoteStorage() ||
           Owned<IDistributedFile>(queryDistributedFileDirectory().lookup(logical, nullptr, AccessMode::readRandom,
                                                                          false, false, nullptr, true, timeoutMs));
}

/// Refuses to remove a file that belongs to a superfile: queries would go on without its rows.
inline void checkIsInNoSuperFile(const char *file)
{
    const auto nameOf = [](const char *given) {
        CDfsLogicalFileName logical;
        logical.set(given, false, true);
        return std::string(logical.get());
    };
    constexpr unsigned timeoutMs = 30000;
    Owned<IRemoteConnection> maps(querySDS().connect("PackageMaps", 0, StoreModeNone, timeoutMs));
    if (!maps)
        return;
    for (const IPropertyTree &map : eachMatch(*maps->queryTree(), "PackageMap"))
        for (const IPropertyTree &member : eachMatch(map, "//SubFile"))
            if (const char *name = member.queryAttribute("@value"); name && nameOf(name) == nameOf(file))
                throwErrorf(MSGAUD_user, errorPackageId,
                            "%s is not removed, because the package map %s names it. First publish the map without "
                            "this file",
                            file, map.queryAttribute("@id"));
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

/// Throws if something is wrong. Writes possible mistakes to standard error.
inline void checkPackageMap(const IPropertyTree &tree, const char *file, const char *querySet, const char *id)
{
    Owned<CPackageMapOf<CheckedPackage, CheckedPackage>> map(
        new CPackageMapOf<CheckedPackage, CheckedPackage>(id, querySet, true));
    map->load(&tree);
    StringArray all, none, warnings, errors, unmatchedQueries, unusedPackages, unmatchedFiles;
    const bool hasQueries = bool(Owned<IPropertyTree>(getQueryRegistry(querySet, true)));
    for (const IPropertyTree &element : eachMatch(tree, "//Package")) {
        const CheckedPackage *package = map->queryResolvedPackage(element.queryAttribute("@id"));
        if (!package)
            continue;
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
