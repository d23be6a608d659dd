#include "platform/store/noderecord.h"
#include "platform/core/clock.h"
#include "platform/store/backend.h"
#include "platform/store/storepath.h"
#include "platform/threads/lock.h"
#include <cstdlib>

// There is one entry for each cluster. So a process can decide from the records of others and write its own in a single
// change.

namespace {

std::string entryOf(const char *cluster) { return collectionEntry("Nodes/Cluster", cluster); }

void writeVersions(IPropertyTree &node, const char *name, const QueryVersions &versions)
{
    StringBuffer text;
    for (hash64_t version : versions)
        text.appendFormat("%llx ", (unsigned long long)version);
    node.writeText(name, text.text());
}

QueryVersions readVersions(const IPropertyTree &node, const char *name)
{
    QueryVersions versions;
    const char *text = node.queryText(name);
    for (char *end = nullptr; text && *text; text = end) {
        const hash64_t version = strtoull(text, &end, 16);
        if (end == text)
            break;
        versions.insert(version);
        while (*end == ' ')
            ++end;
    }
    return versions;
}

const char *textOf(const char *text) { return text ? text : ""; }

NodeRecord readRecord(const IPropertyTree &node, const std::set<SessionId> &living)
{
    NodeRecord record;
    record.session = node.readInt64("@session");
    record.since = uint64_t(node.readInt64("@since"));
    record.isConnected = living.count(record.session);
    record.isShared = node.readBool("@shared");
    record.isStarting = node.readBool("@starting");
    record.interface = textOf(node.queryAttribute("@interface"));
    record.layout = uint32_t(node.readInt64("@layout"));
    record.loadedChange = uint64_t(node.readInt64("@loadedChange"));
    record.servedChange = uint64_t(node.readInt64("@servedChange"));
    record.has = readVersions(node, "Has");
    record.needs = readVersions(node, "Needs");
    for (const IPropertyTree &serves : eachMatch(node, "Channel"))
        record.channels.insert(unsigned(serves.readInt("@number")));
    for (const IPropertyTree &serves : eachMatch(node, "Serves"))
        record.querySets.insert(textOf(serves.queryAttribute("@querySet")));
    for (const IPropertyTree &behind : eachMatch(node, "Behind"))
        record.behind.push_back({textOf(behind.queryAttribute("@querySet")), textOf(behind.queryAttribute("@query")),
                                 textOf(behind.queryAttribute("@reason")), behind.readBool("@failed"),
                                 behind.readBool("@suspended")});
    return record;
}

void addRecord(IPropertyTree &cluster, const std::string &address, const NodeRecord &record)
{
    IPropertyTree &node = *cluster.addChild("Node", createPTree("Node"));
    node.setAttribute("@address", address.c_str());
    node.writeInt64("@session", record.session);
    node.writeInt64("@since", int64_t(record.since));
    node.writeBool("@shared", record.isShared);
    node.writeBool("@starting", record.isStarting);
    node.setAttribute("@interface", record.interface.c_str());
    node.writeInt64("@layout", record.layout);
    node.writeInt64("@loadedChange", int64_t(record.loadedChange));
    node.writeInt64("@servedChange", int64_t(record.servedChange));
    writeVersions(node, "Has", record.has);
    writeVersions(node, "Needs", record.needs);
    for (unsigned channel : record.channels)
        node.addChild("Channel", createPTree("Channel"))->writeInt("@number", int(channel));
    for (const std::string &querySet : record.querySets)
        node.addChild("Serves", createPTree("Serves"))->setAttribute("@querySet", querySet.c_str());
    for (const NodeRecord::Behind &behind : record.behind) {
        IPropertyTree &element = *node.addChild("Behind", createPTree("Behind"));
        element.setAttribute("@querySet", behind.querySet.c_str());
        element.setAttribute("@query", behind.query.c_str());
        element.setAttribute("@reason", behind.reason.c_str());
        element.writeBool("@failed", behind.isFailure);
        element.writeBool("@suspended", behind.isSuspended);
    }
}

NodeRecords readRecords(MemoryBuffer &bytes, const std::set<SessionId> &living)
{
    NodeRecords records;
    Owned<IPropertyTree> cluster(bytes.length() ? deserializePTree(bytes) : nullptr);
    if (cluster)
        for (const IPropertyTree &node : eachMatch(*cluster, "Node"))
            records[textOf(node.queryAttribute("@address"))] = readRecord(node, living);
    return records;
}

struct Seen
{
    uint64_t version = 0; // 0: the entry does not exist
    NodeRecords records;
};

Seen look(IStoreBackend &store, const std::string &entry)
{
    std::vector<StoreEntry> found;
    std::set<SessionId> living;
    store.readAll({entry.c_str()}, found, &living);
    return found.empty() ? Seen() : Seen{found.front().version, readRecords(found.front().tree, living)};
}

/// What this process has last read or written for one cluster. Mostly it is still valid a moment later.
struct LastSeen
{
    Mutex lock;
    SessionId session GUARDED_BY(lock) = 0;
    std::string entry GUARDED_BY(lock);
    Seen seen GUARDED_BY(lock);
};
LastSeen &lastSeen = *new LastSeen; // never destroyed, because nodes write until the end of the process

void note(SessionId session, const std::string &entry, const Seen &seen)
{
    LockScope block(lastSeen.lock);
    lastSeen.session = session;
    lastSeen.entry = entry;
    lastSeen.seen = seen;
}

/// Returns version 0 if nothing is known.
Seen recall(SessionId session, const std::string &entry)
{
    LockScope block(lastSeen.lock);
    return session == lastSeen.session && entry == lastSeen.entry ? lastSeen.seen : Seen();
}

/// Reads the records if none are known, or if another process has written since.
void changeRecords(const char *cluster, Seen seen, const std::function<void(NodeRecords &)> &change)
{
    constexpr unsigned longestPauseMs = 20;
    const std::string entry = entryOf(cluster);
    const SessionId session = querySessionManager().queryOwnSession();
    Owned<IStoreBackend> store = getStoreBackend();
    for (bool isLooking = !seen.version;; isLooking = true) {
        if (isLooking)
            seen = look(*store, entry);
        const NodeRecords known = seen.records;
        change(seen.records);
        if (seen.records == known)
            return note(session, entry, seen);
        Owned<IPropertyTree> tree(createPTree("Cluster"));
        tree->setAttribute("@name", cluster);
        for (const auto &[address, record] : seen.records)
            addRecord(*tree, address, record);
        MemoryBuffer bytes;
        serializePTree(tree.get(), bytes);
        uint64_t version = 0;
        const StoreWrite write{entry.c_str(), int64_t(seen.version), &bytes, &version};
        if (store->write(&write, 1)) {
            seen.version = version;
            return note(session, entry, seen);
        }
        sleepMs(1 + unsigned(nsTick() / 1000 % longestPauseMs));
    }
}

} // namespace

NodeRecords readNodeRecords(const char *cluster) { return look(*getStoreBackend(), entryOf(cluster)).records; }

void changeNodeRecords(const char *cluster, const std::function<void(NodeRecords &)> &change)
{
    changeRecords(cluster, {}, change);
}

void changeNodeRecord(const char *cluster, const std::string &address, const std::function<void(NodeRecord &)> &change)
{
    changeRecords(cluster, recall(querySessionManager().queryOwnSession(), entryOf(cluster)),
                  [&](NodeRecords &records) { change(records[address]); });
}

std::vector<NodeRecords> readAllNodeRecords()
{
    std::vector<StoreEntry> clusters;
    std::set<SessionId> living;
    getStoreBackend()->readAll({"Nodes"}, clusters, &living);
    std::vector<NodeRecords> all;
    for (StoreEntry &cluster : clusters)
        all.push_back(readRecords(cluster.tree, living));
    return all;
}
