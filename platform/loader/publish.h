#pragma once

#include "platform/core/text.h"

#include <filesystem>
#include <string>
#include <vector>

class IPropertyTree;

struct QueryToPublish
{
    std::string library, id;
    std::string installed = {}; // the library's name from then on
};
/// Makes libraries queries of a query set, all at once unless they are large. Each is installed beside itself under a
/// name that tells its contents ("libsales-1f3a9c20.so"), because engines know a library by its name and never look
/// whether the file changed. What is the query's already changes nothing. Returns the store's last change of the query
/// set; 0: there was none.
uint64_t publishLibraries(std::vector<QueryToPublish> &queries, const char *querySet, const char *user);
/// One; appends the name of what was installed.
StringBuffer &publishLibrary(StringBuffer &installed, const char *library, const char *querySet, const char *queryId,
                             const char *user);

/// "libsales.so" for a file that publishLibrary has installed; empty for others.
std::string findOriginalName(const std::filesystem::path &file);
/// Takes libraries out of the store that no query set has named for a day, as far as publishLibrary has put them there.
void removeUnusedLibraries();

/// The "PackageMap" of an XML file, new reference.
[[nodiscard]] IPropertyTree *readPackageMap(const char *file);
/// Makes it the map of that id in the cluster store, and has the engines use it for the query set. Returns the store's
/// change; 0: all was so already.
uint64_t publishPackageMap(const IPropertyTree &map, const char *querySet, const char *id);
