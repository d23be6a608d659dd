#include "tests/endtoend/node.h"
#include "tests/kit/directory.h"
#include "tests/kit/port.h"

#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <yaml-cpp/yaml.h>

namespace fs = std::filesystem;

std::string builtFile(const std::string &name)
{
    return fs::read_symlink("/proc/self/exe").parent_path().parent_path() / name;
}

std::string builtLibrary(const std::string &query)
{
    const std::string file = "/lib" + query + ".so", tested = builtFile("lib/tested" + file);
    if (const char *released = getenv("QUIRN_TEST_RELEASED")) // the folder of another build
        for (const std::string folder : {"/lib/tested", "/lib"})
            if (fs::exists(released + folder + file))
                return released + folder + file;
    return fs::exists(tested) ? tested : builtFile("lib" + file);
}

// ---- The client ----------------------------------------------------------------------------------------------------

HttpClient::HttpClient(unsigned short port, const std::string &host) : host(host), port(port), curl(curl_easy_init()) {}

HttpClient::~HttpClient() { curl_easy_cleanup(curl); }

static size_t appendTo(char *data, size_t size, size_t count, void *body)
{
    static_cast<std::string *>(body)->append(data, size * count);
    return size * count;
}

Reply HttpClient::send(const std::string &path, const char *contentType, const std::string &body)
{
    Reply reply;
    const bool isCommand = path.starts_with("control/") || body.starts_with("<control:") || body.starts_with("<debug:");
    const std::string url = "http://" + host + ":" + std::to_string(port + 10 * isCommand) + "/" + path;
    curl_easy_reset(curl);
    curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(curl, CURLOPT_TIMEOUT, 60L);
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_PROXY, "");
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, appendTo);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &reply.body);
    curl_slist *headers = nullptr;
    if (contentType) {
        headers = curl_slist_append(nullptr, (std::string("Content-Type: ") + contentType).c_str());
        curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers);
        curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE, long(body.size()));
        curl_easy_setopt(curl, CURLOPT_POSTFIELDS, body.data());
    }
    CURLcode result = curl_easy_perform(curl);
    curl_slist_free_all(headers);
    if (result != CURLE_OK)
        return {0, curl_easy_strerror(result)};
    long opened = 0;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &reply.status);
    curl_easy_getinfo(curl, CURLINFO_NUM_CONNECTS, &opened);
    connections += opened;
    return reply;
}

// ---- The node ------------------------------------------------------------------------------------------------------

void writeConfiguration(const std::string &path, unsigned short port, const std::string &options)
{
    YAML::Node config = YAML::LoadFile(projectRoot() / "etc/quirn.yaml");
    for (const auto &option : YAML::Load(options))
        config["quirn"][option.first.Scalar()] = option.second;
    config["quirn"]["QuirnFarmProcess"][0]["port"] = port;
    std::ofstream(path) << config;
}

static constexpr const char *queries[] = {"spread", "people",  "hello", "primes", "planets", "wordcount", "values",
                                          "steps",  "outputs", "noted", "calls",  "stock",   "introduce"};

