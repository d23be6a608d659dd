// A node serves with each configuration that a page shows, and the programs beside it find its store and its files.

#include "tests/endtoend/node.h"
#include "tests/endtoend/pages.h"
#include "tests/kit/port.h"
#include "tests/kit/postgres.h"
#include "tests/kit/soon.h"
#include "tests/securesocket/certificates.h"

#include <optional>
#include <regex>
#include <sstream>

namespace fs = std::filesystem;

namespace {

struct Configuration
{
    std::string place;
    YAML::Node options; // the whole file with its section `quirn`, or what replaces options that are shipped
};

std::vector<Configuration> listConfigurations()
{
    std::vector<Configuration> found{{"data on another disk", YAML::Load("Directories: {data: /srv/data}")}};
    YAML::Node cluster;
    for (const std::string &page : listPages())
        for (const Block &block : readBlocks(page)) {
            YAML::Node options = readOptions(block);
            if (!options.size())
                continue;
            if (options["quirn"]) {
                if (!cluster.size())
                    cluster.reset(options);
            } else if (options["QuirnServerProcess"]) { // in place of some lines of the first cluster
                YAML::Node changed = YAML::Clone(cluster);
                changed["quirn"].remove("localAgent");
                for (const auto &option : options)
                    changed["quirn"][option.first.Scalar()] = option.second;
                options.reset(changed);
            }
            found.push_back({block.place, options});
        }
    return found;
}

/// Has everything that belongs to one configuration. It gets the addresses, ports and folders of this test.
struct Site
{
    explicit Site(const Configuration &configuration)
    {
        std::ostringstream options;
        options << configuration.options;
        std::string text = options.str();
        const auto replace = [&](const char *what, const std::string &with) {
            text = std::regex_replace(text, std::regex(what), with);
        };
        const std::string address = ClusterNode(directory, "any", 0).host;
        replace("(10|127)\\.0\\.0\\.", address.substr(0, address.size() - 1));
        replace("987[67]", std::to_string(port));
        replace("(/srv|/tmp|/var)/", directory + "$&");
        if (text.find("storeDatabase") != text.npos)
            replace("dbname=quirn user=quirn", database.emplace().settings());
        if (configuration.options["quirn"])
            std::ofstream(config) << text;
        else
            writeConfiguration(config, port, text);
        for (const YAML::Node &node : YAML::LoadFile(config)["quirn"]["QuirnServerProcess"])
            if (const std::string host = node["netAddress"].Scalar(); host != ".")
                nodes.emplace_back(directory, host, unsigned(std::stoi(host.substr(host.rfind('.') + 1))));
        for (const char *issuer : {"public", "web"}) {
            const std::string folder = directory + "/secrets/certificates/" + issuer;
            fs::create_directories(folder);
            certificate.write(folder + "/tls.crt");
            certificate.write(folder + "/ca.crt");
            certificate.writeKey(folder + "/tls.key");
        }
        fs::create_directories(directory + "/var/log/quirn"); // as the page says
        std::ofstream(directory + "/edition.csv") << "1,1\n2,1\n";
        for (const std::string library : {"hello", "people", "editions_data"})
            fs::copy_file(builtLibrary(library), directory + "/lib" + library + ".so");
    }
    ~Site()
    {
        for (ClusterNode &node : nodes)
            node.end();
        int status = 0;
        if (alone) {
            kill(alone, SIGTERM);
            waitpid(alone, &status, 0);
        }
        EXPECT_EQ(status, 0) << log();
    }
    void run(const char *program, std::vector<std::string> arguments) const
    {
        arguments.push_back("--config=" + config);
        std::vector<std::string> variables = environment;
        if (!nodes.empty())
            variables.push_back("QUIRN_HOST=" + nodes[0].host);
        EXPECT_EQ(runProgram(directory, program, std::move(arguments), "output", std::move(variables)), 0)
            << program << ": " << readFile(directory + "/output");
    }
    /// Returns the address of a node.
    std::string start()
    {
        if (nodes.empty()) { // as ./run does
            alone = startProgram(directory, "quirnserve", {"--config=" + config, "libhello.so", "libeditions_data.so"},
                                 "log", environment);
            EXPECT_TRUE(soon([this] { return log().find("until you press Ctrl-C") != std::string::npos; }, 3 * soonMs))
                << log();
            return "127.0.0.1";
        }
        run("quirnpublish", {"--createStore", "libhello.so"});
        for (ClusterNode &node : nodes)
            node.start(config, environment);
        for (ClusterNode &node : nodes)
            node.waitUntilServing();
        run("start_query", {"--resolveLocally=true", "--loadWorkunit=libeditions_data.so"});
        return nodes[0].host;
    }
    std::string log() const { return readFile(directory + "/log"); }

    const TestDirectory place;
    const std::string &directory = place.path, config = directory + "/node.yaml";
    const unsigned short port = reservePort();
    const Certificate certificate{"localhost", "DNS:localhost", nullptr};
    std::vector<std::string> environment{"QUIRN_SECRETS=" + directory + "/secrets"};
    std::optional<PrivatePostgres> database;
    std::vector<ClusterNode> nodes;
    int alone = 0; // the process of the node if it is the only one
};

} // namespace

TEST(Pages, ShowConfigurationsThatAllProgramsUnderstand)
{
    const mode_t before = umask(077); // for the secrets
    for (const Configuration &configuration : listConfigurations()) {
        SCOPED_TRACE(configuration.place);
        Site site(configuration);
        const std::string host = site.start();
        site.run("quirnsplit", {"--parts=2", "--as=split::all", "editions::all"});
        site.run("quirnpublish", {"libpeople.so"});
        EXPECT_EQ(HttpClient(site.port + 10, host).get("examples/people/json").status, 200);
    }
    umask(before);
}

TEST(Configurations, OthersCanPublishWhereOnlyCertainClientsMaySendCommands)
{
    const mode_t before = umask(077);
    Site site({"", YAML::Load("QuirnFarmProcess: [{port: 9876, tls: true, issuer: web, trusted_peers: webserver}]")});
    umask(before);
    site.start();
    ASSERT_FALSE(HasFailure()); // otherwise others would wait for the call that has started the node
    site.run("quirnpublish", {"libpeople.so"});
}
