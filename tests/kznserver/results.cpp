// What reads and writes the results of a query, and the rows that a query's own code makes.

#include "kzn/kzncontext/rowreader.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznplan/activitynode.h"
#include "kzn/kznplan/dispatch.h"
#include "kzn/kznprotocol/response.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/graphcontext.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/textwriters.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/context.h"
#include "tests/kit/graph.h"
#include "tests/kit/rows.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <memory>

namespace {

// ---- A server that notes what it is told -------------------------------------------------------------------------

/// What the reply gets. Rows are written as "Row{...}".
class ClientReply : public CInterfaceOf<IZorvProtocolResponse>
{
public:
    // In the initializers, flags means the parameter, so writer gets the right value although the
    // member flags is declared after it. The notes string belongs to the caller and must outlive
    // this object.
    ClientReply(std::string &notes, unsigned flags, bool hasWriter) : writer(notes, flags, hasWriter), flags(flags) {}

    unsigned getFlags() const override { return flags; }
    IZorvProtocolResultsWriter *queryZorvResultsSection() override { return &writer; }
    void appendContent(TextMarkupFormat, const char *, const char *) override {}
    IXmlWriter *writeAppendContent(const char *) override { return nullptr; }
    void finalize(unsigned) override {}
    bool checkConnection() override { return true; }
    void sendHeartBeat() override {}
    void flush() override {}

private:
    // The base class collects the values of a row in its own buffer, and the notes get them only
    // when the row ends. For a row with id 5, the begin call notes "Row{", the 5 waits in the
    // buffer, and the end call notes "5}".
    class RowWriter : public SimpleOutputWriter
    {
    public:
        explicit RowWriter(std::string &notes) : notes(notes) {}
        void outputBeginNested(const char *name, bool) override { notes += std::string(name) + "{"; }
        void outputEndNested(const char *) override
        {
            notes += std::string(str()) + "}";
            // Without this, the next row would repeat the values of this one.
            clear();
        }
        // The name goes straight to the notes while the text waits in the buffer until the row
        // ends, so the name comes first whatever the order of these two calls. That is how a group
        // break reads "Row{@__GroupBreak__1}".
        void outputString(unsigned len, const char *text, const char *name) override
        {
            SimpleOutputWriter::outputString(len, text, name);
            notes += name;
        }
        // The matching "[" comes from addDataset. A result sent without a writer therefore has no
        // "]", as in "out#0[5\n6\n.".
        void outputEndArray(const char *) override { notes += "]"; }

    private:
        std::string &notes;
    };
    class Rows : public CInterfaceOf<IZorvResultRows>
    {
    public:
        Rows(std::string &notes, unsigned flags, bool hasWriter, unsigned sequence)
            : notes(notes), flags(flags), hasWriter(hasWriter), sequence(sequence)
        {
        }
        // Opens the note of a result, with "+[" in place of "[" when it extends an earlier one.
        // appendRawData is an output: it tells the activity to send rows as bytes, and follows the
        // ProtocolFlag_NativeRaw bit of the flags.
        IXmlWriter *addDataset(const char *name, const char *, bool &appendRawData, unsigned, bool extend,
                               const char *) override
        {
            notes += std::string(name) + "#" + std::to_string(sequence) + (extend ? "+[" : "[");
            appendRawData = flags & ProtocolFlag_NativeRaw;
            // A null writer stands for a client that takes no markup. The rows then arrive through
            // appendRawRow or appendSimpleRow.
            return hasWriter ? new RowWriter(notes) : nullptr;
        }
        void finalizeXmlRow() override { notes += ";"; }
        void appendRawRow(unsigned len, const void *data) override
        {
            notes += "raw:";
            appendRaw(len, data);
        }
        void appendSimpleRow(std::string_view text) override { notes += text; }
        // Notes each byte as a decimal number and a space, without the "raw:" mark that
        // appendRawRow puts in front. The bytes 5 and 0 become "5 0 ".
        void appendRaw(unsigned len, const void *data) override
        {
            for (unsigned i = 0; i < len; ++i)
                notes += std::to_string(static_cast<const byte *>(data)[i]) + " ";
        }
        void end() override { notes += "."; }
        // No expected text in these tests holds a "!", so a dropped result makes the comparison
        // fail.
        void drop() noexcept override { notes += "!"; }

