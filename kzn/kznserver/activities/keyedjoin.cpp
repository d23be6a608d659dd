/*
 * Sets up keyed joins from the query graph, and turns each left row and its matches into rows of
 * the output. The factory finds files whose names are fixed and picks the kind of activity; an
 * index name that varies is resolved when a run starts. Reading goes through putNext to putJoined,
 * which takes left rows from nextLookedUp and calls readMore while none is ready. startRow decides
 * whether a left row gives nothing, one row or a series, which nextMatch makes row by row. The
 * position in that series outlasts a call, so a batch can end between two matches.
 */
#include "kzn/kznserver/activities/keyedjoin.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznplan/indexreadinfo.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/silenthelper.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/joins.h"
#include "kzn/kznserver/pieces.h"
#include "platform/debugger/debugger.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/textwriters.h"

// Keyed joins and denormalizes: their right side is an index. This file makes the output from left rows that were
// looked up. The lookups are in localkeyedjoin.cpp, for indexes whose files this process has open, and in
// remotekeyedjoin.cpp.

static const byte *fieldsOf(const void *match) { return static_cast<const byte *>(match) + sizeof(KeyedJoinHeader); }

// ---- Factory -----------------------------------------------------------------------------------------------------

CQuirnServerKeyedJoinActivityFactory::CQuirnServerKeyedJoinActivityFactory(const ActivityNode &node,
                                                                           IHVundKeyedJoinArg &helper)
    : CQuirnServerMultiInputFactory(node, keyedJoinStatistics), remoteId(node.remoteId), recordsId(remoteId.fetchId()),
      isLocal(node.tree.readBool("att[@name='local']/@value") && node.queryFactory.queryChannel()),
      format(helper.queryProjectedIndexRecordSize(), helper.getProjectedIndexFormatCrc(), helper.queryIndexRecordSize(),
             helper.getIndexFormatCrc()),
      fetchInputMeta(helper.diskAccessRequired() ? helper.queryFetchInputMeta() : nullptr),
      isHalfKeyed(!helper.diskAccessRequired()),
      variableIndexFileName(areFilesDynamic() || askFixedFlags<&IHVundKeyedJoinArg::getJoinFlags>(varIndexFlags)),
      variableFetchFileName(areFilesDynamic() || helper.getFetchFlags() & (FFvarfilename | FFdynamicfilename))
{
    size32_t indexLayoutSize = 0;
    REQUIRE_AS(helper.queryIndexLayout(indexLayoutSize) || !indexLayoutSize, "indexLayoutSize== 0");
    SentFormat::check(helper.queryIndexReadInputMeta());
    if (!variableIndexFileName) {
        const bool isOpt = askFixedFlags<&IHVundKeyedJoinArg::getJoinFlags>(JFindexoptional);
        indexfile = findFile(RtlText(helper.getIndexFileName()).get(), isOpt);
        if (indexfile)
            index = openIndex(*indexfile, isOpt);
    }
    if (!isHalfKeyed) {
        SentFormat::check(fetchInputMeta.get());
        if (!variableFetchFileName)
            datafile = findFile(RtlText(helper.getFileName()).get(), helper.getFetchFlags() & FFdatafileoptional);
        if (datafile)
            map.take(datafile->getFileMap());
    }
    const bool isAllHere = isLocal || (index.areKeysHere() && !queryFactory.queryOptions().disableLocalOptimizations);
    // A join that also fetches records from the data file is not simple, even if all keys are
    // here.
    isSimple = isHalfKeyed && isAllHere;
}

void CQuirnServerKeyedJoinActivityFactory::getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &) const
{
    if (datafile)
        addXrefFileInfo(reply, *datafile);
    if (indexfile)
        addXrefFileInfo(reply, *indexfile);
}

ReadIndex CQuirnServerKeyedJoinActivityFactory::openIndex(const IResolvedFile &file, bool isOpt) const
{
    ReadIndex opened;
    opened.open(file, format, getEnableFieldTranslation(), isOpt, isLocal ? queryFactory.queryChannel() : 0,
                queryFactory.queryQueryName());
    if (!queryFactory.queryOptions().disableLocalOptimizations)
        opened.openParts(file);
    return opened;
}

