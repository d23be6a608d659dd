/*
 * Gathers what the runtime has to know about each kind of activity in one table, and makes the
 * numbers of the kinds from it. The table is a macro that gets another macro as KIND and applies
 * it to each row, so the enum cannot get out of step with the table. The functions declared below
 * the enum answer questions about a kind, such as its name, its inputs, and whether rows and ends
 * of groups pass through it. A caller that holds a helper as a general IHVundArg gets the
 * interface it wants through helperAs, which otherwise throws with the activity's id and kind.
 */
#pragma once

#include "platform/runtime/helperbase.h"

// clang-format off

/// All kinds of activities: KIND(name, inputs, rows, groups, helper)
///
/// inputs   how many inputs an activity of the kind always reads; it may have more
/// rows     the inputs whose rows may be passed on unchanged, so that input and output have the same format. This is
///          also true of the rows that a writer takes. Flags may add inputs
/// groups   the inputs whose ends of groups are passed on with what is made of their rows. If a kind reads the result
///          of a graph, this counts as an input
/// helper   the interface that the helper has, or one of several
///
/// The numbers of kinds follow from this order and are stored in graphs. So new kinds have to come last.
#define ACTIVITY_KINDS(KIND)                                                              \
    KIND(none,                     0, none,  none,  IHVundArg)                            \
    KIND(subgraph,                 0, none,  none,  IHVundArg)                            \
    KIND(diskwrite,                1, all,   all,   IHVundDiskWriteArg)                   \
    KIND(sort,                     1, all,   all,   IHVundSortArg)                        \
    KIND(dedup,                    1, all,   all,   IHVundDedupArg)                       \
    KIND(filter,                   1, all,   all,   IHVundFilterArg)                      \
    KIND(split,                    1, all,   all,   IHVundSplitArg)                       \
    KIND(project,                  1, none,  all,   IHVundProjectArg)                     \
    KIND(rollup,                   1, all,   all,   IHVundRollupArg)                      \
    KIND(iterate,                  1, none,  all,   IHVundIterateArg)                     \
    KIND(aggregate,                1, none,  none,  IHVundAggregateArg)                   \
    KIND(hashaggregate,            1, none,  none,  IHVundHashAggregateArg)               \
    KIND(firstn,                   1, all,   all,   IHVundFirstNArg)                      \
    KIND(sample,                   1, all,   all,   IHVundSampleArg)                      \
    KIND(degroup,                  1, all,   none,  IHVundArg)                            \
    KIND(group,                    1, all,   none,  IHVundGroupArg)                       \
    KIND(workunitwrite,            1, all,   none,  IHVundWorkUnitWriteArg)               \
    KIND(funnel,                   0, all,   none,  IHVundFunnelArg)                      \
    KIND(apply,                    1, none,  none,  IHVundApplyArg)                       \
    KIND(hashdistribute,           0, none,  none,  IHVundArg)                            \
    KIND(hashdedup,                1, all,   all,   IHVundHashDedupArg)                   \
    KIND(normalize,                1, none,  all,   IHVundNormalizeArg)                   \
    KIND(remoteresult,             1, none,  none,  IHVundRemoteResultArg)                \
    KIND(pull,                     1, all,   all,   IHVundArg)                            \
    KIND(normalizechild,           1, none,  all,   IHVundNormalizeChildArg)              \
    KIND(childdataset,             0, none,  none,  IHVundArg)                            \
    KIND(selectn,                  1, all,   none,  IHVundSelectNArg)                     \
    KIND(enth,                     1, all,   none,  IHVundEnthArg)                        \
    KIND(if,                       0, all,   all,   IHVundIfArg)                          \
    KIND(null,                     0, none,  none,  IHVundArg)                            \
    KIND(distribution,             1, none,  none,  IHVundDistributionArg)                \
    KIND(countproject,             1, none,  all,   IHVundCountProjectArg)                \
    KIND(choosesets,               1, all,   none,  IHVundChooseSetsArg)                  \
    KIND(piperead,                 0, none,  none,  IHVundPipeReadArg)                    \
    KIND(pipewrite,                1, none,  none,  IHVundPipeWriteArg)                   \
    KIND(csvwrite,                 1, all,   none,  IHVundCsvWriteArg)                    \
    KIND(pipethrough,              1, none,  none,  IHVundPipeThroughArg)                 \
    KIND(indexwrite,               1, all,   none,  IHVundIndexWriteArg)                  \
    KIND(choosesetsenth,           1, all,   all,   IHVundChooseSetsExArg)                \
    KIND(choosesetslast,           1, all,   all,   IHVundChooseSetsExArg)                \
    KIND(fetch,                    1, none,  none,  IHVundFetchArg)                       \
    KIND(workunitread,             0, none,  none,  IHVundWorkunitReadArg)                \
    KIND(throughaggregate,         0, none,  none,  IHVundArg)                            \
    KIND(spill,                    1, all,   all,   IHVundSpillArg)                       \
    KIND(case,                     0, all,   all,   IHVundCaseArg)                        \
    KIND(limit,                    1, all,   all,   IHVundLimitArg)                       \
    KIND(csvfetch,                 1, none,  none,  IHVundCsvFetchArg)                    \
    KIND(xmlwrite,                 1, all,   none,  IHVundXmlWriteArg)                    \
    KIND(parse,                    1, none,  all,   IHVundParseArg)                       \
    KIND(sideeffect,               0, none,  none,  IHVundSideEffectArg)                  \
    KIND(topn,                     1, all,   all,   IHVundTopNArg)                        \
    KIND(merge,                    0, all,   none,  IHVundMergeArg)                       \
    KIND(xmlfetch,                 1, none,  none,  IHVundXmlFetchArg)                    \
    KIND(xmlparse,                 1, none,  all,   IHVundXmlParseArg)                    \
    KIND(keyeddistribute,          0, none,  none,  IHVundArg)                            \
    KIND(soap_rowdataset,          0, none,  none,  IHVundSoapCallArg)                    \
    KIND(soap_rowaction,           0, none,  none,  IHVundSoapActionArg)                  \
    KIND(soap_datasetdataset,      1, none,  none,  IHVundSoapCallArg)                    \
    KIND(soap_datasetaction,       1, none,  none,  IHVundSoapActionArg)                  \
    KIND(keydiff,                  0, none,  none,  IHVundArg)                            \
    KIND(keypatch,                 0, none,  none,  IHVundArg)                            \
    KIND(sequential,               0, none,  none,  IHVundSequentialArg)                  \
    KIND(parallel,                 0, none,  none,  IHVundArg)                            \
    KIND(childiterator,            0, none,  none,  IHVundChildIteratorArg)               \
    KIND(datasetresult,            1, none,  none,  IHVundArg)                            \
    KIND(rowresult,                1, none,  none,  IHVundArg)                            \
    KIND(childif,                  0, all,   all,   IHVundIfArg)                          \
    KIND(partition,                0, none,  none,  IHVundArg)                            \
    KIND(localgraph,               0, none,  none,  IHVundArg)                            \
    KIND(ifaction,                 0, none,  none,  IHVundIfArg)                          \
    KIND(emptyaction,              0, none,  none,  IHVundArg)                            \
    KIND(diskread,                 0, none,  none,  IHVundDiskReadArg)                    \
    KIND(disknormalize,            0, none,  none,  IHVundDiskNormalizeArg)               \
    KIND(diskaggregate,            0, none,  none,  IHVundDiskAggregateArg)               \
    KIND(diskcount,                0, none,  none,  IHVundDiskCountArg)                   \
    KIND(diskgroupaggregate,       0, none,  none,  IHVundDiskGroupAggregateArg)          \
    KIND(diskexists,               0, none,  none,  IHVundArg)                            \
    KIND(indexread,                0, none,  none,  IHVundIndexReadArg)                   \
    KIND(indexnormalize,           0, none,  none,  IHVundIndexNormalizeArg)              \
    KIND(indexaggregate,           0, none,  none,  IHVundIndexAggregateArg)              \
    KIND(indexcount,               0, none,  none,  IHVundIndexCountArg)                  \
    KIND(indexgroupaggregate,      0, none,  none,  IHVundIndexGroupAggregateArg)         \
    KIND(indexexists,              0, none,  none,  IHVundArg)                            \
    KIND(childread,                0, none,  none,  IHVundArg)                            \
    KIND(childnormalize,           0, none,  none,  IHVundChildNormalizeArg)              \
    KIND(childaggregate,           0, none,  none,  IHVundChildAggregateArg)              \
    KIND(childcount,               0, none,  none,  IHVundArg)                            \
    KIND(childgroupaggregate,      0, none,  none,  IHVundChildGroupAggregateArg)         \
    KIND(childexists,              0, none,  none,  IHVundArg)                            \
    KIND(skiplimit,                1, all,   all,   IHVundLimitArg)                       \
    KIND(childthroughnormalize,    1, none,  all,   IHVundChildThroughNormalizeArg)       \
    KIND(csvread,                  0, none,  none,  IHVundCsvReadArg, IHVundDiskReadArg)  \
    KIND(xmlread,                  0, none,  none,  IHVundXmlReadArg, IHVundDiskReadArg)  \
    KIND(localresultread,          0, none,  all,   IHVundLocalResultReadArg)             \
    KIND(localresultwrite,         1, all,   all,   IHVundLocalResultWriteArg)            \
    KIND(combine,                  0, none,  all,   IHVundCombineArg)                     \
    KIND(regroup,                  0, all,   all,   IHVundArg)                            \
    KIND(rollupgroup,              1, none,  none,  IHVundRollupGroupArg)                 \
    KIND(combinegroup,             2, none,  first, IHVundCombineGroupArg)                \
    KIND(localresultspill,         0, none,  none,  IHVundArg)                            \
    KIND(simpleaction,             0, none,  none,  IHVundActionArg)                      \
    KIND(loopcount,                1, all,   none,  IHVundLoopArg)                        \
    KIND(looprow,                  1, all,   none,  IHVundLoopArg)                        \
    KIND(loopdataset,              1, all,   none,  IHVundLoopArg)                        \
    KIND(childcase,                0, all,   all,   IHVundCaseArg)                        \
    KIND(remotegraph,              0, none,  none,  IHVundRemoteArg)                      \
    KIND(librarycall,              0, none,  none,  IHVundLibraryCallArg)                 \
    KIND(localstreamread,          0, none,  all,   IHVundLocalResultReadArg)             \
    KIND(process,                  1, none,  all,   IHVundProcessArg)                     \
    KIND(graphloop,                1, all,   all,   IHVundGraphLoopArg)                   \
    KIND(parallelgraphloop,        1, all,   all,   IHVundGraphLoopArg)                   \
    KIND(graphloopresultread,      0, none,  all,   IHVundGraphLoopResultReadArg)         \
    KIND(graphloopresultwrite,     1, all,   all,   IHVundGraphLoopResultWriteArg)        \
    KIND(grouped,                  0, none,  none,  IHVundArg)                            \
    KIND(sorted,                   1, all,   all,   IHVundSortedArg)                      \
    KIND(distributed,              0, none,  none,  IHVundArg)                            \
    KIND(nwayjoin,                 0, none,  none,  IHVundNWayMergeJoinArg)               \
    KIND(nwaymerge,                0, all,   none,  IHVundNWayMergeArg)                   \
    KIND(nwaymergejoin,            0, none,  none,  IHVundNWayMergeJoinArg)               \
    KIND(nwayinput,                0, all,   all,   IHVundNWayInputArg)                   \
    KIND(nwaygraphloopresultread,  0, none,  all,   IHVundNWayGraphLoopResultReadArg)     \
    KIND(nwayselect,               0, all,   all,   IHVundNWaySelectArg)                  \
    KIND(nonempty,                 0, all,   all,   IHVundArg)                            \
    KIND(createrowlimit,           1, all,   all,   IHVundLimitArg)                       \
    KIND(existsaggregate,          1, none,  none,  IHVundAggregateArg)                   \
    KIND(countaggregate,           1, none,  none,  IHVundAggregateArg)                   \
    KIND(prefetchproject,          1, none,  all,   IHVundPrefetchProjectArg)             \
    KIND(prefetchcountproject,     0, none,  none,  IHVundArg)                            \
    KIND(filtergroup,              1, all,   all,   IHVundFilterGroupArg)                 \
    KIND(memoryspillread,          1, none,  all,   IHVundDiskReadArg)                    \
    KIND(memoryspillwrite,         1, all,   all,   IHVundDiskWriteArg)                   \
    KIND(memoryspillsplit,         1, all,   all,   IHVundSpillArg)                       \
    KIND(section,                  0, none,  none,  IHVundArg)                            \
    KIND(linkedrawiterator,        0, none,  none,  IHVundLinkedRawIteratorArg)           \
    KIND(normalizelinkedchild,     1, none,  all,   IHVundNormalizeLinkedChildArg)        \
    KIND(filterproject,            1, none,  all,   IHVundFilterProjectArg)               \
    KIND(catch,                    1, all,   all,   IHVundCatchArg)                       \
    KIND(skipcatch,                1, all,   all,   IHVundCatchArg)                       \
    KIND(createrowcatch,           1, all,   all,   IHVundCatchArg)                       \
    KIND(sectioninput,             0, none,  none,  IHVundArg)                            \
    KIND(caseaction,               0, none,  none,  IHVundArg)                            \
    KIND(when_dataset,             1, all,   all,   IHVundArg)                            \
    KIND(when_action,              0, none,  none,  IHVundArg)                            \
    KIND(subsort,                  0, none,  none,  IHVundArg)                            \
    KIND(indexgroupexists,         0, none,  none,  IHVundIndexGroupAggregateArg)         \
    KIND(indexgroupcount,          0, none,  none,  IHVundIndexGroupAggregateArg)         \
    KIND(hashdistributemerge,      0, none,  none,  IHVundArg)                            \
    KIND(http_rowdataset,          0, none,  none,  IHVundSoapCallArg)                    \
    KIND(inlinetable,              0, none,  none,  IHVundInlineTableArg)                 \
    KIND(streamediterator,         0, none,  none,  IHVundStreamedIteratorArg)            \
    KIND(externalsource,           0, none,  none,  IHVundExternalArg)                    \
    KIND(externalsink,             0, none,  none,  IHVundExternalArg)                    \
    KIND(externalprocess,          0, none,  none,  IHVundExternalArg)                    \
    KIND(dictionaryworkunitwrite,  1, all,   none,  IHVundDictionaryWorkUnitWriteArg)     \
    KIND(dictionaryresultwrite,    1, all,   none,  IHVundDictionaryResultWriteArg)       \
    KIND(join,                     2, none,  none,  IHVundJoinArg)                        \
    KIND(hashjoin,                 0, none,  none,  IHVundArg)                            \
    KIND(lookupjoin,               2, none,  first, IHVundHashJoinArg)                    \
    KIND(selfjoin,                 1, none,  none,  IHVundJoinArg)                        \
    KIND(keyedjoin,                1, none,  first, IHVundKeyedJoinArg)                   \
    KIND(alljoin,                  2, none,  first, IHVundAllJoinArg)                     \
    KIND(smartjoin,                2, none,  none,  IHVundHashJoinArg)                    \
    KIND(unknownjoin1,             0, none,  none,  IHVundArg)                            \
    KIND(unknownjoin2,             0, none,  none,  IHVundArg)                            \
    KIND(unknownjoin3,             0, none,  none,  IHVundArg)                            \
    KIND(joinlight,                2, none,  none,  IHVundJoinArg)                        \
    KIND(selfjoinlight,            1, none,  none,  IHVundJoinArg)                        \
    KIND(lastjoin,                 0, none,  none,  IHVundArg)                            \
    KIND(denormalize,              2, first, none,  IHVundJoinArg)                        \
    KIND(hashdenormalize,          0, none,  none,  IHVundArg)                            \
    KIND(lookupdenormalize,        2, first, first, IHVundHashJoinArg)                    \
    KIND(selfdenormalize,          0, none,  none,  IHVundArg)                            \
    KIND(keyeddenormalize,         1, first, first, IHVundKeyedJoinArg)                   \
    KIND(alldenormalize,           2, first, first, IHVundAllJoinArg)                     \
    KIND(smartdenormalize,         2, first, none,  IHVundHashJoinArg)                    \
    KIND(unknowndenormalize1,      0, none,  none,  IHVundArg)                            \
    KIND(unknowndenormalize2,      0, none,  none,  IHVundArg)                            \
    KIND(unknowndenormalize3,      0, none,  none,  IHVundArg)                            \
    KIND(lastdenormalize,          0, none,  none,  IHVundArg)                            \
    KIND(denormalizegroup,         2, none,  none,  IHVundJoinArg)                        \
    KIND(hashdenormalizegroup,     0, none,  none,  IHVundArg)                            \
    KIND(lookupdenormalizegroup,   2, none,  first, IHVundHashJoinArg)                    \
    KIND(selfdenormalizegroup,     0, none,  none,  IHVundArg)                            \
    KIND(keyeddenormalizegroup,    1, none,  first, IHVundKeyedJoinArg)                   \
    KIND(alldenormalizegroup,      2, none,  first, IHVundAllJoinArg)                     \
    KIND(smartdenormalizegroup,    2, none,  none,  IHVundHashJoinArg)                    \
    KIND(unknowndenormalizegroup1, 0, none,  none,  IHVundArg)                            \
    KIND(unknowndenormalizegroup2, 0, none,  none,  IHVundArg)                            \
    KIND(unknowndenormalizegroup3, 0, none,  none,  IHVundArg)                            \
    KIND(lastdenormalizegroup,     0, none,  none,  IHVundArg)                            \
    KIND(jsonwrite,                1, all,   none,  IHVundXmlWriteArg)                    \
    KIND(jsonread,                 0, none,  none,  IHVundXmlReadArg, IHVundDiskReadArg)  \
    KIND(trace,                    1, all,   all,   IHVundTraceArg)                       \
    KIND(quantile,                 1, none,  all,   IHVundQuantileArg)                    \
    KIND(jsonfetch,                1, none,  none,  IHVundXmlFetchArg)                    \
    KIND(spillread,                1, none,  all,   IHVundDiskReadArg)                    \
    KIND(spillwrite,               1, all,   all,   IHVundDiskWriteArg)                   \
    KIND(nwaydistribute,           0, none,  none,  IHVundArg)                            \
    KIND(newdiskread,              0, none,  none,  IHVundArg)

