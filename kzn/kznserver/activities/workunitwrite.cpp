#include "kzn/kzn/errors.h"
#include "kzn/kzncontext/servercontext.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/silenthelper.h"
#include "kzn/kznprotocol/response.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/internalsink.h"
#include "kzn/kznserver/simpleactivities.h"
#include "platform/core/buffer.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/serialize.h"
#include "platform/runtime/textwriters.h"
#include "platform/streams/rowbatch.h"
#include "platform/workunit/workunit.h"

#include <climits>
#include <optional>

// Writes the results of a query. Rows go to the client and to the workunit, and they are kept in the run if it reads
// them again. Dictionaries are only kept in the run.

namespace {

// Outputs of a library from this number on stand for results of its caller.
constexpr int firstLibrarySequence = 1000000000;

// ---- Where rows are written --------------------------------------------------------------------------------------

/// Returns a new reference, or null if there is no client.
IZorvResultRows *createClientRows(IQuirnServerContext &server, int sequence, unsigned place)
{
    IZorvProtocolResponse *response = sequence >= 0 ? server.queryProtocol() : nullptr;
    return response ? response->queryZorvResultsSection()->createRows(unsigned(sequence), place) : nullptr;
}

/// Writes the result to the reply for the client. Does nothing if there is no client.
class ClientResult
{
public:
    ClientResult(IQuirnServerContext &server, IHVundWorkUnitWriteArg &helper, IZorvResultRows *taken, bool extend,
                 const char *xmlns)
        : helper(helper), rows(taken)
    {
        if (!rows)
            return;
        rowWriter.take(
            rows->addDataset(helper.queryName(), "Dataset", wantsRawRows, server.getXmlFlags(), extend, xmlns));
        const unsigned flags = server.queryProtocol()->getFlags();
        isCsv = flags & ProtocolFlag_NativeCsv;
        rawGroupEnds = flags & ProtocolFlag_NativeRaw;
    }
    ~ClientResult()
    {
        if (rows && !hasEnded)
            rows->drop();
    }
    ClientResult(const ClientResult &) = delete;
    ClientResult &operator=(const ClientResult &) = delete;

    bool wantsBytes() const { return wantsRawRows; }
    void addBytes(size32_t length, const byte *bytes) { rows->appendRawRow(length, length ? bytes : nullptr); }
    void addRow(const byte *row)
    {
        if (rowWriter) {
            rowWriter->outputBeginNested("Row", false);
            helper.serializeXml(row, *rowWriter);
            rowWriter->outputEndNested("Row");
            rows->finalizeXmlRow();
        } else if (rows) {
            addText(row);
        }
    }
    /// Call this between the rows of a grouped result, and after the last one.
    void addBoundary(bool isGroupEnd)
    {
        if (rawGroupEnds) {
            rows->appendRaw(sizeof(isGroupEnd), &isGroupEnd);
        } else if (isGroupEnd && rowWriter) {
            rowWriter->outputBeginNested("Row", false);
            rowWriter->outputString(1, "1", "@__GroupBreak__");
            rowWriter->outputEndNested("Row");
        }
    }
    void end()
    {
        if (rowWriter)
            rowWriter->outputEndArray("Row");
        rowWriter.clear();
        if (rows)
            rows->end();
        hasEnded = true;
    }

private:
    void addText(const byte *row)
    {
        SimpleOutputWriter text(isCsv);
        helper.serializeXml(row, text);
        text.newline();
        rows->appendSimpleRow({text.str(), text.length()}); // texts may contain zero bytes
    }