// Even a simple join gets the remote kind if simpleLocalKeyedJoins is off, or if the index is left
// alone and the graph is not local.
IQuirnServerActivity *CQuirnServerKeyedJoinActivityFactory::createActivity(IQuirnAgentContext *ctx,
                                                                           IProbeManager *probeManager) const
{
    const bool isReadHere = isSimple && simpleLocalKeyedJoins && (isLocal || !index.isLeftAlone());
    return (isReadHere ? createLocalKeyedJoin : createRemoteKeyedJoin)(ctx, *this, probeManager);
}

ServerActivityCreator *const createQuirnServerKeyedJoinActivityFactory =
    createFactory<CQuirnServerKeyedJoinActivityFactory>;

// ---- Inputs ------------------------------------------------------------------------------------------------------

CQuirnServerKeyedJoinBase::CQuirnServerKeyedJoinBase(IQuirnAgentContext *ctx,
                                                     const CQuirnServerKeyedJoinActivityFactory &factory,
                                                     IProbeManager *probeManager)
    : PullingActivity(ctx, &factory, probeManager), factory(factory), lookup(helper, factory.format.record, *this)
{
    const EarlyUse use(helper);
    // A match is a KeyedJoinHeader followed directly by the fields for the join. fieldsOf skips
    // exactly this prefix, so both must change together.
    matchMeta.take(new CPrefixedOutputMeta(sizeof(KeyedJoinHeader), &rtlNeedMeta(helper.queryJoinFieldsMeta())));
}

void CQuirnServerKeyedJoinBase::onCreate(IHVundArg *newColocalParent)
{
    rowAllocator.take(createRowAllocatorEx(meta, quirnmem::QHFblocked));
    PullingActivity::onCreate(newColocalParent);
}

void CQuirnServerKeyedJoinBase::setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed)
{
    if (idx != 1)
        return PullingActivity::setInput(idx, newSourceIdx, borrowed);
    indexReadInput = borrowed;
    indexReadIdx = newSourceIdx;
}

void CQuirnServerKeyedJoinBase::connectInputStreams(bool consumerOrdered)
{
    PullingActivity::connectInputStreams(consumerOrdered);
    if (indexReadInput && !indexReadStream)
        indexReadStream = connectSingleStream(ctx, indexReadInput, indexReadIdx, indexReadJunction, consumerOrdered);
}

void CQuirnServerKeyedJoinBase::startIndexRead(unsigned parentExtractSize, const byte *parentExtract)
{
    if (!indexReadInput)
        return;
    indexReadInput->start(parentExtractSize, parentExtract, true);
    startJunction(indexReadJunction.get());
    rootIndex = indexReadInput->queryIndexReadActivity();
    if (!rootIndex)
        throwErrorf(errorInternal, "Index in keyed join %u could not be resolved", activityId);
}

void CQuirnServerKeyedJoinBase::findIndex()
{
    // An index read on input 1 takes precedence over the name that the helper gives, even if that
    // name is fixed.
    if (!rootIndex && !factory.variableIndexFileName)
        return lookup.useIndex(factory.index, nullptr);
    ReadIndex index;
    if (rootIndex) {
        varIndexFile.take(rootIndex->getVarFileInfo());
        index.translators.take(rootIndex->getTranslators());
        index.keySet.take(rootIndex->getKeySet());
    } else {
        // If this gives no file, `index` stays as it was constructed and the lookup gets it all
        // the same; makeInput then turns down the left rows if the index is empty.
        varIndexFile.take(resolveLFNIndex(RtlText(helper.getIndexFileName()).get(), has(JFindexoptional),
                                          factory.isActivityCodeSigned()));
        if (varIndexFile)
            index = factory.openIndex(*varIndexFile, false);
    }
    lookup.useIndex(index, rootIndex);
}

// ---- A run -------------------------------------------------------------------------------------------------------

void CQuirnServerKeyedJoinBase::doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused)
{
    PullingActivity::doStart(parentExtractSize, parentExtract, paused);
    // The order matters: findIndex reads rootIndex, which startIndexRead sets, and the
    // JFindexoptional flag, which prepare takes from the helper.
    startIndexRead(parentExtractSize, parentExtract);
    prepare();
    findIndex();
}

