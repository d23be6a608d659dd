/*
 * Gives tests a node that runs in a temporary directory, with a server and an agent for channel 1
 * on the local address and two other hosts whose files are really on the local disk. The fixture
 * sets the global options, the topology and the remote file hooks, and its destructor takes the
 * caches down in a fixed order. A test usually calls configure() for special options, puts files
 * in place with write(), describes them as a published file with describe() and opens a part with
 * find(). The times and sizes of write() and describe() belong together: a part matches the disk
 * if both were given the same text.
 */
#pragma once

// A node with its own data directory, and other hosts whose files lie in directories beside it.

#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/filecache.h"
#include "kzn/kznfile/partlocations.h"
#include "platform/core/clock.h"
#include "platform/index/keycache.h"
#include "platform/remotefile/remotefile.h"
#include "platform/store/filedesc.h"
#include "platform/store/nodegroup.h"
#include "platform/tree/config.h"
#include "platform/tree/xml.h"
#include "platform/udp/topology.h"
#include "tests/kit/directory.h"
#include "tests/kit/errors.h"
#include "tests/kit/soon.h"

#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gmock/gmock.h>
#include <string>
#include <thread>

// At most the first 100 bytes. The braces fix the order of evaluation, and the string is built
// after read() has filled the buffer.
inline std::string readAll(IFileIO &file)
{
    char text[100];
    return {text, file.read(0, sizeof(text), text)};
}

class FileCacheTest : public testing::Test
{
protected:
    static constexpr const char *peer = "10.9.0.2", *far = "10.9.0.3"; // of this cluster, and of another

    FileCacheTest()
    {
        configure("");
        Owned<IPropertyTree> hosts(createPTree("Quirn"));
        for (const char *host : {peer, far}) {
            // Requests for a host are mapped to a directory named after its address, which must
            // exist before files are put there.
            std::filesystem::create_directories(directory + "/" + host);
            IPropertyTree *mapped = hosts->addChild("RemoteFiles/Host", createPTree("Host"));
            mapped->setAttribute("@address", host);
            mapped->setAttribute("@directory", (directory + "/" + host).c_str());
        }
        installDefaultFileHooks(hosts.get());
        SocketEndpoint self;
        self.set("127.0.0.1:9876");
        myNode.setIp(self.address);
        numChannels = 1;
        // The server is on channel 0 and the agent on channel 1, both at this node's own address.
        createStaticTopology(
            {{QuirnEndpointInfo::QuirnServer, 0, self, 0}, {QuirnEndpointInfo::QuirnAgent, 1, self, 0}}, 0);
        quirnName = StringBuffer("here");
        lazyOpen = true;
        copyResources = false;
        useRemoteResources = true;
        minFreeDiskSpace = 0;
        useHardLink = false;
    }
    ~FileCacheTest() override
    {
        // Key caches hold on to files, so they are emptied before the file cache is stopped.
        clearKeyStoreCache(true);
        releaseNodeCaches(); // they know files by their numbers in this cache
        stopFileCache();
        setRemoteFileProvider(nullptr);
        releaseComponentConfig();
    }
    void configure(const std::string &options)
    {
        stopFileCache(); // the next use makes one that follows the options
        // The options are appended below "quirn:", so each line of them must be indented by two
        // spaces and end with a newline.
        std::string yaml = "version: \"1.0\"\nquirn:\n  name: here\n" + options;
        const char *argv[] = {"test", nullptr};
        topology.take(loadConfiguration(yaml.c_str(), argv, "quirn", "QUIRN_TEST", "/nonexistent.xml"));
    }

    std::string dataDirectory() const { return directory + "/data"; }
    std::string pathOf(const std::string &name) const { return dataDirectory() + "/" + name; }
    /// On this node, or on another host.
    void write(const std::string &name, const std::string &text, const char *host = nullptr) const
    {
        std::string path = (host ? directory + "/" + host : "") + pathOf(name);
        std::filesystem::create_directories(std::filesystem::path(path).parent_path());
        // The temporary stream is closed at the end of the statement. Setting the time before that
        // would be undone by the write.
        std::ofstream(path) << text;
        CDateTime time;
        // This is a quarter of a second past the time that describe() publishes, so a comparison
        // has to ignore the fraction.
        time.setText("2024-05-06T07:08:09.25");
        Owned<IFile>(createFileObject(path.c_str()))->setModified(time);
    }
    /// A file whose parts, "NAME.1" and so on, are published with the size of `text`.
    Owned<IFileDescriptor> describe(const char *name, const std::string &text, unsigned numParts = 1,
                                    const char *kind = nullptr) const
    {
        Owned<IFileDescriptor> file(createFileDescriptor());
        file->setLogicalName(name);
        file->setPartCount(numParts);
        file->setDirectory(dataDirectory().c_str());
        // "%p" becomes the number of the part, counted from 1, which gives names like "f.1".
        file->setMask((std::string(name) + ".%p").c_str());
        if (kind)
            file->queryProperties().setAttribute("@kind", kind);
        for (unsigned i = 0; i < numParts; ++i) {
            IPropertyTree &part = file->queryPartAt(i)->queryProperties();
            // Every part is given the size of the whole text, so files of several parts need the
            // same length in each.
            part.writeInt64("@size", int64_t(text.size()));
            part.setAttribute("@modified", "2024-05-06T07:08:09");
        }
        SocketEndpoint here[2] = {queryMyNode(), SocketEndpoint(IpAddress(peer), 0)};
        SocketEndpoint elsewhere(IpAddress(far), 0);
        ClusterPartDiskMapSpec twice, once;
        twice.copies = 2;
        // Every part has its first copy here, the next one on the peer.
        twice.copyOffset = 1;
        // A single part has its second copy on the peer. Several parts get a group of just this
        // node and one copy each, because two nodes would share them out between them.
        file->addCluster(Owned<IGroup>(createIGroup(numParts > 1 ? 1 : 2, here)).get(), numParts > 1 ? once : twice,
                         "here");
        // Added second, so the copy on the far host comes after those of "here". Tests that count
        // copies depend on this order.
        file->addCluster(Owned<IGroup>(createIGroup(1, &elsewhere)).get(), once, "there");
        return file;
    }
    Owned<ILazyFileIO> find(IFileDescriptor &file, unsigned part = 0, bool startCopy = false,
                            QuirnFileType type = QUIRN_FILE, unsigned channel = 1) const
    {
        StringBuffer name;
        return Owned<ILazyFileIO>(createPhysicalFile(file.queryProperties().queryText("@name"), *file.queryPartAt(part),
                                                     nullptr, type, file.countParts(), startCopy, channel));
    }

    // Declared before the reference that is bound to its path. As a member it also outlives the
    // body of the destructor, so the files are still there while the caches are being stopped.
    const TestDirectory place;
    const std::string &directory = place.path;
};
