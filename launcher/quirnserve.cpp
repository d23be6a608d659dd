// Makes a node serve finished query libraries. Runs the libraries that write data (their names end in _data) if their
// data is missing or out of date, and publishes the others. Then the node on the configured port loads everything. If
// no node is running there, this process becomes the node, unless a service runs it. A mistake in one library does not
// prevent the others from being served.
#include "kzn/kzn/errors.h"
#include "kzn/kznmain/entry.h"
#include "launcher/checklibrary.h"
#include "launcher/newdata.h"
#include "launcher/nodearguments.h"
#include "launcher/ownnode.h"
#include "launcher/storeclient.h"
#include "platform/core/atend.h"
#include "platform/loader/publish.h"
#include "platform/observe/log.h"
#include "platform/store/noderecord.h"
#include "platform/store/publishingturn.h"

#include <csignal>
#include <cstdio>
#include <fstream>
#include <functional>
#include <optional>
#include <set>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

namespace {

constexpr char usage[] =
    "Usage: quirnserve [--config=FILE] [--port=N] [--OPTION=VALUE]... [--try=PATH,...] LIBRARY...\n"
    "Publishes the query libraries to the node of the configuration. If the node is not running, starts it.\n"
    "Libraries whose names end in _data write the data of the others. All options of a node are allowed.\n"
    "  --try=PATH,...   example requests to print when a new node has started, such as hello?name=Ada\n"
    "  --service=NAME   the systemd service that runs the node. The node is then not started here\n"
    "  --unbuilt=NAME,...   queries whose present version could not be built\n"
    "  --all            there are no other libraries, so data that none of them writes any more is named\n";

constexpr char makeOption[] = "--make=";
constexpr char loadOption[] = "--loadWorkunit=";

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
            else if (argument.starts_with("--service="))
                service = argument.substr(10);
            else if (argument.starts_with("--unbuilt="))
                splitList(argument.c_str() + 10, ',', unbuilt, true);
            else if (argument == "--all")
                areAll = true;
            else if (argument.starts_with("--createStore")) // it always does
                continue;
            else if (argument.starts_with("--greet="))
                greeted = atoi(argument.c_str() + 8);
            else if (argument.starts_with("--mistakes="))
                mistakes = argument.substr(11);
            else
                (argument.starts_with("--") ? options : libraries).push_back(argument);
        isPlain = std::none_of(options.begin(), options.end(), [](const std::string &option) {
            return option.starts_with("--config=") || option.starts_with("--querySets=");
        });
        options = readNodeArguments(std::move(options));
    }

    bool hasQuery(const std::string &name) const
    {
        return std::any_of(libraries.begin(), libraries.end(), [&](const std::string &library) {
            return equalNoCase(getQueryName(library).c_str(), name.c_str());
        });
    }

    std::vector<std::string> options, libraries;
    std::string examples;
    std::string service;  // empty: there is none
    StringArray unbuilt;  // names of libraries
    bool isPlain;         // the caller has not said what the node serves
    int greeted = 0;      // for a call that only greets: the process of the node that is starting; otherwise 0
    std::string mistakes; // for the greeting, one on each line
    bool areAll = false;  // the libraries are all that there are
    bool asksForHelp = false;
};

/// Returns the path of one of Quirn's programs. An absolute path stays as it is.
std::string programPath(const char *name)
{
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / name;
}

std::string nameOf(const std::string &library) { return std::filesystem::path(library).stem(); }
bool writesData(const std::string &library) { return nameOf(library).ends_with("_data"); }

/// The variable that tells programs for whom they publish, as NAME=VALUE. Empty: this process does not publish.
std::string publishesFor;

/// Serves a process over a socket, until that process closes it.
using Serve = std::function<void(int socket)>;
constexpr int servedSocket = 3; // the other end, in the process that is served

