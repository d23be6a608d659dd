// What each command says, and what it changes.
#include "kzn/kzn/settings.h"
#include "kzn/kzncontrol/command.h"
#include "kzn/kzncontrol/control.h"
#include "kzn/kznmain/metrics.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznstate/packageset.h"
#include "platform/loader/publish.h"
#include "platform/observe/monitor.h"
#include "platform/store/nodegroup.h"
#include "platform/threads/cpu.h"
#include "tests/kit/page.h"
#include "tests/kit/published.h"
#include "tests/kit/references.h"
#include "tests/kznpilk/node.h"

#include <sstream>

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;
using testing::StartsWith;

namespace {

// Runs control commands inside the test process through doControlMessage and checks the reply as
// well as what it leaves behind: global settings, the topology tree and its hash, the connection
// to the store and the loaded queries. The fixture prepares these, serve adds published queries
// for the tests that need them, and run turns each outcome into one string without the closing
// status line. Much of the state is global to the process, so tests put back settings that would
// disturb later ones.
const std::string ok = " <Status>ok</Status>\n";

// Sets up the globals that commands work on and clears them in the destructor. The member before
// is initialised ahead of the constructor's body, so it holds the directory the test was started
// from, not the one the body changes to.
class Commands : public NodeTest
{
protected:
    Commands()
    {
        fs::current_path(directory); // event files are written there
        allQuerySetNames.clear();
        allQuerySetNames.append("sales");
        quirnMetrics.take(createQuirnMetricsManager());
    }
    ~Commands() override
    {
        // Done here because the base class is destroyed after this body; by then the process no
        // longer stands in the test's directory.
        fs::current_path(before);
        stopPerformanceMonitor();
        globalPackageSetManager.clear();
        quirnMetrics.clear();
    }
    // Publishes libpeople.so in the query set sales under the given id and adds two entries: an
    // alias whose name needs escaping in XML, and a query whose library does not exist. The alias
    // refers to people, so it fits only when that is the id.
    void serve(const char *id)
    {
        Owned<IGroup> servers(createIGroup(".", 7070));
        ASSERT_TRUE(initClientProcess(servers.get(), StoreRoleTool, 5000, false));
        fs::path built = fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "lib" / "libpeople.so";
        StringBuffer installed;
        publishLibrary(installed, built.c_str(), "sales", id, "tester");
        Owned<IRemoteConnection> set(querySDS().connect("QuerySets/QuerySet[@id='sales']", 0, StoreModeWrite, 5000));
        for (const char *xml :
             {"<Alias name=\"folk's &lt;own>\" id='people'/>", "<Query id='broken' dll='libnone.so'/>"})
            set->queryTree()->addChild(nullptr, createPTreeFromXMLString(xml));
        set->commit();
        // Gives up the connection, opened for writing, before the package sets are loaded from the
        // same store.
        set.clear();
        globalPackageSetManager.take(createQuirnPackageSetManager(nullptr));
        globalPackageSetManager->load();
    }
    /// "CODE: message" when it fails.
    std::string run(const std::string &request)
    {
        StringBuffer reply;
        try {
            doControlMessage(*Owned<IPropertyTree>(createPTreeFromXMLString(request.c_str())), reply, logctx);
        } catch (IException *e) {
            Owned<IException> failure(e);
            // A command that fails must not have reported a status before.
            EXPECT_THAT(reply.text(), Not(HasSubstr("Status")));
            reply.clear();
            return describeError(e, reply).text();
        }
        std::string all = reply.text();
        // Each successful reply has to end with the status line. It is checked here once, so the
        // tests compare only what comes before it.
        EXPECT_TRUE(all.ends_with(ok)) << all;
        // The min keeps the subtraction from wrapping below zero when a reply is shorter than the
        // status line; the check above has reported that case.
        return all.substr(0, all.size() - std::min(all.size(), ok.size()));
    }