    private:
        std::string &notes;
        const unsigned flags;
        const bool hasWriter;
        const unsigned sequence;
    };
    class Writer : public CInterfaceOf<IZorvProtocolResultsWriter>
    {
    public:
        Writer(std::string &notes, unsigned flags, bool hasWriter) : notes(notes), flags(flags), hasWriter(hasWriter) {}
        // Each result gets its own Rows, which remembers the sequence for its notes; all of them
        // add to the same string.
        IZorvResultRows *createRows(unsigned sequence, unsigned) override
        {
            return new Rows(notes, flags, hasWriter, sequence);
        }
        // Single values leave no trace in the notes, because the tests here only write datasets.
        void setResultBool(const char *, unsigned, bool) override {}
        void setResultData(const char *, unsigned, int, const void *) override {}
        void setResultDecimal(const char *, unsigned, int, int, bool, const void *) override {}
        void setResultInt(const char *, unsigned, int64_t, unsigned) override {}
        void setResultRaw(const char *, unsigned, int, const void *) override {}
        void setResultReal(const char *, unsigned, double) override {}
        void setResultSet(const char *, unsigned, bool, size32_t, const void *, ISetToXmlTransformer *) override {}
        void setResultString(const char *, unsigned, int, const char *) override {}
        void setResultUInt(const char *, unsigned, uint64_t, unsigned) override {}
        void setResultUnicode(const char *, unsigned, int, const UChar *) override {}
        void setResultVarString(const char *, unsigned, const char *) override {}
        void setResultVarUnicode(const char *, unsigned, const UChar *) override {}

    private:
        std::string &notes;
        const unsigned flags;
        const bool hasWriter;
    };

    Writer writer;
    const unsigned flags;
};

// Stands in both for the query that the server runs and for a library that it calls, each with its
// own workunit.
class QueryOfWorkUnit : public TestQueryFactory
{
public:
    IConstWorkUnit *queryWorkUnit() const override { return wu.get(); }
    Owned<IConstWorkUnit> wu;
};

/// Notes "name#sequence=rows kept" and "name#sequence=bytes stored".
class Server : public CInterfaceOf<IQuirnServerContext>
{
public:
    // Shared with the reply, which keeps a reference to it. It is declared before reply so that it
    // is destroyed after it.
    std::string notes;
    Owned<ClientReply> reply;
    // A test picks the targets of a result by what it sets: without wu the server has no workunit,
    // and without reply it has no client.
    Owned<IConstWorkUnit> wu;
    Owned<QueryOfWorkUnit> query{new QueryOfWorkUnit};

    // Takes over the rowset and its rows. A null row marks the end of a group and is noted as "|",
    // with ";" between the entries: 5, 6, null, 7, null gives "5;6;|;7;| kept".
    void appendResultDeserialized(const char *name, unsigned sequence, size32_t count, const byte **takenRowset,
                                  bool extend, IOutputMetaData *meta) override
    {
        noteName(name, sequence, extend);
        for (size32_t i = 0; i < count; ++i) {
            notes += i ? ";" : "";
            if (takenRowset[i])
                appendRow(notes, *meta, takenRowset[i]);
            else
                notes += "|";
        }
        notes += " kept";
        // Must come after the loop, which still reads the rows. The caller may not use the rowset
        // after this call.
        rtlReleaseRowset(count, takenRowset);
    }
    // Notes the serialized bytes as decimal numbers, then the row count. With a length of 0 the
    // loop never touches data, and the note is just "stored, rows: 0". The block stays the
    // caller's.
    void appendResultRawContext(const char *name, unsigned sequence, int len, const void *data, int numRows,
                                bool extend, bool saveInContext) override
    {
        noteName(name, sequence, extend);
        for (int i = 0; i < len; ++i)
            notes += std::to_string(static_cast<const byte *>(data)[i]) + " ";
        notes += "stored, rows: " + std::to_string(numRows) + (saveInContext ? " kept" : "");
    }
    IConstWorkUnit *queryWorkUnit() const override { return wu.get(); }
    const IQueryFactory *queryQueryFactory() const override { return query.get(); }
    IZorvProtocolResponse *queryProtocol() override { return reply.get(); }
    unsigned getXmlFlags() const override { return 0; }
    bool okToLogStartStopError() override { return true; }

