/*
 * Lets a test drive a server context with plain functions in place of a compiled query library and
 * a client. RequestRun parses the request's XML and creates a context for it from a FunctionQuery,
 * whose functions then serve as the process and the graphs. What the context sends ends up as text
 * in `ReplyRecord::sent`, and what it asks of graphs in the query's `calls`, so tests compare
 * strings. Processes and graphs refer back into the query, which therefore has to outlive them.
 */
#pragma once

// Runs of a query whose process and graphs are functions of the test.

#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznprotocol/protocol.h"
#include "kzn/kznprotocol/response.h"
#include "kzn/kznquery/oncecontext.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/termination.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/helperbase.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/serialize.h"
#include "platform/runtime/transform.h"
#include "platform/tree/xml.h"
#include "tests/kit/context.h"
#include "tests/kit/errors.h"
#include "tests/kit/rows.h"

#include <functional>
#include <gmock/gmock.h>
#include <map>

// The result methods take the sequence as a plain unsigned, so the enumerator is converted once
// here for all tests.
constexpr unsigned stored = unsigned(ResultSequenceStored);

/// A graph that is a function. `calls` tells what was asked of all graphs.
class FunctionGraph : public CInterfaceOf<IActivityGraph>
{
public:
    // The name and the body belong to the graph, but `calls` stays a reference to the query's
    // string. That puts the entries of several graphs into one common order, and it means that no
    // graph may be used after its query is gone.
    FunctionGraph(const char *name, std::function<void()> body, std::string &calls)
        : name(name), body(std::move(body)), calls(calls)
    {
    }
    void abort() override { calls += "abort "; }
    void reset() override { calls += "reset "; }
    void execute() override
    {
        // The name is noted before the body runs, so a graph whose body throws still appears in
        // `calls`.
        calls += name + " ";
        body();
    }
    void getProbeResponse(IPropertyTree *) override {}
    void onCreate(IHVundArg *) override {}
    void noteException(IException *) override {}
    void checkAbort() override {}
    IVundChildGraph *queryChildGraph() override { return nullptr; }
    ILocalGraphEx *queryLocalGraph() override { return nullptr; }
    IQuirnServerChildGraph *queryLoopGraph() override { return nullptr; }
    IQuirnServerChildGraph *createGraphLoopInstance(IQuirnAgentContext *, unsigned, unsigned, const byte *) override
    {
        return nullptr;
    }
    const char *queryName() const override { return name.c_str(); }
    void gatherStatistics(IStatisticGatherer *) const override { calls += "statistics "; }
    void setLibrary(const char *, unsigned) override {}
    unsigned queryWorkflowId() const override { return 3; }

private:
    const std::string name;
    const std::function<void()> body;
    std::string &calls;
};

class FunctionQuery : public TestQueryFactory
{
public:
    using Process = std::function<void(IGlobalCodeContext &)>;

    explicit FunctionQuery(Process process) : body(std::move(process)) {}
    // To be filled by the test before the context looks a graph up. A name without an entry fails
    // the REQUIRE in lookupGraph.
    std::map<std::string, std::function<void()>> graphs;
    // Mutable because lookupGraph is const, yet gives each graph a reference through which it
    // appends here.
    mutable std::string calls;
    const ISharedOnceContext *once() const { return onceContext.get(); }

    const char *queryQueryName() const override { return "sales"; }
    hash64_t queryHash() const override { return 12345; }
    ILoadedDllEntry *queryDll() const override { return library.get(); }
    // The new process refers to `body` instead of copying it, so it must not be used after the
    // query has gone.
    IOxtProcess *createProcess() const override { return new RunProcess(body); }
    IActivityGraph *lookupGraph(IQuirnAgentContext *, const char *name, IProbeManager *,
                                IQuirnServerActivity *) const override
    {
        auto found = graphs.find(name);
        REQUIRE(found != graphs.end());
        return new FunctionGraph(name, found->second, calls);
    }
    // A query without workflow items has no machine. WorkflowQuery in the workflow tests overrides
    // this to supply one.
    CQuirnWorkflowMachine *createWorkflowMachine(IConstWorkUnit *, bool, const IQuirnContextLogger &,
                                                 const QueryOptions &) const override
    {
        return nullptr;
    }
    // Both once methods lead to the one `onceContext` of this query, so requests that run on the
    // same query object share the values computed once. The query passes itself along, as the
    // shared context is created without knowing it.
    IPropertyTree &queryOnceContext(const IQuirnContextLogger &logctx) const override
    {
        return onceContext->queryOnceContext(*this, logctx);
    }
    IDeserializedResultStore &queryOnceResultStore() const override { return onceContext->queryOnceResultStore(); }
    bool isShared() const override { return IsShared(); }
    // The callback arrives with a reference that passes to the query. Nothing here would call it
    // later, so the reference is given up at once.
    void onTermination(TerminationCallbackInfo *taken) const override { taken->Release(); }

private:
    struct RunProcess : CInterfaceOf<IOxtProcess>
    {
        explicit RunProcess(const Process &body) : body(body) {}
        void perform(IGlobalCodeContext *ctx, unsigned) override { body(*ctx); }
        const Process &body;
    };