    const fs::path before = fs::current_path();
    StringContextLogger logctx;
};

} // namespace

TEST_F(Commands, SettingsAreSeenByTheNodeAndInItsConfiguration)
{
    const int64_t cpus = queryMachineCpus();
    // Without a value parallelAggregate becomes the number of CPUs, and a larger value is cut to
    // four times that: with 8 CPUs, 100000 gives 32. The strings have names because the cases keep
    // pointers into them.
    const std::string cpusText = std::to_string(cpus), mostText = std::to_string(4 * cpus);
    // A request, the setting as the node sees it afterwards, and the option as the topology shows
    // it. The cases run in order on the same globals, so each one starts from what the previous
    // ones left.
    struct Case
    {
        const char *request;
        std::function<int64_t()> setting;
        // Needs 64 bits: one case expects 5000000000, another 0xffffffff as a positive number.
        int64_t is;
        const char *option, *shows; // null: not there
    } cases[] = {
        {"<control:trace level='250'/>", []() -> int64_t { return traceLevel.load(); }, 100, "@traceLevel", "100"},
        {"<CONTROL:Trace/>", []() -> int64_t { return traceLevel.load(); }, 0, "@traceLevel", "0"},
        {"<control:logfullqueries/>", []() -> int64_t { return logFullQueries.get(); }, 1, "@logFullQueries", "true"},
        {"<control:checkingHeap val='no'/>", []() -> int64_t { return defaultCheckingHeap.get(); }, 0, "@checkingHeap",
         "0"},
        {"<control:parallelAggregate/>", []() -> int64_t { return parallelAggregate.get(); }, cpus,
         "@parallelAggregate", cpusText.c_str()},
        {"<control:parallelAggregate val='100000'/>", []() -> int64_t { return parallelAggregate.get(); }, 4 * cpus,
         "@parallelAggregate", mostText.c_str()},
        {"<control:defaultSLAPriorityTimeLimit limit='7000'/>",
         []() -> int64_t { return defaultTimeLimit[SLAPriority]; }, 7000, "@defaultSLAPriorityTimeLimit", "7000"},
        {"<control:minFreeDiskSpace val='5000000000'/>", []() -> int64_t { return minFreeDiskSpace; }, 5000000000,
         "@minFreeDiskSpace", "5000000000"},
        {"<control:fieldTranslationEnabled val='yes'/>",
         []() -> int64_t { return int64_t(fieldTranslationEnabled.get()); }, 2, "@fieldTranslationEnabled", "Payload"},
        {"<control:fieldTranslationEnabled/>", []() -> int64_t { return int64_t(fieldTranslationEnabled.get()); }, 5,
         "@fieldTranslationEnabled", "PayloadRemoveOnly"},
        {"<control:testAgentFailure/>", []() -> int64_t { return testAgentFailure.get(); }, 0xffffffff,
         "expert/@testAgentFailure", nullptr},
        {"<control:watchActivityId/>", []() -> int64_t { return watchActivityId.get(); }, 1, "@watchActivityId",
         nullptr},
        {"<control:steppingEnabled val='0'/>", []() -> int64_t { return steppingEnabled.get(); }, 0, "@steppingEnabled",
         nullptr},
        {"<control:memtracesizelimit value='12'/>", [] { return int64_t(0); }, 0, "@memTraceSizeLimit", "12"},
    };
    for (const Case &c : cases) {
        hash64_t before = currentTopologyHash;
        EXPECT_EQ(run(c.request), "") << c.request;
        EXPECT_EQ(c.setting(), c.is) << c.request;
        EXPECT_STREQ(topology->queryText(c.option), c.shows) << c.request;
        // The hash has to change exactly when the option is expected in the topology. A setting
        // such as testAgentFailure changes the node alone and must leave the hash as it was.
        EXPECT_EQ(before != currentTopologyHash, c.shows != nullptr) << c.request;
    }
    // A value that is too large is cut to the limit, as above, but a negative one is refused.
    EXPECT_EQ(run("<control:parallelAggregate val='-1'/>"),
              "1401: Invalid settings - parallelAggregate should be 0 or more, not -1");
    EXPECT_EQ(run("<control:trace level='3'/>"), "");
    EXPECT_EQ(run("<control:trace level='high'/>"),
              "1401: Invalid settings - level should be a whole number, not 'high'");
    // The refused text has left the level at 3, not at 0 or a default.
    EXPECT_EQ(traceLevel, 3u);
    // These settings are globals that outlive the fixture, so they are set back for the tests that
    // follow.
    run("<control:trace/>");
    run("<control:testAgentFailure val='0'/>");
    run("<control:steppingEnabled/>");
}

