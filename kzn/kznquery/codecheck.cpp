#include "kzn/kznquery/codecheck.h"
#include "kzn/kznplan/activityfactory.h"
#include "kzn/kznplan/formats.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/serverfactory.h"
#include "platform/core/caught.h"
#include "platform/formats/csv.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/steplines.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/contextbases.h"
#include "platform/runtime/firstrow.h"
#include "platform/runtime/operations.h"
#include "platform/runtime/rawrows.h"
#include "platform/runtime/textwriters.h"

#include <csignal>
#include <cstddef>
#include <cstring>
#include <ctime>
#include <deque>
#include <initializer_list>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <string>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <tuple>
#include <unistd.h>
#include <vector>

namespace {

/// What tries have shown of a step.
struct Finding
{
    size_t step;
    bool isGuess;         // or else it is known if all tries show it
    byte toTell, numTold; // how many tries have to show it, and do
    char text[1500];
};
constexpr byte once = 1, twice = 2, always = 3;

/// One step of a loaded query.
struct LoadedStep
{
    std::string describe(const std::string &mistake) const
    {
        const unsigned id = activity.queryId();
        const char *const library = activity.queryQueryFactory().queryDll()->queryPath();
        return "Activity " + std::to_string(id) + ": " + mistake + findLineOfStep(library, id);
    }
    const IQuirnServerActivityFactory &activity;
    RowFormats inputs;
    bool isInChildQuery;
};

/// What one call of all operations of a helper has shown.
struct Outcome
{
    bool hasBegun = false, hadParameters = false, asksForQuery = false, ignoresQuery = false;
    Owned<IException> mistake; // a wrong format or name, or a missing function
    std::string results;       // of all operations
};

/// The request and the rows that the code gets in one try.
class MadeUpValues : public CRefusingCodeContext
{
public:
    struct Texts
    {
        const char *parameter, *text, *number; // of the request, and of rows
    };

    MadeUpValues(const LoadedStep &step, const Texts &texts) : step(step), texts(texts) {}
    ~MadeUpValues() { free(memory); }

    const byte *makeRow(IOutputMetaData *format) const { return rtlTryRow(format, texts.text, texts.number); }
    void getResultString(unsigned &length, char *&text, const char *, unsigned) override
    {
        outcome.hadParameters = true;
        length = unsigned(strlen(texts.parameter));
        text = rtlCopyText(texts.parameter);
    }
    bool getResultBool(const char *, unsigned) override
    {
        outcome.hadParameters = true;
        return *texts.parameter;
    }
    IVundChildGraph *resolveChildQuery(int64_t wanted, IHVundArg *) override
    {
        outcome.asksForQuery = true;
        unsigned id = 0;
        for (unsigned i = 0; const ActivityArray *child = step.activity.queryChildQuery(i, id); ++i)
            if (id == wanted)
                return new EmptyGraph(*this, *child);
        throwErrorf(RtlErrBadLayout, "The helper asks for child query %lld, which is not its own", (long long)wanted);
    }

    const LoadedStep &step;
    Outcome outcome;
    // Helpers may keep these.
    struct File : FetchVirtualFieldCallback, IVundIndexCallback
    {
        File() : FetchVirtualFieldCallback(0) {}
        const byte *lookupBlob(uint64_t) override { throwUnexpectedCall("lookupBlob"); }
    } file;
    void *const memory = calloc(1, 1 << 20); // for the numbers of distributions and sets

private:
    /// Its results have no rows. But code that knows that there is one can read it, and it shows their format where the
    /// helper puts them.
    struct EmptyGraph : CInterfaceOf<IVundChildGraph>, CInterfaceOf<IOxtGraphResults>
    {
        EmptyGraph(MadeUpValues &values, const ActivityArray &graph) : values(values), graph(graph) {}
        IOxtGraphResults *evaluate(unsigned, const byte *) override { return linked<IOxtGraphResults>(this); }
        void getLinkedResult(unsigned &count, const byte **&rows, unsigned id) override
        {
            count = 0;
            rows = nullptr;
            for (unsigned i = 0; i < graph.ordinality(); ++i) {
                const Owned<IHVundArg> helper(&graph.serverItem(i).getHelper());
                auto *result = dynamic_cast<IHVundLocalResultWriteArg *>(helper.get());
                if (result && result->querySequence() == id)
                    rows = &values.children.emplace_back(values.makeRow(result->queryOutputMeta()));
            }
        }
        void getDictionaryResult(unsigned &, const byte **&, unsigned) override { throwUnexpectedCall("dictionary"); }
        const void *getLinkedRowResult(unsigned) override { throwUnexpectedCall("row"); }
        MadeUpValues &values;
        const ActivityArray &graph;
    };

