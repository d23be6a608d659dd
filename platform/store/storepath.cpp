/*
 * Splits a path into the part that names an entry of the store and the steps inside that entry.
 * The constructor walks the parsed steps, joins their names to a form such as "Files/File", and
 * looks this up in one fixed table to decide where the border lies. The functions after it work on
 * trees: a step is found or created, and ensureSteps combines both to walk down a path and add
 * what is missing.
 */
#include "platform/store/storepath.h"
#include "platform/core/error.h"
#include <cstring>

namespace {

struct Collection
{
    const char *form;
    const char *key; // null: this is a single entry with all its elements
};
// A form that continues another one, as "WorkUnits/WorkUnit/Results/Result" does, takes these
// elements out of the entry of their parent. So a new row here can change in which entry a path is
// looked for.
constexpr Collection collections[] = {
    {"Dlls/Dll", "@name"},
    {"DllFiles/Dll", "@name"},
    {"Files/File", "@name"},
    {"Files/SuperFile", "@name"},
    {"FileAccess/File", "@name"},
    {"Groups/Group", "@name"},
    {"JobQueues/Queue", "@name"},
    {"MadeFiles/File", "@name"},
    {"NewFiles/File", "@name"},
    {"Nodes/Cluster", "@name"},
    {"OldParts/File", "@name"},
    {"PackageMaps/PackageMap", "@id"},
    {"PackageSets", nullptr},
    {"Persists/Persist", "@name"},
    {"QuerySets/QuerySet", "@id"},
    {"Schedule/Wait", "@wuid"},
    {"Servers/Server", "@session"},
    {"StatsWorkUnits/WorkUnit", "@id"},
    {"StoragePlanes/Plane", "@name"},
    {"WorkUnits/Abort", "@id"},
    {"WorkUnits/WorkUnit", "@id"},
    {"WorkUnits/WorkUnit/Results/Result", "@key"},
    {"WorkUnits/WorkUnit/Statistics/Graph", "@name"},
};

const Collection *findCollection(const std::string &form)
{
    for (const Collection &collection : collections)
        if (form == collection.form)
            return &collection;
    return nullptr;
}

[[noreturn]] void throwNoStorePath(const char *xpath) { throwErrorf(3012, "Invalid store path: %.80s", xpath); }

} // namespace

const char *queryCollectionKey(const std::string &form)
{
    const Collection *found = findCollection(form);
    return found ? found->key : nullptr;
}

bool hasCollectionsBelow(const std::string &form)
{
    // The next character has to be a slash, so "Files" is above "Files/File", but "File" is not.
    // If the first characters are equal, the table's text is long enough for this index.
    for (const Collection &collection : collections)
        if (strncmp(collection.form, form.c_str(), form.size()) == 0 && collection.form[form.size()] == '/')
            return true;
    return false;
}

// The caller writes the "/" or "//" before the step, since `anyDepth` is not looked at here.
StringBuffer &appendStep(StringBuffer &path, const PTreePathStep &step)
{
    path.append(step.name.get());
    for (const PTreePredicate &predicate : step.predicates) {
        path.append('[');
        if (predicate.kind == PTreePredicate::position)
            path.append(predicate.number);
        else
            appendPathValue(
                path.append(predicate.kind == PTreePredicate::text ? "." : predicate.name.get()).append('='),
                predicate.value.get());
        path.append(']');
    }
    return path;
}

std::string collectionEntry(const char *form, const char *key)
{
    const char *keyName = queryCollectionKey(form);
    // Fails for a form without a key, such as "Files" or "PackageSets".
    REQUIRE(keyName);
    StringBuffer path(form);
    appendPathValue(path.append('[').append(keyName).append('='), key).append(']');
    return path.text();
}

// The last step must have a predicate, as in the texts from collectionEntry.
std::string getEntryKey(const char *entry) { return StorePath(entry).parsed.steps.back().predicates[0].value.get(); }

