/*
 * Walks a helper through the operations that suit its kind of activity, handing each the formats
 * of the rows it makes and gets. Control enters at callAll, which first asks for limits and
 * counts, stops if a filter can match nothing, settles the input formats and then goes through the
 * groups of operations. Each group passes member functions of several interfaces to `call` or
 * `need`, and both forward to `ask` of the derived class. Where one operation depends on another,
 * the result or a flag of the first decides whether the second is called. The order within a group
 * matters too, because operations listed together write into the same row.
 */
#pragma once

#include "platform/runtime/activities.h"
#include "platform/runtime/kinds.h"

#include <algorithm>
#include <type_traits>
#include <vector>

/// Which operations of its helper each kind of activity calls during a run, and with which rows. The check of code that
/// runs before a query is published calls the same. A test finds operations with rows that are missing here.
///
/// `Caller` has a function ask(areNeeded, made, rows, operations...). It calls the operations that the helper has, and
/// returns what the last one returns. They write into the same row. `made` is the format of the row that they make, and
/// `rows` has those that they get; further rows have the last one. Null: the format is not known. If they are needed,
/// the activity always calls them.
template <class Caller> class Operations
{
public:
    using Formats = std::vector<IOutputMetaData *>;

    // The output format is asked for once and may be null. The helper is kept by reference, so it
    // has to outlive this object.
    Operations(VundActivityKind kind, IHVundArg &helper) : kind(kind), helper(helper), output(helper.queryOutputMeta())
    {
    }

    // Returns null if the helper does not have the interface. The cast is dynamic because the
    // interfaces asked for, such as the "Extra" ones, need not be bases of IHVundArg.
    template <class I> I *as() const { return dynamic_cast<I *>(&helper); }

    /// `in` has the formats of the inputs.
    void callAll(Formats in)
    {
        // These operations neither make nor get a row, hence the null format and the empty list.
        need(nullptr, {}, &IHVundFirstNArg::getLimit, &IHVundLimitArg::getRowLimit, &IHVundIfArg::isTrue,
             &IHVundCaseArg::getBranchNumber);
        call(nullptr, {}, &IHVundFirstNArg::getSkip, &IHVundTopNArg::getLimit, &IHVundChooseSetsArg::takeCounts,
             &IHVundChooseSetsExArg::fillLimits, &IHVundApplyArg::start);
        // A table without rows is not asked to build one.
        if (need(nullptr, {}, &IHVundInlineTableArg::getRowCount))
            need(output, {}, &IHVundInlineTableArg::buildRow);
        // One filter that cannot match is enough to end here, before any operation that gets an
        // input row.
        if (findsNothing<IHVundFilterArg, IHVundFilterGroupArg, IHVundFilterProjectArg, IHVundTraceArg,
                         IHVundDiskReadBaseArg, IHVundIndexReadBaseArg>())
            return; // the activity asks no further
        // A disk read keeps the input formats that the caller gave and falls back to its projected
        // record only without them. An index read, below, replaces them in any case.
        if (auto *read = as<IHVundDiskReadBaseArg>(); read && in.empty())
            in = {read->queryProjectedDiskRecordSize()};
        if (auto *read = as<IHVundIndexReadBaseArg>())
            in = {read->queryProjectedDiskRecordSize()};
        // These kinds make their request without an input row. The kinds that make one for each
        // row are handled in callOneByOne.
        if (isKind(VAKsoap_rowdataset, VAKsoap_rowaction, VAKhttp_rowdataset))
            call(output, {}, &IHVundSoapActionArg::writeRequest);
        // The functions below read in[0], so the list must not be empty. A null entry stands for a
        // format that is not known.
        if (in.empty())
            in = {nullptr};
        callReads(in);
        callOneByOne(in);
        callSideBySide(in);
        callTotals(in);
        callJoins(in);
        callForOthers(in);
    }

private:
    // Follows a read from its callbacks and filters to the rows it makes. The callbacks are set
    // first, before the operations that look at rows.
    void callReads(const Formats &in)
    {
        call(nullptr, {}, &IHVundDiskReadBaseArg::setCallback, &IHVundIndexReadBaseArg::setCallback);
        call(output, in, &IHVundDiskReadBaseArg::createSegmentMonitors, &IHVundIndexReadBaseArg::createSegmentMonitors,
             &IHVundDiskCountArg::numValid, &IHVundIndexCountArg::numValid,
             &IHVundCompoundGroupAggregateExtra::processRow);
        // Rows are transformed only if the match before returned something other than 0. The index
        // read is asked only if the disk read gave 0.
        if (call(output, in, &IHVundDiskReadArg::canMatch) || call(output, in, &IHVundIndexReadArg::canMatch))
            call(output, in, &IHVundDiskReadArg::transform, &IHVundIndexReadArg::transform);
        // This depends on the flag alone, not on the result of canMatch.
        if (auto *read = as<IHVundIndexReadArg>(); read && read->getFlags() & VIRunfilteredtransform)
            call(output, in, &IHVundIndexReadArg::unfilteredTransform);
        // `first` has to find an element before there is something to transform.
        if (call(output, in, &IHVundCompoundNormalizeExtra::first))
            call(output, in, &IHVundCompoundNormalizeExtra::transform);
        // Clearing comes first, since processRow adds to the row that clearAggregate has set up.
        call(output, in, &IHVundCompoundAggregateExtra::clearAggregate, &IHVundCompoundAggregateExtra::processRow);
        // Merging gets a row of the output format, not an input row: it joins one partial total to
        // another.
        call(output, {output}, &IHVundCompoundAggregateExtra::clearAggregate,
             &IHVundCompoundAggregateExtra::mergeAggregate);
        call(nullptr, in, &IHVundFetchBaseArg::getFilePosition);
        // The transform gets two rows, the fetched record and the fields extracted beforehand.
        // Without a format for the extracted fields, nothing is extracted and the second format is
        // null.
        if (auto *fetch = as<IHVundFetchBaseArg>()) {
            if (fetch->queryExtractedMeta())
                call(fetch->queryExtractedMeta(), in, &IHVundFetchBaseArg::extractFields);
            call(output, {fetch->queryProjectedDiskRecordSize(), fetch->queryExtractedMeta()},
                 &IHVundFetchArg::transform);
        }
    }
    /// One row, or a group of them.
    void callOneByOne(const Formats &in)
    {
        need(output, in, &IHVundFilterArg::accepts, &IHVundFilterGroupArg::accepts, &IHVundProjectArg::transform,
             &IHVundCountProjectArg::transform, &IHVundFilterProjectArg::transform, &IHVundRollupGroupArg::transform,
             &IHVundCombineArg::transform, &IHVundCombineGroupArg::transform, &IHVundParseArg::getSearchText,
             &IHVundXmlParseArg::getSearchText, &IHVundChooseSetsArg::getRowAction, &IHVundChooseSetsExArg::getCategory,
             &IHVundApplyArg::apply, &IHVundRemoteResultArg::takeResult);
        // As with inline tables, a count of 0 means that there is no row to make.
        if (need(output, in, &IHVundNormalizeArg::getRowCount))
            need(output, in, &IHVundNormalizeArg::transform);
        // The second row is a child row, whose format is not known here.
        call(output, {in[0], nullptr}, &IHVundNormalizeChildArg::transform);
        if (call(output, in, &IHVundChildNormalizeArg::first) || call(output, in, &IHVundChildIteratorArg::first))
            call(output, in, &IHVundChildNormalizeArg::transform, &IHVundChildIteratorArg::transform);
        call(output, in, &IHVundNormalizeLinkedChildArg::first, &IHVundTraceArg::accepts, &IHVundParseArg::transform,
             &IHVundWorkUnitWriteArg::serializeXml, &IHVundXmlWriteExtra::writeRow, &IHVundCsvWriteExtra::writeRow);
        if (call(output, in, &IHVundChildThroughNormalizeArg::first))
            call(output, in, &IHVundChildThroughNormalizeArg::transform);
        // Both loop conditions are optional: the row filter depends on a flag, and the test for
        // another round on the kind of loop.
        if (auto *loop = as<IHVundLoopArg>(); loop && loop->getFlags() & LFfiltered)
            call(output, in, &IHVundLoopArg::entersLoop);
        if (isKind(VAKloopdataset))
            call(output, in, &IHVundLoopArg::continueLoop);
        // A pipe that is not recreated for each row has no command line that depends on a row.
        if (auto *pipe = as<IHVundPipeInputExtra>(); pipe && pipe->recreateEachRow())
            call(output, in, &IHVundPipeInputExtra::getRowCommandLine);
        if (isKind(VAKsoap_datasetdataset, VAKsoap_datasetaction))
            call(output, in, &IHVundSoapActionArg::writeRequest);
        call(nullptr, in, &IHVundIndexWriteArg::transform);
        // If the activity passes its rows on as they are, it has no use for these transforms.
        if (!passesRowsOn(kind, helper, 0))
            call(output, in, &IHVundQuantileArg::transform, &IHVundPrefetchProjectArg::preTransform,
                 &IHVundPrefetchProjectArg::transform, &IHVundNWayMergeJoinArg::transform);
        // Positions matter only to joins with a range, and compareBest, below, only to activities
        // that keep a best value.
        if (auto *join = as<IHVundNWayMergeJoinArg>(); join && join->getJoinFlags() & MJFhasrange)
            call(nullptr, in, &IHVundNWayMergeJoinArg::getPosition);
        if (auto *top = as<IHVundTopNArg>(); top && top->hasBest())
            call(nullptr, in, &IHVundTopNArg::compareBest);
    }
    // Operations that look at two rows at once. With a single input, both rows have its format, as
    // further rows take the last one in the list.
    void callSideBySide(const Formats &in)
    {
        need(output, in, &IHVundGroupArg::sameGroup);
        // Two rows are rolled up only if they match.
        if (need(output, in, &IHVundRollupArg::matches))
            need(output, in, &IHVundRollupArg::transform);
        // The left row has the output format, as it is a row that this transform made before; the
        // right one comes from the input.
        need(output, {output, in[0]}, &IHVundIterateArg::transform);
        // The right row has a format of its own and is created first. The transform then gets it
        // next to the input row.
        if (auto *process = as<IHVundProcessArg>()) {
            call(process->queryRightMeta(), {}, &IHVundProcessArg::createInitialRight);
            need(output, {in[0], process->queryRightMeta()}, &IHVundProcessArg::transform);
        }
        call(output, in, &IHVundDedupArg::matches);
        // Keys are made only where the activity does not keep the best row.
        if (auto *dedup = as<IHVundHashDedupArg>(); dedup && !dedup->keepBest())
            call(dedup->queryKeyMeta(), in, &IHVundHashDedupArg::createKey);
    }
    // Totals are built in one row: cleared, begun with the first row, then continued with the
    // next. Merging starts again from a cleared row and reads rows of the output format.
    void callTotals(const Formats &in)
    {
        call(output, in, &IHVundRowAggregator::clearAggregate, &IHVundRowAggregator::processFirst,
             &IHVundRowAggregator::processNext);
        call(output, {output}, &IHVundRowAggregator::clearAggregate, &IHVundRowAggregator::mergeAggregate,
             &IHVundCompoundGroupAggregateExtra::addToGroupCount);
        // The child aggregate gets no row from outside, so its list is empty.
        call(output, {}, &IHVundChildAggregateArg::clear, &IHVundChildAggregateArg::process);
        call(nullptr, in, &IHVundDistributionArg::clear, &IHVundDistributionArg::process);
    }
    void callJoins(const Formats &in)
    {
        // For these kinds the join makes a row from a whole group of right rows, so transformGroup
        // takes the place of transform.
        const bool makesGroups = isKind(VAKdenormalizegroup, VAKlookupdenormalizegroup, VAKalldenormalizegroup,
                                        VAKsmartdenormalizegroup, VAKkeyeddenormalizegroup);
        // The condition serves as an index: 1 with two or more inputs, otherwise 0. A join with
        // one input thus has the same format on both sides.
        IOutputMetaData *const left = in[0], *const right = in[in.size() > 1];
        call(output, in, &IHVundJoinCommon::match);
        call(left, {}, &IHVundJoinCommon::createDefaultLeft);
        call(right, {}, &IHVundJoinCommon::createDefaultRight);
        if (auto *join = as<IHVundJoinArg>(); join && join->getJoinFlags() & JFonfail)
            call(output, in, &IHVundJoinArg::transformOnFail);
        makesGroups ? call(output, in, &IHVundJoinCommon::transformGroup)
                    : call(output, in, &IHVundJoinCommon::transform);
        if (auto *join = as<IHVundKeyedJoinArg>())
            callLookup(*join, left, makesGroups);
    }
    // Follows one lookup: the left row is tested, the fields for the index are extracted, keys are
    // matched, records are fetched if needed, and the join fields are taken out for the final
    // transform.
    void callLookup(IHVundKeyedJoinArg &join, IOutputMetaData *left, bool makesGroups)
    {
        IOutputMetaData *const key = join.queryProjectedIndexRecordSize(), *const right = join.queryJoinFieldsMeta();
        call(output, {left}, &IHVundKeyedJoinArg::leftRowCanMatch);
        call(join.queryIndexReadInputMeta(), {left}, &IHVundKeyedJoinArg::extractIndexReadInput);
        // Datasets are not sent to agents, but code can read the other fields as those of the left row.
        const bool hasDatasets = left && left->queryTypeInfo() && left->queryTypeInfo()->hasDatasets();
        // With null, the format counts as not known, and the operations below are not held to the
        // extracted fields.
        IOutputMetaData *const sent = hasDatasets ? nullptr : join.queryIndexReadInputMeta();
        call(nullptr, {sent}, &IHVundKeyedJoinArg::createSegmentMonitors);
        call(nullptr, {sent, key}, &IHVundKeyedJoinArg::indexMatches);
        // Null means that the key alone is enough. Then nothing is fetched, and the join fields
        // come from the key.
        IOutputMetaData *const record = join.diskAccessRequired() ? join.queryProjectedDiskRecordSize() : nullptr;
        if (record) {
            call(join.queryFetchInputMeta(), {left}, &IHVundKeyedJoinArg::extractFetchInput);
            call(nullptr, {hasDatasets ? nullptr : join.queryFetchInputMeta(), record},
                 &IHVundKeyedJoinArg::fetchMatches);
        }
        // Makes the right row that transform, transformGroup and transformOnFail get below.
        call(right, {record ? record : key}, &IHVundKeyedJoinArg::extractJoinFields);
        call(right, {}, &IHVundKeyedJoinArg::createDefaultRight);
        if (join.getJoinFlags() & JFonfail)
            call(output, {left, right}, &IHVundKeyedJoinArg::transformOnFail);
        makesGroups ? call(output, {left, right}, &IHVundKeyedJoinArg::transformGroup)
                    : call(output, {left, right}, &IHVundKeyedJoinArg::transform);
    }

    /// Rows that stand for others.
    void callForOthers(const Formats &in)
    {
        // These rows are made from nothing, so no input formats are given.
        call(output, {}, &IHVundSelectNArg::createDefault, &IHVundIterateArg::createDefault,
             &IHVundQuantileArg::createDefault, &IHVundSourceLimitTransformExtra::transformOnLimitExceeded,
             &IHVundSourceLimitTransformExtra::transformOnKeyedLimitExceeded);
        // The interface alone does not decide here: only this kind makes a row when the limit is
        // exceeded.
        if (isKind(VAKcreaterowlimit))
            call(output, {}, &IHVundLimitArg::transformOnLimitExceeded);
        if (isKind(VAKcreaterowcatch))
            call(output, {}, &IHVundCatchArg::transformException);
        if (auto *web = as<IHVundSoapCallArg>(); web && web->getCallFlags() & SCFonfail)
            call(output, in, &IHVundSoapCallArg::transformOnFail);
    }

    // Differs from `need` only in the flag passed on. The cast requires that Caller derives from
    // Operations<Caller>.
    template <class... Calls> uint64_t call(IOutputMetaData *made, const Formats &rows, Calls... calls)
    {
        return static_cast<Caller *>(this)->ask(false, made, rows, calls...);
    }
    template <class... Calls> uint64_t need(IOutputMetaData *made, const Formats &rows, Calls... calls)
    {
        return static_cast<Caller *>(this)->ask(true, made, rows, calls...);
    }
    template <class... Kinds> bool isKind(Kinds... kinds) const { return ((kind == kinds) || ...); }
    template <class... Reads> bool findsNothing() const
    {
        // An interface that the helper lacks counts as one that can match, so it does not end the
        // run. The first filter that cannot match settles the result.
        const auto canMatch = [](auto *read) { return !read || read->canMatchAny(); };
        return !(canMatch(as<Reads>()) && ...);
    }

    const VundActivityKind kind;
    IHVundArg &helper;
    // Borrowed from the helper, and null if it gave none.
    IOutputMetaData *const output;
};