TEST_F(Commands, EveryCommandAnswersOrSaysWhyNot)
{
    serve("people");
    // Stops before the line number, which changes when that file is edited. The replies are
    // therefore compared by their start.
    const std::string unimplemented = "1417: UNIMPLEMENTED at commandtable.cpp:";
    const std::string noId = "1442: Badly formated control query: it needs an element <Query id='NAME'/>. A URL "
                             "cannot carry it, so send the command as XML (docs/control.md)";
    // Commands that cannot work without arguments or are not implemented, with the start of their
    // message. The reply of a command not listed here must be well-formed XML.
    const std::map<std::string, std::string> failures = {
        {"getQuery", "1449: No query name specified"},
        {"getQueryWarningTime", noId},
        {"queryStats", noId},
        {"userMetric", "1449: Metric name or regex missing"},
        {"deleteUnneededPhysicalFiles", unimplemented},
        {"deleteUnneededQueryCacheFiles", unimplemented},
        {"listUnusedFiles", unimplemented},
        {"queryWuid", unimplemented},
        {"retrieveActivityDetails", unimplemented},
        {"retrieveFileInfo", unimplemented},
        {"soapInfo", unimplemented},
        {"unsuspend", unimplemented},
    };
    unsigned count = 0;
    for (const ControlGroup &group : controlTable) {
        for (const ControlCommand &command : group.commands) {
            std::string name = command.name;
            // Counted before the skip, so the total includes the commands that are not run here.
            count++;
            if (name == "restart" || name == "closedown" || name == "perf") // they end this process, or take a minute
                continue;
            auto failure = failures.find(name);
            std::string reply = run("<control:" + name + "/>");
            EXPECT_THAT(reply, StartsWith(failure == failures.end() ? "" : failure->second)) << name;
            if (failure == failures.end()) {
                // The reply is wrapped in a root element because it may hold several elements side
                // by side, or none.
                EXPECT_EQ(errorOf([&] {
                              Owned<IPropertyTree>(createPTreeFromXMLString(("<Reply>" + reply + "</Reply>").c_str()));
                          }),
                          "")
                    << name << ": " << reply;
            }
        }
    }
    // Changes with each command that is added to or removed from controlTable.
    EXPECT_EQ(count, 101u);
    // The loop has run the commands with lasting effects too; these three lines undo what would
    // disturb other tests.
    run("<control:unlockPilk/>");
    run("<control:testAgentFailure val='0'/>");
    run("<control:trace/>");
    topology->writeBool("@other", true);
    // The option was written directly to the tree, so the hash is still the old one. The next
    // control message brings it up to date, even though that message fails.
    hash64_t before = currentTopologyHash;
    EXPECT_EQ(run("<control:queriess/>"), "1403: Unknown query control:queriess");
    EXPECT_NE(before, currentTopologyHash);
    EXPECT_EQ(run("<control:/>"), "1403: Unknown query control:");
}

