// The nodes of a cluster, and programs that publish, exchange these records through the cluster store. They tell which
// versions of queries a node's agents have, which ones its server needs, and what it serves. The records outlive
// sessions and restarts.
#pragma once
#include "platform/core/types.h"
#include "platform/store/store.h"
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

using QueryVersions = std::set<hash64_t>; // by the hashes that are in packets

struct NodeRecord
{
    /// A query of which the node does not serve the published version.
    struct Behind
    {
        std::string querySet, query, reason;
        bool isFailure;           // false: the node waits for other nodes
        bool isSuspended = false; // after a failure, if the node has no earlier version to go on with
        bool operator==(const Behind &) const = default;
    };

    SessionId session = 0;       // the latest one of the node; 0: it answered by itself, and has ended
    uint64_t since = 0;          // the store's last change before that session
    bool isShared = false;       // its agents answer other nodes, too
    bool isStarting = false;     // it does not answer clients yet
    std::string interface;       // of its build (ownInterface)
    uint32_t layout = 0;         // agents compare it with that of a request
    std::set<unsigned> channels; // that its agents serve
    std::set<std::string> querySets;
    // `has`: versions that its agents have. `needs`: versions that its server needs for what it serves, and for runs
    // that began with them.
    QueryVersions has, needs;
    uint64_t loadedChange = 0; // the last change of the store before it loaded what is published
    uint64_t servedChange = 0; // the last such change that it serves, except for queries that are behind
    std::vector<Behind> behind;

    bool isConnected = false; // true when the record was read; not stored

    bool operator==(const NodeRecord &) const = default;
};
using NodeRecords = std::map<std::string, NodeRecord>; // by address

NodeRecords readNodeRecords(const char *cluster);
/// Passes all records to `change`, and writes what it changed. If another process writes at the same time, `change` is
/// called again with the new records.
void changeNodeRecords(const char *cluster, const std::function<void(NodeRecords &)> &change);
/// Changes a single record, for changes that do not depend on other records.
void changeNodeRecord(const char *cluster, const std::string &address, const std::function<void(NodeRecord &)> &change);
std::vector<NodeRecords> readAllNodeRecords(); // the records of each cluster