    // Throws instead of returning something empty, so a test that reaches a service it was not
    // meant to need fails with the name of the call.
    IGlobalCodeContext *queryGlobalCodeContext() override { throwUnexpectedCall("queryGlobalCodeContext"); }
    void setResultXml(const char *, unsigned, const char *) override {}
    quirnmem::IRowManager &queryRowManager() override { throwUnexpectedCall("queryRowManager"); }
    void process() override {}
    void done(bool) override {}
    void finalize(unsigned) override {}
    memsize_t getMemoryUsage() override { return 0; }
    unsigned getAgentsReplyLen() const override { return 0; }
    unsigned getAgentsDuplicates() const override { return 0; }
    unsigned getAgentsResends() const override { return 0; }
    bool outputResultsToSocket() const override { return true; }
    bool checkPilkConnection() override { return true; }
    const char *queryStatsWuid() const override { return nullptr; }
    IRowAllocatorMetaActIdCache &queryAllocatorCache() override { throwUnexpectedCall("queryAllocatorCache"); }

private:
    // The cast brings back negative sequences that arrive as unsigned: 4294967293 is noted as -3.
    // The leading space parts this note from the one before it.
    void noteName(const char *name, unsigned sequence, bool extend)
    {
        notes += " " + std::string(name) + "#" + std::to_string(int(sequence)) + (extend ? "+=" : "=");
    }
};

/// The run as activities see it, with that server. `server` null: an agent.
class ContextWithServer : public IndirectAgentContext
{
public:
    // Keeps a bare pointer, so the server must outlive the context.
    ContextWithServer(IQuirnAgentContext &ctx, Server *server) : IndirectAgentContext(ctx), server(server) {}
    IQuirnServerContext *queryServerContext() override { return server; }
    // Notes what the activity asked for and answers with fixed rows, whatever the workunit or
    // name. The rows come from the caller's allocator, so that they have the layout it expects.
    IWorkUnitRowReader *getWorkunitRowReader(const char *wuid, const char *name, unsigned sequence,
                                             IXmlToRowTransformer *, IEngineRowAllocator *rowAllocator,
                                             bool isGrouped) override
    {
        class Reader : public CInterfaceOf<IWorkUnitRowReader>
        {
        public:
            // Gives null at the end and keeps doing so, because next stops at the length of the
            // array.
            const void *nextRow() override { return next < rows.length() ? rows.item(next++) : nullptr; }
            void getResultRowset(size32_t &, const byte **&) override {}
            quirnmem::RowArray rows;
            size_t next = 0;
        };
        server->notes += " read " + std::string(wuid ? wuid : "") + ":" + name + "#" + std::to_string(int(sequence)) +
                         (isGrouped ? " grouped" : "");
        Owned<Reader> reader(new Reader);
        parseRows(reader->rows, *rowAllocator, "1; 2 | 3");
        // nextRow hands out the bare pointers of the array and adds no reference itself, so the
        // references for the receiver are added here in advance.
        for (size_t i = 0; i < reader->rows.length(); ++i)
            quirnmem::linkRow(reader->rows.item(i));
        return reader.detach();
    }

private:
    Server *const server;
};

/// Puts the engine's activity of that kind into a graph, in front of a server.
class ServerActivities
{
public:
    explicit ServerActivities(Server *server) : server(server) {}