    IHVundWorkUnitWriteArg &helper;
    const Owned<IZorvResultRows> rows; // null if there is no client
    Owned<IXmlWriter> rowWriter;
    bool isCsv = false;
    bool wantsRawRows = false;
    bool rawGroupEnds = false;
    bool hasEnded = false;
};

/// The size limit for results in the workunit.
class OutputLimit
{
public:
    OutputLimit() = default;
    OutputLimit(IConstWorkUnit &wu, IHVundWorkUnitWriteArg &helper)
    {
        int megabytes = helper.getFlags() & POFmaxsize
                            ? helper.getMaxSize()
                            : wu.getOptionInt("outputLimitMb", wu.getOptionInt("outputLimit", defaultMegabytes));
        if (unsigned(megabytes) > maxMegabytes)
            throwErrorf(0,
                        "Pilk result outputs are restricted to a maximum of %d MB, the current limit is %d MB. A huge "
                        "pilk result usually indicates the OXT needs altering.",
                        int(maxMegabytes), megabytes);
        if (megabytes)
            maxLength = size32_t(megabytes) << 20;
    }
    void check(size32_t length, IHVundWorkUnitWriteArg &helper) const
    {
        if (length <= maxLength)
            return;
        StringBuffer text("Dataset too large to output to workunit (limit ");
        text.append(maxLength >> 20).append(" megabytes), in result (");
        if (const char *name = helper.queryName())
            text.append("name=").append(name);
        else
            text.append("sequence=").append(helper.getSequence());
        throwError(0, text.append(')').text());
    }

private:
    static constexpr int defaultMegabytes = 10;
    static constexpr unsigned maxMegabytes = 2000;

    size32_t maxLength = INT_MAX; // also used if there is no limit, because lengths of results are passed as int
};

/// Writes one result to all its destinations. Most results only go to the client, and need no allocator.
class ResultOutput
{
public:
    template <class GetAllocator>
    ResultOutput(IQuirnServerContext &server, IHVundWorkUnitWriteArg &helper, int sequence, IZorvResultRows *taken,
                 bool extend, const char *xmlns, bool isKept, GetAllocator useAllocator, ICodeContext *codeContext)
        : server(server), helper(helper), sequence(sequence), extend(extend),
          client(server, helper, taken, extend, xmlns),
          wu(sequence == ResultSequenceInternal ? nullptr : server.queryWorkUnit())
    {
        if (isKept)
            kept.emplace(useAllocator());
        if (wu)
            limit = OutputLimit(*wu, helper);
        if (wu || client.wantsBytes())
            serializer.take(useAllocator()->createDiskSerializer(codeContext));
    }

    bool keepsRows() const { return kept.has_value(); }
    void addRow(const void *row)
    {
        if (kept) {
            quirnmem::linkRow(row);
            kept->append(row);
        }
        const auto *content = static_cast<const byte *>(row);
        if (!serializer) {
            client.addRow(content);
            return;
        }
        if (!wu)
            bytes.setLength(0);
        size32_t begun = bytes.length();
        serializer->serialize(target, content);
        if (client.wantsBytes())
            client.addBytes(bytes.length() - begun, bytes.toByteArray() + begun);
        else
            client.addRow(content);
        limit.check(bytes.length(), helper);
    }
    /// Call this after each row of a grouped result.
    void addBoundary(bool isGroupEnd)
    {
        if (kept && isGroupEnd)
            kept->append(nullptr);
        if (wu)
            bytes.append(byte(isGroupEnd));
        client.addBoundary(isGroupEnd);
    }
    void finish(unsigned numRows, IOutputMetaData *meta)
    {
        client.end();
        const char *name = helper.queryName() ? helper.queryName() : "Dataset";
        if (kept)
            server.appendResultDeserialized(name, unsigned(sequence), kept->count(), kept->linkRows(), extend, meta);
        if (wu)
            server.appendResultRawContext(name, unsigned(sequence), int(bytes.length()),
                                          bytes.length() ? bytes.toByteArray() : nullptr, int(numRows), extend, false);
    }

private:
    IQuirnServerContext &server;
    IHVundWorkUnitWriteArg &helper;
    const int sequence;
    const bool extend;
    ClientResult client;
    IConstWorkUnit *const wu; // null if there is no workunit, or if the result is not written to it
    OutputLimit limit;
    Owned<IOutputRowSerializer> serializer;      // null if nobody needs bytes
    std::optional<RtlLinkedDatasetBuilder> kept; // rows that are kept in the run
    MemoryBuffer bytes;                          // the result for the workunit or, if there is none, the current row
    CVundDemoRowSerializer target{bytes};
};

// ---- Datasets ----------------------------------------------------------------------------------------------------

class CQuirnServerWorkUnitWriteActivity : public CQuirnServerInternalSinkActivity
{
public:
    CQuirnServerWorkUnitWriteActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                      IProbeManager *probeManager, unsigned usageCount, int sequence, unsigned place,
                                      const char *xmlns)
        : CQuirnServerInternalSinkActivity(ctx, factory, probeManager, usageCount), isReread(usageCount != 0),
          serverContext(ctx->queryServerContext()), sequence(sequence), place(place), xmlns(xmlns)
    {
        if (!serverContext)
            throwError(errorPipeProgram, "Workunit output activity cannot be executed in agent context");
        if (sequence >= firstLibrarySequence)
            useCallersResult();
        else if (place)
            reserved.take(createClientRows(*serverContext, sequence, place));
    }