/// Returns the exit status of the program. It is 0 if all went well.
int run(const char *program, std::vector<std::string> arguments, int output = STDERR_FILENO, int errors = STDERR_FILENO,
        const Serve &serve = {})
{
    const std::string path = programPath(program);
    arguments.insert(arguments.begin(), path);
    int ends[2] = {-1, -1};
    if (serve && socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0)
        throwErrorf(MSGAUD_user, errno, "Cannot make a socket: %s", strerror(errno));
    const Descriptor own(ends[0]);
    Descriptor others(ends[1]);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, output, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&actions, errors, STDERR_FILENO);
    if (serve)
        posix_spawn_file_actions_adddup2(&actions, others.query(), servedSocket);
    std::vector<char *> environment;
    if (!publishesFor.empty())
        environment.push_back(publishesFor.data());
    for (char **variable = environ; *variable; ++variable)
        environment.push_back(*variable);
    environment.push_back(nullptr);
    pid_t process = 0;
    const int error =
        posix_spawn(&process, path.c_str(), &actions, nullptr, pointersTo(arguments).data(), environment.data());
    posix_spawn_file_actions_destroy(&actions);
    if (error)
        throwErrorf(MSGAUD_user, error, "Cannot start %s: %s", path.c_str(), strerror(error));
    others.close();
    if (serve)
        serve(own.query());
    int status = 0;
    while (waitpid(process, &status, 0) < 0 && errno == EINTR) {
    }
    return status;
}

/// The output of a program that has failed, as lines. Empty if the program succeeded.
using Mistakes = std::vector<std::string>;

void print(const Mistakes &mistakes)
{
    for (const std::string &mistake : mistakes)
        fprintf(stderr, "%s\n", mistake.c_str());
}

/// With `isQuiet`, only errors and notes matter. Otherwise the user sees the program's output.
Mistakes runOrExplain(const char *program, const std::vector<std::string> &arguments, bool isQuiet,
                      const Serve &serve = {})
{
    FILE *said = tmpfile(), *nowhere = fopen("/dev/null", "w");
    if (!said || !nowhere)
        throwErrorf(MSGAUD_user, errno, "Cannot make a temporary file: %s", strerror(errno));
    const int status = run(program, arguments, fileno(isQuiet ? nowhere : said), fileno(said), serve);
    rewind(said);
    Mistakes lines;
    constexpr std::string_view exception = "EXCEPTION: ";
    char *line = nullptr;
    size_t size = 0;
    while (getline(&line, &size, said) > 0) {
        std::string_view text(line);
        text.remove_suffix(text.ends_with('\n'));
        text.remove_prefix(text.starts_with(exception) ? exception.size() : 0);
        if (!text.empty())
            lines.emplace_back(text);
    }
    free(line);
    fclose(said);
    fclose(nowhere);
    if (!status) {
        std::erase_if(lines, [&](const std::string &line) { return isQuiet && !line.starts_with("Note: "); });
        print(lines);
        return {};
    }
    const std::string who = isQuiet ? program : "its code"; // the user knows a data program by its own name
    if (WIFSIGNALED(status))
        lines.push_back(who + " was ended by signal " + std::to_string(WTERMSIG(status)) + " (" +
                        strsignal(WTERMSIG(status)) + ")");
    else if (lines.empty())
        lines.push_back(who + " has failed without giving a reason");
    return lines;
}

bool lacksStore(const IPropertyTree &answer)
{
    for (const IPropertyTree &exception : eachMatch(answer, "//Exception"))
        if (exception.readInt("Code") == errorPilk)
            return true;
    return false;
}

using QueryNames = std::set<std::string>;

/// `answer` is that of "state" or "reload".
QueryNames getFailed(const IPropertyTree &answer)
{
    QueryNames names;
    for (const IPropertyTree &failed : eachMatch(answer, "//Failed"))
        if (const char *query = failed.queryAttribute("@query"))
            names.insert(query);
    return names;
}

