#pragma once

#include "bench/servers.h"

#include <memory>

/// A node alone, with the data of bench/lookupdata.h and one query "lookup" for it, which is in that library.
class LookupNode
{
public:
    LookupNode(const Directory &directory, const char *library, unsigned threads) : port(findPort())
    {
        const std::filesystem::path build = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
        const std::string bin = build / "bin/";
        directory.write("node.yaml", configuration(threads));
        for (const std::string &what :
             {std::string("--packages=packages.xml"), (build / "lib/lib").string() + library + ".so"})
            if (Program(directory, "publish.log",
                        {bin + "quirnpublish", "--config=node.yaml", "--createStore", "--querySet=bench", "--id=lookup",
                         what})
                    .wait())
                throw std::runtime_error("The query could not be published");
        server = std::make_unique<Program>(directory, "node.log",
                                           std::vector<std::string>{bin + "quirn", "--config=node.yaml"});
    }
    const uint16_t port;
    std::unique_ptr<Program> server;

private:
    std::string configuration(unsigned threads) const
    {
        return "version: \"1.0\"\nquirn:\n  pilkServers: \".\"\n  querySets: bench\n  queryDir: queries\n"
               "  QuirnServerProcess:\n    - netAddress: \".\"\n  localAgent: true\n  numChannels: 1\n"
               "  useMemoryMappedIndexes: true\n  maxHttpConnectionRequests: 1000000000\n  maxHttpKeepAliveWait: "
               "600000\n  QuirnFarmProcess:\n    - "
               "port: " +
               std::to_string(port) + "\n      numThreads: " + std::to_string(threads) + "\n";
    }
};
