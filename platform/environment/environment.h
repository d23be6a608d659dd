#pragma once

// The clusters of this installation: "Environment" of the component's configuration, then of the cluster store.
//
//   <Environment>
//    <Cluster name="fast" type="quirn" size="4" queues="fast,urgent" process="engine1"/>
//    <Cluster name="batch" type="vund" size="40" queues="batch"><Vund name="vund1" group="big"/></Cluster>
//   </Environment>
//
// What neither knows is answered with null, "" or an empty list.

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/environment/nas.h"

class StringArray;

enum ClusterType
{
    NoCluster = 0,
    QuirnCluster = 1,
    VundCluster = 2
};

class IClusterInfo : public IInterface
{
public:
    virtual ClusterType getKind() const = 0;
    virtual unsigned getSize() const = 0;
    virtual const StringArray &queryBatchProcesses() const = 0;
    virtual const char *queryEngineProcess() const = 0; // "" = none
};
/// New reference or null. This process's own name is a cluster, too, when nothing else has that name.
[[nodiscard]] IClusterInfo *getTargetClusterInfo(const char *name);

/// "quirn" or "vund" in any case; null, "" and anything else is the default.
ClusterType getClusterType(const char *text, ClusterType dft = QuirnCluster);
const char *clusterTypeString(ClusterType type); // "quirn", "vund", "none"

/// All batch engines and their groups, two lists side by side.
void getEnvironmentVundClusterNames(StringArray &names, StringArray &groups);
/// Appends the queues that an engine's process serves, as a comma list.
StringBuffer &getQuirnQueueNames(StringBuffer &out, const char *process);

/// Forgets what was read from the cluster store.
void closeEnvironment();