void CQuirnServerKeyedJoinBase::restart(const byte *parentExtract)
{
    // The state of the old run has to go before the base class starts again. findIndex is not
    // called: canRestart excludes variable index names, and the lookup keeps its index across a
    // reset.
    endRun();
    PullingActivity::restart(parentExtract);
    prepare();
}

/// Asks the helper, which has started, what it wants in this run.
void CQuirnServerKeyedJoinBase::prepare()
{
    joinFlags = helper.getJoinFlags();
    rowLimit = helper.getRowLimit();
    lookup.askHelper();
    // This row is the right side for a left row without matches or over the match limit. One of
    // the two flags is enough. endRun drops the row, so each run that needs one makes its own.
    if (!defaultRight && has(JFleftouter | JFonfail)) {
        if (!defaultRightAllocator)
            defaultRightAllocator.take(createRowAllocator(helper.queryJoinFieldsMeta()));
        RtlDynamicRowBuilder builder(defaultRightAllocator.get());
        const size32_t size = helper.createDefaultRight(builder);
        defaultRight.take(builder.finish(size));
    }
}

void CQuirnServerKeyedJoinBase::stop()
{
    PullingActivity::stop();
    safeStop(indexReadStream);
}

void CQuirnServerKeyedJoinBase::reset()
{
    PullingActivity::reset();
    if (indexReadInput)
        indexReadInput->reset();
    resetJunction(indexReadJunction.get());
    rootIndex = nullptr;
    endRun();
}

void CQuirnServerKeyedJoinBase::endRun()
{
    current = nullptr;
    nextRight = endRight = 0;
    rowsOfRun = 0;
    ahead = {};
    anyInGroup = allRead = false;
    lookup.reset();
    varIndexFile.clear();
    defaultRight.clear();
}

void CQuirnServerKeyedJoinBase::gatherStats(CRuntimeStatisticCollection &merged) const
{
    PullingActivity::gatherStats(merged);
    lookup.noteCounts();
    if (lookup.accepted)
        merged.add(StNumIndexAccepted, lookup.accepted);
    if (lookup.rejected)
        merged.add(StNumIndexRejected, lookup.rejected);
    if (atmostsTriggered)
        merged.add(StNumAtmostTriggered, atmostsTriggered);
    if (matchAllocator)
        matchAllocator->gatherStats(merged);
}

// ---- The output --------------------------------------------------------------------------------------------------

const void *CQuirnServerKeyedJoinBase::nextRow()
{
    ActivityTimer timer(activityStats, timeActivities);
    ahead.expect(rowsOfRun, likely);
    unsigned one = 1;
    putNext(outputTo(single, true), one);
    return single.take();
}

/// Ends with the rows that were looked up already, so that none of them has to wait.
void CQuirnServerKeyedJoinBase::nextBatch(RowBatch &batch, const RowDemand &wanted)
{
    ActivityTimer timer(activityStats, timeActivities);
    unsigned stillWanted = wanted.most;
    ahead.expect(rowsOfRun, wanted.expected);
    const Output out = outputTo(batch, wanted.areKept);
    // The first pass may wait for a lookup, so that there is a row or an end to return. Later
    // passes run only while more can be had without waiting.
    do
        putNext(out, stillWanted);
    while (!batch.hasEnd() && !batch.isFull() && stillWanted && (hasMatches() || isNextReady()));
}

/// A row needs row memory if the reader keeps it, if it owns other rows, or if it may be a left row.
inline CQuirnServerKeyedJoinBase::Output CQuirnServerKeyedJoinBase::outputTo(RowBatch &batch, bool isKept) const
{
    const bool needsMemory = isKept || (meta.getMetaFlags() & MDFneeddestruct) || passesLeft();
    return {batch, needsMemory ? rowAllocator.get() : nullptr};
}

