// Has a node serve finished query libraries: runs those that write data (their names end in _data) if their data is
// missing or made from something else, publishes the others, and has the node on the configured port load all that.
// When none runs there, this process becomes it.
#include "kzn/kzn/errors.h"
#include "kzn/kznmain/entry.h"
#include "launcher/dataprogram.h"
#include "launcher/nodearguments.h"
#include "launcher/ownnode.h"
#include "launcher/storeclient.h"
#include "platform/loader/publish.h"

#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr char usage[] =
    "Usage: quirnserve [--config=FILE] [--port=N] [--OPTION=VALUE]... [--try=PATH,...] LIBRARY...\n"
    "Has the node of the configuration serve the query libraries, and starts it when it does not run.\n"
    "Those whose names end in _data write the data of the others. The options are those of the node.\n"
    "  --try=PATH,...   requests that a new node is to tell its user, such as hello?name=Ada\n";

struct Arguments
{
    Arguments(int argc, const char **argv)
    {
        options.push_back(argv[0]);
        for (const std::string &argument : std::vector<std::string>(argv + 1, argv + argc))
            if (argument == "--help" || argument == "-h")
                asksForHelp = true;
            else if (argument.starts_with("--try="))
                examples = argument.substr(6);
            else if (argument.starts_with("--greet="))
                greeted = atoi(argument.c_str() + 8);
            else
                (argument.starts_with("--") ? options : libraries).push_back(argument);
        options = readNodeArguments(std::move(options));
    }

    std::vector<std::string> options, libraries;
    std::string examples;
    int greeted = 0; // the process of a node that another one of this program starts; 0: this is no such call
    bool asksForHelp = false;
};

std::string programPath(const char *name)
{
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / name;
}

std::string nameOf(const std::string &library) { return std::filesystem::path(library).stem(); }
bool writesData(const std::string &library) { return nameOf(library).ends_with("_data"); }

