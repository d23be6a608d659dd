// What the nodes of a cluster tell each other, and those who publish, through the cluster store: which versions of
// queries their agents have, which ones their servers ask for, and what they serve. It outlives sessions and restarts.
#pragma once
#include "platform/core/types.h"
#include "platform/store/store.h"
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

using QueryVersions = std::set<hash64_t>; // by the hashes that packets name

struct NodeRecord
{
    /// A query that is not served as it was published.
    struct Behind
    {
        std::string querySet, query, reason;
        bool isFailure; // else the node waits for others
        bool operator==(const Behind &) const = default;
    };

    SessionId session = 0;   // the latest
    bool isShared = false;   // its agents answer other nodes
    std::string headerStamp; // of its build
    uint32_t layout = 0;     // what agents compare with that of a request; 0: its build does not tell
    std::set<std::string> querySets;
    QueryVersions has, needs;  // of its agents; of its server, for what it serves and for runs that began with it
    uint64_t loadedChange = 0; // the last of the store's changes before it loaded what is published
    uint64_t servedChange = 0; // the same when it is served, but for what is behind
    std::vector<Behind> behind;

    bool isConnected = false; // as of the look at it; not written

    bool operator==(const NodeRecord &) const = default;
};
using NodeRecords = std::map<std::string, NodeRecord>; // by address

NodeRecords readNodeRecords(const char *cluster);
/// `change` sees what all others have written, and is called again when one of them writes meanwhile.
void changeNodeRecords(const char *cluster, const std::function<void(NodeRecords &)> &change);
/// Soon after a look at all of them: one record, for a change that depends on no other.
void changeNodeRecord(const char *cluster, const std::string &address, const std::function<void(NodeRecord &)> &change);
std::vector<NodeRecords> readAllNodeRecords(); // of each cluster