    const Texts texts;
    std::deque<const byte *> children;
};

/// What operations get, by the types of their parameters.
class MadeUpArguments : IIndexReadContext, IVundBlobCreator, IHVundGroupAggregateCallback, IMatchedResults, IMatchWalker
{
public:
    explicit MadeUpArguments(MadeUpValues &values) : values(values) {}
    /// Call this before each operation, with the formats of its rows.
    void begin(const std::vector<IOutputMetaData *> &formats)
    {
        rows = formats;
        nextRow = nextNumber = nextBuilder = 0;
        numbers[0] = std::max(1u, unsigned(rows.size()));
        group.resize(std::max(numbers[0], numbers[1]));
    }
    operator const void *()
    {
        return rows.empty() ? nullptr : values.makeRow(rows[std::min(nextRow++, rows.size() - 1)]);
    }
    operator const byte *() { return static_cast<const byte *>(static_cast<const void *>(*this)); }
    operator const void **()
    {
        for (const void *&row : group)
            row = *this;
        return group.data();
    }
    operator ARowBuilder &() { return builders[nextBuilder++]; }
    operator rtlRowBuilder &() { return extract; }
    operator IXmlWriter &() { return xml; }
    operator ICsvFieldWriter &() { return csv; }
    operator IIndexReadContext *() { return this; }
    operator IVundDiskCallback *() { return &values.file; }
    operator IVundIndexCallback *() { return &values.file; }
    operator IVundBlobCreator *() { return this; }
    operator IHVundGroupAggregateCallback *() { return this; }
    operator IMatchedResults *() { return this; }
    operator IMatchWalker *() { return this; }
    operator IOxtGraphResults *()
    {
        unsigned id = 0;
        graph.take(values.step.activity.queryChildQuery(0, id) ? values.resolveChildQuery(id, nullptr) : nullptr);
        results.take(graph ? graph->evaluate(0, nullptr) : nullptr);
        return results.get();
    }
    operator IException *() { return failure.get(); }
    operator unsigned &() { return numbers[nextNumber++]; }
    operator uint64_t &() { return counter; }
    operator char *&() { return text; }
    operator void *() { return values.memory; }
    operator unsigned *() { return static_cast<unsigned *>(values.memory); }
    operator int64_t *() { return static_cast<int64_t *>(values.memory); }

    ARowBuilder &queryRow() { return builders[0]; }
    /// Returns the row and the conditions that an operation has made.
    std::string takeMade(size32_t size)
    {
        const byte *row = made[0].toByteArray();
        return std::exchange(conditions, {}).append(row, row + (nextBuilder ? std::min(size, made[0].length()) : 0));
    }

private:
    void append(IKeySegmentMonitor *) override {}
    void append(FFoption, const IFieldFilter *taken) override
    {
        StringBuffer condition;
        conditions += Owned<const IFieldFilter>(taken)->describe(condition).text();
    }
    uint64_t createBlob(size32_t, const void *) override { return 0; }
    void processRow(const void *) override {}
    bool getMatch(const char *, size32_t &length, const char *&match) override
    {
        length = 1;
        match = "1";
        return true;
    }
    unsigned numGroups() override { return 0; }
    const char *queryName(unsigned) override { return nullptr; }