// clang-format on

#define KIND_NUMBER(name, ...) VAK##name,
// The numbers start with VAKnone as 0 and rise by one for each row: VAKsubgraph is 1, VAKdiskwrite
// 2 and VAKsort 3. Taking a row out, or putting one between others, would shift the numbers of the
// rows behind it, and stored graphs would then name other kinds. So rows such as unknownjoin1 and
// lastjoin, which have no inputs and the plain IHVundArg, have to keep their places too. The fixed
// type unsigned lets a variable of this enum hold a number that is not a kind, for example one
// read from a graph, so that getActivityText can be asked about it.
enum VundActivityKind : unsigned
{
    // The preprocessor turns each row into a name and a comma, as in "VAKnone, VAKsubgraph,
    // VAKdiskwrite,", so VAKlast can follow directly. KIND_NUMBER uses the first column and takes
    // the others as "...", because rows differ in length: csvread, for example, lists two helpers.
    // Putting VAK in front also makes valid names of C++ keywords such as if, case and catch. As
    // VAKlast comes behind the table, it equals the number of kinds and moves up with each new
    // row. So it can serve as a bound for loops and arrays, but its number must not be stored as
    // if it were a kind.
    ACTIVITY_KINDS(KIND_NUMBER) VAKlast
};

/// Returns a name such as "sort", or "unknown" if the number is not a kind.
const char *getActivityText(VundActivityKind);
/// Ignores case. Returns VAKlast if there is no such kind.
VundActivityKind findActivityKind(const char *text);

