#include "kzn/kzncontrol/merge.h"
#include "platform/core/containers.h"
#include "platform/core/text.h"
#include "platform/tree/tree.h"

#include <cstring>

namespace {

void mergeNode(IPropertyTree *s1, IPropertyTree *s2, unsigned level);
void mergeLevel(IPropertyTree *s1, IPropertyTree *s2, unsigned level);
void mergeSubGraphs(IPropertyTree *s1, IPropertyTree *s2, unsigned level);

/// One level on the way down to the nodes of a graph. Children that both sides have are merged at the next level.
struct MergeLevel
{
    const char *element;
    const char *key; // null: there is at most one
    void (*merge)(IPropertyTree *s1, IPropertyTree *s2, unsigned level);
};
constexpr MergeLevel mergeTable[] = {
    {"Query", "@id", mergeLevel},   {"Graphs", nullptr, mergeLevel},    {"Graph", "@name", mergeLevel},
    {"xgmml", nullptr, mergeLevel}, {"graph", nullptr, mergeLevel},     {"node", "@id", mergeNode},
    {"att", nullptr, mergeLevel},   {"graph", nullptr, mergeSubGraphs},
};

/// Returns the child with that name and key. Without a key, the child must not have one either.
IPropertyTree *findMatch(const IPropertyTree &among, const char *element, const char *key, const char *value)
{
    if (value)
        return among.findChild(element, key, value);
    for (IPropertyTree &child : eachMatch(among, element))
        if (!child.queryAttribute(key))
            return &child; // `among` holds it
    return nullptr;
}

void addAll(IPropertyTree &to, const IPropertyTree &from, const char *path)
{
    for (IPropertyTree &child : eachMatch(from, path))
        to.addChild(nullptr, linked(&child));
}

void mergeLevel(IPropertyTree *s1, IPropertyTree *s2, unsigned level)
{
    const MergeLevel &row = mergeTable[level];
    for (IPropertyTree &child : eachMatch(s2, row.element)) {
        IPropertyTree *match = row.key ? findMatch(*s1, row.element, row.key, child.queryAttribute(row.key))
                                       : s1->queryChildNamed(row.element);
        if (match)
            row.merge(match, &child, level + 1);
        else
            s1->addChild(nullptr, linked(&child));
    }
}

void mergeNode(IPropertyTree *s1, IPropertyTree *s2, unsigned level)
{
    for (const IPropertyTree &att : eachMatch(s1, "att"))
        if (att.queryAttribute("@name"))
            return mergeNodes(s1, s2);
    mergeLevel(s1, s2, level);
}

void mergeSubGraphs(IPropertyTree *s1, IPropertyTree *s2, unsigned)
{
    for (IPropertyTree &kept : eachMatch(s1, "*")) {
        bool isAtt = !strcmp(kept.queryName(), "att");
        const char *key = isAtt ? "@name" : "@id";
        IPropertyTree *other = findMatch(*s2, kept.queryName(), key, kept.queryAttribute(key));
        if (!other)
            continue;
        if (!isAtt)
            mergeNodes(&kept, other);
        s2->removeChild(other);
    }
    addAll(*s1, *s2, "*");
}

bool begins(const char *text, const char *prefix) { return !strncmp(text, prefix, strlen(prefix)); }

void mergeSubgraphOfNode(IPropertyTree &s1, IPropertyTree &s2, IPropertyTree *otherKind)
{
    IPropertyTree *graph = s1.queryChild("att/graph");
    IPropertyTree *otherGraph = otherKind ? otherKind->queryChildNamed("graph") : nullptr;
    if (graph && otherGraph)
        mergeSubGraphs(graph, otherGraph, 0);
    if (otherKind)
        s2.removeChild(otherKind);
}

void removeEqualValues(IPropertyTree &node, const char *name, const char *value)
{
    for (const IPropertyTree &att : eachMatch(node, "att")) {
        const char *attName = att.queryAttribute("@name"), *attValue = att.queryAttribute("@value");
        bool isEqual = value && attValue ? !strcmp(value, attValue) : value == attValue;
        if (attName && !strcmp(attName, name) && isEqual)
            node.removeChild(&att);
    }
}

void mergeAttribute(IPropertyTree &s1, IPropertyTree &att, IPropertyTree &s2)
{
    const char *name = att.queryAttribute("@name");
    if (!name)
        return;
    IPropertyTree *other = s2.findChild("att", "@name", name);
    int64_t value = att.readInt64("@value");
    if (equalNoCase(name, "_kind") && value == 1)
        return mergeSubgraphOfNode(s1, s2, other);
    bool isMaximum = begins(name, "SizeMax");
    if (!isMaximum && !begins(name, "Size") && !begins(name, "Time") && !begins(name, "Num"))
        return removeEqualValues(s2, name, att.queryAttribute("@value"));
    if (!other)
        return;
    int64_t otherValue = other->readInt64("@value");
    if (!isMaximum)
        att.writeInt64("@value", value + otherValue);
    else if (otherValue > value)
        att.writeInt64("@value", otherValue);
    s2.removeChild(other);
}

/// Merges the children of that name that have the same id, and adds new ones.
template <class F> void mergeById(IPropertyTree &into, const IPropertyTree &from, const char *element, F merge)
{
    for (IPropertyTree &child : eachMatch(from, element)) {
        const char *id = child.queryAttribute("@id");
        if (!id || !*id)
            continue;
        if (IPropertyTree *match = into.findChild(element, "@id", id))
            merge(*match, child);
        else
            into.addChild(nullptr, linked(&child));
    }
}

/// Returns how many servers have suspended the query. A server's own reply has "true", and a merged one has a number.
int countSuspended(const IPropertyTree &query)
{
    int count = query.readInt("@suspended");
    return count ? count : query.readBool("@suspended");
}

} // namespace

void mergeNodes(IPropertyTree *s1, IPropertyTree *s2)
{
    for (IPropertyTree &att : eachMatch(s1, "att"))
        mergeAttribute(*s1, att, *s2);
    addAll(*s1, *s2, "*");
}

void mergeStats(IPropertyTree *s1, IPropertyTree *s2)
{
    addAll(*s1, *s2, "Exception");
    mergeLevel(s1, s2, 0);
}

void mergeQueries(IPropertyTree *dest, IPropertyTree *src)
{
    addAll(*dest, *src, "Exception");
    IPropertyTree *merged = dest->ensureChild("Queries");
    const IPropertyTree *queries = src->queryChildNamed("Queries");
    if (!queries)
        return;
    merged->writeInt("@reporting", merged->readInt("@reporting") + queries->readInt("@reporting"));
    mergeById(*merged, *queries, "Query", [](IPropertyTree &known, const IPropertyTree &query) {
        int suspended = countSuspended(known) + countSuspended(query);
        mergePTree(&known, &query);
        if (suspended)
            known.writeInt("@suspended", suspended);
    });
    mergeById(*merged, *queries, "Alias",
              [](IPropertyTree &known, const IPropertyTree &alias) { mergePTree(&known, &alias); });
}
