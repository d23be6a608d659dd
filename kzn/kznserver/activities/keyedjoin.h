#pragma once

#include "kzn/kznfile/filepartmap.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznplan/nodefiles.h"
#include "kzn/kznserver/activities/joingroups.h"
#include "kzn/kznserver/activities/keyedlookup.h"
#include "kzn/kznserver/activities/pullingactivity.h"
#include "kzn/kznserver/multiinput.h"
#include "platform/streams/prefixedrows.h"
#include "platform/streams/rowbatch.h"

class CQuirnServerKeyedJoinActivityFactory final : public CQuirnServerMultiInputFactory
{
public:
    explicit CQuirnServerKeyedJoinActivityFactory(const ActivityNode &node)
        : CQuirnServerKeyedJoinActivityFactory(node, Owned<IHVundArg>(node.helperFactory()))
    {
    }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override;
    void getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &) const override;

    ReadIndex openIndex(const IResolvedFile &file, bool isOpt) const;

    /// Name the halves of the activity that run on agents: one finds keys, the other one finds records.
    const RemoteActivityId remoteId, recordsId;
    const bool isLocal; // whether the graph runs on an agent, for the parts of its channel
    const IndexFormat format;
    const Linked<IOutputMetaData> fetchInputMeta; // format of what is sent to find a record; null if nothing is sent
    const bool isHalfKeyed;                       // whether the index has everything that the join needs
    const bool variableIndexFileName;
    const bool variableFetchFileName;
    ReadIndex index; // set if the name of the index is fixed
    /// The parts of the data file, if its name is fixed. Null if the file is missing or not needed.
    Linked<IFilePartMap> map;

private:
    CQuirnServerKeyedJoinActivityFactory(const ActivityNode &node, const Owned<IHVundArg> &made)
        : CQuirnServerKeyedJoinActivityFactory(node, helperAs<IHVundKeyedJoinArg>(*made, node.id, node.kind))
    {
    }
    CQuirnServerKeyedJoinActivityFactory(const ActivityNode &node, IHVundKeyedJoinArg &helper);

    Owned<const IResolvedFile> indexfile, datafile;
    bool isSimple; // whether all lookups can be done in this process
};

/// What both kinds of keyed joins have in common: their inputs, the index of a run, and making the output from left
/// rows that were looked up.
class CQuirnServerKeyedJoinBase : public PullingActivity
{
public:
    CQuirnServerKeyedJoinBase(IQuirnAgentContext *ctx, const CQuirnServerKeyedJoinActivityFactory &factory,
                              IProbeManager *probeManager);

    void onCreate(IHVundArg *colocalParent) override;
    void setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed) override;
    IFinalQuirnInput *queryInput(unsigned idx) const override
    {
        return idx == 1 ? indexReadInput : PullingActivity::queryInput(idx);
    }
    void connectInputStreams(bool consumerOrdered) override;
    void stop() override;
    void reset() override;
    bool canRestart() const override { return PullingActivity::canRestart() && !factory.variableIndexFileName; }
    void restart(const byte *parentExtract) override;
    const IResolvedFile *queryVarFileInfo() const override { return varIndexFile.get(); }
    void gatherStats(CRuntimeStatisticCollection &merged) const override;
    const void *nextRow() override;
    void limitRows(uint64_t most) override
    {
        if (!meta.isGrouped())
            ahead.limit(most);
    }

protected:
    /// Returns the next left row that was looked up, in the order of the input, or null if none is ready. The row is
    /// valid until the next call.
    virtual LookedUpRow *nextLookedUp() = 0;
    virtual bool isNextReady() const = 0; // whether the next row, or the end, is there without waiting
    /// Does some of the work for the following rows. Returns false if there are no more.
    virtual bool readMore() = 0;

    void nextBatch(RowBatch &batch, const RowDemand &wanted) override;
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    uint64_t countJoined() const { return rowsOfRun; } // rows returned in this run
    bool has(unsigned flag) const { return joinFlags & flag; }
    /// Whether rows of the output can be left rows, or begin as one in a denormalize.
    bool passesLeft() const { return has(JFtransformmatchesleft) || factory.getKind() == VAKkeyeddenormalize; }

    unsigned likely = 8; // how many rows are expected for a reader that takes single rows, and so does not say it
    IHVundKeyedJoinArg &helper = helperOf<IHVundKeyedJoinArg>();
    const CQuirnServerKeyedJoinActivityFactory &factory;
    KeyedLookup lookup;
    /// Format of the matches: a header and the fields for the join. Its allocators outlive the activity.
    Owned<CPrefixedOutputMeta> matchMeta;
    Owned<IEngineRowAllocator> matchAllocator;

    // These are for one run
    unsigned joinFlags = 0;                      // JF... flags of the helper
    IIndexReadActivityInfo *rootIndex = nullptr; // an index read that provides the index and more conditions
    Owned<const IResolvedFile> varIndexFile;
    LookedUpRow *current = nullptr; // the left row that is being joined
    bool allRead = false;           // no more answers will come
    RowsAhead ahead;                // the rows that the consumer probably wants

private:
    void startIndexRead(unsigned parentExtractSize, const byte *parentExtract);
    void findIndex();
    void prepare();
    void endRun();

    /// Says where rows of the output are written.
    struct Output
    {
        RowBatch &batch;
        IEngineRowAllocator *allocator; // null if the rows need no row memory
    };
    Output outputTo(RowBatch &batch, bool isKept) const;
    /// Adds the next row, or the end of a group or of the stream. Then adds more rows for the same left row, up to
    /// `most` rows in all, and subtracts them from `most`.
    void putNext(const Output &out, unsigned &most);
    /// Whether the current row has matches that are still to be joined.
    bool hasMatches() const { return nextRight < endRight; }
    // These return true if they have added a row
    bool putJoined(const Output &out);
    bool startRow(const Output &out);
    bool nextMatch(const Output &out);
    bool denormalize(const Output &out);
    bool joinMatches(const Output &out, const void *left);
    bool joinGroup(const Output &out, const void *left, const void *firstRight, unsigned count, const void **rights);
    bool unmatched(const Output &out, const void *left);
    bool limitExceeded(const Output &out, const void *left);
    template <class Transform> bool makeRow(const Output &out, Transform transform);
    bool putLeft(const Output &out);

    [[noreturn]] void failLimit(const void *left);
    void countRow();

    IFinalQuirnInput *indexReadInput = nullptr;
    unsigned indexReadIdx = 0;
    Owned<IStrandJunction> indexReadJunction;
    IEngineRowStream *indexReadStream = nullptr;

    RowBatch single; // used by nextRow
    quirnmem::OwnedRow defaultRight;
    Owned<IEngineRowAllocator> defaultRightAllocator;
    uint64_t rowLimit = noRowLimit, rowsOfRun = 0;
    uint64_t atmostsTriggered = 0;      // in all runs
    size_t nextRight = 0, endRight = 0; // matches of the current row that are to be joined one by one
    unsigned kept = 0;                  // number of these that gave a row
    bool anyInGroup = false;            // a row was returned since the last end of a group
};

// One kind works in this process, the other one uses agents
IQuirnServerActivity *createLocalKeyedJoin(IQuirnAgentContext *ctx, const CQuirnServerKeyedJoinActivityFactory &factory,
                                           IProbeManager *probeManager);
IQuirnServerActivity *createRemoteKeyedJoin(IQuirnAgentContext *ctx,
                                            const CQuirnServerKeyedJoinActivityFactory &factory,
                                            IProbeManager *probeManager);