    // Returns a maker that builds the factory and the context only when the graph calls it. It
    // keeps the pointer to this object and the attributes pointer, so both must stay valid until
    // the graph is done; that is why the tests declare ServerActivities before the TestGraph.
    ActivityMaker make(VundActivityKind kind, HelperFactory helper, const char *attributes = "<node/>",
                       IQueryFactory *query = nullptr)
    {
        return [=, this](IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *stub, IProbeManager *probes) {
            Owned<IPropertyTree> tree(createPTreeFromXMLString(attributes));
            // The id and, unless the test gives a query of its own, the query come from the
            // graph's stub. The library test passes its own query so that the activity believes it
            // belongs to the library.
            factories.emplace_back(findServerActivity(kind)(
                {stub->queryId(), 1, kind, query ? *query : stub->queryQueryFactory(), helper, *tree}));
            // The activity gets a bare pointer to the context. Holding each context by unique_ptr
            // keeps its address fixed while the vector grows with further activities.
            contexts.push_back(std::make_unique<ContextWithServer>(*ctx, server));
            return factories.back()->createActivity(contexts.back().get(), probes);
        };
    }

private:
    Server *const server;
    std::vector<Owned<IQuirnServerActivityFactory>> factories;
    std::vector<std::unique_ptr<ContextWithServer>> contexts;
};

// ---- Helpers -----------------------------------------------------------------------------------------------------

constexpr const char *layout = "unsigned1 id";

// These settings are global because createWriteHelper takes no arguments. A test must assign them
// before it runs the graph, and assigning the whole struct also resets what it doesn't mention to
// the defaults.
struct Output
{
    int sequence;
    unsigned flags = 0;
    // Null leaves the name to the engine, which then says "Dataset" in the notes.
    const char *name = "out";
    int maxSize = 0;
    const char *rowLayout = layout;
    std::string_view text = {}; // written in place of each row, unless it is empty
} output;                       // of the next case

// The row layout is read once, at construction, while the other settings are read from the global
// output at each call.
struct WriteHelper : CVundArgOf<IHVundWorkUnitWriteArg>
{
    WriteHelper() : CVundArgOf(Owned<IOutputMetaData>(createTestMeta(output.rowLayout, ""))) {}
    int getSequence() override { return output.sequence; }
    const char *queryName() override { return output.name; }
    unsigned getFlags() override { return output.flags; }
    int getMaxSize() override { return output.maxSize; }
    void serializeXml(const byte *row, IXmlWriter &out) override
    {
        if (output.text.empty())
            return CVundArgOf::serializeXml(row, out);
        // Passing the length lets the text hold zero bytes.
        out.outputString(unsigned(output.text.size()), output.text.data(), "text");
    }
};
IHVundArg *createWriteHelper() { return new WriteHelper; }

/// What the server was told, or the failure.
std::string write(Server &server, const char *rows, const char *attributes = "<node/>", IQueryFactory *query = nullptr)
{
    ServerActivities activities(&server);
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='sideeffect' in='1'/>");
    graph.rows(1, output.rowLayout, rows);
    graph.activity(2, activities.make(VAKworkunitwrite, createWriteHelper, attributes, query), true);
    // A test may call this several times with one server, and the split below needs the notes of
    // this graph alone.
    server.notes.clear();
    std::string failure = graph.run();
    if (!failure.empty())
        return failure;
    // Both runs must leave the same notes, so the first half is one run: two runs of "out#0[]."
    // make 16 characters, and half of them is 8. A state left over from the first run would show
    // up as a difference.
    size_t half = server.notes.length() / 2; // the graph runs twice
    EXPECT_EQ(server.notes.substr(0, half), server.notes.substr(half));
    return server.notes.substr(0, half);
}

Owned<IConstWorkUnit> createWorkUnit(const char *contents)
{
    return Owned<IConstWorkUnit>(createLocalWorkUnit((std::string("<WorkUnit>") + contents + "</WorkUnit>").c_str()));
}

} // namespace

// ---- Writing -----------------------------------------------------------------------------------------------------