    MadeUpValues &values;
    std::vector<IOutputMetaData *> rows;
    size_t nextRow, nextNumber, nextBuilder;
    std::vector<const void *> group;
    // How many rows there are, or which one it is. A join then gets flags, which say that both sides have a row.
    unsigned numbers[2]{1, JTFmatchedleft | JTFmatchedright};
    uint64_t counter = 0; // the first row of a table
    char *text = nullptr;
    MemoryBuffer made[2];
    RtlBufferRowBuilder builders[2]{RtlBufferRowBuilder(made[0]), RtlBufferRowBuilder(made[1])};
    rtlRowBuilder extract;
    CommonXmlWriter xml{0};
    CSVOutputStream csv;
    Owned<IVundChildGraph> graph;
    Owned<IOxtGraphResults> results;
    const Owned<IException> failure{makeError(errorInternal, "")};
    std::string conditions;
};

/// Calls the operations of a helper, until one fails.
class HelperRun : public Operations<HelperRun>
{
public:
    HelperRun(IHVundArg &helper, MadeUpValues &values)
        : Operations(values.step.activity.getKind(), helper), values(values)
    {
        const auto &[activity, inputs, isInChildQuery] = values.step;
        try {
            helper.create(&values, nullptr, nullptr);
            helper.begin(isInChildQuery ? values.makeRow(activity.queryExtractFormat()) : nullptr, nullptr);
            values.outcome.hasBegun = true;
            Formats in;
            for (const auto &input : inputs)
                in.push_back(input.get());
            callAll(in);
            unsigned id;
            values.outcome.ignoresQuery = activity.queryChildQuery(0, id) && !values.outcome.asksForQuery &&
                                          !as<IHVundLoopArg>() && !as<IHVundGraphLoopArg>() &&
                                          !as<IHVundRemoteArg>(); // these run it without asking
        } catch (...) {
            Owned<IException> failure(takeCaught());
            const int code = failure->errorCode();
            if (code == RtlErrBadLayout || code == RtlErrLayoutMismatch || code == RtlErrMissingOperation)
                values.outcome.mistake = std::move(failure);
        }
    }

private:
    friend Operations;

    template <class... Calls>
    uint64_t ask(bool areNeeded, IOutputMetaData *made, const Formats &rows, Calls... operations)
    {
        uint64_t last = 0;
        ((last = callOne(areNeeded, made, rows, operations)), ...);
        return last;
    }
    template <class I, class Result, class... Parameters>
    uint64_t callOne(bool isNeeded, IOutputMetaData *made, const Formats &rows, Result (I::*operation)(Parameters...))
    try {
        I *const known = as<I>();
        if (!known)
            return 0;
        arguments.begin(rows);
        std::tuple<Parameters...> inOrder{static_cast<Parameters>(arguments)...};
        const RtlFirstRowScope scope(made ? &arguments.queryRow() : nullptr, made);
        const auto call = [&](auto &...each) { return (known->*operation)(each...); };
        uint64_t result = 0;
        if constexpr (std::is_arithmetic_v<Result>)
            result = uint64_t(std::apply(call, inOrder));
        else
            std::apply(call, inOrder);
        const bool hasAddresses = !made || made->getMetaFlags() & MDFneeddestruct;
        values.outcome.results +=
            std::to_string(result) + " " + arguments.takeMade(hasAddresses ? 0 : size32_t(result));
        return result;
    } catch (IException *e) {
        if (isNeeded || e->errorCode() != RtlErrMissingOperation)
            throw;
        e->Release();
        return 0;
    }

    MadeUpValues &values;
    MadeUpArguments arguments{values};
};

/// Tries the code of all steps.
class CodeCheck
{
public:
    explicit CodeCheck(const std::vector<LoadedStep> &steps)
        : steps(steps), numAll(steps.size() * numTries),
          shared(*static_cast<Shared *>(
              mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0)))
    {
        while (shared.next < numAll)
            tryOthers();
    }
    ~CodeCheck() { munmap(&shared, sizeof(Shared)); }

    /// Throws what is known to be wrong.
    std::vector<std::string> getNotes() const
    {
        std::vector<std::string> notes;
        for (const Finding &one : shared.found) {
            if (one.numTold && one.numTold >= one.toTell)
                notes.push_back(steps[one.step].describe(one.text));
            if (!one.isGuess && one.numTold == numTries)
                throwError(MSGAUD_user, errorInternal, notes.back().c_str());
        }
        return notes;
    }

private:
    struct Shared // by both processes
    {
        size_t next; // counts the tries of all steps
        Finding found[200];
    };
    static constexpr MadeUpValues::Texts tries[]{{"", "1", "1"}, {"1", "2", "2"}, {"2001-01-01", "2001-01-01", "100"}};
    static constexpr size_t numTries = std::size(tries);

