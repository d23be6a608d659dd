#pragma once

#include "kzn/kznfile/indexmanager.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznfile/translatorset.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznserver/pieces.h"
#include "kzn/kznserver/skippableadaptor.h"
#include "platform/runtime/activities/disk.h"

// What the reads of flat, CSV, XML and JSON files have in common.
//
// The agents of each channel read its parts of the file. There are two cases in which the file is read in this process:
// if it has only one part, and if the graph runs on an agent, which then reads the parts of its own channel.

class DiskReadFactory;

/// Holds a file, and what is needed to read it in this process.
struct LocalFileReader
{
    void open(const IResolvedFile &file, IHVundDiskReadBaseArg &helper, const DiskReadFactory &factory, bool preload);

    Linked<ITranslatorSet> translators;
    Linked<IInMemoryIndexManager> manager;
};

class DiskReadFactory : public SourceFactory<>
{
public:
    explicit DiskReadFactory(const ActivityNode &node);

    void getXrefInfo(IPropertyTree &reply, const IQuirnContextLogger &logctx) const override;
    unsigned channel() const { return isLocal ? queryFactory.queryChannel() : 0; }
    using SourceFactory::expectedFileMode;

    const RemoteActivityId remoteId;
    const bool isLocal;                  // reads only the parts of one channel
    bool isNamedAtRunTime;               // whether each run names the file
    bool maySkip;                        // a limit may take all rows back
    Owned<const IResolvedFile> datafile; // null if the file is missing, or not known yet
    LocalFileReader localFile;           // empty unless the file is read in this process
    size32_t maxCsvRowSize;
};

class DiskReadActivity : public SourceActivity<>, public IQuirnServerErrorHandler, public IIndexReadContext
{
public:
    DiskReadActivity(IQuirnAgentContext *ctx, const DiskReadFactory *factory, IProbeManager *probeManager);

    void onCreate(IHVundArg *colocalParent) override;
    void stop() override;
    void reset() override;
    const IResolvedFile *queryVarFileInfo() const override { return varFileInfo.get(); }
    void gatherStats(CRuntimeStatisticCollection &merged) const override;

    void serializeConditions(MemoryBuffer &out) override;
    void append(IKeySegmentMonitor *taken) override;
    void append(FFoption, const IFieldFilter *taken) override;

    void onLimitExceeded(bool isKeyed) override;
    const void *createLimitFailRow(bool isKeyed) override;

protected:
    bool needsAllocator() const override { return true; }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override;
    /// Sets the limits on the rows that are returned.
    virtual void setLimits() { remote.setLimits(noRowLimit, noRowLimit, noStopAfter); }
    /// Called when `reader` has been created.
    virtual void startLocal() {}

    const IResolvedFile *queryFile() const { return varFileInfo ? varFileInfo.get() : factory.datafile.get(); }

    const DiskReadFactory &factory;
    IHVundDiskReadBaseArg &helper = helperOf<IHVundDiskReadBaseArg>();
    CSkippableRemoteResultAdaptor remote;
    ScoredRowFilter postFilter;
    LocalFileReader localFile;
    Owned<IDirectReader> reader; // null if agents read the file, or if there is nothing to read

private:
    void openLocal();

    Owned<const IResolvedFile> varFileInfo; // the file that this run has named
};

// These functions return new references
IQuirnServerActivity *createDiskCountActivity(IQuirnAgentContext *ctx, const DiskReadFactory *factory,
                                              IProbeManager *probeManager);
IQuirnServerActivity *createDiskAggregateActivity(IQuirnAgentContext *ctx, const DiskReadFactory *factory,
                                                  IProbeManager *probeManager);
IQuirnServerActivity *createDiskGroupAggregateActivity(IQuirnAgentContext *ctx, const DiskReadFactory *factory,
                                                       IProbeManager *probeManager);
