#include "kzn/kznfile/partlocations.h"
#include "kzn/kzn/settings.h"
#include "platform/observe/log.h"
#include "platform/store/filedesc.h"
#include "platform/store/planes.h"

#include <algorithm>
#include <climits>

namespace {

/// Ranks the copies of a part. Pass them cluster by cluster, in the order in which the part lists them.
class CopyRanking
{
public:
    /// Returns false if enough copies of this cluster are listed already, or if the cluster must not be used.
    bool rank(unsigned copy, unsigned cluster, const char *clusterName)
    {
        constexpr unsigned maxCopies = 2;
        if (cluster == currentCluster) {
            if (++copies > maxCopies)
                return false;
        } else {
            currentCluster = cluster;
            copies = 1;
            priority = getPriority(copy, clusterName);
        }
        return priority >= 0;
    }
    /// Returns the position of the current copy among the others: after those with the same priority.
    unsigned insert()
    {
        auto place = std::upper_bound(priorities.begin(), priorities.end(), priority, std::greater<>());
        auto position = unsigned(place - priorities.begin());
        priorities.insert(place, priority);
        return position;
    }

private:
    static int getPriority(unsigned copy, const char *clusterName)
    {
        if (const unsigned place = getPlanePreference(clusterName); place != NotFound) // planes are named like clusters
            return INT_MAX - int(place);
        if (preferredClusters.empty())
            return int(copy);
        constexpr int notListed = 100;
        auto found = preferredClusters.find(clusterName);
        return found == preferredClusters.end() ? notListed : found->second;
    }

    std::vector<int> priorities; // in descending order
    unsigned currentCluster = NotFound;
    unsigned copies = 0;
    int priority = 0;
};

bool isLocalFile(const RemoteFilename &location, const char *localFileName)
{
    StringBuffer path;
    return localFileName && location.isLocal() && !strcmp(location.getLocalPath(path).text(), localFileName);
}

StringBuffer &getClusterName(IPartDescriptor &part, unsigned cluster, StringBuffer &out)
{
    IFileDescriptor &file = part.queryFile();
    // If there is no cluster, the copy is on this machine.
    return cluster < file.countClusters() ? file.getClusterLabel(cluster, out) : out;
}

} // namespace

void appendRemoteLocations(IPartDescriptor &part, StringArray &locations, const char *localFileName,
                           const char *fromCluster, bool includeFromCluster)
{
    if (traceRemoteFiles)
        DBGLOG("appendRemoteLocations lfn=%s fromCluster=%s, includeFromCluster=%s",
               localFileName ? localFileName : "(null)", fromCluster ? fromCluster : "",
               includeFromCluster ? "true" : "false");
    const unsigned first = locations.length();
    CopyRanking ranking;
    for (unsigned copy = 0; copy < part.countCopies(); ++copy) {
        unsigned cluster = part.clusterOfCopy(copy);
        StringBuffer clusterName, path;
        getClusterName(part, cluster, clusterName);
        if (traceRemoteFiles)
            DBGLOG("appendRemoteLocations found entry in cluster %s", clusterName.text());
        if (fromCluster && *fromCluster && !strcmp(clusterName.text(), fromCluster) != includeFromCluster)
            continue;
        RemoteFilename location;
        if (isLocalFile(part.locateCopy(copy, location), localFileName) ||
            !ranking.rank(copy, cluster, clusterName.text()))
            continue;
        unsigned position = first + ranking.insert();
        locations.insert(location.getRemotePath(path).text(), position);
        if (traceRemoteFiles)
            DBGLOG("appendRemoteLocations adding location %s at position %u", path.text(), position);
    }
}

IPartDescriptor *queryMatchingRemotePart(IPartDescriptor *part, IFileDescriptor *remoteFile, unsigned partNum)
{
    IPartDescriptor *remote = remoteFile ? remoteFile->queryPartAt(partNum) : nullptr;
    unsigned crc, remoteCrc;
    if (!remote || !part || !part->getCrc(crc))
        return remote;
    return remote->getCrc(remoteCrc) && remoteCrc == crc ? remote : nullptr;
}

ILazyFileIO *createPhysicalFile(const char *lfn, IPartDescriptor &part, IPartDescriptor *remotePart,
                                QuirnFileType fileType, unsigned numParts, bool startCopy, unsigned channel)
{
    const char *source = part.queryFile().queryProperties().queryAttribute("@cloneFromPeerCluster");
    StringArray locations;
    if (!source)
        appendRemoteLocations(part, locations, nullptr, quirnName.text(), false);
    else if (*source != '-')
        appendRemoteLocations(part, locations, nullptr, source, true);
    if (remotePart)
        appendRemoteLocations(*remotePart, locations, nullptr, nullptr, false);
    return queryFileCache()->lookupFile(lfn, fileType, part, numParts, channel, locations, startCopy);
}