/// What it says tells why it failed. `isQuiet`: only its errors do.
bool run(const char *program, std::vector<std::string> arguments, bool isQuiet)
{
    const std::string path = programPath(program);
    arguments.insert(arguments.begin(), path);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    if (isQuiet)
        posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    else
        posix_spawn_file_actions_adddup2(&actions, STDERR_FILENO, STDOUT_FILENO);
    pid_t process = 0;
    const int error = posix_spawn(&process, path.c_str(), &actions, nullptr, pointersTo(arguments).data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    if (error)
        throwErrorf(MSGAUD_user, error, "Cannot start %s: %s", path.c_str(), strerror(error));
    int status = 0;
    while (waitpid(process, &status, 0) < 0 && errno == EINTR) {
    }
    return status == 0;
}

bool lacksStore(const IPropertyTree &answer)
{
    for (const IPropertyTree &exception : eachMatch(answer, "//Exception"))
        if (exception.readInt("Code") == errorPilk)
            return true;
    return false;
}

/// Prints what the node does not serve. False: all is served.
bool reportFailures(const IPropertyTree &answer, const std::vector<std::string> &libraries)
{
    bool any = false;
    for (const IPropertyTree &exception : eachMatch(answer, "//Exception")) {
        fprintf(stderr, "The node has not loaded what is new: %s\n", exception.queryText("Message"));
        any = true;
    }
    for (const IPropertyTree &failed : eachMatch(answer, "//Failed")) {
        const char *query = failed.queryAttribute("@query"), *map = failed.queryAttribute("@packageMap");
        const bool isLeftOver = query && std::none_of(libraries.begin(), libraries.end(), [&](const std::string &one) {
                                    return equalNoCase(nameOf(one).c_str(), (std::string("lib") + query).c_str());
                                });
        fprintf(stderr, "%s: %s: %s\n", failed.readBool("@servedAsBefore") ? "Served as it was before" : "Not served",
                query ? query : map, failed.queryAttribute("@reason"));
        if (isLeftOver)
            fprintf(stderr,
                    "  Its library is not here any more. To take it away: quirnpublish --config=FILE --remove=%s\n",
                    query);
        any = true;
    }
    return any;
}

class Service
{
public:
    Service(const IPropertyTree &options, const Arguments &arguments)
        : options(options), arguments(arguments), node(options)
    {
    }
    /// False: the node does not run yet.
    bool renew()
    {
        const bool isRunning = node.isRunning();
        if (isRunning) // a new node says so itself
            for (const std::string &name : findUnknownOptions(options))
                fprintf(stderr, "There is no option %s\n", name.c_str());
        connect();
        for (const std::string &library : arguments.libraries)
            if (writesData(library))
                prepare(library);
        if (isRunning && !node.hasThisEngine())
            throwErrorf(
                MSGAUD_user, -1,
                "The node on port %u goes on with the engine that it began with. To have the one that is built now, "
                "end it (Ctrl-C where it runs, or %s/control/closedown) and start again",
                node.queryPort(), node.getCommandCall().c_str());
        const bool isPublished = publish();
        if (isRunning) // also then: there may be new data for the others
            reload(isPublished);
        if (!isPublished)
            throwError(MSGAUD_user, -1, "Not all queries are published");
        removeUnusedLibraries();
        return isRunning;
    }
    /// Waits for the node that this process has become, and says what can be asked.
    void greet() const;

private:
    void connect() const
    {
        Owned<IPropertyTree> creating(copyPTree(&options));
        creating->writeBool("@createStore", true);
        connectToStore(*creating, true);
    }
    void prepare(const std::string &library) const
    {
        const DataProgram program(std::filesystem::absolute(library));
        if (program.isDone())
            return;
        fprintf(stderr, "Preparing data (%s)\n", nameOf(library).c_str() + 3);
        std::vector<std::string> call(arguments.options.begin() + 1, arguments.options.end());
        call.insert(call.end(), {"--resolveLocally=true", "--loadWorkunit=" + library});
        if (!run("start_query", call, false))
            throwErrorf(MSGAUD_user, -1, "%s has not written its data", library.c_str());
        program.noteDone();
    }
    bool publish() const
    {
        std::vector<std::string> call(arguments.options.begin() + 1, arguments.options.end());
        call.push_back("--wait=false"); // `reload` does
        const size_t numOptions = call.size();
        for (const std::string &library : arguments.libraries)
            if (!writesData(library))
                call.push_back(library);
        return call.size() == numOptions || run("quirnpublish", call, true);
    }
    void reload(bool isPublished) const
    {
        constexpr unsigned patienceMs = 600000;
        Owned<IPropertyTree> answer = node.ask("reload", patienceMs);
        // A store that was deleted, and made anew above, is found by the node when it looks again.
        constexpr unsigned pauseMs = 1000, longestLookMs = 40000;
        for (ElapsedTimer timer; answer && lacksStore(*answer) && timer.elapsedMs() < longestLookMs;) {
            sleepMs(pauseMs);
            answer = node.ask("reload", patienceMs);
        }
        if (!answer)
            throwErrorf(MSGAUD_user, -1, "The node on port %u has not answered", node.queryPort());
        if (reportFailures(*answer, arguments.libraries))
            throwErrorf(MSGAUD_user, -1, "The node on port %u serves the rest", node.queryPort());
        if (isPublished)
            fprintf(stderr, "The node that runs on port %u has loaded what is new\n", node.queryPort());
    }

    const IPropertyTree &options;
    const Arguments &arguments;
    const OwnNode node;
};

void Service::greet() const
{
    constexpr unsigned pauseMs = 100, patienceMs = 600000;
    Owned<IPropertyTree> state;
    for (;; sleepMs(pauseMs)) {
        const bool isStarting = kill(arguments.greeted, 0) == 0; // who starts a daemon ends when that serves
        state = node.ask("reload", patienceMs);                  // which names what cannot be served
        if (state)
            break;
        if (!isStarting)
            return;
    }
    StringArray querySets, examples;
    splitList(options.queryAttribute("@querySets"), ',', querySets, true);
    splitList(arguments.examples.c_str(), ',', examples, true);
    const std::string address = node.getAddress() + "/" + (querySets.length() ? querySets.item(0) : "");
    fprintf(stderr, "\nServing the queries at %s until you press Ctrl-C. In another terminal, try:\n\n",
            address.c_str());
    for (unsigned i = 0; i < examples.length(); ++i)
        fprintf(stderr, "  curl %s'%s/%s'\n", node.getCurlOptions().c_str(), address.c_str(), examples.item(i));
    fputc('\n', stderr);
    reportFailures(*state, arguments.libraries);
}

/// Takes the place of this process. What its caller holds open, such as a lock, stays with the one that greets.
int becomeNode(Arguments &arguments)
{
    std::vector<std::string> greeting(arguments.options.begin() + 1, arguments.options.end());
    greeting.insert(greeting.end(), {"--greet=" + std::to_string(getpid()), "--try=" + arguments.examples});
    greeting.insert(greeting.end(), arguments.libraries.begin(), arguments.libraries.end());
    run("quirnserve", greeting, false);
    close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_CLOEXEC);
    const std::string path = programPath("quirn");
    execv(path.c_str(), pointersTo(arguments.options).data());
    perror(path.c_str());
    return 1;
}

unsigned countNodes(const IPropertyTree &options)
{
    unsigned nodes = 0;
    for ([[maybe_unused]] const IPropertyTree &node : eachMatch(options, "QuirnServerProcess"))
        ++nodes;
    return nodes;
}

} // namespace

int main(int argc, const char **argv)
{
    Arguments arguments(argc, argv);
    if (arguments.asksForHelp || arguments.libraries.empty()) {
        fputs(usage, arguments.asksForHelp ? stdout : stderr);
        return arguments.asksForHelp ? 0 : 1;
    }
    if (arguments.greeted && fork() != 0) // the node waits for none of its children
        return 0;
    bool isServed = false;
    const int result =
        withOptions(pointersTo(arguments.options).data(), [&](const IPropertyTree &options, const auto &) {
            Service service(options, arguments);
            if (arguments.greeted)
                service.greet();
            else if (countNodes(options) < 2) // what a cluster serves is published once, from any of its machines
                isServed = service.renew();
            return true;
        });
    return result || isServed || arguments.greeted ? result : becomeNode(arguments);
}
