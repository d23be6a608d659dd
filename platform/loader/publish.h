#pragma once

#include "platform/core/text.h"

#include <filesystem>
#include <string>

class IPropertyTree;

/// Makes a library a query of a query set. It is installed beside itself under a name that tells its contents
/// ("libsales-1f3a9c20.so"), because engines know a library by its name and never look whether the file changed. That
/// name is appended. A library that is the query's already changes nothing.
StringBuffer &publishLibrary(StringBuffer &installed, const char *library, const char *querySet, const char *queryId,
                             const char *user);

/// "libsales.so" for a file that publishLibrary has installed; empty for others.
std::string findOriginalName(const std::filesystem::path &file);
/// Takes libraries out of the store that no query set has named for a day, as far as publishLibrary has put them there.
void removeUnusedLibraries();

/// The "PackageMap" of an XML file, new reference.
[[nodiscard]] IPropertyTree *readPackageMap(const char *file);
/// Makes it the map of that id in the cluster store, and has the engines use it for the query set.
void publishPackageMap(const IPropertyTree &map, const char *querySet, const char *id);