/// Adds a line for everything that the node does not serve. If other queries have failed before, that is only a note.
void noteFailures(const IPropertyTree &answer, const Arguments &arguments, const QueryNames &failedBefore,
                  Mistakes &mistakes)
{
    for (const IPropertyTree &exception : eachMatch(answer, "//Exception"))
        mistakes.push_back(std::string("The node has not loaded the new version: ") + exception.queryText("Message"));
    for (const IPropertyTree &failed : eachMatch(answer, "//Failed")) {
        const char *query = failed.queryAttribute("@query"), *map = failed.queryAttribute("@packageMap");
        const bool isOther = query && !arguments.hasQuery(query), isServed = failed.readBool("@servedAsBefore");
        const std::string what = std::string(query ? query : map) + ": " + failed.queryAttribute("@reason");
        if (isOther && !arguments.areAll && failedBefore.count(query)) {
            fprintf(stderr, "Note: still %s: %s\n", isServed ? "served in an old version" : "not served", what.c_str());
            continue;
        }
        mistakes.push_back((isServed ? "Old version still served: " : "Not served: ") + what +
                           (failed.readBool("@untilRestart")
                                ? ". The node tries again. If that does not help, remove the cause before the node "
                                  "restarts, because the data of the old version has been replaced"
                                : ""));
        if (isOther && arguments.areAll)
            mistakes.push_back("  Its library does not exist any more. To remove the query: quirnpublish --config=FILE "
                               "--remove=" +
                               std::string(query));
    }
}

/// Lets this process open as many files as the system allows. Shells commonly allow 1024, but data can be made from
/// thousands of files, which are open together.
class MoreOpenFiles
{
public:
    MoreOpenFiles()
    {
        constexpr rlim_t enough = 1000000;
        getrlimit(RLIMIT_NOFILE, &before);
        const rlimit more{std::max(before.rlim_cur, std::min(enough, before.rlim_max)), before.rlim_max};
        setrlimit(RLIMIT_NOFILE, &more);
    }
    ~MoreOpenFiles() { setrlimit(RLIMIT_NOFILE, &before); } // the node chooses its own limit

private:
    rlimit before{};
};

