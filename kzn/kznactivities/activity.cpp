#include "kzn/kznactivities/activity.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznactivities/factory.h"
#include "kzn/kznfile/dynamicfiles.h"
#include "kzn/kznkey/keptconditions.h"
#include "kzn/kznplan/graph.h"
#include "kzn/kznplan/partialcounts.h"
#include "kzn/kznplan/silenthelper.h"
#include "platform/core/caught.h"
#include "platform/io/stream.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/serialize.h"
#include "platform/streams/aggregator.h"
#include "platform/udp/messagepacker.h"
#include "platform/udp/transport.h"

CQuirnAgentActivity::CQuirnAgentActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                                         const CAgentActivityFactory &factory)
    : logctx(logctx), packet(packet), basefactory(factory), basehelper(silentUntilStart(factory.getHelper())),
      codeContext(logctx, basehelper.get()), meta(basehelper->queryOutputMeta()),
      resent(packet->getContinuationLength() != 0), isOpt(factory.isFileOptional()),
      variableFileName(factory.isFileVariable())
{
    const PacketSection context = splitContext(*packet).context;
    serializedCreate.wrap(context.length, context.data);
    if (resent)
        resentInfo.wrap(packet->getContinuationLength(), packet->queryContinuationData());
}

CQuirnAgentActivity::~CQuirnAgentActivity() = default;

void CQuirnAgentActivity::beforeDispose()
{
    if (isProcessed && defaultCollectFactoryStatistics)
        try {
            basefactory.mergeStats(logctx.queryStats());
        } catch (...) { // without memory, this run is not counted
            dropCaught();
        }
}

// ---- Creation ------------------------------------------------------------------------------------------------------

void CQuirnAgentActivity::onCreate()
{
    unsigned childId;
    const bool hasChildren = basefactory.queryChildQuery(0, childId) != nullptr;
    queryContext.take(basefactory.queryQueryFactory().createAgentContext(logctx, packet.get(), hasChildren));
    codeContext.setRequest(queryContext->queryCodeContext());
    // Do it first, because the helper looks for them.
    basefactory.createChildGraphs(queryContext.get(), basehelper.get(), childGraphs);

    if (meta.getMetaFlags() & MDFneedserializedisk)
        serializer.take(meta.queryMeta()->createDiskSerializer(queryContext->queryCodeContext(), queryId()));
    if (needsRowAllocator())
        rowAllocator.take(codeContext.getRowAllocator(meta, queryId()));
    startHelper();
    if (variableFileName)
        findVariableFile();
}

bool CQuirnAgentActivity::needsRowAllocator() const { return bool(serializer); }

void CQuirnAgentActivity::startHelper()
{
    const byte *parentExtract = readExtract();
    basehelper->create(&codeContext, nullptr, &serializedCreate);
    basehelper->begin(parentExtract, &serializedCreate);
    deserializeExtra(serializedCreate);
}

const byte *CQuirnAgentActivity::readExtract()
{
    unsigned length;
    serializedCreate.read(length);
    const auto *sent = static_cast<const byte *>(serializedCreate.take(length));
    IOutputMetaData *format = basefactory.queryExtractFormat();
    const bool ownsRows = format && (format->getMetaFlags() & MDFneedserializedisk) && length;
    if (!ownsRows)
        return sent;
    MemoryBuffer stored;
    stored.wrap(length, sent);
    Owned<ISerialInputStream> stream(createBufferSerialStream(stored));
    CStreamRowSource source(stream.get());
    Owned<IEngineRowAllocator> allocator(codeContext.getRowAllocator(format, queryId()));
    RtlDynamicRowBuilder row(allocator.get());
    const size32_t size = Owned<IOutputRowDeserializer>(format->createDiskDeserializer(&codeContext, queryId()))
                              ->deserialize(row, source);
    parentRow.take(row.finish(size));
    return static_cast<const byte *>(parentRow.get());
}

std::unique_ptr<KeptConditions> CQuirnAgentActivity::readConditions(const RtlRecord &record) const
{
    MemoryBuffer sent;
    queryContext->viewConditions(sent);
    if (!sent.length())
        return nullptr;
    auto conditions = std::make_unique<KeptConditions>();
    conditions->deserialize(record, sent);
    return conditions;
}

