#pragma once

#include "kzn/kznmain/requestids.h"
#include "kzn/kznquery/nodefiles.h"
#include "platform/core/types.h"
#include "platform/runtime/helperbase.h"
#include "platform/tree/tree.h"

class IQueryFactory;

/// Names an activity to the agents.
struct RemoteActivityId
{
    static constexpr unsigned fetchHalf = 0x20000000; // the part of a keyed join that fetches rows

    hash64_t queryHash = 0;
    unsigned activityId = 0; // with the bits of the query's priority

    RemoteActivityId fetchId() const { return {queryHash, activityId | fetchHalf}; }
};

/// One activity of a query's graph, as the functions that create activity factories see it. All is borrowed: the query
/// factory outlives its activity factories, the tree and the node itself last for the call.
struct ActivityNode
{
    unsigned id;
    unsigned subgraphId;
    VundActivityKind kind;
    IQueryFactory &queryFactory;
    HelperFactory helperFactory; // null for the placeholders of a suspended query
    const IPropertyTree &tree;
    RemoteActivityId remoteId = {};
    IResourceContext *resources = nullptr; // the query's

    // What single kinds read
    bool isRoot() const { return !tree.readBool("att[@name='_internal']/@value"); }
    unsigned usageCount() const { return number("att[@name='_globalUsageCount']/@value"); }
    unsigned graphId() const { return number("att[@name='_graphId']/@value"); }
    unsigned loopGraphId() const { return number("att[@name='_loopid']/@value"); }
    bool isGraphInvariant() const { return tree.readBool("att[@name='_graphIndependent']/@value"); }
    bool isSpill() const { return isSpillNode(tree); }
    bool isCodeSigned() const { return isCodeSignedNode(tree); }
    // On agents
    unsigned remoteSubGraph() const { return number("att[@name='_remoteSubGraph']/@value"); }
    bool isDiskAccessRequired() const { return tree.readBool("att[@name='_diskAccessRequired']/@value"); }

private:
    unsigned number(const char *path) const { return unsigned(tree.readInt(path)); }
};