class Service
{
public:
    Service(const IPropertyTree &options, Arguments &arguments) : options(options), arguments(arguments), node(options)
    {
    }
    /// Returns false if this process has to become the node. `mistakes` gets what the node does not serve in the
    /// libraries' present version.
    bool renew(Mistakes &mistakes)
    {
        bool isRunning = node.isRunning();
        if (isRunning)
            followNode();
        connect();
        turn.emplace();
        publishesFor = turn->queryVariable();
        const AtEnd end([] { publishesFor.clear(); });
        if (const Owned<IPropertyTree> state = node.ask("state", answerMs))
            failedBefore = getFailed(*state);
        for (unsigned i = 0; i < arguments.unbuilt.length(); ++i)
            if (!writesData(arguments.unbuilt.item(i)))
                mistakes.push_back(
                    std::string(arguments.unbuilt.item(i)) +
                    ": its present version could not be built, as shown above. If an earlier one is published, it "
                    "stays in use");
        ProgramFiles files;
        leaveOutMissing(mistakes);
        const std::string waiting = makeData(mistakes, files);
        isRunning = isRunning || node.isRunning() || isStarting(); // it may have been started in the meantime
        if (isRunning && node.hasOtherEngine()) {
            mistakes.push_back(getNodeName() +
                               " still runs the previous build of Quirn. It serves no new data and no " +
                               "new queries until you restart it: " + describeRestart());
            return true;
        }
        publish(waiting, mistakes);
        isRunning = isRunning || node.isRunning(); // another call may have become the node
        FileReaders(files).printNotes(arguments.areAll);
        const std::string &unit = arguments.service;
        if (isRunning)
            reload(mistakes);
        else if (!unit.empty())
            mistakes.push_back("The node is not running. It will serve the new version when its service has started: "
                               "systemctl start " +
                               unit);
        try {
            reloadOthers(isRunning);
            removeUnusedLibraries();
        } catch (IPilkClient_Exception *e) { // what was said until now still has to be printed
            e->Release();
        }
        return isRunning || !unit.empty();
    }
    /// Waits for the node that this process has become, and prints which requests are possible.
    void greet() const;

private:
    std::string getNodeName() const { return "The node on port " + std::to_string(node.queryPort()); }
    std::string describeRestart() const
    {
        const std::string &unit = arguments.service, call = node.getCommandCall() + "/control/";
        return unit.empty() ? "stop it (Ctrl-C where it runs, or " + call + "closedown), and start ./run again"
                            : "systemctl restart " + unit + " (or without root rights: " + call +
                                  "restart), and start ./run again";
    }
    /// The node may have been started with another configuration, and serves only the query sets of that one.
    void followNode()
    {
        Owned<IPropertyTree> answer(node.ask("topology", answerMs));
        const IPropertyTree *used = answer ? answer->queryChild("Endpoint/quirn") : nullptr;
        if (used)
            noteOtherOptions(*used);
        const char *present = used ? used->queryAttribute("@querySets") : nullptr;
        const char *wanted = options.queryAttribute("@querySets");
        if (!present || (wanted && !strcmp(present, wanted)))
            return;
        if (!arguments.isPlain)
            throwErrorf(MSGAUD_user, -1,
                        "%s serves the query set \"%s\", and your configuration names \"%s\". Start ./run with the "
                        "configuration of the node (--config=FILE). Or, to use yours, %s",
                        getNodeName().c_str(), present, wanted ? wanted : "", describeRestart().c_str());
        fprintf(stderr, "Continuing with the query set \"%s\", which the node serves\n", present);
        arguments.options.push_back(std::string("--querySets=") + present);
    }
    /// The node keeps the options with which it was started.
    void noteOtherOptions(const IPropertyTree &used) const
    {
        std::string names;
        const Owned<IPropertyTree> wanted(copyPTreeWithoutSecrets(&options)); // as the node's answer
        Owned<IPTreeAttributeIterator> option(wanted->getAttributes());
        for (bool more = option->first(); more; more = option->next())
            if (const char *name = option->queryName(), *value = used.queryAttribute(name);
                strcmp(name, "@querySets") != 0 && !(value && !strcmp(value, option->queryValue())))
                names += (names.empty() ? "" : ", ") + std::string(name + 1);
        if (!names.empty())
            fprintf(stderr, "Note: %s does not use your value of %s until you restart it: %s\n", getNodeName().c_str(),
                    names.c_str(), describeRestart().c_str());
    }
    void connect() const
    {
        Owned<IPropertyTree> creating(copyPTree(&options));
        creating->writeBool("@createStore", true);
        connectToStore(*creating, true);
    }
    /// If the service has just been started, its node is still loading the queries.
    bool isStarting() const
    {
        constexpr char hasProcess[] = "systemctl show -P MainPID \"$0\" 2>/dev/null | grep -q '[1-9]'";
        return !arguments.service.empty() && run("/bin/sh", {"-c", hasProcess, arguments.service}) == 0;
    }
    void leaveOutMissing(Mistakes &mistakes) const
    {
        std::erase_if(arguments.libraries, [&](const std::string &library) {
            const std::string query = getQueryName(library);
            if (std::filesystem::exists(library) || arguments.unbuilt.contains(query.c_str()))
                return false;
            mistakes.push_back(query + ": there is no " + library +
                               ". If you have added the query during the build, start ./run again");
            return true;
        });
    }
    /// Returns the queries whose new versions have to wait for their data.
    std::string makeData(Mistakes &mistakes, ProgramFiles &files) const
    {
        const MoreOpenFiles more;
        std::vector<std::string> programs, queries;
        for (const std::string &library : arguments.libraries)
            if (writesData(library) || std::filesystem::exists(library))
                (writesData(library) ? programs : queries).push_back(std::filesystem::absolute(library));
        NewData data(programs, queries, arguments.areAll, arguments.unbuilt, mistakes);
        data.make([this](const DataProgram &program, const std::string &label, HeldFiles &sources, auto &asked) {
            fprintf(stderr, "Preparing data (%s)\n", program.getName().c_str());
            std::vector<std::string> call{makeOption + label};
            call.insert(call.end(), arguments.options.begin() + 1, arguments.options.end());
            call.insert(call.end(), {"--resolveLocally=true", loadOption + program.queryLibrary()});
            Mistakes said = runOrExplain("quirnserve", call, false, [&](int reader) { asked = sources.serve(reader); });
            const std::string reason = said.empty() ? "" : said.back();
            if (!said.empty())
                said.pop_back();
            print(said);
            return reason;
        });
        data.publish();
        files = data.listFiles();
        return data.listWaiting();
    }
    void publish(const std::string &waiting, Mistakes &mistakes) const
    {
        std::vector<std::string> call(arguments.options.begin() + 1, arguments.options.end());
        std::erase_if(call, [](const std::string &option) {
            return !isNodeOption(std::string_view(option).substr(2, option.find('=') - 2));
        });
        call.insert(call.end(), {"--wait=false", "--trial=" + waiting}); // `reload` waits
        const size_t numOptions = call.size();
        for (const std::string &library : arguments.libraries)
            if (!writesData(library) && !arguments.unbuilt.contains(getQueryName(library).c_str()))
                call.push_back(library);
        if (call.size() == numOptions)
            return;
        const Mistakes reasons = runOrExplain("quirnpublish", call, true);
        mistakes.insert(mistakes.end(), reasons.begin(), reasons.end());
    }
    /// A node that is starting answers when it serves. Returns null if it does not come back.
    Owned<IPropertyTree> askForReload() const
    {
        constexpr unsigned patienceMs = 600000, returnMs = 60000, pauseMs = 200;
        Owned<IPropertyTree> answer = node.ask("reload", patienceMs);
        for (const ElapsedTimer timer; (!answer || OwnNode::isLeaving(answer.get())) && timer.elapsedMs() < returnMs;
             sleepMs(pauseMs))
            if (node.isRunning())
                answer = node.ask("reload", patienceMs);
        return answer;
    }
    void reload(Mistakes &mistakes) const
    {
        Owned<IPropertyTree> answer = askForReload();
        // If the store was deleted, and has been created again above, the node finds it when it checks its connection.
        constexpr unsigned pauseMs = 1000, longestLookMs = 40000;
        for (ElapsedTimer timer; answer && lacksStore(*answer) && timer.elapsedMs() < longestLookMs;) {
            sleepMs(pauseMs);
            answer = askForReload();
        }
        const std::string name = getNodeName();
        if (!answer || OwnNode::isLeaving(answer.get())) {
            mistakes.push_back(name + (answer ? " is stopping" : " has not answered") +
                               ". After its next start, it will serve the new version");
            return;
        }
        noteFailures(*answer, arguments, failedBefore, mistakes);
        fprintf(stderr, "%s has loaded the new version%s\n", name.c_str(),
                mistakes.empty() ? "" : ", except for this:");
    }