// The inputs column has 2 for join, 1 for sort and 0 for diskread. This is a lower bound, so a
// check of a graph has to ask whether an activity has fewer inputs, not whether it has another
// number of them. A 0 does not mean that a kind takes no input: funnel, merge and nonempty have 0,
// yet their rows column says that they pass on the rows of all inputs. Nor does a join always need
// two, as keyedjoin has 1 and alljoin 2.
unsigned countNeededInputs(VundActivityKind);
// Tells whether rows of this input may go to the output as they are, which the rows column
// describes. This is about the format and not about how many rows get through: filter has "all"
// although it may drop rows, while project has "none" because its output can have another format.
// With "first", as for denormalize, it is true of the first input but not of the second. Flags may
// add inputs to those in the table, so the kind is not enough and the helper of the same activity
// is needed. A wrong true would give the consumer rows in a format it does not expect.
bool passesRowsOn(VundActivityKind, IHVundArg &helper, unsigned input);
// The groups column is independent of the rows column. project has "none" for rows but "all" for
// groups, so the ends of groups stay although the rows are new. group and degroup are the reverse:
// they pass rows on, but not the ends of groups in their input. With "first", as for lookupjoin,
// the groups of the first input are kept and those of the second are not, whereas join keeps
// neither. localresultread has "all" although it needs 0 inputs, because the result it reads
// counts as one. Unlike passesRowsOn, this needs no helper.
bool keepsGroups(VundActivityKind, unsigned input);
/// Returns true if the helper has the interface that the kind needs.
bool helperServesKind(const IHVundArg &, VundActivityKind);