    void stop() override
    {
        giveUpPlace();
        CQuirnServerInternalSinkActivity::stop();
    }
    void reset() override UNCHECKED_LOCKS // nobody executes it then
    {
        giveUpPlace();
        CQuirnServerInternalSinkActivity::reset();
    }
    void onExecute() override
    {
        if (!meta.queryMeta())
            meta.set(input->queryOutputMeta());
        auto useAllocator = [this] {
            ensureRowAllocator();
            return rowAllocator.get();
        };
        IZorvResultRows *taken = reserved ? reserved.detach() : createClientRows(*serverContext, sequence, place);
        const bool extend = isCallers || (helper.getFlags() & POFextend);
        ResultOutput output(*serverContext, helper, sequence, taken, extend, xmlns, sequence < 0 || isReread,
                            useAllocator, queryCodeContext());
        const bool grouped = helper.getFlags() & POFgrouped;
        const unsigned initialProcessed = processed;
        BatchReader rows(*inputStream, output.keepsRows());
        for (;;) {
            const void *row = rows.lookAtNext(allRows);
            if (grouped && processed != initialProcessed)
                output.addBoundary(!row);
            if (!row)
                row = rows.lookAtNext(allRows);
            if (!row)
                break;
            ++processed;
            output.addRow(row);
        }
        output.finish(processed - initialProcessed, meta);
    }

private:
    /// Releases the place in the reply if the activity does not run, or does not run any more.
    void giveUpPlace()
    {
        if (reserved)
            reserved->drop();
        reserved.clear();
    }
    /// Uses the result of the calling query that this output of a library stands for.
    void useCallersResult()
    {
        place = 0; // the order of the library's graph differs from that of the caller's
        const EarlyUse use(helper);
        const char *name = helper.queryName();
        IConstWorkUnit *caller = serverContext->queryQueryFactory()->queryWorkUnit();
        REQUIRE(caller);
        REQUIRE(name);
        Owned<IWorkUnitResult> callers(caller->findResult(name));
        if (!callers)
            throwErrorf(0, "Library cannot write to result %s that does not exist in calling query", name);

        IConstWorkUnit *library = factory->queryQueryFactory().queryWorkUnit();
        Owned<IWorkUnitResult> own(library ? library->getResult(name, sequence) : nullptr);
        if (own && strcmp(own->queryTypeText(), callers->queryTypeText()) != 0) {
            CTXLOG("Query format: %s", callers->queryTypeText());
            CTXLOG("Library format: %s", own->queryTypeText());
            throwErrorf(0, "Library cannot write to result %s: result type in query does not match", name);
        }
        sequence = callers->getSequence();
        isCallers = true;
        xmlns = callers->queryXmlns();
    }

