// How paths map to the entries in which the store keeps its tree.
//
// An entry is a subtree that is read and written as one. Each element of a collection is an entry, named by its key;
// "PackageSets" is one as a whole; any other path is an entry of its own. What lies below an element of a collection is
// inside its entry, but for further collections there: a workunit is read without its results.
#pragma once
#include "platform/tree/tree.h"
#include <string>
#include <vector>

struct StorePath
{
    std::string full;  // without a leading "/", literals quoted in one way: equal paths have equal texts
    std::string entry; // the part of `full` that names the entry
    std::string form;  // the names alone, of the entry: "Files/File"
    bool whole;        // nothing is collected from entries below
    PTreePath parsed;
    unsigned entrySteps; // the others lie inside the entry

    explicit StorePath(const char *xpath); // 3012 when it names no one element
    bool isInside() const { return entrySteps < parsed.steps.size(); }
    /// Moves the border between the entry and what is inside it up.
    void enterAt(unsigned steps);
};

/// The key ("@name") of a collection's elements by their form; null: no collection.
const char *queryCollectionKey(const std::string &form);
bool hasCollectionsBelow(const std::string &form);

StringBuffer &appendStep(StringBuffer &path, const PTreePathStep &step);
std::string collectionEntry(const char *form, const char *key); // "Files/File" and "a" give "Files/File[@name='a']"

/// The element that a step names, below `parent`; null: there is none.
IPropertyTree *findStep(const IPropertyTree &parent, const PTreePathStep &step);
IPropertyTree *createStep(const PTreePathStep &step); // with the attributes that the step asks for
IPropertyTree &ensureSteps(IPropertyTree &from, const PTreePath &path, unsigned first, unsigned end);