TEST(WorkUnitWrite, SendsEachResultWhereItBelongs)
{
    // With this attribute a result is also kept in the server for later use, so "kept" appears
    // even for sequence 0. With plain "<node/>" the sequence 0 cases only send and store.
    constexpr const char *reread = "<node><att name='_globalUsageCount' value='1'/></node>";
    constexpr const char *groups = "5; 6 | 7";
    constexpr unsigned raw = ProtocolFlag_NativeRaw;
    enum Target
    {
        context,
        client, // XML or JSON
        native,
        workunit
    };
    struct Case
    {
        Output output;
        const char *rows;
        std::vector<Target> targets;
        unsigned protocolFlags;
        const char *attributes;
        const char *told;
    };
    // Sequence -3 is only kept, although a client and a workunit are there; -1 is kept and stored
    // but not sent; 0 is sent and stored. In stored or raw bytes of a grouped result each row is
    // followed by a byte that is 1 on the last row of its group: "5; 6 | 7" gives 5 0 6 1 7 1.
    const Case cases[] = {
        {{-3}, "5; 6", {client, workunit}, 0, reread, " out#-3=5;6 kept"},
        {{-3, POFgrouped}, groups, {}, 0, reread, " out#-3=5;6;|;7;| kept"},
        {{-1, POFextend, nullptr},
         "5; 6",
         {client, workunit},
         0,
         "<node/>",
         " Dataset#-1+=5;6 kept Dataset#-1+=5 6 stored, rows: 2"},
        {{0}, "5; 6", {client}, 0, "<node/>", "out#0[Row{5};Row{6};]."},
        {{0}, "", {client, workunit}, 0, "<node/>", "out#0[]. out#0=stored, rows: 0"},
        {{0, POFgrouped | POFextend},
         groups,
         {client, workunit},
         0,
         reread,
         "out#0+[Row{5};Row{6};Row{@__GroupBreak__1}Row{7};Row{@__GroupBreak__1}]."
         " out#0+=5;6;|;7;| kept out#0+=5 0 6 1 7 1 stored, rows: 3"},
        {{0}, "5; 6", {native}, 0, "<node/>", "out#0[5\n6\n."},
        {{0, POFgrouped}, groups, {native}, raw, "<node/>", "out#0[raw:5 0 raw:6 1 raw:7 1 ."},
    };
    for (const Case &c : cases) {
        Server server;
        output = c.output;
        // An empty workunit is enough to make the server store results. Client and native both set
        // a reply and differ only in whether it offers a writer. With no targets, neither is set.
        for (Target target : c.targets)
            if (target == workunit)
                server.wu = createWorkUnit("");
            else if (target != context)
                server.reply.take(new ClientReply(server.notes, c.protocolFlags, target == client));
        EXPECT_EQ(write(server, c.rows, c.attributes), c.told);
    }
}

TEST(WorkUnitWrite, SendsPlainTextsWithZeroBytes)
{
    Server server;
    server.reply.take(new ClientReply(server.notes, 0, false));
    output = {0};
    // The length must be given, because a view made from the literal alone would end at the zero
    // byte, after "a".
    output.text = {"a\0b", 3};
    // The 11 counts "out#0[" as 6, the text as 3, the newline and the final dot. Without it the
    // expected string would stop at the zero.
    EXPECT_EQ(write(server, "5"), std::string("out#0[a\0b\n.", 11));
}

TEST(WorkUnitWrite, LimitsWhatTheWorkUnitTakes)
{
    struct Case
    {
        Output output;
        const char *options;
        const char *outcome;
    };
    // 2000 is the largest limit accepted and 2001 already fails. The second case also shows that
    // outputLimitMb wins over outputLimit, since the message names 2001 and not 1. In the third,
    // the helper's own size of -1 is refused in the same way.
    const Case cases[] = {
        {{0}, "<Option name='outputLimit' value='2000'/>", " out#0=5 stored, rows: 1"},
        {{0},
         "<Option name='outputLimitMb' value='2001'/><Option name='outputLimit' value='1'/>",
         "ERROR 0: Pilk result outputs are restricted to a maximum of 2000 MB, the current limit is 2001 MB. A huge "
         "pilk result usually indicates the OXT needs altering."},
        {{0, POFmaxsize, "out", -1},
         "",
         "ERROR 0: Pilk result outputs are restricted to a maximum of 2000 MB, the current limit is -1 MB. A huge pilk "
         "result usually indicates the OXT needs altering."},
    };
    for (const Case &c : cases) {
        Server server;
        output = c.output;
        server.wu = createWorkUnit((std::string("<Options>") + c.options + "</Options>").c_str());
        EXPECT_EQ(write(server, "5"), c.outcome);
    }

    // Each row is a 4-byte length and 1020 characters, 1024 bytes in all. 1024 such rows make
    // 1048576 bytes, exactly the limit of 1 MB.
    constexpr size_t rowSize = 1 << 10; // with its length word
    std::string megabyte, row = std::string(rowSize - 4, 'x') + ";";
    for (unsigned i = 0; i < 1 << 10; ++i)
        megabyte += row;
    Server server;
    server.wu = createWorkUnit("<Options><Option name='outputLimit' value='1'/></Options>");
    output = {0, 0, nullptr, 0, "string text"};
    // Only the end is compared, since the notes hold every stored byte as a number.
    EXPECT_THAT(write(server, megabyte.c_str()), testing::EndsWith(" stored, rows: 1024"));
    // The text already ends in ";", so the "x" is one more row. Its 5 bytes are enough to pass the
    // limit. The result has no name, so the message gives its sequence.
    EXPECT_EQ(write(server, (megabyte + "x").c_str()),
              "ERROR 0: Dataset too large to output to workunit (limit 1 megabytes), in result (sequence=0)");
}

