// What was last read from the cluster store, for times when the store cannot be reached. It is kept in memory and,
// after each reload of the queries, in one file of the query directory. Any thread.
#pragma once

#include "platform/tree/tree.h"

#include <string>
#include <vector>

enum class StateSection
{
    QuerySets,    ///< by id
    PackageSets,  ///< one tree without a key
    PackageMaps,  ///< by id
    Files,        ///< descriptors, by logical name
    Versions,     ///< of queries, besides the latest ones: one tree without a key
    MissingFiles, ///< names of files that the store did not have
    count
};

/// Returns a new reference to a tree that must not be changed, or null.
[[nodiscard]] IPropertyTree *getStateCacheEntry(StateSection section, const char *key);
/// Takes over the tree. Null: the store has no such tree.
void setStateCacheEntry(StateSection section, const char *key, IPropertyTree *taken);

/// Forgets the descriptions of all other files, except for the sources of copies.
void forgetFilesExcept(const std::vector<std::string> &names);

/// Returns the package map that is in the file: new, or null.
[[nodiscard]] IPropertyTree *readSavedPackageMap(const char *id);

/// Writes the file. The previous one stays as its ".bak".
void saveQuirnStateCache();
void releaseQuirnStateCache(); ///< only from memory: the next use reads the file again
bool hasSavedStateCache();     ///< this node has been connected to a cluster store before