    /// Other nodes may have been started in this folder with another port. They watch the store.
    void reloadOthers(bool isRunning) const
    {
        std::vector<std::string> nodes;
        for (const NodeRecords &cluster : readAllNodeRecords())
            for (const auto &[address, record] : cluster)
                if (record.isConnected)
                    nodes.push_back(address);
        if (nodes.size() <= isRunning)
            return;
        requestReload();
        if (!isRunning && arguments.service.empty())
            fprintf(stderr, "Note: the node %s already serves this folder. Starting another one on port %u\n",
                    nodes[0].c_str(), node.queryPort());
    }

    static constexpr unsigned answerMs = 10000;

    const IPropertyTree &options;
    Arguments &arguments;
    const OwnNode node;
    QueryNames failedBefore;
    std::optional<PublishingTurn> turn; // lasts until the node has started
};

/// Returns false also for a process that has ended and is still listed, because its caller has not waited for it yet.
static bool isAlive(pid_t process)
{
    std::ifstream status("/proc/" + std::to_string(process) + "/stat");
    std::string text;
    std::getline(status, text);
    const size_t state = text.rfind(") "); // after the name of the program
    return state != text.npos && text[state + 2] != 'Z';
}

void Service::greet() const
{
    constexpr unsigned pauseMs = 100, patienceMs = 600000;
    Owned<IPropertyTree> state;
    for (bool isListening = false;; sleepMs(pauseMs)) {
        const bool isStarting = isAlive(arguments.greeted); // the program that starts a daemon ends when it serves
        state = node.askNewNode("reload", patienceMs);      // its answer names what cannot be served
        if (state)
            break;
        if (!isStarting)
            return;
        if (std::exchange(isListening, node.hasCommandPort())) // it refuses them, as without a client's certificate
            break;
    }
    StringArray querySets, examples;
    splitList(options.queryAttribute("@querySets"), ',', querySets, true);
    StringArray all;
    splitList(arguments.examples.c_str(), ',', all, true);
    for (unsigned i = 0; i < all.length(); ++i) // the user may have removed the query of an example
        if (const std::string example = all.item(i); arguments.hasQuery(example.substr(0, example.find_first_of("/?"))))
            examples.append(example.c_str());
    const std::string address = node.getAddress() + "/" + (querySets.length() ? querySets.item(0) : "");
    fprintf(stderr, "\nServing the queries at %s until you press Ctrl-C.%s\n\n", address.c_str(),
            examples.length() ? " In another terminal, try:" : "");
    for (unsigned i = 0; i < examples.length(); ++i)
        fprintf(stderr, "  curl %s'%s/%s'\n", node.getCurlOptions().c_str(), address.c_str(), examples.item(i));
    fputc('\n', stderr);
    Mistakes mistakes;
    if (!arguments.mistakes.empty())
        mistakes.push_back(arguments.mistakes);
    if (state)
        noteFailures(*state, arguments, {}, mistakes);
    print(mistakes);
}