TEST(WorkUnitWrite, LibrariesWriteTheResultsOfTheirCaller)
{
    Server server;
    // The calling query has "out" at sequence 3, while the library knows it as 1000000000. The
    // caller's workunit is set on the query and not on the server, so nothing gets stored and the
    // notes show only what the client receives.
    server.query->wu = createWorkUnit("<Results><Result seq='0' name='first'/>"
                                      "<Result seq='3' name='out' type='{unsigned1 id}'/></Results>");
    QueryOfWorkUnit library;
    // Declares "out" with the given type in the library, then writes under the given name. The
    // activity looks the name up in the caller, compares the types and writes to the caller's
    // sequence, hence "out#3".
    auto writeAs = [&](const char *type, const char *name) {
        library.wu = createWorkUnit(
            (std::string("<Results><Result seq='1000000000' name='out' type='") + type + "'/></Results>").c_str());
        output = {1000000000, 0, name};
        server.reply.take(new ClientReply(server.notes, 0, true));
        return write(server, "5", "<node/>", &library);
    };
    EXPECT_EQ(writeAs("{unsigned1 id}", "out"), "out#3+[Row{5};].") << "each call adds to it";
    EXPECT_EQ(writeAs("{string id}", "out"),
              "ERROR 0: Library cannot write to result out: result type in query does not match");
    EXPECT_EQ(writeAs("{unsigned1 id}", "other"),
              "ERROR 0: Library cannot write to result other that does not exist in calling query");
}

TEST(WorkUnitWrite, RunsOnlyWhatSomebodyNeeds)
{
    Server server;
    output = {-3};
    // An empty string means that the run neither failed nor told the server anything. The same
    // sequence with a usage count is noted as kept in the test above.
    EXPECT_EQ(write(server, "5", "<node><att name='_internal' value='1'/></node>"), "") << "a null sink";

    // The graph is built by hand here because write() needs a server, and a null one is the point
    // of this case.
    ServerActivities agent(nullptr);
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='sideeffect' in='1'/>");
    graph.rows(1, layout, "5").activity(2, agent.make(VAKworkunitwrite, createWriteHelper), true);
    output = {0};
    EXPECT_EQ(graph.run(), "ERROR 1414: Workunit output activity cannot be executed in agent context");
}

TEST(DictionaryWrite, KeepsOneRowForEachKey)
{
    // One object serves as both hash and comparison. Both look only at the first byte, which is
    // the whole row in this layout.
    struct Keys : IHVundHashLookupInfo, IHash, ICompare
    {
        IHash *queryKeyHash() override { return this; }
        ICompare *queryKeyCompare() override { return this; }
        unsigned hash(const void *row) const override { return *static_cast<const byte *>(row); }
        // Converting before subtracting keeps the sign: 5 against 7 gives -2, where unsigned
        // values would wrap around.
        int docompare(const void *left, const void *right) const override { return int(hash(left)) - int(hash(right)); }
    };
    struct Helper : CVundArgOf<IHVundDictionaryWorkUnitWriteArg>
    {
        int getSequence() override { return ResultSequenceStored; }
        const char *queryName() override { return "words"; }
        IHVundHashLookupInfo *queryHashLookupInfo() override { return &keys; }
        Keys keys;
    };
    Server server;
    ServerActivities activities(&server);
    TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='sideeffect' in='1'/>");
    graph.rows(1, layout, "5; 6 | 5; 7");
    graph.activity(2, activities.make(VAKdictionaryworkunitwrite, []() -> IHVundArg * { return new Helper; }), true);
    EXPECT_EQ(graph.run(), "");
    // The order of the rows depends on the hash table, so only the start is compared and the rows
    // are looked up one by one below.
    EXPECT_THAT(server.notes, testing::StartsWith(" words#-1="));
    // The first "kept" ends the notes of the first run, so a position before it belongs to that
    // run.
    size_t run = server.notes.find("kept");
    for (const char *row : {"5", "6", "7"}) {
        // A row that is missing gives npos, the largest value, and fails the first check. A second
        // 5 in the first run would lie before its end and fail the other; the next one found
        // should belong to the second run.
        size_t found = server.notes.find(row);
        EXPECT_LT(found, run);
        EXPECT_GT(server.notes.find(row, found + 1), run) << "once";
    }
}

