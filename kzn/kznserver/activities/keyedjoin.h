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

    const RemoteActivityId remoteId, recordsId; // of the halves on agents: one finds keys, the other one records
    const bool isLocal;                         // the graph runs on an agent, for the parts of its channel
    const IndexFormat format;
    const Linked<IOutputMetaData> fetchInputMeta; // what is sent to find a record; null: nothing
    const bool isHalfKeyed;                       // the index has all that the join needs
    const bool variableIndexFileName;
    const bool variableFetchFileName;
    ReadIndex index;          // of a fixed name
    Linked<IFilePartMap> map; // of a data file of a fixed name; null: it is missing, or not needed

private:
    CQuirnServerKeyedJoinActivityFactory(const ActivityNode &node, const Owned<IHVundArg> &made)
        : CQuirnServerKeyedJoinActivityFactory(node, helperAs<IHVundKeyedJoinArg>(*made, node.id, node.kind))
    {
    }
    CQuirnServerKeyedJoinActivityFactory(const ActivityNode &node, IHVundKeyedJoinArg &helper);
    Owned<const IResolvedFile> findFile(const char *name, bool isOpt) const;

    Owned<const IResolvedFile> indexfile, datafile;
    bool isSimple; // every lookup can be done here
};

/// What the ways of a keyed join have in common: its inputs, the index of a run, and the output that left rows give
/// once they were looked up.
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
    const IResolvedFile *queryVarFileInfo() const override { return varIndexFile.get(); }
    void gatherStats(CRuntimeStatisticCollection &merged) const override;
    const void *nextRow() override;

protected:
    /// The next left row that was looked up, in their order. Null: none is ready. Stays until the next call.
    virtual LookedUpRow *nextLookedUp() = 0;
    /// Does some of the work for those that follow. False: none do.
    virtual bool readMore() = 0;

    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    /// Puts the next row, or the end of a group or of all, into the batch, and up to `most` rows those that the same
    /// left row gives. Takes them from `most`. `isKept`: the reader keeps his rows.
    void putNext(RowBatch &out, bool isKept, unsigned &most);
    /// The current row has matches that were not joined yet.
    bool hasMatches() const { return current && nextRight < current->numMatches && kept < keepLimit; }
    uint64_t countJoined() const { return rowsOfRun; } // rows of the output so far
    bool has(unsigned flag) const { return joinFlags & flag; }
    /// Left rows can be rows of the output, or what denormalizing begins with.
    bool passesLeft() const { return has(JFtransformmatchesleft) || factory.getKind() == VAKkeyeddenormalize; }

    IHVundKeyedJoinArg &helper = kindHelper<IHVundKeyedJoinArg>();
    const CQuirnServerKeyedJoinActivityFactory &factory;
    KeyedLookup lookup;
    Owned<CPrefixedOutputMeta> matchMeta; // a header and the join's fields; its allocators outlive the activity
    Owned<IEngineRowAllocator> matchAllocator;

    // Of a run
    unsigned joinFlags = 0;                      // JF..., of the helper
    IIndexReadActivityInfo *rootIndex = nullptr; // a read that brings the index, and conditions of its own
    Owned<const IResolvedFile> varIndexFile;
    LookedUpRow *current = nullptr; // that is being joined
    bool allRead = false;           // no further answers

private:
    void startIndexRead(unsigned parentExtractSize, const byte *parentExtract);
    void findIndex();
    void setLimits();

    /// Where rows of the output go.
    struct Output
    {
        RowBatch &batch;
        IEngineRowAllocator *allocator; // null: they need no row memory
    };
    // True: they have put a row there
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

    RowBatch single; // for who asks for one row
    quirnmem::OwnedRow defaultRight;
    Owned<IEngineRowAllocator> defaultRightAllocator;
    uint64_t rowLimit = noRowLimit, rowsOfRun = 0;
    unsigned atMost = 0, abortLimit = 0, keepLimit = 0; // 0xFFFFFFFF: none
    uint64_t atmostsTriggered = 0;
    size_t nextRight = 0;    // of the current row's matches, for joins that return a row for each
    unsigned kept = 0;       // of these rows
    bool anyInGroup = false; // a row was returned since the last end of a group
};

// The ways: in this process, and through agents
IQuirnServerActivity *createLocalKeyedJoin(IQuirnAgentContext *ctx, const CQuirnServerKeyedJoinActivityFactory &factory,
                                           IProbeManager *probeManager);
IQuirnServerActivity *createRemoteKeyedJoin(IQuirnAgentContext *ctx,
                                            const CQuirnServerKeyedJoinActivityFactory &factory,
                                            IProbeManager *probeManager);