    /// Until the last try, or one that ends the process.
    void tryOthers()
    {
        const pid_t process = fork();
        if (process == 0) {
            becomeHarmless();
            for (; shared.next < numAll; ++shared.next)
                tryStep(steps[shared.next / numTries], shared.next % numTries);
            _exit(0);
        }
        int end = 0;
        if (process < 0 || waitpid(process, &end, 0) < 0)
            shared.next = numAll;
        if (shared.next >= numAll)
            return;
        const int signal = WIFSIGNALED(end) ? WTERMSIG(end) : 0;
        if (signal == SIGSEGV || signal == SIGBUS || signal == SIGFPE || signal == SIGILL) {
            note(shared.next % numTries ? twice : once, std::string("The code of the helper fails when it is tried: ") +
                                                            strsignal(signal) +
                                                            ". If a request causes this, the node ends");
            ++shared.next;
        } else { // it wants more than to calculate, or waits
            shared.next += numTries - shared.next % numTries;
        }
    }
    void tryStep(const LoadedStep &step, size_t number)
    {
        limitTime();
        MadeUpValues::Texts texts = tries[number];
        IOutputMetaData *const output = step.activity.queryOutputMeta();
        if (number == 1 && output && output->queryTypeInfo()) // the request may choose a field
            texts.parameter = output->queryTypeInfo()->nameOf(0);
        Outcome usual = call(step, texts);
        if (!usual.hasBegun && !usual.mistake) { // perhaps a parameter has to be a number
            texts.parameter = texts.number;
            usual = call(step, texts);
        }
        for (const std::string &text : rtlTakeNotes())
            note(once, text);
        if (usual.ignoresQuery)
            note(always, "It has a child query, but does not run it");
        // A name that only a request without parameters lacks is chosen by the request, as are those in onStart.
        const bool isName = usual.mistake && usual.mistake->errorCode() == RtlErrBadLayout;
        if (usual.mistake && (usual.hasBegun || !usual.hadParameters))
            note(isName ? (number ? twice : always) : once, messageOf(*usual.mistake), false);
        if (number == 1 && usual.hasBegun && usual.hadParameters && call(step, texts, true).results != usual.results &&
            call(step, texts).results == usual.results)
            note(once, "The constructor of the helper calculates with a parameter, which gets its value only later. "
                       "Calculate in onStart");
    }
    static Outcome call(const LoadedStep &step, const MadeUpValues::Texts &texts, bool isEarly = false)
    {
        MadeUpValues values(step, texts);
        rtlEarlyRequest = isEarly ? &values : nullptr;
        const Owned<IHVundArg> helper(&step.activity.getHelper());
        rtlEarlyRequest = nullptr;
        rtlTakeNotes();
        HelperRun(*helper, values);
        return std::move(values.outcome);
    }
    void note(byte toTell, const std::string &text, bool isGuess = true)
    {
        const size_t step = shared.next / numTries;
        for (Finding &one : shared.found) {
            if (!one.numTold) {
                one = {step, isGuess, toTell, 0, ""};
                snprintf(one.text, sizeof(one.text), "%s", text.c_str());
            }
            if (one.step == step && !strncmp(one.text, text.c_str(), sizeof(one.text) - 1)) {
                ++one.numTold;
                return;
            }
        }
    }

    /// From now on, the process may only use its own memory.
    void becomeHarmless()
    {
        const rlimit none{0, 0};
        setrlimit(RLIMIT_CORE, &none);
        for (int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGALRM, SIGPROF})
            ::signal(signal, SIG_DFL);
        tzset(); // reads a file
        std::vector<sock_filter> filter{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
        const auto answer = [&filter](uint32_t result, std::initializer_list<uint32_t> calls) {
            for (const uint32_t call : calls) {
                filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1));
                filter.push_back(BPF_STMT(BPF_RET | BPF_K, result));
            }
        };
        answer(SECCOMP_RET_ALLOW,
               {SYS_brk, SYS_mmap, SYS_munmap, SYS_mremap, SYS_mprotect, SYS_madvise, SYS_futex, SYS_clock_gettime,
                SYS_gettid, SYS_getpid, SYS_getrandom, SYS_sched_yield, SYS_setitimer, SYS_exit_group});