// ---- Reading -----------------------------------------------------------------------------------------------------

TEST(WorkUnitRead, GivesTheRowsOfItsReader)
{
    struct Helper : CVundArgOf<IHVundWorkunitReadArg>
    {
        Helper() : CVundArgOf(Owned<IOutputMetaData>(createTestMeta(layout, "|"))) {}
        const char *queryName() override { return "out"; }
        int querySequence() override { return 2; }
        // strdup makes a copy on the heap, which passes to the caller.
        char *getWUID() override { return strdup("wu-1"); }
    };
    HelperFactory createHelper = []() -> IHVundArg * { return new Helper; };
    constexpr const char *description =
        "<Activity id='1' kind='inlinetable'/><Activity id='2' kind='workunitwrite' in='1'/>";
    Server server;
    ServerActivities activities(&server), agent(nullptr);
    TestGraph graph(description);
    graph.helper(1, createHelper).activity(1, activities.make(VAKworkunitread, createHelper));
    EXPECT_EQ(graph.run(), "1; 2 | 3");
    // The reader is asked for once in each of the two runs of the graph, with the name, sequence
    // and grouping of the helper.
    EXPECT_EQ(server.notes, " read wu-1:out#2 grouped read wu-1:out#2 grouped");

    TestGraph onAgent(description);
    onAgent.helper(1, createHelper).activity(1, agent.make(VAKworkunitread, createHelper));
    EXPECT_EQ(onAgent.run(), "ERROR 1413: Workunit read activity cannot be executed in agent context");
}

namespace {
/// Rows of the query's own code.
template <class Helper> struct RowMaker : CVundArgOf<Helper>
{
    RowMaker() : CVundArgOf<Helper>(Owned<IOutputMetaData>(createTestMeta(layout, ""))) {}
    // Makes a one-byte row, which finish hands to the caller along with the duty to release it. It
    // needs the helper's context, so it can't be called before the helper has been given one.
    const void *makeRow(byte id)
    {
        Owned<IEngineRowAllocator> allocator(this->ctx->getRowAllocator(this->queryOutputMeta(), 1));
        RtlDynamicRowBuilder row(allocator.get());
        *row.row() = id;
        return row.finish(1);
    }
};

std::string runSource(const char *kind, HelperMaker helper)
{
    std::string description =
        std::string("<Activity id='1' kind='") + kind + "'/><Activity id='2' kind='workunitwrite' in='1'/>";
    return TestGraph(description.c_str()).helper(1, std::move(helper)).run();
}
} // namespace

TEST(Iterators, LinkRowsThatTheHelperKeeps)
{
    struct Helper : RowMaker<IHVundLinkedRawIteratorArg>
    {
        // The graph runs twice with rows expected each time. If made stayed at 3, the second run
        // would find no rows.
        void onStart(const byte *extract, MemoryBuffer *extra) override
        {
            RowMaker::onStart(extract, extra);
            made = 0;
        }
        const byte *next() override
        {
            // Taking a new row lets go of the one before, so the engine has to link each row that
            // it wants to keep before it calls next again. After three rows the helper holds null,
            // which ends the input.
            row.take(made < 3 ? makeRow(++made) : nullptr);
            return static_cast<const byte *>(row.get());
        }
        quirnmem::OwnedRow row;
        byte made = 0;
    };
    EXPECT_EQ(runSource("linkedrawiterator", [] { return new Helper; }), "1; 2; 3");
}

