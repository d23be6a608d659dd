/*
 * Opens indexes and prepares the runs that read them. The factory opens an index with a fixed name
 * once, for its activities to share, and decides whether it can be read without agents. If the
 * name can change, a run resolves it and opens an index of its own. A run asks the helper for its
 * filter conditions once and keeps them until the next start. `IndexStepping` turns a position in
 * the output into bytes of the key, so that a read can skip ahead.
 */
#include "kzn/kznserver/activities/indexsource.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/queryoptions.h"
#include "kzn/kznplan/silenthelper.h"
#include "platform/debugger/debugger.h"
#include "platform/runtime/conversions.h"

// ---- Where an index is read --------------------------------------------------------------------------------------

constexpr unsigned dynamicNameFlags = VIRvarfilename | VIRdynamicfilename;
constexpr unsigned skippedLimitFlags = VIRkeyedlimitskips | VIRkeyedlimitcreates | VIRlimitskips | VIRlimitcreates;

CQuirnServerBaseIndexActivityFactory::CQuirnServerBaseIndexActivityFactory(const ActivityNode &node,
                                                                           const Owned<IHVundArg> &helper)
    : SourceFactory(node, indexStatistics), remoteId(node.remoteId),
      isLocal(node.tree.readBool("att[@name='local']/@value") && node.queryFactory.queryChannel()),
      format(helperAs<IHVundIndexReadBaseArg>(*helper, id, kind))
{
    auto &indexHelper = helperAs<IHVundIndexReadBaseArg>(*helper, id, kind);
    // The flags must be set before `openIndex` is called, because it reads them.
    flags = askFixedFlags<&IHVundIndexReadBaseArg::getFlags>();
    maySkip = flags & skippedLimitFlags;
    variableFileName = areFilesDynamic() || flags & dynamicNameFlags;
    if (!variableFileName) {
        indexfile = findFile(RtlText(indexHelper.getFileName()).get(), flags & VIRoptional);
        openIndex(index, indexfile.get());
    }
    const bool isHere = index.areWholeFilesHere();
    // A local read is simple in any case. Another one is so only if whole files are here, no limit
    // skips or creates rows, and local optimizations are left on.
    isSimple = isLocal || (!maySkip && isHere && !queryFactory.queryOptions().disableLocalOptimizations);
    if (isHere)
        index.joinKeys(false); // do it once for all runs
}

void CQuirnServerBaseIndexActivityFactory::openIndex(ReadIndex &opened, const IResolvedFile *file) const
{
    // Clearing comes first, so a null `file`, as for an optional index that was not found, leaves
    // `opened` empty.
    opened.clear();
    if (file)
        opened.open(*file, format, getEnableFieldTranslation(), flags & VIRoptional,
                    isLocal ? queryFactory.queryChannel() : 0, queryFactory.queryQueryName());
    if (file && !queryFactory.queryOptions().disableLocalOptimizations)
        opened.openParts(*file);
}

void CQuirnServerBaseIndexActivityFactory::getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &) const
{
    if (indexfile) {
        addXrefFileInfo(reply, *indexfile);
    } else if (!(flags & dynamicNameFlags)) {
        // There is no file, but the flags say that the name is fixed, so the name is still
        // reported. A name that can change from run to run is left out.
        Owned<IHVundArg> helper(&getHelper());
        addXrefByName(reply, RtlText(helperAs<IHVundIndexReadBaseArg>(*helper, id, kind).getFileName()).get());
    }
}

// ---- A run -------------------------------------------------------------------------------------------------------

void IndexSourceActivity::doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    accepted = rejected = 0;
    SourceActivity::doStart(parentExtractSize, parentExtract, paused);
    indexHelper.setCallback(&callback);
    variableInfoPending = indexFactory.variableFileName;
    // The conditions can depend on the parent extract, so those of the previous run must not be
    // used again.
    conditions.reset();
}