    IHVundWorkUnitWriteArg &helper = helperOf<IHVundWorkUnitWriteArg>();
    const bool isReread;
    IQuirnServerContext *const serverContext; // belongs to the request
    int sequence;
    bool isCallers = false;          // if set, each call of the library adds to the result
    unsigned place;                  // place in the reply: see IZorvProtocolResultsWriter::createRows
    Owned<IZorvResultRows> reserved; // the reserved place, until the activity runs
    const char *xmlns;               // null if there is none; lives as long as the query's workunit
};

class CQuirnServerWorkUnitWriteActivityFactory : public CQuirnServerInternalSinkFactory
{
public:
    CQuirnServerWorkUnitWriteActivityFactory(const ActivityNode &node, int sequence)
        : CQuirnServerInternalSinkFactory(node, sequence == ResultSequenceInternal), sequence(sequence),
          isUnused(isInternal && !usageCount)
    {
        const IConstWorkUnit *wu = sequence >= 0 ? node.queryFactory.queryWorkUnit() : nullptr;
        if (Owned<IWorkUnitResult> result{wu ? getWorkUnitResult(wu, nullptr, sequence) : nullptr})
            xmlns = result->queryXmlns();
    }
    bool isSink() const override { return isUnused || CQuirnServerInternalSinkFactory::isSink(); }
    void setResultPlace(unsigned newPlace) override { place = newPlace; }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        if (isUnused && !CQuirnServerInternalSinkFactory::isSink())
            return createQuirnServerNullSinkActivity(ctx, this, probeManager);
        return new CQuirnServerWorkUnitWriteActivity(ctx, this, probeManager, usageCount, sequence, place, xmlns);
    }

private:
    const int sequence;
    const bool isUnused; // nobody reads the result, so its input need not run
    unsigned place = 0;
    const char *xmlns = nullptr;
};

// ---- Dictionaries ------------------------------------------------------------------------------------------------

class CQuirnServerWorkUnitWriteDictActivity : public CQuirnServerInternalSinkActivity
{
public:
    using CQuirnServerInternalSinkActivity::CQuirnServerInternalSinkActivity;

    void onCreate(IHVundArg *newColocalParent) override
    {
        CQuirnServerInternalSinkActivity::onCreate(newColocalParent);
        serverContext = ctx->queryServerContext();
        if (!serverContext)
            throwError(errorPipeProgram, "Write Dictionary activity cannot be executed in agent context");
    }
    void onExecute() override
    {
        const int sequence = helper.getSequence();
        const char *name = helper.queryName();
        REQUIRE(name && *name);
        REQUIRE(sequence < 0);
        if (!meta.queryMeta())
            meta.set(input->queryOutputMeta());
        ensureRowAllocator();

        RtlLinkedDictionaryBuilder builder(rowAllocator.get(), helper.queryHashLookupInfo());
        readAll(builder);
        serverContext->appendResultDeserialized(name, unsigned(sequence), builder.count(), builder.linkRows(),
                                                helper.getFlags() & POFextend, meta);
    }

private:
    IHVundDictionaryWorkUnitWriteArg &helper = helperOf<IHVundDictionaryWorkUnitWriteArg>();
    IQuirnServerContext *serverContext = nullptr;
};

template <class Helper> int sequenceOf(const ActivityNode &node)
{
    Owned<IHVundArg> helper(node.helperFactory());
    return helperAs<Helper>(*helper, node.id, node.kind).getSequence();
}

} // namespace

ServerActivityCreator *const createQuirnServerWorkUnitWriteActivityFactory =
    [](const ActivityNode &node) -> IQuirnServerActivityFactory * {
    return new CQuirnServerWorkUnitWriteActivityFactory(node, sequenceOf<IHVundWorkUnitWriteArg>(node));
};

ServerActivityCreator *const createQuirnServerWorkUnitWriteDictActivityFactory =
    [](const ActivityNode &node) -> IQuirnServerActivityFactory * {
    const bool isInternal = sequenceOf<IHVundDictionaryWorkUnitWriteArg>(node) == ResultSequenceInternal;
    return new SimpleSinkFactory<CQuirnServerWorkUnitWriteDictActivity>(node, isInternal);
};
