/*
 * Tests the activities that watch over a stream of rows or deal with its failures, by building
 * small graphs and comparing the text that a run returns. The helpers answer with recognisable
 * rows, so a 99, a 7 or an error code in an outcome tells which of them made the row. Failures
 * come from the graph's setup, from Failing in the place of an activity, or from a FailingCall. A
 * failure that ends the whole run has to get past the helpers that would otherwise replace it with
 * a row or an error of their own.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activity.h"
#include "platform/core/runscope.h"
#include "platform/runtime/activities/call.h"
#include "platform/runtime/activities/control.h"
#include "tests/kit/webserver.h"
#include "tests/kznserver/ids.h"

// Guards of a stream: limits, catches, traces.

namespace {

// ---- LIMIT -------------------------------------------------------------------------------------------------------

/// At most so many rows; else the row 99, or none for a limit of 0.
struct Limit : CVundArgOf<IHVundLimitArg>
{
    Limit(IOutputMetaData *meta, uint64_t limit) : CVundArgOf(meta), limit(limit) {}
    uint64_t getRowLimit() override { return limit; }
    // A size of 0 means that no row was made, so an exceeded limit of 0 leaves the outcome empty.
    size32_t transformOnLimitExceeded(ARowBuilder &out) override { return limit ? writeId(out, 99) : 0; }
    const uint64_t limit;
};

TEST(Limit, CountsTheRowsOfTheRun)
{
    struct Case
    {
        const char *rows;
        uint64_t limit;
        bool isExceeded;
    };
    const std::string failure = "ERROR 3108: Row limit exceeded";
    // Exactly the limit is still allowed, and the count goes on across groups: "1 | 2; 3 | 4" has
    // no group of more than two rows, but its four rows exceed 3. A limit of 0 lets only an empty
    // input pass.
    for (const Case &c : {Case{"1; 2; 3", 3, false}, Case{"1; 2; 3; 4", 3, true}, Case{"1 | 2 | 3", 3, false},
                          Case{"1 | 2; 3 | 4", 3, true}, Case{"", 0, false}, Case{"1", 0, true}}) {
        auto run = [&](VundActivityKind kind) { return runOnIds<Limit>(kind, c.rows, c.limit); };
        EXPECT_EQ(run(VAKlimit), c.isExceeded ? failure : c.rows) << c.rows;
        // The rows before the limit are dropped too: of "1; 2; 3; 4" with limit 3 nothing is left
        // here, and only the 99 below. Neither kind may hand on a row before the count is settled.
        EXPECT_EQ(run(VAKskiplimit), c.isExceeded ? "" : c.rows) << c.rows;
        EXPECT_EQ(run(VAKcreaterowlimit), c.isExceeded ? (c.limit ? "99" : "") : c.rows) << c.rows;
    }
}

// ---- CATCH -------------------------------------------------------------------------------------------------------

struct Catch : CVundArgOf<IHVundCatchArg>
{
    explicit Catch(bool raises = true) : CVundArgOf(idMeta()), raises(raises) {}
    void onStart(const byte *extract, MemoryBuffer *extra) override
    {
        CVundArgOf::onStart(extract, extra);
        isStarted = true;
    }
    // Returning without a throw is a case of its own: the run then ends with error 1413 instead of
    // the helper's error 5.
    void onException() override
    {
        if (raises)
            throwError(5, "caught");
    }
    size32_t transformException(ARowBuilder &out, IException *e) override
    {
        // The error code becomes the row, so the outcome shows which failure arrived. A 0 would
        // show that the helper was asked before its onStart.
        return writeId(out, isStarted ? unsigned(e->errorCode()) : 0);
    }
    const bool raises;
    bool isStarted = false;
};

/// Fails before it gives a row.
class Failing : public CQuirnServerActivity
{
public:
    // The foreign values throw an int, which is no IException, so they test how failures from
    // outside the platform's own exceptions are taken.
    enum class At
    {
        start,
        foreignStart,
        foreignRow,
        execute
    };

    Failing(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probeManager, At at)
        : CQuirnServerActivity(ctx, factory, probeManager), at(at)
    {
    }
    const void *nextRow() override
    {
        if (at == At::foreignRow)
            throw 1;
        // After a failed start the consumer must not read, so a read that gets here fails the test
        // instead of just ending the stream.
        ADD_FAILURE() << "read without a start";
        return nullptr;
    }
    void execute(unsigned, const byte *) override { throwError(42, "cannot"); }
    void stopSink(unsigned) override {}

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        // The base class starts first, so the failure comes from an activity whose own start is
        // already under way.
        CQuirnServerActivity::doStart(parentExtractSize, parentExtract, paused);
        if (at == At::start)
            throwError(42, "cannot");
        if (at == At::foreignStart)
            throw 1;
    }

private:
    const At at;
};

TEST(Catch, LeavesNothingOrTheHelpersRow)
{
    auto run = [](const char *kind, const char *rows, int failure, bool raises = true) {
        TestGraph graph(("<Activity id='1' kind='inlinetable'/><Activity id='2' in='1' kind='" + std::string(kind) +
                         "'/><Activity id='3' kind='workunitwrite' in='2'/>")
                            .c_str());
        graph.rows(1, idLayout, rows).helper(2, [=] { return new Catch(raises); });
        if (failure)
            graph.failure(1, failure, "cannot");
        return graph.run();
    };
    for (const char *kind : {"catch", "skipcatch", "createrowcatch"})
        EXPECT_EQ(run(kind, "1; 2; 3", 0), "1; 2; 3") << kind;
    EXPECT_EQ(run("catch", "1; 2", 42), "ERROR 5: caught");
    // Eleven characters are just "ERROR 1413:"; the message after it is not compared.
    EXPECT_EQ(run("catch", "1; 2", 42, false).substr(0, 11), "ERROR 1413:");
    EXPECT_EQ(run("skipcatch", "1; 2", 42), "");
    EXPECT_EQ(run("createrowcatch", "1; 2", 42), "42");
    // These two codes pass through all three kinds unchanged, even where a helper stands ready to
    // replace them. The cast gives both items of the list the same type, without which it would
    // not compile.
    for (const char *kind : {"catch", "skipcatch", "createrowcatch"})
        for (const int code : {int(errorOutOfMemory), errorNoReply}) // its rows are there, but cannot be had now
            EXPECT_EQ(run(kind, "1; 2", code), "ERROR " + std::to_string(code) + ": cannot") << kind;
}

TEST(Catch, TakesFailuresOfTheStart)
{
    using At = Failing::At;
    // For At::execute the catch depends on action 4, which fails, and its input is an ordinary
    // table. Otherwise Failing takes the place of the input itself.
    auto run = [](At at) {
        const bool isAction = at == At::execute;
        TestGraph graph(("<Activity id='1' kind='inlinetable'/>"
                         "<Activity id='2' kind='createrowcatch' in='1'" +
                         std::string(isAction ? " after='4'" : "") +
                         "/><Activity id='3' kind='workunitwrite' in='2'/>"
                         "<Activity id='4' kind='sideeffect'/>")
                            .c_str());
        // Passes on whatever constructor arguments the graph supplies and adds the point of
        // failure as the last one.
        auto make = [=](auto... with) { return new Failing(with..., at); };
        if (isAction)
            graph.rows(1, idLayout, "1");
        else
            graph.activity(1, make);
        graph.activity(4, make).helper(2, [] { return new Catch; });
        return graph.run();
    };
    EXPECT_EQ(run(At::start), "42");
    EXPECT_EQ(run(At::execute), "42"); // before the helper was started
    // The thrown int has become an exception with the code 1413 by the time transformException
    // sees it.
    EXPECT_EQ(run(At::foreignStart), "1413");
    EXPECT_EQ(run(At::foreignRow), "1413");
}

/// A call that fails gives the row 7 in its place.
struct FailingCall : CVundArgOf<IHVundSoapCallArg>
{
    explicit FailingCall(const std::string &url) : CVundArgOf(idMeta()), url(url) {}
    char *getHosts() override { return rtlCopyText(url.c_str()); }
    const char *queryService() override { return "s"; }
    unsigned getCallFlags() override { return SCFonfail; }
    void writeRequest(const byte *, IXmlWriter &) override
    {
        // With 0 the request is written without a failure and the call goes out, so the outcome
        // depends on what the server answers.
        if (ownFailure)
            throwError(ownFailure, "cannot");
    }
    size32_t transformOnFail(ARowBuilder &out, const void *, IException *) override { return writeId(out, 7); }
    const std::string url;
    int ownFailure = 0; // of the query, before it calls
};

TEST(WebCall, GivesNoRowForWhatMayPass)
{
    // Both failures are thrown at the same place, in writeRequest. The 42 is replaced by the row
    // 7, while errorNoReply ends the run with its own error.
    for (const auto &[failure, outcome] : {std::pair(42, "7"), {errorNoReply, "ERROR 1406: cannot"}}) {
        TestGraph graph("<Activity id='1' kind='soap_rowdataset'/><Activity id='2' kind='workunitwrite' in='1'/>");
        // The capture has its own initializer because a structured binding cannot be captured by
        // name before C++20.
        graph.helper(1, [failure = failure] {
            auto *call = new FailingCall("http://127.0.0.1:1/");
            call->ownFailure = failure;
            return call;
        });
        EXPECT_EQ(graph.run().substr(0, strlen(outcome)), outcome);
    }
}

/// Each kind of activity that deals with failures, and what it makes of one.
TEST(Catch, LeavesFailuresAloneWhenTheWholeRunEnds)
{
    // Static, because a local class cannot use the automatic variables of the function around it.
    // The value therefore outlives a case and is reset before each run.
    static bool hasActed;
    class Clause : public CQuirnServerActivity
    {
    public:
        using CQuirnServerActivity::CQuirnServerActivity;
        const void *nextRow() override { return nullptr; }
        void execute(unsigned, const byte *) override { hasActed = true; }
        void stopSink(unsigned) override {}
    };
    static std::atomic<bool> isLate;
    struct : IRunCheck
    {
        void checkAbort() override
        {
            // Reading and clearing are one step, so each setting of the flag makes only one check
            // throw.
            if (isLate.exchange(false)) // the graph also runs again
                throwError(1407, "late");
        }
    } limit;
    // Declared after the limit it points to, so the scope ends before the limit is destroyed.
    RunScope run(&limit);
    WebServer server;
    bool isEnding;
    server.answer = [&](const std::string &, const HttpHelper &) {
        // Makes the run end just while the call is being answered: the 404 alone would give the
        // row 7, but the next check throws 1407.
        isLate = isEnding;
        return http("404 Not Found", "text/xml", "");
    };

    const HelperMaker guard = [] { return new Catch; }, plain = [] { return new CVundArgOf<IHVundArg>(idMeta()); },
                      action = [] { return new CVundSinkArgOf<IHVundArg>; },
                      call = [&] { return new FailingCall(server.url("/")); };
    // The outcome is for a failure within a running graph, whenEnding for one that comes as the
    // run ends. For the last two cases the error is 42 either way, but the clause, activity 4,
    // acts only in the first. The makers are held by reference and must outlive the table.
    const struct
    {
        const char *activity;
        const HelperMaker &helper;
        const char *outcome, *whenEnding;
    } cases[] = {{"'catch' in='1'", guard, "ERROR 5: caught", "ERROR 1407: late"},
                 {"'skipcatch' in='1'", guard, "", "ERROR 1407: late"},
                 {"'createrowcatch' in='1'", guard, "42", "ERROR 1407: late"},
                 {"'soap_rowdataset'", call, "7", "ERROR 1407: late (in soap_rowdataset 2)"},
                 {"'when_dataset' in='1' after='4:-2'", plain, "acts ERROR 42: cannot", "ERROR 42: cannot"},
                 {"'when_action' after='5:1,4:-2'", action, "acts ERROR 42: cannot", "ERROR 42: cannot"}};
    for (const auto &c : cases)
        for (bool ends : {false, true}) {
            const std::string activity = c.activity;
            // An action gives no rows to write, so activity 5, which fails when executed, takes
            // the place of the sink.
            const bool isAction = activity.find("_action") != activity.npos;
            std::string text =
                "<Activity id='4' kind='sideeffect' _internal='1'/><Activity id='2' kind=" + activity + "/>";
            if (activity.find("in='1'") != activity.npos)
                text = "<Activity id='1' kind='inlinetable'/>" + text;
            text += isAction ? "<Activity id='5' kind='sideeffect' _internal='1'/>"
                             : "<Activity id='3' kind='workunitwrite' in='2'/>";
            TestGraph graph(text.c_str());
            graph.rows(1, idLayout, "1").failure(1, 42, "cannot").helper(2, c.helper);
            graph.activity(4, [](auto... with) { return new Clause(with...); });
            graph.activity(5, [](auto... with) { return new Failing(with..., Failing::At::execute); });
            if (ends)
                graph.ending(1407, "late");
            isEnding = ends;
            isLate = hasActed = false;
            // The run needs a statement of its own: within the comparison below, hasActed could be
            // read before the graph has run.
            const std::string outcome = graph.run();
            EXPECT_EQ((hasActed ? "acts " : "") + outcome, ends ? c.whenEnding : c.outcome) << c.activity;
        }
}

// ---- TRACE -------------------------------------------------------------------------------------------------------

struct Trace : CVundArgOf<IHVundTraceArg>
{
    Trace(unsigned keep, unsigned skip, unsigned sample, const char *name)
        : CVundArgOf(idMeta()), keep(keep), skip(skip), sample(sample), name(name)
    {
    }
    unsigned getKeepLimit() override { return keep; }
    unsigned getSkip() override { return skip; }
    unsigned getSample() override { return sample; }
    char *getName() override { return rtlCopyText(name); }
    // Row 100 comes first in the input and is refused here, so it shows whether refused rows are
    // counted.
    bool accepts(const void *row) override { return idOf(row) != 100; }
    const unsigned keep, skip, sample;
    const char *const name;
};

TEST(Trace, LogsTheRowsThatTheHelperSelects)
{
    auto traced = [](unsigned keep, unsigned skip, unsigned sample, const char *name = nullptr, bool enabled = true) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='trace' in='1'/>"
                        "<Activity id='3' kind='workunitwrite' in='2'/>");
        graph.options().traceEnabled = enabled;
        graph.options().traceLimit = 3;
        const std::string rows = "100; " + listIds(1, 20);
        graph.rows(1, idLayout, rows.c_str());
        graph.helper(2, [=] { return new Trace(keep, skip, sample, name); });
        // Tracing must not change the stream: all rows arrive, including the refused one and those
        // that are not logged.
        EXPECT_EQ(graph.run(), rows);
        std::string found, log = graph.log();
        for (size_t at = 0; (at = log.find("TRACE: ", at)) != std::string::npos;) {
            // Steps over the 7 characters of "TRACE: ", so the rest of the line is taken and the
            // next search begins behind this match.
            at += 7;
            found += log.substr(at, log.find('\n', at) - at) + "\n";
        }
        EXPECT_EQ(found.substr(0, found.size() / 2), found.substr(found.size() / 2)); // two runs
        return found.substr(0, found.size() / 2);
    };
    // Row 100 is refused without being counted, 1 and 2 are skipped, then every third row is
    // logged: 5 and 8, where the limit of 2 ends it.
    EXPECT_EQ(traced(2, 2, 3), "<Row><id>5</id><Row>\n<Row><id>8</id><Row>\n");
    EXPECT_EQ(traced(2, 0, 1, "It"), "<It><id>1</id><It>\n<It><id>2</id><It>\n");
    // Skipping 17 of 20 leaves 18, 19 and 20, just as many as traceLimit. A sample of 0 logs every
    // row, as 1 does.
    EXPECT_EQ(traced(NotFound, 17, 0), "<Row><id>18</id><Row>\n<Row><id>19</id><Row>\n<Row><id>20</id><Row>\n");
    EXPECT_EQ(traced(NotFound, 0, 0, nullptr, false), "");
}

// ---- PULL --------------------------------------------------------------------------------------------------------

TEST(Pull, ReturnsItsInput)
{
    // Group boundaries have to survive as well as the rows, and an empty input stays empty.
    for (const char *rows : {"1; 2; 3", "1; 2 | 3 | 4", ""})
        EXPECT_EQ(runOnIds<CVundArgOf<IHVundArg>>(VAKpull, rows), rows);
}

} // namespace
