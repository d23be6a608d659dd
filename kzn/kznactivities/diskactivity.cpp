#include "kzn/kznactivities/diskactivity.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznkey/keptconditions.h"
#include "kzn/kznstate/package.h"
#include "platform/tree/xml.h"
#include "platform/udp/messagepacker.h"

// ---- Factory -------------------------------------------------------------------------------------------------------

CQuirnDiskBaseActivityFactory::CQuirnDiskBaseActivityFactory(const ActivityNode &node, const char *name)
    : CAgentActivityFactory(node, diskAgentStatistics, name)
{
    Owned<IHVundArg> made(getHelper());
    auto &helper = static_cast<IHVundDiskReadBaseArg &>(*made);
    const unsigned flags = helper.getFlags();
    fileIsOptional = flags & VDRoptional;
    fileIsVariable = areFilesDynamic() || flags & (VDXvarfilename | VDXdynamicfilename);
    IOutputMetaData *format = helper.queryProjectedDiskRecordSize();
    isGrouped = format && format->querySerializedDiskMeta()->isGrouped();
    if (!fileIsVariable)
        openDataFile(helper, node);
}

void CQuirnDiskBaseActivityFactory::openDataFile(IHVundDiskReadBaseArg &helper, const ActivityNode &node)
{
    const RtlText fileName(helper.getFileName());
    datafile = findFile(fileName.get(), fileIsOptional);
    if (datafile) {
        rows =
            openRows(*datafile, helper, queryFactory.queryChannel(), node.tree.readBool("att[@name='preload']/@value"));
        return addIndexes(node.tree);
    }
    const RtlRecord &layout = helper.queryProjectedDiskRecordSize()->queryRecordAccessor(true);
    rows.manager.take(createInMemoryIndexManager(layout, fileIsOptional, fileName.get()));
}

ChannelRows CQuirnDiskBaseActivityFactory::openRows(const IResolvedFile &file, IHVundDiskReadBaseArg &helper,
                                                    unsigned channel, bool preload) const
{
    ChannelRows opened;
    opened.translators.take(file.getTranslators(
        int(helper.getProjectedFormatCrc()), helper.queryProjectedDiskRecordSize(), int(helper.getDiskFormatCrc()),
        helper.queryDiskRecordSize(), getEnableFieldTranslation(), expectedFileMode(), queryQueryName()));
    opened.manager.take(
        file.getIndexManager(fileIsOptional, channel, opened.translators->queryActualLayout(0), preload));
    return opened;
}

void CQuirnDiskBaseActivityFactory::addIndexes(const IPropertyTree &tree)
{
    if (Owned<IPTreeIterator> indexes{queryFactory.queryPackage().getInMemoryIndexInfo(tree)}) {
        for (bool more = indexes->first(); more; more = indexes->next())
            rows.manager->setKeyInfo(indexes->query());
        return;
    }
    const char *hint = tree.queryText("hint[@name='key']/@value");
    if (!hint)
        return;
    Owned<IPropertyTree> indexes(createPTreeFromXMLString(hint));
    for (const IPropertyTree &index : eachMatch(*indexes, "MemIndex"))
        rows.manager->setKeyInfo(index);
}

// ---- Activity ------------------------------------------------------------------------------------------------------

CQuirnDiskReadBaseActivity::CQuirnDiskReadBaseActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                                                       const CQuirnDiskBaseActivityFactory &factory, Order order,
                                                       Stripe stripe)
    : CQuirnAgentActivity(logctx, packet, factory), factory(factory),
      helper(static_cast<IHVundDiskReadBaseArg &>(*basehelper)), isGrouped(order != asText && factory.isGrouped),
      order(order), stripe(stripe), rows(factory.queryRows()), chunkSize(indexReadChunkSize)
{
}

void CQuirnDiskReadBaseActivity::onCreate()
{
    CQuirnAgentActivity::onCreate();
    createReader();
}

void CQuirnDiskReadBaseActivity::setVariableFileInfo()
{
    rows = factory.openRows(*varFileInfo, helper, queryHeader().channel, false);
}

namespace {

class FilterTarget final : public IIndexReadContext
{
public:
    explicit FilterTarget(RowFilter &filter) : filter(filter) {}
    void append(IKeySegmentMonitor *) override { throwInternalError(); }
    void append(FFoption, const IFieldFilter *taken) override
    {
        Owned<const IFieldFilter> condition(taken);
        if (!condition->isWild())
            filter.addFilter(condition.detach());
    }

private:
    RowFilter &filter;
};

} // namespace

void CQuirnDiskReadBaseActivity::createReader()
{
    REQUIRE(rows.manager);
    ScoredRowFilter postFilter;
    FilterTarget target(postFilter);
    if (const auto sent = readConditions(helper.queryProjectedDiskRecordSize()->queryRecordAccessor(true)))
        sent->handTo(target);
    else
        helper.createSegmentMonitors(&target);

    bool usedKey = false;
    offset_t readPos = 0;
    if (resent) {
        resentInfo.read(processed).read(usedKey);
        if (usedKey)
            reader.take(rows.manager->selectKey(resentInfo, postFilter, rows.translators.get()));
        else
            resentInfo.read(readPos);
        REQUIRE(resentInfo.remaining() == 0);
    } else if (order == any && !isGrouped) {
        reader.take(rows.manager->selectKey(postFilter, rows.translators.get(), logctx));
    }
    if (!reader)
        reader.take(rows.manager->createReader(postFilter, isGrouped, readPos, stripe.number, stripe.count,
                                               rows.translators.get()));
    if (order == asText)
        stream = reader->queryDirectStreamReader();
}

void CQuirnDiskReadBaseActivity::setLimits(IHVundCompoundExtra &limits)
{
    rowLimit = limits.getRowLimit();
    stopAfter = limits.getChooseNLimit();
}

void CQuirnDiskReadBaseActivity::sendContinuation(IMessagePacker &output) const
{
    if (isAborted())
        return;
    MemoryBuffer info;
    info.append(0u).append(processed).append(reader->isKeyed());
    reader->serializeCursorPos(info);
    info.writeAt(0, info.length() - unsigned(sizeof(unsigned)));
    output.sendMetaInfo(info.toByteArray(), info.length());
}
