#include "platform/store/nodegroup.h"
#include "platform/core/containers.h"
#include "platform/store/client.h"
#include "platform/store/planes.h"
#include "platform/store/storepath.h"
#include "platform/tree/config.h"
#include "platform/udp/topology.h"
#include <cstdlib>
#include <vector>

namespace {

class Group final : public CInterfaceOf<IGroup>
{
public:
    explicit Group(std::vector<SocketEndpoint> nodes) : nodes(std::move(nodes)) {}

    unsigned ordinality() const override { return unsigned(nodes.size()); }
    const SocketEndpoint &queryEndpoint(unsigned rank) const override
    {
        REQUIRE(rank < nodes.size());
        return nodes[rank];
    }
    unsigned rank(const SocketEndpoint &ep) const override
    {
        return find([&](const SocketEndpoint &node) { return node.address == ep.address; });
    }
    unsigned rank() const override
    {
        return find([](const SocketEndpoint &node) { return node.address.isLocal(); });
    }
    bool contains(const SocketEndpoint &ep) const override { return rank(ep) != NotFound; }
    StringBuffer &getText(StringBuffer &out) const override
    {
        for (size_t i = 0; i < nodes.size(); ++i)
            nodes[i].getEndpointText(i ? out.append(',') : out);
        return out;
    }

private:
    template <class F> unsigned find(F matches) const
    {
        for (size_t i = 0; i < nodes.size(); ++i)
            if (matches(nodes[i]))
                return unsigned(i);
        return NotFound;
    }

    const std::vector<SocketEndpoint> nodes;
};

IGroup *createGroupOfMe()
{
    SocketEndpoint me = queryMyNode();
    return createIGroup(1, &me);
}

class NamedGroups final : public INamedGroups
{
public:
    IGroup *lookup(const char *name, StringBuffer *defaultDir, unsigned) override
    {
        if (!name || !*name || beginsWithNoCase(name, "foreign::"))
            return nullptr;
        if (IGroup *one = lookupMember(name, defaultDir))
            return one;
        if (Owned<IPropertyTree> plane{getStoragePlane(name)}) {
            if (defaultDir)
                plane->readText("@directory", *defaultDir);
            const char *hosts = plane->queryAttribute("@hosts");
            return hosts && *hosts ? createIGroup(hosts, 0) : createGroupOfMe();
        }
        if (IGroup *stored = lookupStore(name, defaultDir))
            return stored;
        IGroup *own = lookupNode(name);
        if (!own && usesClusterStore() && !getStoreClient())
            throwStoreError(
                ("not connected, so nobody can tell whether there is a cluster " + std::string(name)).c_str());
        return own;
    }
    void resetCache() override {} // nothing is cached

private:
    // Looks up "group[N]".
    IGroup *lookupMember(const char *name, StringBuffer *defaultDir)
    {
        const char *bracket = strrchr(name, '[');
        if (!bracket || bracket == name || bracket[1] < '0' || bracket[1] > '9')
            return nullptr;
        char *end;
        unsigned long number = strtoul(bracket + 1, &end, 10);
        if (strcmp(end, "]") != 0)
            return nullptr;
        Owned<IGroup> whole(lookup(StringBuffer(bracket - name, name).text(), defaultDir, 0));
        if (!whole || !number || number > whole->ordinality())
            return nullptr;
        return createIGroup(1, &whole->queryEndpoint(unsigned(number - 1)));
    }

    IGroup *lookupStore(const char *name, StringBuffer *defaultDir)
    {
        Owned<StoreClient> client = getStoreClient();
        if (!client)
            return nullptr;
        Owned<IPropertyTree> group(readStoreEntry(client->queryBackend(), collectionEntry("Groups/Group", name)));
        if (!group)
            return nullptr;
        std::vector<SocketEndpoint> nodes;
        for (IPropertyTree &node : eachMatch(*group, "Node")) {
            SocketEndpoint endpoint;
            if (!endpoint.set(node.queryAttribute("@address")))
                return nullptr;
            nodes.push_back(endpoint);
        }
        if (defaultDir)
            group->readText("@directory", *defaultDir);
        return createIGroup(unsigned(nodes.size()), nodes.data());
    }

    IGroup *lookupNode(const char *name)
    {
        Owned<IPropertyTree> config(getComponentConfig());
        const char *own = config->queryAttribute("@name");
        if (strcmp(name, ".") == 0 || (own && strcmp(name, own) == 0))
            return createGroupOfMe();
        // Only accepts addresses. The name of an unknown group must not lead to a request to a name server.
        const char *port = strchr(name, ':') == strrchr(name, ':') ? strchr(name, ':') : nullptr;
        IpAddress address;
        bool numeric = *name == '[' || address.setNumeric(StringBuffer(port ? port - name : strlen(name), name).text());
        return numeric ? createIGroup(name, 0) : nullptr;
    }
};

} // namespace

IGroup *createIGroup(const char *endpoints, unsigned short defaultPort)
{
    StringArray names;
    splitList(endpoints, ',', names);
    std::vector<SocketEndpoint> nodes;
    for (unsigned i = 0; i < names.length(); ++i) {
        SocketEndpoint node;
        if (!node.set(names.item(i), defaultPort))
            return nullptr;
        nodes.push_back(node);
    }
    return nodes.empty() ? nullptr : new Group(std::move(nodes));
}

IGroup *createIGroup(unsigned count, const SocketEndpoint *endpoints)
{
    return new Group(std::vector<SocketEndpoint>(endpoints, endpoints + count));
}

SocketEndpoint queryMyNode() { return {myNode.isNull() ? queryHostAddress() : myNode.getIpAddress(), 0}; }

void initMyNode()
{
    if (myNode.isNull() && queryHostAddress().isIPv4())
        myNode.setIp(queryHostAddress());
}

INamedGroups &queryNamedGroupStore()
{
    static NamedGroups groups;
    return groups;
}