TEST_F(Commands, TellWhatIsServed)
{
    serve("people");
    std::string all = run("<control:queries/>");
    EXPECT_THAT(all, StartsWith("<Queries reporting='1'>\n"));
    EXPECT_THAT(all, HasSubstr("<Query id=\"people\"/>\n"));
    // A query that cannot be loaded is still listed, marked as suspended.
    EXPECT_THAT(all, HasSubstr("id=\"broken\" slaveSuspended=\"true\" suspended=\"true\""));
    EXPECT_THAT(all, HasSubstr(" <Alias id='folk&apos;s &lt;own&gt;' query='people'/>\n"));
    // Three elements go in and two answers come out: an unknown id gets an error, an element
    // without an id is passed over, and PEOPLE is found in spite of its case and shown as it was
    // published.
    EXPECT_EQ(run("<control:queries><Query id='&lt;x>'/><Query/><Query id='PEOPLE'/></control:queries>"),
              "<Queries reporting='1'>\n <Query id=\"&lt;x&gt;\" error=\"Query not found\"/>\n<Query id=\"people\"/>\n"
              "</Queries>\n");
    // No package set is defined here, so sales is listed under a placeholder id, whose angle
    // brackets have to be escaped.
    EXPECT_EQ(run("<control:queryPackageInfo/>"),
              "<PackageSets>\n <PackageSet id=\"&lt;none&gt;\" querySet=\"sales\"/>\n</PackageSets>\n");
    EXPECT_THAT(run("<control:getQuery id='people'/>"), HasSubstr("quirnName=\"testnode\""));
    EXPECT_THAT(run("<control:state/>"), StartsWith("<Pilk connected='1'/><State hash='"));

    // Commands differ on a query they do not know: getQuery and queryAggregates fail, with
    // different codes, while getQueryWarningTime and queryStats give an empty reply.
    struct
    {
        const char *request, *answer;
    } cases[] = {
        {"<control:getQuery id='nobody'/>", "1403: Unknown query nobody"},
        {"<control:getQueryWarningTime><Query id='nobody'/></control:getQueryWarningTime>", ""},
        {"<control:getQueryWarningTime><Query id='people'/></control:getQueryWarningTime>",
         "<QueryTimeWarning val='0'/>"},
        {"<control:queryStats><Query id='nobody' action='listGraphNames'/></control:queryStats>", ""},
        {"<control:queryStats><Query id='people' action='listgraphnames'/></control:queryStats>",
         "<Query id='people'>\n<Graph name='graph1'/></Query>\n"},
        {"<control:queryStats><Query id='people' action='none'/></control:queryStats>",
         "1444: invalid action in control:queryStats none"},
        {"<control:queryAggregates><Query id='nobody'/></control:queryAggregates>", "1444: Unknown query nobody"},
        {"<control:queryAggregates from='yesterday'/>", "1442: Badly formated control query"},
        {"<control:resetquerystats><Query id='people' target='SALES'/></control:resetquerystats>", ""},
        {"<control:resetquerystats><Query id='people' target='other'/></control:resetquerystats>",
         "1403: Unknown query people"},
        {"<control:resetquerystats><Query target='sales'/></control:resetquerystats>",
         "1442: Badly formated control query"},
        {"<control:cacheInfo channel='3'/>", " <CacheInfo channel='3'>\n </CacheInfo>\n"},
        {"<control:cacheInfo clear='1'/>", ""},
        {"<control:toposerver freeze='0'/>", ""},
        {"<control:userMetric name='x'/>", "1449: Metric name or regex missing"},
    };
    for (auto &c : cases)
        EXPECT_EQ(run(c.request), c.answer) << c.request;
    // Kept out of the list because only the name of the library that could not be loaded is
    // checked, not the whole message.
    EXPECT_THAT(run("<control:queryStats><Query id='broken'/></control:queryStats>"), HasSubstr("libnone.so"));
}

