// How commands look at the queries that the node serves.
#pragma once

#include "kzn/kzncontrol/command.h"
#include "kzn/kznstate/packageset.h"
#include "kzn/kznstate/packagesetwatcher.h"
#include "platform/tree/tree.h"
#include "platform/udp/topology.h"

const char *needQueryId(const ControlCall &call);    ///< of the first "Query"; borrowed. 1442 without one
[[noreturn]] void throwUnknownQuery(const char *id); ///< 1403

/// As a request finds it; null when no active binding has it.
Owned<IQueryFactory> findQuery(const char *id, const ControlCall &call,
                               IArrayOf<IQueryFactory> *agentQueries = nullptr);

/// 1402 with the reason when its library could not be loaded: then it has neither graphs nor a workunit.
void needLoaded(const IQueryFactory &query);

/// In the order in which requests search them, until visit(binding) returns false. A reload meanwhile changes nothing.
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

/// visit(queries, channel): the server's side, then that of each channel of this node.
template <class F> void forEachQuerySet(const CQuirnPackageSetWatcher::Binding &binding, F visit)
{
    visit(*binding.queries->server, serverChannel);
    for (unsigned channel = 1; channel <= numChannels; ++channel)
        if (const CQuirnQuerySetManager *queries = binding.queries->agents->queryChannel(channel))
            visit(*queries, int(channel));
}
