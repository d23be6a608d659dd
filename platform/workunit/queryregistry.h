#pragma once

// The published queries: query sets, their aliases, and the libraries that a query needs.

#include <cstdint>
#include <string>
#include <vector>

class IConstWorkUnit;
class IPropertyTree;
class IWorkUnitFactory;
class StringArray;

/// Returns a new reference to the tree of a query set, or null.
[[nodiscard]] IPropertyTree *getQueryRegistry(const char *querySet);
/// Returns a new reference to the "Query" element of an alias, or else of an id, or null. Case is ignored.
[[nodiscard]] IPropertyTree *resolveQueryAlias(const char *querySet, const char *name);
/// Collects each library once, including libraries that are used by libraries.
void gatherLibraryNames(StringArray &names, StringArray &unresolved, IWorkUnitFactory &factory,
                        const IConstWorkUnit &wu, IPropertyTree *registry);
/// Returns true if the query was published from this library, and has its workunit.
bool isPublished(const IPropertyTree &registry, const char *id, const char *dll);
void setPublished(IPropertyTree &registry, const char *id, const char *dll, const char *wuid);
/// Returns the path of a query set's entry in the store. Change the entry only with updateStore.
std::string registryEntry(const char *querySet);
/// Removes queries and their aliases. Throws, and removes none, if one of the ids does not exist. Returns the number of
/// the store's change. Workunits and libraries are kept for those that still run the queries.
uint64_t unpublishQueries(const char *querySet, const std::vector<std::string> &ids);
