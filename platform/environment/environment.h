#pragma once

// The clusters of this installation. They are read from "Environment" in the component's configuration, and then from
// the cluster store.
//
//   <Environment>
//    <Cluster name="fast" type="quirn" size="4" queues="fast,urgent" process="engine1"/>
//    <Cluster name="batch" type="vund" size="40" queues="batch"><Vund name="vund1" group="big"/></Cluster>
//   </Environment>
//
// If neither has what is asked for, functions return null, "" or an empty list.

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
    virtual const char *queryEngineProcess() const = 0; // "": there is none
};
/// Returns a new reference, or null. If no cluster has the name of this process, this name means a cluster, too.
[[nodiscard]] IClusterInfo *getTargetClusterInfo(const char *name);

/// Accepts "quirn" or "vund" in upper or lower case. For anything else, also for null and "", this returns the default.
ClusterType getClusterType(const char *text, ClusterType dft = QuirnCluster);
const char *clusterTypeString(ClusterType type); // "quirn", "vund", "none"

/// Lists all batch engines, and the group of each one at the same position.
void getEnvironmentVundClusterNames(StringArray &names, StringArray &groups);
/// Appends the queues that a process of the engine serves, separated by commas.
StringBuffer &getQuirnQueueNames(StringBuffer &out, const char *process);

/// Has the clusters of the cluster store read again. While there is no connection, those that were read last are used.
void closeEnvironment();