#ifdef __SANITIZE_ADDRESS__ // looks whether it can write the memory to a pipe
        answer(SECCOMP_RET_ALLOW, {SYS_pipe2, SYS_write, SYS_close, SYS_sigaltstack});
#endif
        answer(SECCOMP_RET_ERRNO | EBADF, {SYS_write}); // of messages
        filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS));
        const sock_fprog program{uint16_t(filter.size()), filter.data()};
        if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) || prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program))
            shared.next = numAll; // then nothing is tried
    }
    static void limitTime()
    {
        constexpr itimerval ofProcessor{{}, {0, 100000}}, ofClock{{}, {2, 0}}; // the code may wait for a lock
        setitimer(ITIMER_PROF, &ofProcessor, nullptr);
        setitimer(ITIMER_REAL, &ofClock, nullptr);
    }

    const std::vector<LoadedStep> &steps;
    const size_t numAll;
    Shared &shared;
};

std::vector<LoadedStep> listSteps(const IQueryFactory &query)
{
    std::vector<LoadedStep> steps;
    StringArray graphs;
    query.getGraphNames(graphs);
    for (unsigned i = 0; i < graphs.length(); ++i) {
        const ActivityArray &whole = *query.lookupGraphActivities(graphs.item(i));
        forEachGraph(whole, [&](const ActivityArray &graph) {
            for (unsigned j = 0; j < graph.ordinality(); ++j)
                steps.push_back({graph.serverItem(j), getInputFormats(graph, graph.serverItem(j)),
                                 whole.isLibrary() || &graph != &whole});
        });
    }
    return steps;
}

/// Some kinds, such as null, take any helper, and never ask it for anything but its format.
void refuseIdleHelper(const LoadedStep &step)
{
    const IQuirnServerActivityFactory &activity = step.activity;
    const Owned<IHVundArg> any(new CVundArgOf<IHVundArg>), helper(&activity.getHelper());
    for (unsigned other = 0; helperServesKind(*any, activity.getKind()) && other < VAKlast; ++other)
        if (const auto meant = VundActivityKind(other);
            !helperServesKind(*any, meant) && helperServesKind(*helper, meant))
            throwError(MSGAUD_user, errorInternal,
                       step.describe(std::string("its kind is ") + getActivityText(activity.getKind()) +
                                     ", which does not use the helper. The helper is for " + getActivityText(meant))
                           .c_str());
}

/// Returns the format of an order that is not for the rows of the step, or null.
const RtlRecord *findForeignOrder(const LoadedStep &step)
{
    constexpr VundActivityKind kinds[]{VAKsort, VAKsorted, VAKtopn, VAKgroup, VAKquantile, VAKmerge};
    const bool isOrdered = std::find(std::begin(kinds), std::end(kinds), step.activity.getKind()) != std::end(kinds);
    auto *made = dynamic_cast<const CActivityFactory *>(&step.activity);
    const bool isKnown = made && isOrdered && !step.inputs.empty() && step.inputs[0];
    const RtlRecord *rows = isKnown ? step.inputs[0]->queryTypeInfo() : nullptr;
    return rows ? made->queryPlans().findForeignOrder(*rows) : nullptr;
}

} // namespace

std::vector<std::string> checkCode(const IQueryFactory &query)
{
    const std::vector<LoadedStep> steps = listSteps(query);
    for (const LoadedStep &step : steps)
        refuseIdleHelper(step);
    std::vector<std::string> notes = CodeCheck(steps).getNotes();
    for (const LoadedStep &step : steps)
        if (const RtlRecord *other = findForeignOrder(step))
            notes.push_back(step.describe(std::string("It gets rows of \"") +
                                          step.inputs[0]->queryTypeInfo()->queryLayout() +
                                          "\", but has an order for rows of \"" + other->queryLayout() + "\""));
    return notes;
}
