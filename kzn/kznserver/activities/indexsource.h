// What the server's reads of indexes share.
#pragma once

#include "kzn/kzn/settings.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznkey/indexread.h"
#include "kzn/kznkey/keptconditions.h"
#include "kzn/kznplan/indexreadinfo.h"
#include "kzn/kznserver/pieces.h"
#include "platform/runtime/activities/index.h"

#include <memory>

/// Rows of an index follow each other so fast that a run is asked for some of them whether it is to end.
constexpr bool isCheckedAt(uint64_t row) { return row % 64 == 0; }

/// Base of the factories. It finds the index, unless each run does that for itself, and decides where it is read.
class CQuirnServerBaseIndexActivityFactory : public SourceFactory<>
{
public:
    explicit CQuirnServerBaseIndexActivityFactory(const ActivityNode &node)
        : CQuirnServerBaseIndexActivityFactory(node, Owned<IHVundArg>(node.helperFactory()))
    {
    }
    void getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &logctx) const override;

    /// Also when a run names the file. Null: there is none.
    void openIndex(ReadIndex &opened, const IResolvedFile *file) const;
    bool isKnownToBeEmpty() const { return !variableFileName && index.isEmpty(); }

    const RemoteActivityId remoteId; // of the half on agents
    const bool isLocal;              // the graph runs on an agent, for the parts of its channel
    const IndexFormat format;
    unsigned flags;        // VIR..., of the helper
    bool variableFileName; // each run finds the file
    bool isSimple;         // all that it has can be read here
    bool maySkip;          // a limit has other consequences than a failure
    ReadIndex index;       // of a file with a fixed name

protected:
    const char *kindName() const override { return "indexread"; }

private:
    CQuirnServerBaseIndexActivityFactory(const ActivityNode &node, const Owned<IHVundArg> &helper);
    const IResolvedFile *findFile(IHVundIndexReadBaseArg &helper, bool isOpt, bool cacheResult) const; // new or null

    Owned<const IResolvedFile> indexfile;
};

/// Base of the activities. A run reads the factory's index, or one whose file it names itself.
class IndexSourceActivity : public SourceActivity<>
{
public:
    IndexSourceActivity(IQuirnAgentContext *ctx, const CQuirnServerBaseIndexActivityFactory *factory,
                        IProbeManager *probeManager)
        : SourceActivity(ctx, factory, probeManager), indexFactory(*factory),
          ownIndex(factory->index.allKeys ? ReadIndex() : factory->index),
          index(factory->index.allKeys ? factory->index : ownIndex), hasChildren(factory->hasChildQueries())
    {
    }
    void reset() override;
    const IResolvedFile *queryVarFileInfo() const override { return varFileInfo.get(); }
    void serializeConditions(MemoryBuffer &out) override;

protected:
    bool needsAllocator() const override { return true; }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    /// What the helper wants of the keys. One that runs child queries to find that out is asked once in a run.
    void setFilter(IKeyManager &keys);
    /// Before a run uses the index.
    void findIndex()
    {
        if (variableInfoPending)
            setVariableFileInfo();
    }

    const CQuirnServerBaseIndexActivityFactory &indexFactory;
    IHVundIndexReadBaseArg &indexHelper = kindHelper<IHVundIndexReadBaseArg>();
    ReadIndex ownIndex;     // of a run that opens or joins the keys itself
    const ReadIndex &index; // that, or the factory's when nothing is left to do
    Owned<const IResolvedFile> varFileInfo;
    CIndexTransformCallback callback;
    uint64_t accepted = 0, rejected = 0; // rows of keys that were read here

private:
    void setVariableFileInfo();
    const KeptConditions &findConditions();

    bool variableInfoPending = false;
    const bool hasChildren;
    std::unique_ptr<KeptConditions> conditions; // of the run, if it has child queries
};

/// An index read that a keyed join can take its index and filter from.
template <class Base> class IndexReadWithInfo : public Base, public IIndexReadActivityInfo
{
public:
    using Base::Base;

    IIndexReadActivityInfo *queryIndexReadActivity() override
    {
        this->findIndex();
        return this;
    }
    IKeyArray *getKeySet() const override { return this->index.keySet.getLink(); }
    const IResolvedFile *getVarFileInfo() const override { return this->varFileInfo.getLink(); }
    ITranslatorSet *getTranslators() const override { return this->index.translators.getLink(); }
    void mergeSegmentMonitors(IIndexReadContext *irc) const override { this->indexHelper.createSegmentMonitors(irc); }
    IQuirnServerActivity *queryActivity() override { return this; }
    const RemoteActivityId &queryRemoteId() const override { return this->indexFactory.remoteId; }
};

/// By which fields an index read can be sought. Keys cannot step by fields that begin their rows: such a read has none.
class IndexStepping
{
public:
    IndexStepping(IHVundIndexReadArg &helper, unsigned flags);

    bool isPossible() const { return seekOffset; }
    unsigned queryOffset() const { return seekOffset; } // of the first field in a key row; 0: none
    size32_t seekLength(unsigned numFields) const { return seekSizes[numFields - 1]; }
    /// What the keys hold at the offset for a row of the read's output. Lies in the row, or in `room`.
    const byte *mapSeek(const void *row, unsigned numFields, std::vector<byte> &room) const;
    ISteppingMeta *queryOrder() const { return order; } // of the output rows
    bool isRowAsInKeys() const { return !isProjected; } // as far as it is sought

    void start(IHVundSteppedSourceExtra *extra, uint64_t chooseNLimit);
    /// Null while it is not to be sought. Each source of a limited number of rows would count those that a seek passes.
    IInputSteppingMeta *queryOffered()
    {
        return mayBeOffered && !isLimited && steppingEnabled ? &steppingMeta : nullptr;
    }
    void setDistributed() { steppingMeta.setDistributed(); }

private:
    IHVundIndexReadArg &helper;
    ISteppingMeta *order = nullptr;
    bool isProjected = false; // the output has the fields elsewhere than the keys
    unsigned seekOffset = 0;
    std::vector<size32_t> seekSizes; // of the first field, of the first two, ...
    CSteppingMeta steppingMeta;
    bool mayBeOffered = false, isLimited = false;
};

/// For those who follow a query: what the read is going to look for.
void reportFilter(const IKeyManager &manager, IQuirnServerActivity &activity, IProbeManager *probeManager);

IQuirnServerActivity *createQuirnServerSimpleIndexReadActivity(IQuirnAgentContext *ctx,
                                                               const CQuirnServerBaseIndexActivityFactory *factory,
                                                               IProbeManager *probeManager);
