#pragma once

// Which queries are published: query sets, their aliases, and the libraries that a query needs.

#include <cstdint>
#include <string>

class IConstWorkUnit;
class IPropertyTree;
class IWorkUnitFactory;
class StringArray;

/// The tree of a query set; new reference or null.
[[nodiscard]] IPropertyTree *getQueryRegistry(const char *querySet, bool readonly);
/// The "Query" element of an alias, else of an id, without regard to case; new reference or null.
[[nodiscard]] IPropertyTree *resolveQueryAlias(const char *querySet, const char *name, bool readonly);
/// Each library once, also those that libraries use.
void gatherLibraryNames(StringArray &names, StringArray &unresolved, IWorkUnitFactory &factory,
                        const IConstWorkUnit &wu, IPropertyTree *registry);
/// True when the query comes from that library, and has its workunit.
bool isPublished(const IPropertyTree &registry, const char *id, const char *dll);
void setPublished(IPropertyTree &registry, const char *id, const char *dll, const char *wuid);
void publishQuery(const char *querySet, const char *id, const char *dll, const char *wuid);
/// The store's entry of a query set. Who changes it does so by updateStore.
std::string registryEntry(const char *querySet);
/// With its aliases. Returns the store's change; 0: there is none of that id. Its workunit and library stay, for those
/// that still run it.
uint64_t unpublishQuery(const char *querySet, const char *id);