void CQuirnServerKeyedJoinBase::putNext(const Output &out, unsigned &most)
{
    if (!putJoined(out))
        return out.batch.addEnd();
    anyInGroup = true;
    // `most` must be at least 1 on entry, because it is counted down before it is tested. With
    // most = 3 and five matches that all give rows, putJoined adds one row, the loop adds two
    // more, and 0 ends it. The other two matches wait for the next call.
    while (--most && hasMatches() && nextMatch(out)) {
    }
}

void CQuirnServerKeyedJoinBase::countRow()
{
    // The test comes before the count, so a limit of 10 lets ten rows through, and the eleventh
    // call finds rowsOfRun at 10.
    if (rowsOfRun == rowLimit)
        endAtLimit(*this, [&] { helper.onLimitExceeded(); });
    ++rowsOfRun;
    ++processed;
}

/// Returns false if a group of the input or the whole input has ended.
bool CQuirnServerKeyedJoinBase::putJoined(const Output &out)
{
    for (;;) {
        if (hasMatches() && nextMatch(out))
            return true;
        // allRead is tested only when no row is ready, so rows that the last readMore left behind
        // are still returned.
        while (!(current = nextLookedUp())) {
            if (allRead)
                return false;
            allRead = !readMore();
        }
        // A null left row marks the end of a group. For a plain keyed join, startRow returns false
        // after it has set the range of matches, and the next pass of the loop joins them.
        if (current->left) {
            if (startRow(out))
                return true;
        } else if (std::exchange(anyInGroup, false)) { // if no row of a group was returned, its end is not either
            return false;
        }
    }
}

template <class Transform> bool CQuirnServerKeyedJoinBase::makeRow(const Output &out, Transform transform)
{
    return out.batch.make(out.allocator, meta, [&](ARowBuilder &row) {
        const size32_t size = wrapped([&] { return transform(row); });
        if (size)
            countRow();
        return size;
    });
}

bool CQuirnServerKeyedJoinBase::putLeft(const Output &out)
{
    countRow();
    // The batch takes over one reference while the looked-up row keeps its own, so a link has to
    // be added.
    quirnmem::linkRow(current->left);
    out.batch.add(current->left);
    return true;
}

/// Makes the one row that a left row gives. Returns false for joins that give one row for each match.
bool CQuirnServerKeyedJoinBase::startRow(const Output &out)
{
    const void *left = current->left;
    nextRight = endRight = 0;
    const KeyedJoinLimits &limits = lookup.limits;
    // A limit of 0 means that there is none. With a limit of 100, a row with 100 candidates is
    // joined as usual and one with 101 is over. Rejected candidates count too, so they may
    // outnumber the matches.
    const bool isOver = limits.candidates && current->candidates > limits.candidates;
    if (isOver && limits.failsWithMore)
        return limitExceeded(out, left);
    // Here the join goes on, and a left row with too many candidates is treated as if it had no
    // match at all, even if some were found.
    atmostsTriggered += isOver;
    if (isOver || !current->numMatches)
        return unmatched(out, left);
    if (has(JFexclude))
        return false;
    if (factory.getKind() == VAKkeyeddenormalize)
        return denormalize(out);
    if (factory.getKind() == VAKkeyedjoin) {
        endRight = current->numMatches;
        kept = 0;
        return false;
    }
    return joinMatches(out, left);
}

bool CQuirnServerKeyedJoinBase::joinMatches(const Output &out, const void *left)
{
    // rights[0] is read below, which is valid because startRow has dealt with rows without
    // matches. With five matches and limits.kept = 3, the helper sees the first three.
    std::vector<const void *> rights(std::min<size_t>(current->numMatches, limitOrNone(lookup.limits.kept)));
    std::transform(current->matches, current->matches + rights.size(), rights.begin(), fieldsOf);
    return joinGroup(out, left, rights[0], unsigned(rights.size()), rights.data());
}

bool CQuirnServerKeyedJoinBase::nextMatch(const Output &out)
{
    while (hasMatches()) {
        // nextRight moves on before the transform runs, so the helper gets the number of the match
        // counted from 1, and a skipped match is not tried again.
        const void *left = current->left, *right = fieldsOf(current->matches[nextRight++]);
        const bool isMade = has(JFtransformmatchesleft) ? putLeft(out) : makeRow(out, [&](ARowBuilder &row) {
            return helper.transform(row, left, right, 0, unsigned(nextRight));
        });
        if (isMade) {
            // Only matches that gave a row count. With limits.kept = 2 and matches A to D, of
            // which A is skipped, B and C give rows; then endRight becomes 3 and D is not tried.
            if (++kept == lookup.limits.kept)
                endRight = nextRight;
            return true;
        }
    }
    return false;
}