// Reports that a helper lacks the interface that an activity needs. The id tells which activity of
// the query is meant, and the kind what it was expected to be. As this is an ordinary function,
// the making of the message is not repeated in each instantiation of helperAs, which contains just
// the cast and this call.
[[noreturn]] void rtlThrowWrongHelper(unsigned activityId, VundActivityKind);

/// Returns the interface that this kind of activity needs. It is an error if the query's helper has another one.
template <class I> I &helperAs(IHVundArg &helper, unsigned activityId, VundActivityKind kind)
{
    // The cast examines the real type of the object at run time, so it also finds an interface
    // that is not derived from IHVundArg itself. On a pointer, a failed cast gives null. On a
    // reference it would throw std::bad_cast, which knows neither id nor kind. The caller chooses
    // I, and nothing here compares it with the table, as kind is only used for the error. For
    // csvread, IHVundCsvReadArg and IHVundDiskReadArg can each be asked for in a call of its own.
    // The result refers to the same object, so it is valid no longer than helper is.
    if (I *wanted = dynamic_cast<I *>(&helper))
        return *wanted;
    // No return follows, which compilers accept without a warning because of [[noreturn]]. If the
    // function did come back, control would run off the end of a function that has to give back a
    // reference, and that is undefined behaviour. So its message may change, but it has to go on
    // throwing. Callers can use the result of helperAs without a test, but have to expect an
    // exception.
    rtlThrowWrongHelper(activityId, kind);
}
