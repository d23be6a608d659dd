#include "platform/store/noderecord.h"
#include "platform/core/clock.h"
#include "platform/store/backend.h"
#include "platform/store/storepath.h"
#include <cstdlib>

// One entry for each cluster, so that whoever decides by the records of others, and writes his own, does so at one
// moment.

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

NodeRecord readRecord(const IPropertyTree &node)
{
    NodeRecord record;
    record.session = node.readInt64("@session");
    record.isShared = node.readBool("@shared");
    record.headerStamp = textOf(node.queryAttribute("@headerStamp"));
    record.loadedChange = uint64_t(node.readInt64("@loadedChange"));
    record.servedChange = uint64_t(node.readInt64("@servedChange"));
    record.has = readVersions(node, "Has");
    record.needs = readVersions(node, "Needs");
    for (const IPropertyTree &serves : eachMatch(node, "Serves"))
        record.querySets.insert(textOf(serves.queryAttribute("@querySet")));
    for (const IPropertyTree &behind : eachMatch(node, "Behind"))
        record.behind.push_back({textOf(behind.queryAttribute("@querySet")), textOf(behind.queryAttribute("@query")),
                                 textOf(behind.queryAttribute("@reason")), behind.readBool("@failed")});
    return record;
}

void addRecord(IPropertyTree &cluster, const std::string &address, const NodeRecord &record)
{
    IPropertyTree &node = *cluster.addChild("Node", createPTree("Node"));
    node.setAttribute("@address", address.c_str());
    node.writeInt64("@session", record.session);
    node.writeBool("@shared", record.isShared);
    node.setAttribute("@headerStamp", record.headerStamp.c_str());
    node.writeInt64("@loadedChange", int64_t(record.loadedChange));
    node.writeInt64("@servedChange", int64_t(record.servedChange));
    writeVersions(node, "Has", record.has);
    writeVersions(node, "Needs", record.needs);
    for (const std::string &querySet : record.querySets)
        node.addChild("Serves", createPTree("Serves"))->setAttribute("@querySet", querySet.c_str());
    for (const NodeRecord::Behind &behind : record.behind) {
        IPropertyTree &element = *node.addChild("Behind", createPTree("Behind"));
        element.setAttribute("@querySet", behind.querySet.c_str());
        element.setAttribute("@query", behind.query.c_str());
        element.setAttribute("@reason", behind.reason.c_str());
        element.writeBool("@failed", behind.isFailure);
    }
}

NodeRecords readRecords(MemoryBuffer &bytes)
{
    NodeRecords records;
    Owned<IPropertyTree> cluster(bytes.length() ? deserializePTree(bytes) : nullptr);
    if (cluster)
        for (const IPropertyTree &node : eachMatch(*cluster, "Node"))
            records[textOf(node.queryAttribute("@address"))] = readRecord(node);
    return records;
}

} // namespace

bool NodeRecord::isConnected() const
{
    return session && bool(Owned<IPropertyTree>(querySessionManager().getSession(session)));
}

NodeRecords readNodeRecords(const char *cluster)
{
    MemoryBuffer bytes;
    uint64_t version;
    getStoreBackend()->read(entryOf(cluster).c_str(), bytes, version);
    return readRecords(bytes);
}

void changeNodeRecords(const char *cluster, const std::function<void(NodeRecords &)> &change)
{
    constexpr unsigned longestPauseMs = 20;
    const std::string entry = entryOf(cluster);
    Owned<IStoreBackend> store = getStoreBackend();
    for (;; sleepMs(1 + unsigned(nsTick() / 1000 % longestPauseMs))) {
        MemoryBuffer before, after;
        uint64_t version = 0;
        if (!store->read(entry.c_str(), before, version))
            version = 0;
        const NodeRecords known = readRecords(before);
        NodeRecords records = known;
        change(records);
        if (records == known)
            return;
        Owned<IPropertyTree> tree(createPTree("Cluster"));
        tree->setAttribute("@name", cluster);
        for (const auto &[address, record] : records)
            addRecord(*tree, address, record);
        serializePTree(tree.get(), after);
        const StoreWrite write{entry.c_str(), int64_t(version), &after};
        if (store->write(&write, 1))
            return;
    }
}

void forEachNodeRecord(const std::function<void(const std::string &address, const NodeRecord &)> &visit)
{
    std::vector<StoreEntry> clusters;
    getStoreBackend()->readAll("Nodes", clusters);
    for (StoreEntry &cluster : clusters)
        for (const auto &[address, record] : readRecords(cluster.tree))
            visit(address, record);
}
