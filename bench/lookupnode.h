#pragma once

#include "bench/servers.h"

#include <memory>

/// A node alone, as a program of its own, with its files in a directory.
class NodeProgram
{
public:
    NodeProgram(const Directory &directory, unsigned threads) : port(findPort()), directory(directory)
    {
        directory.write("node.yaml", configuration(threads));
    }
    /// Runs one of the programs that prepare the node.
    void prepare(const std::string &program, std::vector<std::string> arguments) const
    {
        arguments.insert(arguments.begin(), {bin() + program, "--config=node.yaml"});
        if (Program(directory, "prepare.log", arguments).wait())
            throw std::runtime_error(program + " failed");
    }
    void start()
    {
        server = std::make_unique<Program>(directory, "node.log",
                                           std::vector<std::string>{bin() + "quirn", "--config=node.yaml"});
    }
    static std::string library(const std::string &name) { return build() / ("lib/lib" + name + ".so"); }

    const uint16_t port;
    std::unique_ptr<Program> server; // null until it is started

private:
    static std::filesystem::path build()
    {
        return std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    }
    static std::string bin() { return build() / "bin/"; }
    std::string configuration(unsigned threads) const
    {
        return "version: \"1.0\"\nquirn:\n  pilkServers: \".\"\n  querySets: bench\n  queryDir: queries\n"
               "  QuirnServerProcess:\n    - netAddress: \".\"\n  localAgent: true\n  numChannels: 1\n"
               "  useMemoryMappedIndexes: true\n  maxHttpConnectionRequests: 1000000000\n  maxHttpKeepAliveWait: "
               "600000\n  QuirnFarmProcess:\n    - "
               "port: " +
               std::to_string(port) + "\n      numThreads: " + std::to_string(threads) + "\n";
    }

    const Directory &directory;
};

/// With the data of bench/lookupdata.h and one query "lookup" for it, which is in that library.
class LookupNode : public NodeProgram
{
public:
    LookupNode(const Directory &directory, const char *libraryName, unsigned threads) : NodeProgram(directory, threads)
    {
        for (const std::string &what : {std::string("--packages=packages.xml"), library(libraryName)})
            prepare("quirnpublish", {"--createStore", "--querySet=bench", "--id=lookup", what});
        start();
    }
};