// For "Files/File[@name='a']/Part[2]", "Files" is a plain step, "Files/File" is a collection whose
// predicate fits, and "Files/File/Part" is neither a collection nor above one. So the state goes
// from plain to element to closed, `entry` stays at "Files/File[@name='a']", and `entrySteps` is 2
// of 3 steps.
StorePath::StorePath(const char *xpath)
{
    parsePTreePath(parsed, xpath);
    if (parsed.steps.empty() || !parsed.attribute.isEmpty())
        throwNoStorePath(xpath);

    enum
    {
        plain,
        element, // an element of a collection
        // all further steps are inside the entry, so the table is no longer asked
        closed
    } state = plain;
    std::string stepForm;
    entrySteps = 0;
    for (unsigned i = 0; i < parsed.steps.size(); ++i) {
        const PTreePathStep &step = parsed.steps[i];
        stepForm.append(i ? "/" : "").append(step.name.get());
        bool outside = false;
        if (state != closed) {
            const Collection *collection = findCollection(stepForm);
            if (collection && collection->key) {
                // The entry is named by its key, so exactly this one predicate is allowed:
                // [@name='a'] passes, but [1] or a second predicate does not.
                outside = step.predicates.size() == 1 && step.predicates[0].kind == PTreePredicate::attribute &&
                          strcmp(step.predicates[0].name.get(), collection->key) == 0;
                if (!outside)
                    throwNoStorePath(xpath);
                state = element;
            } else if (state == plain || hasCollectionsBelow(stepForm)) {
                // Such a step is part of an entry's name, so it has to be a literal name.
                // "Files[1]" is refused here, while "Part[2]" is allowed inside an entry.
                if (step.anyDepth || !step.predicates.empty() || strcmp(step.name.get(), "*") == 0)
                    throwNoStorePath(xpath);
                outside = true;
                // "PackageSets" has no key and closes at once. Between a workunit and its results,
                // the state goes back to plain, so the path that ends with "Results" is an entry
                // of its own.
                state = collection ? closed : plain;
            } else {
                state = closed;
            }
        }
        StringBuffer text(full.size(), full.data());
        if (i)
            text.append(step.anyDepth ? "//" : "/");
        full = appendStep(text, step).text();
        if (outside) {
            entry = full;
            form = stepForm;
            entrySteps = i + 1;
        }
    }
    // An element counts as whole even if further collections are below it.
    whole = state != plain;
}

// `full` and `parsed` stay as they are, so the steps that are given up are then inside. For
// "Files/File[@name='a']", enterAt(1) makes "Files" the entry, and isInside() becomes true. The
// border cannot move down.
void StorePath::enterAt(unsigned steps)
{
    REQUIRE(steps && steps <= entrySteps);
    StringBuffer text, names;
    for (unsigned i = 0; i < steps; ++i) {
        appendStep(i ? text.append('/') : text, parsed.steps[i]);
        (i ? names.append('/') : names).append(parsed.steps[i].name.get());
    }
    entry = text.text();
    form = names.text();
    entrySteps = steps;
    whole = true;
}

IPropertyTree *findStep(const IPropertyTree &parent, const PTreePathStep &step)
{
    if (step.predicates.empty() && !step.anyDepth && strcmp(step.name.get(), "*") != 0)
        return parent.queryChildNamed(step.name.get());
    StringBuffer path(step.anyDepth ? ".//" : "");
    return parent.queryChild(appendStep(path, step).text());
}

// Throws 3012 for "*" and "//", which do not say what to create. A position is not stored, so
// "Part[2]" makes a plain "Part". The caller owns the result.
IPropertyTree *createStep(const PTreePathStep &step)
{
    StringBuffer text;
    if (step.anyDepth || strcmp(step.name.get(), "*") == 0)
        throwNoStorePath(appendStep(text, step).text());
    Owned<IPropertyTree> made(createPTree(step.name.get()));
    for (const PTreePredicate &predicate : step.predicates) {
        if (predicate.kind == PTreePredicate::attribute)
            made->setAttribute(predicate.name.get(), predicate.value.get());
        else if (predicate.kind == PTreePredicate::text)
            made->writeText(nullptr, predicate.value.get());
    }
    return made.detach();
}

IPropertyTree *treeOfEntry(MemoryBuffer &bytes, const PTreePathStep &step)
{
    return bytes.length() ? deserializePTree(bytes) : createStep(step);
}

// Walks the steps from `first` up to, but without, `end`, and returns `from` itself if there are
// none. A step with "*" or "//" has to match something, since createStep throws for it.
IPropertyTree &ensureSteps(IPropertyTree &from, const PTreePath &path, unsigned first, unsigned end)
{
    IPropertyTree *at = &from;
    for (unsigned i = first; i < end; ++i) {
        IPropertyTree *next = findStep(*at, path.steps[i]);
        at = next ? next : at->addChild(nullptr, createStep(path.steps[i]));
    }
    return *at;
}