    struct Library : CInterfaceOf<ILoadedDllEntry> // shared values may hold it longer than the query
    {
        void *getEntry(const char *) const override { return nullptr; }
        const char *queryName() const override { return "libsales.so"; }
        const char *queryPath() const override { return ""; }
        bool getResource(size_t &, const void *&, const char *, unsigned) const override { return false; }
        const char *loadResource(unsigned) const override { return nullptr; }
        bool getManifestFiles(const char *, const char *, const char *, StringArray &) const override { return false; }
    };

    const Process body;
    const Owned<ILoadedDllEntry> library{new Library};
    const Owned<ISharedOnceContext> onceContext{createSharedOnceContext()};
};

/// Writes down what a client would get: "name=value " for each result.
class ReplyRecord : public CInterfaceOf<IZorvProtocolResponse>, private IZorvProtocolResultsWriter
{
public:
    COUNT_THROUGH(CInterfaceOf<IZorvProtocolResponse>)
    std::string sent;
    bool isConnected = true, isLeft = false;
    unsigned checks = 0, heartBeats = 0;

    unsigned getFlags() const override { return 0; }
    // The reply is its own results section. The setters are private, so a test cannot call them on
    // a ReplyRecord, while the context reaches them through the interface returned here.
    IZorvProtocolResultsWriter *queryZorvResultsSection() override { return this; }
    // Plays the access rules of a client: rows whose text cannot be read are refused with 1418,
    // the code that the test of agents in values.cpp expects.
    void checkRows(const IRequestText &rows) const override
    {
        if (!rows.isReadable())
            throwError(1418, "refused");
    }
    void appendContent(TextMarkupFormat, const char *, const char *) override {}
    IXmlWriter *writeAppendContent(const char *) override { return nullptr; }
    void finalize(unsigned) override {}
    bool checkConnection() override
    {
        ++checks;
        return isConnected;
    }
    bool isAbandoned() const override { return isLeft; }
    void sendHeartBeat() override { ++heartBeats; }
    void flush() override { sent += "flush "; }

private:
    // Every entry ends with a blank: the value "large" for the name "size" appends "size=large ".
    // Tests that compare all of `sent` have to count on that last blank.
    void note(const char *name, const std::string &value) { sent += std::string(name) + "=" + value + " "; }

    IZorvResultRows *createRows(unsigned, unsigned) override { throwUnexpectedCall("createRows"); }
    void forgetItem(unsigned item) override { sent += "forget" + std::to_string(item) + " "; }
    void setResultBool(const char *name, unsigned, bool value) override { note(name, value ? "true" : "false"); }
    // Of binary values the length alone is recorded, so two bytes under the name "d" give "d=2 ".
    void setResultData(const char *name, unsigned, int len, const void *) override { note(name, std::to_string(len)); }
    void setResultDecimal(const char *name, unsigned, int len, int, bool, const void *) override
    {
        note(name, std::to_string(len));
    }
    void setResultInt(const char *name, unsigned, int64_t value, unsigned) override
    {
        note(name, std::to_string(value));
    }
    void setResultRaw(const char *name, unsigned, int len, const void *) override { note(name, std::to_string(len)); }
    // std::to_string writes six decimals, so 2.5 is recorded as "2.500000".
    void setResultReal(const char *name, unsigned, double value) override { note(name, std::to_string(value)); }
    void setResultSet(const char *name, unsigned, bool, size32_t len, const void *, ISetToXmlTransformer *) override
    {
        note(name, std::to_string(len));
    }
    void setResultString(const char *name, unsigned, int len, const char *text) override
    {
        // The text is taken by its length, as it need not end with a zero.
        note(name, std::string(text, len));
    }
    void setResultUInt(const char *name, unsigned, uint64_t value, unsigned) override
    {
        note(name, std::to_string(value));
    }
    void setResultUnicode(const char *name, unsigned, int units, const UChar *) override
    {
        note(name, std::to_string(units));
    }
    void setResultVarString(const char *name, unsigned, const char *text) override { note(name, text); }
    void setResultVarUnicode(const char *, unsigned, const UChar *) override {}
};

/// A request and its context.
struct RequestRun
{
    RequestRun(FunctionQuery &query, const char *xml, unsigned flags = ProtocolFlag_Native)
        : request(createPTreeFromXMLString(xml, ipt_caseInsensitive)),
          context(
              createQuirnServerContext(request.get(), reply.get(), &query, flags, logger, ptr_ignoreWhiteSpace, "fast"))
    {
    }
    ICodeContext &code() { return *context->queryGlobalCodeContext()->queryCodeContext(); }

    // The order of these members matters. The context is created from the logger, the reply and
    // the request, so it is declared last: members are initialized in the order of declaration and
    // destroyed in reverse, which ends the context while the three others still exist.
    StringContextLogger logger{"test"};
    Owned<ReplyRecord> reply{new ReplyRecord};
    Owned<IPropertyTree> request;
    Owned<IQuirnServerContext> context;
};