/// Starts a process that greets. Until it has ended, a copy of this process keeps what this one holds, such as its turn
/// to publish, so that nobody else starts the node.
void greetApart(const std::vector<std::string> &greeting) noexcept
{
    if (const pid_t child = fork()) {
        waitpid(child, nullptr, 0);
        return;
    }
    if (!fork()) // the node waits for none of its child processes
        run("quirnserve", greeting);
    _exit(0);
}

/// Replaces this process with the node.
[[noreturn]] void becomeNode(Arguments &arguments, const Mistakes &mistakes)
{
    std::vector<std::string> greeting(arguments.options.begin() + 1, arguments.options.end());
    greeting.insert(greeting.end(), {"--greet=" + std::to_string(getpid()), "--try=" + arguments.examples});
    std::string lines;
    if (arguments.areAll)
        greeting.push_back("--all");
    for (const std::string &mistake : mistakes)
        lines += (lines.empty() ? "" : "\n") + mistake;
    greeting.push_back("--mistakes=" + lines);
    greeting.insert(greeting.end(), arguments.libraries.begin(), arguments.libraries.end());
    greetApart(greeting);
    close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_CLOEXEC);
    const std::string path = programPath("quirn");
    execv(path.c_str(), pointersTo(arguments.options).data());
    throwErrorf(MSGAUD_user, errno, "Cannot start %s: %s", path.c_str(), strerror(errno));
}

} // namespace

/// Runs a data program in a child process, which leaves the new files unpublished until the other programs have run.
/// Its parent holds the sources, and nobody would want the files without it.
static int makeData(int argc, const char **argv)
{
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const char *const library = argv[argc - 1] + strlen(loadOption);
    const std::string mistake = findFailureApart(library, [&] {
        removeLog();
        return checkLibrary(library);
    });
    if (!mistake.empty()) {
        fprintf(stderr, "%s\n", mistake.c_str());
        return 1;
    }
    readHeldFiles(servedSocket);
    leaveNewFilesUnpublished(argv[1] + strlen(makeOption));
    argv[1] = argv[0];
    const int result = start_query(argc - 1, argv + 1);
    return result ? result : quirn_exit_status();
}

int main(int argc, const char **argv)
{
    if (argc > 1 && !strncmp(argv[1], makeOption, strlen(makeOption)))
        return makeData(argc, argv);
    Arguments arguments(argc, argv);
    if (arguments.asksForHelp || arguments.libraries.empty()) {
        fputs(usage, arguments.asksForHelp ? stdout : stderr);
        return arguments.asksForHelp ? 0 : 1;
    }
    removeLog(); // the program itself says what is wrong
    return withOptions(pointersTo(arguments.options).data(), {}, [&](const IPropertyTree &options, const auto &) {
        leaveNewFilesUnpublished(""); // so that they are visible here
        Service service(options, arguments);
        Mistakes mistakes;
        if (arguments.greeted) {
            service.greet();
        } else if (options.countMatches("QuirnServerProcess") < 2) { // a cluster's queries are published by hand
            if (!service.renew(mistakes))
                becomeNode(arguments, mistakes);
        } else if (arguments.service.empty()) {
            arguments.examples.clear(); // perhaps they are not published
            becomeNode(arguments, mistakes);
        } else {
            fprintf(stderr, "To start the new build: systemctl restart %s\n", arguments.service.c_str());
        }
        print(mistakes);
        return mistakes.empty();
    });
}
