#pragma once

// Whether engines can load a package map, found out before any of them tries.

#include "platform/packagemap/packagemap.h"
#include "platform/workunit/queryregistry.h"

#include <cstdio>

class CheckedPackage : public CPackageNodeOf<IZorvPackage>
{
public:
    using CPackageNodeOf::CPackageNodeOf;
    RecordTranslationMode getSysFieldTranslationEnabled() const override { return RecordTranslationMode::None; }
    void checkPreload() override {} // its files need not be on this machine
};

/// Throws what is wrong; says on the standard error what may be.
inline void checkPackageMap(const IPropertyTree &tree, const char *file, const char *querySet, const char *id)
{
    Owned<CPackageMapOf<CheckedPackage, CheckedPackage>> map(
        new CPackageMapOf<CheckedPackage, CheckedPackage>(id, querySet, true));
    map->load(&tree);
    if (!Owned<IPropertyTree>(getQueryRegistry(querySet, true)))
        return; // no queries yet
    StringArray all, none, warnings, errors, unmatchedQueries, unusedPackages, unmatchedFiles;
    const bool isSound =
        map->validate(all, none, warnings, errors, unmatchedQueries, unusedPackages, unmatchedFiles, true);
    for (unsigned i = 0; i < warnings.length(); ++i)
        fprintf(stderr, "Note: %s\n", warnings.item(i));
    if (isSound && !errors.length())
        return;
    StringBuffer text;
    for (unsigned i = 0; i < errors.length(); ++i)
        text.append(i ? "; " : "").append(errors.item(i));
    throwErrorf(MSGAUD_user, errorPackageId, "%s is not published: %s", file, text.text());
}