TEST_F(Commands, StatisticsCanBeKeptInTheStore)
{
    serve("people");
    // The asterisk has the statistics stored, and the reply names the workunit that holds them.
    // Asking again with that name must give the same text, the wuid element included.
    std::string reply = run("<control:queryStats><Query id='people' wuid='*'/></control:queryStats>");
    Owned<IPropertyTree> answer(createPTreeFromXMLString(reply.c_str()));
    // Points into answer, which therefore has to live until the second request is built.
    const char *wuid = answer->queryText("wuid");
    ASSERT_TRUE(wuid) << reply;
    std::string again =
        std::string("<control:queryStats><Query id='people' wuid='") + wuid + "'/></control:queryStats>";
    EXPECT_EQ(run(again), reply);
    EXPECT_THAT(run("<control:queryStats><Query id='people' wuid='none'/></control:queryStats>"), StartsWith("1444: "));
}

TEST_F(Commands, TheStoreCanBeLockedOut)
{
    serve("people");
    EXPECT_EQ(run("<control:lockPilk/>"), "");
    EXPECT_THAT(run("<control:state/>"), StartsWith("<Pilk connected='0'/>"));
    // A reload while the store is locked out is no error; it reports that there is no connection.
    EXPECT_THAT(run("<control:reload/>"), StartsWith("<Pilk connected='0'/>"));
    EXPECT_THAT(run("<control:queries/>"), HasSubstr("people")); // from what was last read
    run("<control:unlockPilk/>");
    // The connection may come back some time after the command has returned, so the state is
    // polled.
    EXPECT_TRUE(soon([&] { return run("<control:state/>").find("connected='1'") != std::string::npos; }));
    adhocQuirn = true;
    EXPECT_EQ(run("<control:lockPilk/>"), "1444: Cannot lock pilk when listening for workunits");
    // Set back at once, since this global would make lockPilk fail in later tests as well.
    adhocQuirn = false;
    // Neither the lock that was undone nor the one that was refused may leave the option set in
    // the configuration.
    EXPECT_FALSE(topology->readBool("@lockPilk"));
}

TEST_F(Commands, SecretsAreNotShownAndFilesStayInTheLogDirectory)
{
    topology->writeText("@ldapPassword", "hush");
    // The second secret sits in a nested element, so hiding only the attributes of the root would
    // not be enough.
    topology->writeText("QuirnFarmProcess/@passphrase", "hush");
    EXPECT_THAT(run("<control:topology/>"), Not(HasSubstr("hush")));
    // The reply hides the password, but the configuration itself must keep it.
    EXPECT_STREQ(topology->queryText("@ldapPassword"), "hush");
    std::string outside = directory + "/events";
    run("<control:startEventRecording filename='" + outside + "'/>");
    // The reply to the request before is not checked, since only the missing file matters.
    // Recording is stopped before looking for it.
    run("<control:stopEventRecording/>");
    EXPECT_FALSE(fs::exists(outside));
}

TEST_F(Commands, AForcedReloadGivesLoadedQueriesTheChangedSettings)
{
    serve("people");
    auto warningTime = [&] {
        return run("<control:getQueryWarningTime><Query id='people'/></control:getQueryWarningTime>");
    };
    const std::string before = warningTime();
    run("<control:defaultLowPriorityTimeWarning limit='777'/>");
    // A loaded query keeps the limit it was loaded with. The new default of 777 reaches it only
    // through the reload with forceRetry.
    EXPECT_EQ(warningTime(), before);
    run("<control:reload forceRetry='1'/>");
    EXPECT_EQ(warningTime(), "<QueryTimeWarning val='777'/>");
    // Without a limit the command sets its default again, so 777 does not reach later tests.
    run("<control:defaultLowPriorityTimeWarning/>");
}

TEST_F(Commands, ReferenceIsUpToDate)
{
    StringBuffer current;
    // The text is produced by the program itself, so a change to the commands that alters it needs
    // the same change in docs/control.md.
    describeControlCommands(current);
    expectPart("docs/control.md", current.text());
}
