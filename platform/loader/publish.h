#pragma once

#include "platform/core/text.h"
#include "platform/tree/tree.h"

#include <filesystem>
#include <string>
#include <vector>

struct QueryToPublish
{
    std::string library, id;
    Linked<IPropertyTree> workunit = {}; // of the library; null: the library is loaded, which may take long
    std::string installed = {};          // the name under which the library was installed
};
/// Publishes libraries as queries of a query set, all in one change unless they are large. Each library is copied next
/// to the original file, and the new name depends on its contents ("libsales-1f3a9c20.so"). This is necessary because
/// engines identify a library by its name and never check whether the file has changed. If a query already has this
/// library, nothing changes. Returns the number of the store's last change to the query set, or 0 if there was none.
uint64_t publishLibraries(std::vector<QueryToPublish> &queries, const char *querySet, const char *user);

/// Returns the name under which a library is installed.
std::string getInstalledName(const std::filesystem::path &library);
/// Returns a name such as "libsales.so" for a file that publishLibraries installed, and an empty text for other files.
std::string findOriginalName(const std::filesystem::path &file);
/// Removes libraries from the store if publishLibraries put them there and no query set has named them for a day.
void removeUnusedLibraries();

/// Returns a new reference to the "PackageMap" of an XML file.
[[nodiscard]] IPropertyTree *readPackageMap(const char *file);
/// Stores the map in the cluster store under this id, and makes the engines use it for the query set. Returns the
/// number of the store's change, or 0 if nothing had to change.
uint64_t publishPackageMap(const IPropertyTree &map, const char *querySet, const char *id);
/// Has all nodes load again what is published, with files that have been replaced. Returns the number of the store's
/// change.
uint64_t requestReload();