void NodeTest::SetUp()
{
    std::vector<std::string> publishing{"--config=node.yaml", "--createStore", "--querySet=examples"};
    for (const char *query : queries)
        publishing.push_back(copyLibrary(query));
    port = reservePort();
    writeConfiguration(directory + "/node.yaml", port, settings);
    ASSERT_EQ(run("quirnpublish", publishing), 0);
    node = startProgram(directory, program, {"--config=node.yaml"}, "node.log");
    ASSERT_GT(node, 0);
    for (int i = 0; i < 6000 && tail().find("Waiting for queries") == std::string::npos; i++)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

std::string NodeTest::copyLibrary(const std::string &name) const
{
    fs::copy_file(builtLibrary(name), libraryPath(name));
    return libraryPath(name);
}

void NodeTest::TearDown()
{
    if (node > 0) {
        int status = -1;
        kill(node, SIGTERM);
        waitpid(node, &status, 0);
        EXPECT_EQ(status, 0) << tail();
    }
}

int startProgram(const std::string &directory, const std::string &program, std::vector<std::string> arguments,
                 const std::string &output, std::vector<std::string> environment)
{
    std::string path = builtFile("bin/" + program);
    std::vector<char *> argv{path.data()}, variables;
    for (std::string &argument : arguments)
        argv.push_back(argument.data());
    argv.push_back(nullptr);
    for (std::string &variable : environment) // the first of a name counts
        variables.push_back(variable.data());
    for (char **variable = environ; *variable; ++variable)
        variables.push_back(*variable);
    variables.push_back(nullptr);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addchdir_np(&actions, directory.c_str());
    posix_spawn_file_actions_addopen(&actions, 1, output.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND, 0600);
    posix_spawn_file_actions_adddup2(&actions, 1, 2);
    posix_spawn_file_actions_addclosefrom_np(&actions, 3); // such as connections of the test's clients
    pid_t process = 0;
    int failure = posix_spawn(&process, path.c_str(), &actions, nullptr, argv.data(), variables.data());
    posix_spawn_file_actions_destroy(&actions);
    return failure ? -1 : process;
}

int runProgram(const std::string &directory, const std::string &program, std::vector<std::string> arguments,
               const std::string &output, std::vector<std::string> environment)
{
    const int process = startProgram(directory, program, std::move(arguments), output, std::move(environment));
    int status = -1;
    if (process < 0 || waitpid(process, &status, 0) != process)
        return -1;
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

int NodeTest::run(const std::string &program, std::vector<std::string> arguments, std::string *output)
{
    const int status = runProgram(directory, program, std::move(arguments));
    if (output)
        *output = readFile(directory + "/output");
    return status;
}

int NodeTest::publish(const std::string &library, const std::string &query)
{
    return run("quirnpublish", {"--config=node.yaml", "--querySet=examples", "--id=" + query, libraryPath(library)});
}

long NodeTest::residentKiB() const
{
    std::string status = readFile("/proc/" + std::to_string(node) + "/status");
    return atol(status.c_str() + status.find("VmRSS:") + 6);
}

long NodeTest::countSockets() const
{
    long count = 0;
    for (const fs::directory_entry &file : fs::directory_iterator("/proc/" + std::to_string(node) + "/fd")) {
        std::error_code closed; // meanwhile
        count += fs::read_symlink(file.path(), closed).string().starts_with("socket:");
    }
    return count;
}

std::string NodeTest::tail() const
{
    constexpr size_t enough = 4000;
    std::string log = readFile(directory + "/node.log");
    return log.size() > enough ? log.substr(log.size() - enough) : log;
}

// ---- A node of a cluster -------------------------------------------------------------------------------------------

void writeConfiguration(const std::string &path, unsigned short port, const std::vector<ClusterNode> &nodes,
                        const std::string &options)
{
    std::string all = "localAgent: false\nnumChannels: 0\n" + options + "\nQuirnServerProcess:\n";
    for (const ClusterNode &node : nodes)
        all += "  - netAddress: " + node.host + "\n";
    writeConfiguration(path, port, all);
}

ClusterNode::ClusterNode(const std::string &cluster, const std::string &name, unsigned number)
    : directory(cluster + "/" + name)
{
    const auto process = unsigned(getpid()); // other tests have other addresses
    host = "127." + std::to_string(process >> 8 & 0x7f) + "." + std::to_string(process & 0xff) + "." +
           std::to_string(number);
    fs::create_directory(directory);
}

void ClusterNode::start(const std::string &config, std::vector<std::string> environment)
{
    environment.push_back("QUIRN_HOST=" + host);
    process = startProgram(directory, "quirn", {"--config=" + config}, "log", std::move(environment));
    ASSERT_GT(process, 0);
}

void ClusterNode::waitUntilServing() const
{
    auto serves = [this] { return log().find("Waiting for queries") != std::string::npos; };
    for (int i = 0; i < 20000 && !serves(); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    ASSERT_TRUE(serves()) << log();
}

void ClusterNode::end(int signal)
{
    if (!process)
        return;
    int status = -1;
    kill(process, signal);
    waitpid(std::exchange(process, 0), &status, 0);
    EXPECT_EQ(status, signal == SIGKILL ? SIGKILL : 0) << log();
}

std::string ClusterNode::log() const { return readFile(directory + "/log"); }