void CQuirnAgentActivity::findVariableFile()
{
    CDateTime cacheDate;
    unsigned checksum;
    cacheDate.deserialize(serializedCreate);
    serializedCreate.read(checksum);
    const RtlText fileName = queryDynamicFileName();
    if (!fileName)
        return;
    varFileInfo.take(queryAgentDynamicFileCache()->lookupDynamicFile(
        logctx, fileName.get(), cacheDate, checksum, queryHeader(), isOpt, true,
        [this](bool begins) { begins ? logctx.beginWait() : logctx.endWait(); }));
    setVariableFileInfo();
}

void CQuirnAgentActivity::setPartNo(bool) { throwInternalError(); }
RtlText CQuirnAgentActivity::queryDynamicFileName() const { throwInternalError(); }
void CQuirnAgentActivity::setVariableFileInfo() { throwInternalError(); }

// ---- Answers -------------------------------------------------------------------------------------------------------

IMessagePacker *CQuirnAgentActivity::process()
{
    isProcessed = true;
    const observe::SectionClock clock(basefactory.times);
    Owned<IMessagePacker> output(QOQ->createOutputStream(queryHeader(), false, logctx));
    try {
        doProcess(*output);
    } catch (const std::exception &) { // the query's code fails in the same way on an agent and on the server
        throw takeCaught();
    }
    return isAborted() ? nullptr : output.detach();
}

bool CQuirnAgentActivity::check()
{
    Owned<IMessagePacker> output(QOQ->createOutputStream(queryHeader(), false, logctx));
    void *answer = output->getBuffer(1, false);
    *static_cast<byte *>(answer) = checkAnswer();
    output->putBuffer(answer, 1, false);
    output->flush();
    return true;
}

void CQuirnAgentActivity::writeGroups(IMessagePacker &output, RowAggregator &groups) const
{
    while (!isAborted()) {
        const quirnmem::OwnedRow group(groups.nextRow());
        if (!group)
            return;
        writeRow(output, group.get());
    }
}

void CQuirnAgentActivity::writeCount(IMessagePacker &output, uint64_t count, uint64_t limit) const
{
    const size32_t outputRecordSize = meta.getFixedSize();
    REQUIRE_AS(outputRecordSize == 1 || outputRecordSize == sizeof(uint64_t),
               "outputRecordSize == sizeof(unsigned __int64)");
    splitCount(count, outputRecordSize, limit, [&](uint64_t part) {
        void *room = output.getBuffer(outputRecordSize, false);
        memcpy(room, &part, outputRecordSize);
        output.putBuffer(room, outputRecordSize, false);
    });
}

void CQuirnAgentActivity::limitExceeded(bool keyed)
{
    logctx.CTXLOG("%sLIMIT EXCEEDED: %s", keyed ? "KEYED " : "", queryHeader().toString().text());
    QuirnPacketHeader header(queryHeader()); // a copy, because other threads find the packet by its own header
    header.activityId = keyed ? QUIRN_KEYEDLIMIT_EXCEEDED : QUIRN_LIMIT_EXCEEDED;
    Owned<IMessagePacker> output(QOQ->createOutputStream(header, false, logctx));
    output->flush();
    aborted = true;
    logctx.abort();
}

void CQuirnAgentActivity::abort()
{
    if (doTrace(traceQuirnPackets) || doTrace(traceAborts)) {
        StringBuffer stats;
        logctx.CTXLOG("Aborting running activity: %s", queryHeader().toString().text());
        logctx.CTXLOG("Aborted after processing: %s", logctx.getStats(stats).text());
    }
    aborted = true;
    logctx.abort();
    if (!queryContext)
        return;
    Owned<IException> reason(makeError(errorServerAborted, "Quirn server requested abort for running activity"));
    queryContext->notifyAbort(reason.get());
}

// ---- What it is ----------------------------------------------------------------------------------------------------

StringBuffer &CQuirnAgentActivity::toString(StringBuffer &out) const
{
    return out.appendFormat("%s %u", kindName(), queryHeader().activityId);
}

unsigned CQuirnAgentActivity::queryId() const { return basefactory.queryId(); }

IIndexReadActivityInfo *CQuirnAgentActivity::queryIndexReadActivity() { throwInternalError(); }
