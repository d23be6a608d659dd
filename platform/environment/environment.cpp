/*
 * Answers questions about target clusters, their batch processes and their queues from two
 * sources: the component's configuration and a copy of the Environment tree in the store. The
 * lookups gather the clusters of both into one list and search it from the front. The copy is
 * shared by all callers under storeCopyLock. It is read when first needed, and again after
 * closeEnvironment has marked it as out of date.
 */
#include "platform/environment/environment.h"
#include "platform/core/containers.h"
#include "platform/store/store.h"
#include "platform/tree/config.h"
#include "platform/udp/topology.h"

namespace {

Mutex storeCopyLock;
// Never changes. After closeEnvironment, it is only used while the store is away.
Owned<IPropertyTree> storeCopy GUARDED_BY(storeCopyLock);
bool isCopyValid GUARDED_BY(storeCopyLock) = false;

// Returns null if there is no store, or if it has no environment.
Owned<IPropertyTree> getStoreEnvironment()
{
    // Held during the connect too, so callers that arrive meanwhile wait and then use the same
    // copy instead of connecting themselves.
    LockScope block(storeCopyLock);
    if (!isCopyValid && querySessionManager().queryOwnSession()) {
        constexpr unsigned lockTimeoutMs = 10000;
        Owned<IRemoteConnection> stored(querySDS().connect("Environment", 0, StoreModeNone, lockTimeoutMs));
        // If the store has no environment, the copy becomes null and stays invalid, so the next
        // call looks again.
        storeCopy.link(stored ? stored->queryTree() : nullptr);
        isCopyValid = bool(stored);
    }
    return Owned<IPropertyTree>(storeCopy.getLink());
}

// The clusters of the configuration come first, so that they take precedence.
void gatherClusters(IArrayOf<IPropertyTree> &clusters)
{
    Owned<IPropertyTree> config(getComponentConfig());
    for (IPropertyTree &cluster : eachMatch(config.get(), "Environment/Cluster"))
        clusters.append(linked(&cluster));
    if (Owned<IPropertyTree> stored = getStoreEnvironment())
        for (IPropertyTree &cluster : eachMatch(stored.get(), "Cluster"))
            clusters.append(linked(&cluster));
}

class ClusterInfo final : public CInterfaceOf<IClusterInfo>
{
public:
    // A missing size counts as 1 and a negative one as 0. Batches without a name are left out.
    explicit ClusterInfo(const IPropertyTree &cluster)
        : kind(getClusterType(cluster.queryText("@type"))), size(unsigned(std::max(cluster.readInt("@size", 1), 0))),
          process(cluster.queryText("@process"))
    {
        for (const IPropertyTree &batch : eachMatch(cluster, "Vund"))
            if (const char *name = batch.queryText("@name"))
                batchProcesses.append(name);
    }
    ClusterInfo(const char *engine, unsigned size) : kind(QuirnCluster), size(size), process(engine) {}

    ClusterType getKind() const override { return kind; }
    unsigned getSize() const override { return size; }
    const StringArray &queryBatchProcesses() const override { return batchProcesses; }
    const char *queryEngineProcess() const override { return process.get() ? process.get() : ""; }

private:
    const ClusterType kind;
    const unsigned size;
    const StringAttr process;
    StringArray batchProcesses;
};

} // namespace

IClusterInfo *getTargetClusterInfo(const char *name)
{
    if (!name || !*name)
        return nullptr;
    IArrayOf<IPropertyTree> clusters;
    gatherClusters(clusters);
    for (const IPropertyTree *cluster : clusters)
        if (equalNoCase(cluster->queryText("@name"), name))
            return new ClusterInfo(*cluster);
    // A name that no cluster has may still be that of the component itself, which then counts as a
    // cluster with numChannels as its size. Unlike the search above, this comparison minds case.
    Owned<IPropertyTree> config(getComponentConfig());
    const char *process = config->queryText("@name");
    return process && !strcmp(process, name) ? new ClusterInfo(process, numChannels) : nullptr;
}

ClusterType getClusterType(const char *text, ClusterType dft)
{
    // Compares with the names that clusterTypeString gives, so a new type has to be added in both
    // places. The text none is not tried and gives `dft`.
    for (ClusterType type : {QuirnCluster, VundCluster})
        if (equalNoCase(text, clusterTypeString(type)))
            return type;
    return dft;
}

const char *clusterTypeString(ClusterType type)
{
    switch (type) {
    case QuirnCluster:
        return "quirn";
    case VundCluster:
        return "vund";
    default:
        return "none";
    }
}

void getEnvironmentVundClusterNames(StringArray &names, StringArray &groups)
{
    IArrayOf<IPropertyTree> clusters;
    gatherClusters(clusters);
    for (const IPropertyTree *cluster : clusters) {
        for (const IPropertyTree &batch : eachMatch(*cluster, "Vund")) {
            const char *name = batch.queryText("@name");
            const char *group = batch.queryText("@group");
            if (!name)
                continue;
            // Both arrays grow together, so entries at the same index belong to the same batch. A
            // batch without a group uses its name as the group.
            names.append(name);
            groups.append(group ? group : name);
        }
    }
}

StringBuffer &getQuirnQueueNames(StringBuffer &out, const char *process)
{
    if (!process || !*process)
        return out;
    IArrayOf<IPropertyTree> clusters;
    gatherClusters(clusters);
    StringArray queues;
    for (const IPropertyTree *cluster : clusters) {
        const char *engine = cluster->queryText("@process");
        // Several clusters may share one process, so the search goes on after a hit and gathers
        // the queues of all of them.
        if (engine && !strcmp(engine, process))
            splitList(cluster->queryText("@queues"), ',', queues, true);
    }
    return queues.join(",", out);
}

void closeEnvironment()
{
    LockScope block(storeCopyLock);
    // Only the flag is cleared. The tree stays, so getStoreEnvironment still has it to return when
    // there is no session.
    isCopyValid = false;
}
