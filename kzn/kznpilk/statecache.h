// What was last read from the cluster store, for the time when it cannot be reached. It is kept in memory and, after
// each reload of the queries, in one file of the query directory. Any thread.
#pragma once

#include "platform/tree/tree.h"

enum class StateSection
{
    QuerySets,   ///< by id
    PackageSets, ///< one tree without a key
    PackageMaps, ///< by id
    Files,       ///< descriptors, by logical name
    Versions,    ///< of queries beside the latest: one tree without a key
    count
};

/// New reference to a tree that nobody changes any more, or null.
[[nodiscard]] IPropertyTree *getStateCacheEntry(StateSection section, const char *key);
/// Takes the tree over; null: the store has none.
void setStateCacheEntry(StateSection section, const char *key, IPropertyTree *taken);

/// As the file has it: new, or null.
[[nodiscard]] IPropertyTree *readSavedPackageMap(const char *id);

/// Writes the file; the one before it stays as its ".bak".
void saveQuirnStateCache();
void releaseQuirnStateCache(); ///< from memory only: the next use reads the file again
bool hasSavedStateCache();     ///< this node has been connected to a cluster store before