TEST(Iterators, StreamsAreMadeForEachStartAndStoppedOnce)
{
    // A local class can't use the function's ordinary variables, so these are static. They keep
    // their values between calls, hence the reset before the run.
    static unsigned made, stopped;
    struct Helper : RowMaker<IHVundStreamedIteratorArg>
    {
        struct Stream : CInterfaceOf<IRowStream>
        {
            explicit Stream(Helper &helper) : helper(helper) {}
            const void *nextRow() override { return next < 3 ? helper.makeRow(++next) : nullptr; }
            void stop() override { ++stopped; }
            Helper &helper;
            byte next = 0;
        };
        // Every start gets a new stream whose own counter begins at 0, so unlike the iterator
        // above this helper has nothing to reset.
        IRowStream *createRows() override
        {
            ++made;
            return new Stream(*this);
        }
    };
    made = stopped = 0;
    EXPECT_EQ(runSource("streamediterator", [] { return new Helper; }), "1; 2; 3");
    // Two runs of the graph make two streams, and each must be stopped exactly once, even though
    // it was read to its end.
    EXPECT_EQ(made, 2u);
    EXPECT_EQ(stopped, 2u);
}

// ---- Rows in one block -------------------------------------------------------------------------------------------

TEST(DatasetResult, GathersItsInputInOneBlock)
{
    // A sink that runs the child itself and copies the block it gets. It holds a reference to the
    // test's child pointer and reads it only in execute, so the child may be made after the
    // caller.
    class Caller : public CQuirnServerActivity // of the child query
    {
    public:
        Caller(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory, IProbeManager *probes,
               IQuirnServerActivity *&child, std::string &bytes)
            : CQuirnServerActivity(ctx, factory, probes), child(child), bytes(bytes)
        {
        }
        void execute(unsigned, const byte *) override
        {
            child->connectInputStreams(true);
            size32_t size;
            void *block;
            // Sets both size and block. If the input fails, the exception leaves here, before
            // either of them is read.
            child->executeChild(size, block, 0, nullptr);
            bytes.assign(static_cast<const char *>(block), size);
            // The block is handed over to the caller and comes from malloc, so it is freed once
            // its bytes are copied.
            free(block);
        }
        void stopSink(unsigned) override {}
        const void *nextRow() override { return nullptr; }

    private:
        IQuirnServerActivity *&child;
        std::string &bytes;
    };
    struct Case
    {
        const char *layout;
        const char *rows;
        std::string bytes;
    };
    // Group ends leave no trace in the block: "5; 6 | 7" is just three bytes. A nested dataset is
    // its length in 4 bytes, low byte first, then its rows: 2 0 0 0 5 6 for two rows and 0 0 0 0
    // for none, 10 bytes in all.
    const Case cases[] = {
        {"unsigned1 id", "", ""},
        {"unsigned1 id", "5; 6 | 7", "\5\6\7"},
        {"dataset{unsigned1 id} ids", "{5; 6}; {}", std::string("\2\0\0\0\5\6\0\0\0\0", 10)},
    };
    for (const Case &c : cases) {
        Server server;
        ServerActivities activities(&server);
        // The makers below refer to child and bytes, so both are declared before the graph that
        // holds those makers.
        IQuirnServerActivity *child = nullptr;
        std::string bytes;
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='pull' in='1'/>"
                        "<Activity id='3' kind='sideeffect'/>");
        graph.rows(1, c.layout, c.rows);
        ActivityMaker make =
            activities.make(VAKdatasetresult, []() -> IHVundArg * { return new CVundArgOf<IHVundArg>; });
        // Remembers the activity while handing it to the graph, which is how the caller finds its
        // child.
        graph.activity(2, [&](auto *ctx, auto *factory, auto *probes) { return child = make(ctx, factory, probes); });
        graph.activity(
            3, [&](auto *ctx, auto *factory, auto *probes) { return new Caller(ctx, factory, probes, child, bytes); },
            true);
        EXPECT_EQ(graph.run(), "");
        // Each execution assigns bytes anew, so after two runs it holds one block and not two.
        EXPECT_EQ(bytes, c.bytes);

        // From here on the input fails with code 5, and the error must come through the child and
        // the caller unchanged.
        graph.failure(1, 5, "broken");
        EXPECT_EQ(graph.run(), "ERROR 5: broken");
    }
}
