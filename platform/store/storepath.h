// Paths are mapped to the entries in which the store keeps its tree.
//
// An entry is a subtree that is read and written as a whole. Each element of a collection is an entry, which is named
// by its key. "PackageSets" is a single entry, and any other path is an entry of its own. What is below an element of a
// collection belongs to its entry, except for further collections. So a workunit is read without its results.
#pragma once
#include "platform/tree/tree.h"
#include <string>
#include <vector>

struct StorePath
{
    // Without a leading "/", and with literals quoted in one way, so that equal paths have equal texts.
    std::string full;
    std::string entry; // the part of `full` that names the entry
    std::string form;  // the names in the entry's path, such as "Files/File"
    bool whole;        // nothing has to be collected from entries below
    PTreePath parsed;
    unsigned entrySteps; // the other steps are inside the entry

    explicit StorePath(const char *xpath); // throws 3012 if the path does not name a single element
    bool isInside() const { return entrySteps < parsed.steps.size(); }
    /// Moves the border between the entry and its inside up, so that the entry has this many steps.
    void enterAt(unsigned steps);
};

/// Returns the key ("@name") of the elements of a collection, or null if this is not a collection. `form` has the names
/// in the path.
const char *queryCollectionKey(const std::string &form);
bool hasCollectionsBelow(const std::string &form);

StringBuffer &appendStep(StringBuffer &path, const PTreePathStep &step);
std::string collectionEntry(const char *form, const char *key); // "Files/File" and "a" become "Files/File[@name='a']"
std::string getEntryKey(const char *entry);                     // returns "a" again

/// Finds the element below `parent` that a step names, or returns null.
IPropertyTree *findStep(const IPropertyTree &parent, const PTreePathStep &step);
IPropertyTree *createStep(const PTreePathStep &step); // with the attributes that are in the step
/// Returns the tree of the entry that ends with this step. An entry is empty if nothing was written since it was
/// created, for example by a lock.
IPropertyTree *treeOfEntry(MemoryBuffer &bytes, const PTreePathStep &step);
IPropertyTree &ensureSteps(IPropertyTree &from, const PTreePath &path, unsigned first, unsigned end);