void IndexSourceActivity::reset()
{
    SourceActivity::reset();
    if (accepted)
        noteStatistic(StNumIndexAccepted, accepted);
    if (rejected)
        noteStatistic(StNumIndexRejected, rejected);
    // The numbers are cleared once they are noted, so that a second reset does not add them again.
    accepted = rejected = 0;
    if (indexFactory.variableFileName) {
        varFileInfo.clear();
        ownIndex.clear();
        variableInfoPending = false;
    }
}

void IndexSourceActivity::setFilter(IKeyManager &keys)
{
    keys.clearFilter();
    addConditions(keys);
    keys.sealFilter();
}

const KeptConditions &IndexSourceActivity::findConditions() const
{
    if (!conditions) {
        // The conditions are stored only when they are complete. If the helper throws,
        // `conditions` stays empty and the next call starts afresh.
        auto found = std::make_unique<KeptConditions>();
        indexHelper.createSegmentMonitors(found.get());
        conditions = std::move(found);
    }
    return *conditions;
}

void IndexSourceActivity::serializeConditions(MemoryBuffer &out)
{
    findConditions().serialize(indexFactory.format.record, out);
}

void IndexSourceActivity::setVariableFileInfo()
{
    variableInfoPending = false;
    RtlText name(indexHelper.getFileName());
    varFileInfo.take(
        resolveLFNIndex(name.get(), indexFactory.flags & VIRoptional, indexFactory.isActivityCodeSigned()));
    indexFactory.openIndex(ownIndex, varFileInfo.get());
}

// ---- Stepping ----------------------------------------------------------------------------------------------------

IndexStepping::IndexStepping(IHVundIndexReadArg &helper, unsigned flags) : helper(helper)
{
    const EarlyUse use(helper);
    ISteppingMeta *raw = helper.queryRawSteppingMeta();
    // Without stepping fields, or with the first one at offset 0, the rest of the setup is left
    // out.
    if (!raw || !raw->countFields() || !raw->queryFields()[0].offset)
        return;
    seekOffset = raw->queryFields()[0].offset;
    size32_t size = 0;
    // The sizes are added up, so each entry is the length of all fields up to that one: sizes of
    // 4, 8 and 2 give 4, 12 and 14.
    for (unsigned i = 0; i < raw->countFields(); ++i)
        seekSizes.push_back(size += raw->queryFields()[i].size);
    order = helper.queryProjectedSteppingMeta();
    isProjected = order;
    if (!isProjected)
        order = raw;
    steppingMeta.init(order, (flags & VIRunfilteredtransform) && helper.transformMayFilter());
    mayBeOffered = !(flags & skippedLimitFlags);
}

const byte *IndexStepping::mapSeek(const void *row, unsigned numFields, std::vector<byte> &room) const
{
    // The result points into `row` if there is no projection, and otherwise into `room`, so it is
    // valid only while that stays unchanged. With an offset of 8 and fields of 14 bytes, `room`
    // gets 22 bytes and the result starts at byte 8.
    if (!isProjected)
        return static_cast<const byte *>(row) + seekOffset;
    room.resize(seekOffset + seekSizes.back());
    RtlFixedRowBuilder builder(room.data(), size32_t(room.size()));
    helper.mapOutputToInput(builder, row, numFields);
    return room.data() + seekOffset;
}

void IndexStepping::start(IHVundSteppedSourceExtra *extra, uint64_t chooseNLimit)
{
    isLimited = chooseNLimit != NoChooseLimit;
    if (extra)
        steppingMeta.setExtra(extra);
}

void reportFilter(const IKeyManager &manager, IQuirnServerActivity &activity, IProbeManager *probeManager)
{
    // Describing a filter takes time, so it is done only if a probe or the trace wants it.
    if (!probeManager && !doTrace(traceFilters))
        return;
    StringBuffer described, filter;
    manager.describeFilter(described);
    if (rtlIsUtf8(described.length(), described.text()))
        filter.append(described);
    else // keys may contain any bytes
        rtlToUtf8(filter, described.length(), described.text());
    // The text is passed as an argument and not as the format, because a filter may contain
    // percent signs.
    activity.queryLogCtx().CTXLOG("Using filter %s", filter.text());
    if (probeManager)
        probeManager->setNodeProperty(&activity, "filter", filter.text());
}
