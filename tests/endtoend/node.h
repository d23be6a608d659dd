#pragma once

// Real processes: a node with the example queries, in a directory and on a port of its own, and the programs around it.

#include "tests/kit/directory.h"

#include <csignal>
#include <curl/curl.h>
#include <gtest/gtest.h>
#include <string>
#include <vector>

struct Reply
{
    long status = 0; // 0: no answer
    std::string body;
};

// A connection that is kept while the node keeps it. Commands go to the port for them.
class HttpClient
{
public:
    explicit HttpClient(unsigned short port, const std::string &host = "127.0.0.1");
    ~HttpClient();
    HttpClient(const HttpClient &) = delete;
    HttpClient &operator=(const HttpClient &) = delete;

    Reply get(const std::string &path) { return send(path, nullptr, ""); }
    Reply post(const std::string &path, const char *contentType, const std::string &body)
    {
        return send(path, contentType, body);
    }
    long countConnections() const { return connections; }

private:
    Reply send(const std::string &path, const char *contentType, const std::string &body);

    const std::string host;
    const unsigned short port;
    CURL *const curl;
    long connections = 0;
};

/// Runs one of the project's programs in that directory, where its output goes to the file `output`. Its process, or
/// -1.
int startProgram(const std::string &directory, const std::string &program, std::vector<std::string> arguments,
                 const std::string &output, std::vector<std::string> environment = {});
/// Runs a program to its end. Its exit status, or -1.
int runProgram(const std::string &directory, const std::string &program, std::vector<std::string> arguments,
               const std::string &output = "output", std::vector<std::string> environment = {});
/// Writes the configuration that is shipped, with another port, and with these options in place of its own.
void writeConfiguration(const std::string &path, unsigned short port, const std::string &options);
std::string builtFile(const std::string &name); // such as "bin/quirn"
std::string builtLibrary(const std::string &query);

/// A node of a cluster. It has an address of its own, and a folder in that of the cluster. All nodes run with the same
/// configuration.
class ClusterNode
{
public:
    ClusterNode(const std::string &cluster, const std::string &name, unsigned number); // the last number of its address
    void start(const std::string &config, std::vector<std::string> environment = {});
    void waitUntilServing() const;
    void end(int signal = SIGTERM); // if it runs; it has to end well
    std::string log() const;

    std::string host, directory;
    int process = 0;
};
void writeConfiguration(const std::string &path, unsigned short port, const std::vector<ClusterNode> &nodes,
                        const std::string &options);

class NodeTest : public testing::Test
{
protected:
    void SetUp() override;    // publishes the examples and starts a node that serves them
    void TearDown() override; // the node has to end well

    // Runs one of the project's programs to its end; what it prints goes to `output`.
    int run(const std::string &program, std::vector<std::string> arguments, std::string *output = nullptr);
    int publish(const std::string &library, const std::string &query);
    std::string libraryPath(const std::string &name) const { return directory + "/lib" + name + ".so"; }
    std::string copyLibrary(const std::string &name) const; // from the build; its path
    std::string storeDirectory() const { return directory + "/store"; }
    std::string tail() const;  // the end of the node's log
    long residentKiB() const;  // the node's memory
    long countSockets() const; // that the node has open

    std::string program = "quirn"; // the node
    std::string settings = "{}";   // its options, in place of those that are shipped
    unsigned short port = 0;
    const TestDirectory place;
    const std::string &directory = place.path;
    int node = 0; // its process
};