/// Changes the left row by each match in turn, and returns the result.
bool CQuirnServerKeyedJoinBase::denormalize(const Output &out)
{
    quirnmem::OwnedRow row;
    row.link(current->left);
    unsigned changes = 0;
    for (size_t i = 0; i < current->numMatches && changes < limitOrNone(lookup.limits.kept); ++i) {
        const void *match = current->matches[i];
        // out.allocator is not null here: passesLeft is true for this kind, so outputTo has chosen
        // row memory.
        RtlDynamicRowBuilder changed(out.allocator);
        const size32_t size = wrapped([&] {
            // If the second of three matches is skipped, the helper still sees the numbers 1, 2
            // and 3, and the third transform works on the row that the first one made.
            return helper.transform(changed, row.get(), fieldsOf(match), KeyedJoinHeader::of(match).fpos,
                                    unsigned(i + 1));
        });
        if (!size)
            continue;
        row.take(changed.finish(size));
        ++changes;
    }
    // If all transforms skipped, the left row itself is not returned either. Otherwise one row is
    // counted, however many changes went into it.
    if (!changes)
        return false;
    countRow();
    out.batch.add(row.detach());
    return true;
}

bool CQuirnServerKeyedJoinBase::joinGroup(const Output &out, const void *left, const void *firstRight, unsigned count,
                                          const void **rights)
{
    if (has(JFtransformmatchesleft))
        return putLeft(out);
    return makeRow(out, [&](ARowBuilder &row) { return helper.transformGroup(row, left, firstRight, count, rights); });
}

bool CQuirnServerKeyedJoinBase::unmatched(const Output &out, const void *left)
{
    if (!has(JFleftouter) || has(JFrightouter))
        return false;
    if (passesLeft())
        return putLeft(out);
    if (factory.getKind() == VAKkeyeddenormalizegroup)
        return joinGroup(out, left, defaultRight.get(), 0, nullptr);
    // Match number 0 tells the helper that the right row is the default one, as real matches count
    // from 1.
    return makeRow(out, [&](ARowBuilder &row) { return helper.transform(row, left, defaultRight.get(), 0, 0); });
}

bool CQuirnServerKeyedJoinBase::limitExceeded(const Output &out, const void *left)
{
    // failLimit does not return, so the code below runs only if one of the flags is set. If both
    // are, skipping wins over making a row for the failure.
    if (!has(JFmatchAbortLimitSkips | JFonfail))
        failLimit(left);
    if (IDebuggableContext *debugger = ctx->queryDebugContext())
        debugger->checkBreakpoint(DebugStateLimit, nullptr, static_cast<IActivityBase *>(this));
    if (has(JFmatchAbortLimitSkips))
        return false;
    Owned<IException> reason;
    try {
        // The exception is needed as a value here. Catching it gives the transform the helper's
        // own error, if it throws one, or else the general one.
        failLimit(left);
    } catch (IException *e) {
        reason.take(e);
    }
    return makeRow(
        out, [&](ARowBuilder &row) { return helper.transformOnFail(row, left, defaultRight.get(), 0, reason.get()); });
}

void CQuirnServerKeyedJoinBase::failLimit(const void *left)
{
    helper.onMatchAbortLimitExceeded();
    CommonXmlWriter xml(0);
    IOutputMetaData &leftMeta = rtlNeedMeta(puller.queryInput()->queryOutputMeta());
    // The error quotes the left row only if the activity is not blind and the format can write
    // XML; otherwise that text stays empty.
    if (!isBlind() && (leftMeta.getMetaFlags() & MDFhasxml))
        leftMeta.toXML(static_cast<const byte *>(left), xml);
    throwErrorf(errorKeyedMatchLimit, "More than %u match candidates in keyed join %u for row %s",
                lookup.limits.candidates, activityId, xml.str());
}
