#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kzn/remoteid.h"
#include "kzn/kzn/requestids.h"
#include "kzn/kznplan/nodefiles.h"
#include "platform/core/types.h"
#include "platform/runtime/helperbase.h"
#include "platform/tree/tree.h"

class IQueryFactory;

/// One activity of a query's graph, as the functions that create activity factories see it. Everything is borrowed. The
/// query factory outlives its activity factories, while the tree and the node itself are only valid during the call.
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
    /// The format of the row that the child query around the activity gets. Null: it gets other values, or there is no
    /// such query.
    IOutputMetaData *extractFormat = nullptr;

    // Only some kinds of activities read these.
    bool isRoot() const { return !tree.readBool("att[@name='_internal']/@value"); }
    unsigned usageCount() const { return number("att[@name='_globalUsageCount']/@value"); }
    unsigned graphId() const { return number("att[@name='_graphId']/@value"); }
    unsigned loopGraphId() const
    {
        unsigned body = number("att[@name='_loopid']/@value");
        if (!body) // the whole graph
            throwErrorf(errorEdge, "Loop %u has no body: set its _loopid to the id of its child query", id);
        return body;
    }
    bool isGraphInvariant() const { return tree.readBool("att[@name='_graphIndependent']/@value"); }
    bool isSpill() const { return isSpillNode(tree); }
    bool isCodeSigned() const { return isCodeSignedNode(tree); }
    // These are for agents.
    unsigned remoteSubGraph() const { return number("att[@name='_remoteSubGraph']/@value"); }
    bool isDiskAccessRequired() const { return tree.readBool("att[@name='_diskAccessRequired']/@value"); }

private:
    unsigned number(const char *path) const { return unsigned(tree.readInt(path)); }
};
