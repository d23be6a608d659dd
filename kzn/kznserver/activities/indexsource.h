// What the server's reads of indexes have in common.
#pragma once

#include "kzn/kzn/settings.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznkey/indexread.h"
#include "kzn/kznkey/keptconditions.h"
#include "kzn/kznplan/indexreadinfo.h"
#include "kzn/kznserver/pieces.h"
#include "platform/runtime/activities/index.h"

#include <memory>

/// Rows of an index follow each other so fast that a read checks only at some of them whether the run has to end.
constexpr bool isCheckedAt(uint64_t row) { return row % 64 == 0; }

/// Base of the factories. It finds the index, unless each run has to find it, and decides where the index is read.
class CQuirnServerBaseIndexActivityFactory : public SourceFactory<>
{
public:
    explicit CQuirnServerBaseIndexActivityFactory(const ActivityNode &node)
        : CQuirnServerBaseIndexActivityFactory(node, Owned<IHVundArg>(node.helperFactory()))
    {
    }
    void getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &logctx) const override;

    /// Opens the index of a file, which a run may have named. Null means that there is no file.
    void openIndex(ReadIndex &opened, const IResolvedFile *file) const;
    bool isKnownToBeEmpty() const { return !variableFileName && index.isEmpty(); }
    /// Whether the index is read without agents at present.
    bool isReadHere() const { return isSimple && !maySkip && (isLocal || !index.isLeftAlone()); }

    const RemoteActivityId remoteId; // names the half of the activity that runs on agents
    const bool isLocal;              // whether the graph runs on an agent, for the parts of its channel
    const IndexFormat format;
    unsigned flags;        // VIR... flags of the helper
    bool variableFileName; // whether each run finds the file
    bool isSimple;         // whether all of the index can be read in this process
    bool maySkip;          // whether a limit can do something else than fail the query
    ReadIndex index;       // set if the name of the file is fixed

protected:
    const char *kindName() const override { return "indexread"; }

private:
    CQuirnServerBaseIndexActivityFactory(const ActivityNode &node, const Owned<IHVundArg> &helper);

    Owned<const IResolvedFile> indexfile;
};

/// Base of the activities. A run reads the factory's index, or the index of a file that it names itself.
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
    /// Sets the helper's conditions on the keys. If the helper runs child queries to find them, it is asked only once
    /// in a run.
    void setFilter(IKeyManager &keys);
    /// Adds the same conditions to those of a keyed join.
    void addConditions(IIndexReadContext &out) const
    {
        hasChildren ? findConditions().handTo(out) : indexHelper.createSegmentMonitors(&out);
    }
    /// Call this before a run uses the index.
    void findIndex()
    {
        if (variableInfoPending)
            setVariableFileInfo();
    }

    const CQuirnServerBaseIndexActivityFactory &indexFactory;
    IHVundIndexReadBaseArg &indexHelper = helperOf<IHVundIndexReadBaseArg>();
    ReadIndex ownIndex;     // used if a run opens or joins the keys itself
    const ReadIndex &index; // ownIndex, or the factory's index if that can be used as it is
    Owned<const IResolvedFile> varFileInfo;
    CIndexTransformCallback callback;
    uint64_t accepted = 0, rejected = 0; // rows of keys that were read in this process

private:
    void setVariableFileInfo();
    const KeptConditions &findConditions() const;

    bool variableInfoPending = false;
    const bool hasChildren;
    mutable std::unique_ptr<KeptConditions> conditions; // conditions of this run, if the activity has child queries
};

/// An index read whose index and filter a keyed join can use.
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
    void mergeSegmentMonitors(IIndexReadContext *irc) const override { this->addConditions(*irc); }
    IQuirnServerActivity *queryActivity() override { return this; }
    const RemoteActivityId &queryRemoteId() const override { return this->indexFactory.remoteId; }
};

/// Says by which fields an index read can seek. If these are the first fields of the key rows, keys cannot step by
/// them, and the read cannot seek.
class IndexStepping
{
public:
    IndexStepping(IHVundIndexReadArg &helper, unsigned flags);

    bool isPossible() const { return seekOffset; }
    /// Offset of the first of these fields in a key row; 0 if there are none.
    unsigned queryOffset() const { return seekOffset; }
    size32_t seekLength(unsigned numFields) const { return seekSizes[numFields - 1]; }
    /// Returns what the keys have at the offset for a row of the read's output. The result points into the row or into
    /// `room`.
    const byte *mapSeek(const void *row, unsigned numFields, std::vector<byte> &room) const;
    ISteppingMeta *queryOrder() const { return order; } // order of the output rows
    bool isRowAsInKeys() const { return !isProjected; } // as far as the fields of a seek are concerned

    void start(IHVundSteppedSourceExtra *extra, uint64_t chooseNLimit);
    /// Returns null if the read must not be sought: if the number of rows is limited, each source would also count the
    /// rows that a seek skips.
    IInputSteppingMeta *queryOffered()
    {
        return mayBeOffered && !isLimited && steppingEnabled ? &steppingMeta : nullptr;
    }
    void setDistributed() { steppingMeta.setDistributed(); }

private:
    IHVundIndexReadArg &helper;
    ISteppingMeta *order = nullptr;
    bool isProjected = false; // the output has these fields at other offsets than the keys
    unsigned seekOffset = 0;
    std::vector<size32_t> seekSizes; // size of the first field, of the first two fields, and so on
    CSteppingMeta steppingMeta;
    bool mayBeOffered = false, isLimited = false;
};

/// Reports to the debugger what the read is going to look for.
void reportFilter(const IKeyManager &manager, IQuirnServerActivity &activity, IProbeManager *probeManager);

IQuirnServerActivity *createQuirnServerSimpleIndexReadActivity(IQuirnAgentContext *ctx,
                                                               const CQuirnServerBaseIndexActivityFactory *factory,
                                                               IProbeManager *probeManager);
