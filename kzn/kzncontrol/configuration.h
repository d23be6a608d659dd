// Gives commands access to the queries that the node serves.
#pragma once

#include "kzn/kzncontrol/command.h"
#include "kzn/kznstate/packageset.h"
#include "kzn/kznstate/packagesetwatcher.h"
#include "platform/tree/tree.h"
#include "platform/udp/topology.h"

const char *needQueryId(const ControlCall &call);    ///< id of the first "Query"; borrowed. Throws 1442 if there is
                                                     ///< none
[[noreturn]] void throwUnknownQuery(const char *id); ///< throws 1403

/// Finds the query that a request would get. Returns null if no active binding has it.
Owned<IQueryFactory> findQuery(const char *id, const ControlCall &call,
                               IArrayOf<IQueryFactory> *agentQueries = nullptr);

/// Throws 1402 with the reason if the query's library could not be loaded. The query then has neither graphs nor a
/// workunit.
void needLoaded(const IQueryFactory &query);

/// Visits the bindings in the order in which requests search them, until visit(binding) returns false. A reload during
/// the walk does not affect it.
template <class F> void forEachBinding(F visit)
{
    Owned<const CQuirnPackageSetWatcher> configuration(globalPackageSetManager->getConfiguration());
    if (!configuration)
        return;
    for (const CQuirnPackageSetWatcher::Binding &binding : configuration->queryBindings())
        if (!visit(binding))
            return;
}

constexpr int serverChannel = -1;

/// Calls visit(queries, channel) for the server's side, and then for each channel of this node.
template <class F> void forEachQuerySet(const CQuirnPackageSetWatcher::Binding &binding, F visit)
{
    visit(*binding.queries->server, serverChannel);
    for (unsigned channel = 1; channel <= numChannels; ++channel)
        if (const CQuirnQuerySetManager *queries = binding.queries->agents->queryChannel(channel))
            visit(*queries, int(channel));
}
