#pragma once

// A node with a cluster store of its own, in this process.

#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznpilk/pilklink.h"
#include "kzn/kznpilk/statecache.h"
#include "platform/io/file.h"
#include "platform/loader/dllserver.h"
#include "platform/store/backend.h"
#include "platform/store/store.h"
#include "platform/tree/config.h"
#include "platform/tree/xml.h"
#include "platform/udp/topology.h"
#include "tests/kit/directory.h"
#include "tests/kit/errors.h"
#include "tests/kit/soon.h"

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gmock/gmock.h>
#include <iterator>
#include <string>
#include <thread>
#include <unistd.h>

class NodeTest : public testing::Test
{
protected:
    NodeTest()
    {
        std::string yaml = "quirn:\n  name: testnode\n  Directories:\n    data: " + directory +
                           "/data\n    store: " + directory + "/store\n";
        const char *argv[] = {"test", nullptr};
        topology.take(loadConfiguration(yaml.c_str(), argv, "quirn", "QUIRN_TEST", "/nonexistent.xml"));
        quirnName = StringBuffer("testnode");
        fileNameServicePilk = StringBuffer(".");
        queryDirectory = StringBuffer(libraries().c_str());
        parallelQueryLoadThreads = 4;
        agentQueryReleaseDelaySeconds = 0;
        localAgent = true;
        numChannels = 1;
        SocketEndpoint self;
        self.set("127.0.0.1:9876");
        myNode.setIp(self.address);
        createStaticTopology(
            {{QuirnEndpointInfo::QuirnServer, 0, self, 0}, {QuirnEndpointInfo::QuirnAgent, 1, self, 0}}, 0);
        pilkCheckInterval = 50;
        // If the process had a store in another test, it does not create one, but waits for its return.
        Owned<IStoreBackend> created(createSqliteStore(storeDirectory().c_str()));
    }
    ~NodeTest() override
    {
        closedownClientProcess();
        releaseQuirnStateCache();
        removeDirectory(libraries());
        std::filesystem::create_directory(libraries());
    }

    /// Writes an element of the store, as an operator's tool does.
    static void write(const char *path, const char *xml)
    {
        Owned<IPropertyTree> tree(createPTreeFromXMLString(xml));
        Owned<IRemoteConnection> connection(querySDS().connect(path, 0, StoreModeWrite | StoreModeCreate, 5000));
        IPropertyTree &root = *connection->queryTree();
        for (IPropertyTree &old : eachMatch(root, "*"))
            root.removeChild(&old);
        Owned<IPTreeAttributeIterator> attributes(tree->getAttributes());
        for (bool more = attributes->first(); more; more = attributes->next())
            root.setAttribute(attributes->queryName(), attributes->queryValue());
        for (IPropertyTree &child : eachMatch(*tree, "*"))
            root.addChild(nullptr, linked(&child));
        connection->commit();
    }

    /// A process fetches libraries into the same directory for ever.
    static const std::string &libraries()
    {
        static const struct Place
        {
            ~Place() { removeDirectory(path); }
            const std::string path = "/tmp/nodetest." + std::to_string(getpid()) + "/";
        } place;
        return place.path;
    }
    std::string storeDirectory() const { return getStoreDirectory(); }
    std::string stateFile() const { return queryDirectory.text() + std::string("QuirnLocalState.xml"); }

    const TestDirectory place;
    const std::string &directory = place.path;
};

inline std::string xmlOf(const IPropertyTree *tree)
{
    StringBuffer text;
    return tree ? toXML(tree, text, 0, ptw_oneLine).text() : "";
}
inline std::string xmlOf(const Owned<IPropertyTree> &tree) { return xmlOf(tree.get()); }
