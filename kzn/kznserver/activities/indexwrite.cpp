/*
 * Turns the input rows into key rows, hands them to a key builder and records what is known about
 * the finished file. `doStart` chooses the clusters and opens the writer. `writeFile` then
 * collects the builder's settings from the helper's flags, the metadata and the query's options,
 * adds the rows in the order in which they arrive, and finishes the key. The sizes and counts of a
 * run gather in `figures`. `setFileProperties` copies them to the file descriptor, so it needs a
 * completed `writeFile`.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/filewriter.h"
#include "platform/index/keybuilder.h"
#include "platform/index/keycache.h"
#include "platform/io/stream.h"
#include "platform/observe/statistics.h"
#include "platform/runtime/record.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/usermetadata.h"
#include "platform/workunit/workunit.h"

#include <algorithm>

// BUILD: writes an index from rows that are in the order of its key.

namespace {

constexpr size32_t positionSize = 8; // size of a file position, which is stored separately from the row
// 32767 bytes. This is the limit for a key row, and also the size assumed for rows of variable
// size if the helper gives no maximum.
constexpr size32_t maxKeyRowSize = 0x7fff;

// Builds a key row in a buffer that belongs to the caller and cannot grow, so a row that needs
// more room ends in an error that tells the user what to change.
class IndexRowBuilder final : public RtlFixedRowBuilder
{
public:
    using RtlFixedRowBuilder::RtlFixedRowBuilder;
    byte *ensureCapacity(size32_t required, const char *fieldName) override
    {
        // A row that fills the buffer exactly is accepted: if 100 bytes are known, 100 pass and
        // 101 fail.
        if (required > known)
            throwErrorf(MSGAUD_user, RtlErrFieldOverflow,
                        "A row of an index can have %u bytes, but this one needs %u. Keep long texts in a flat file",
                        known, required);
        return RtlFixedRowBuilder::ensureCapacity(required, fieldName);
    }
};

class CQuirnServerIndexWriteActivity : public FileWriterActivity<IHVundIndexWriteArg>
{
public:
    using FileWriterActivity::FileWriterActivity;

    void setFileProperties(IFileDescriptor *descriptor) const override;

private:
    /// What is known about an index when it has been built.
    struct Figures
    {
        // Bytes, not a number of rows. Each row adds its size and 8 for its position, so a row of
        // 92 bytes adds 100.
        uint64_t plainRows = 0;
        // Bytes of the blobs as the transform passes them on. `BlobCreator` adds to this through a
        // reference.
        uint64_t plainBlobs = 0;
        uint64_t duplicateKeys = 0;
        uint64_t leafNodes = 0;
        uint64_t branchNodes = 0;
        uint64_t blobNodes = 0;
        uint64_t offsetBranches = 0;
        uint64_t branchMemory = 0;
        uint64_t leafMemory = 0;
        unsigned nodeSize = 0;
        unsigned fileCrc = 0;
    };

    // Lets the helper's transform store blobs in the index while it is still building the row. It
    // holds references to the builder and to a figure of the activity, so it must not outlive
    // either of them.
    class BlobCreator : public IVundBlobCreator
    {
    public:
        BlobCreator(IKeyBuilder &builder, uint64_t &plainSize) : builder(builder), plainSize(plainSize) {}
        uint64_t createBlob(size32_t size, const void *data) override
        {
            plainSize += size;
            return builder.createBlob(size, data);
        }

    private:
        IKeyBuilder &builder;
        uint64_t &plainSize;
    };

    // True if at least one of the given flags is set; a combination does not ask for all of them.
    bool has(unsigned flags) const { return helper.getFlags() & flags; }
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        FileWriterActivity::doStart(parentExtractSize, parentExtract, paused);
        StringArray clusters = getHelpersClusters();
        if (!clusters.length())
            clusters.append(getDefaultCluster(false).text());
        openWriter(clusters, has(VIWoverwrite), false);
    }
    void writeFile() override;
    size32_t getMaxRecordSize() const;
    Owned<IFileIO> openFile() const;
    Owned<IPropertyTree> createMetadata() const;
    size32_t addRows(IKeyBuilder &builder, size32_t maxRecordSize); // returns the size of the largest row
    void noteFigures(const IKeyBuilder &builder);
    void noteFile(IWorkUnit &wu, const char *name, const IQuirnWriteHandler &) override
    {
        // A negative sequence means that there is no result to set in the workunit; 0 is a valid
        // sequence.
        if (helper.getSequence() >= 0)
            wu.setResultFile(helper.getSequence(), numRows, name, false);
        CTXLOG("Created quirn index file %s", name);
    }

    Figures figures; // figures of this run
};

void CQuirnServerIndexWriteActivity::writeFile()
{
    // `plainRows` and `plainBlobs` are only added to, so values left from an earlier run would be
    // counted again.
    figures = {};
    const size32_t maxRecordSize = getMaxRecordSize();
    Owned<IPropertyTree> metadata = createMetadata();
    // The metadata has to be created before this, because an entry in it decides the node size;
    // without one, the size is 8192.
    figures.nodeSize = unsigned(metadata->readInt("_nodeSize", 8192));
    // An entry in the metadata takes precedence over the query's option. The result is used twice
    // below, for the builder's flag and for the stream, and both have to agree.
    const bool noSeek = metadata->readBool("_noSeek", ctx->queryOptions().noSeekBuildIndex);

    unsigned flags = 0x24; // these bits are always set
    if (has(VIWrowcompress))
        flags |= KBFrowcompress;
    // Leaves are compressed unless that is switched off, but compression of rows brings it back:
    // VIWrowcompress together with VIWnolzwcompress sets both KBF flags.
    if (has(VIWrowcompress) || !has(VIWnolzwcompress))
        flags |= KBFleafcompress;
    if (!helper.queryDiskRecordSize()->getFixedSize())
        flags |= KBFvariablesize;
    if (noSeek)
        flags |= KBFnoseek;
    if (metadata->readBool("_useTrailingHeader", true))
        flags |= KBFtrailer;
    StringBuffer compression;
    if (IConstWorkUnit *wu = ctx->queryWorkUnit())
        wu->getOption("defaultIndexCompression", compression);

    Owned<IFileIO> file = openFile();
    Owned<IFileIOStream> out(createBufferedIOStream(file.get(), largePageSize));
    if (noSeek)
        out.take(createNoSeekIOStream(out.get()));
    // Nothing here sorts the rows, so the builder is asked to check their order.
    constexpr bool checkOrder = true, isTopLevelKey = false;
    Owned<IKeyBuilder> builder(createKeyBuilder(out.get(), flags, maxRecordSize, figures.nodeSize,
                                                helper.getKeyedSize(), 0, &helper, compression.text(), checkOrder,
                                                isTopLevelKey));
    const size32_t largest = addRows(*builder, maxRecordSize);
    // The size of the largest row is known only now. When the builder was created, it could be
    // given just the permitted maximum.
    builder->finish(metadata.get(), &figures.fileCrc, largest, 0);
    // The counters are read after `finish`, so that they cover the whole build.
    noteFigures(*builder);
    out->close();
    clearKeyStoreCache(false);
}

// A fixed size of the record decides, even if VIWmaxlength is set. A file position at its end is
// taken off, because the builder gets it separately: a record of 108 bytes with a position gives
// 100. For variable sizes the helper's maximum counts, if it has one.
size32_t CQuirnServerIndexWriteActivity::getMaxRecordSize() const
{
    IOutputMetaData &record = rtlNeedMeta(helper.queryDiskRecordSize());
    size32_t size = has(VIWmaxlength) ? helper.getMaxKeySize() : maxKeyRowSize;
    if (const size32_t fixed = record.getFixedSize()) {
        const bool hasPosition = record.queryTypeInfo() && record.queryTypeInfo()->hasTrailingFileposition();
        size = hasPosition ? fixed - positionSize : fixed;
    }
    // Checked after the position is taken off, so a fixed record of 32775 bytes with a position
    // still fits.
    if (size > maxKeyRowSize)
        throwErrorf(errorFileExists, "Index maximum record length (%d) exceeds 32k internal limit", int(size));
    return size;
}

Owned<IFileIO> CQuirnServerIndexWriteActivity::openFile() const
{
    IFile *file = writer->queryFile();
    Owned<IFileIO> io(file->open(IFOcreate));
    if (!io) {
        clearKeyStoreCache(false); // the cache may hold too many open files
        io.take(file->open(IFOcreate));
    }
    if (!io)
        throwErrorf(errno, "Failed to create file %s for writing (%s)", file->queryFilename(), strerrordesc_np(errno));
    return io;
}

Owned<IPropertyTree> CQuirnServerIndexWriteActivity::createMetadata() const
{
    Owned<IPropertyTree> metadata;
    // Without metadata from the user an empty tree is needed, since the entries below are added in
    // any case.
    if (!buildUserMetadata(metadata, helper))
        metadata.take(createPTree("metadata"));
    metadata->writeText("_record_OXT", helper.queryRecordOXT());
    setRtlFormat(*metadata, helper.queryDiskRecordSize());
    return metadata;
}

// Adds one key row for each input row; unlike in other transforms, a size of 0 does not skip the
// row. If there is no input, the result is 0 and the caller still finishes an index.
size32_t CQuirnServerIndexWriteActivity::addRows(IKeyBuilder &builder, size32_t maxRecordSize)
{
    // One buffer serves all rows in turn. It has the permitted maximum size, so it never has to
    // move while a row is built.
    std::vector<byte> keyRow(maxRecordSize);
    BlobCreator blobs(builder, figures.plainBlobs);
    size32_t largest = 0;
    while (quirnmem::OwnedRow row{nextUngroupedRow()}) {
        wrapped([&] {
            IndexRowBuilder target(keyRow.data(), maxRecordSize);
            target.needWholeTexts(); // a key whose end was cut could not be found
            uint64_t position = 0;
            const size32_t size = helper.transform(target, row.get(), &blobs, position);
            builder.addRow(keyRow.data(), position, size);
            figures.plainRows += size + positionSize;
            largest = std::max(largest, size);
        });
    }
    return largest;
}

void CQuirnServerIndexWriteActivity::noteFigures(const IKeyBuilder &builder)
{
    figures.duplicateKeys = builder.queryStatistic(StNumDuplicateKeys);
    figures.leafNodes = builder.queryStatistic(StNumLeafCacheAdds);
    figures.branchNodes = builder.queryStatistic(StNumNodeCacheAdds);
    figures.blobNodes = builder.queryStatistic(StNumBlobCacheAdds);
    figures.offsetBranches = builder.queryStatistic(StSizeOffsetBranches);
    figures.branchMemory = builder.queryStatistic(StSizeBranchMemory);
    figures.leafMemory = builder.queryStatistic(StSizeLeafMemory);
    noteStatistic(StNumDuplicateKeys, figures.duplicateKeys);
    noteStatistic(StNumLeafCacheAdds, figures.leafNodes);
    noteStatistic(StNumNodeCacheAdds, figures.branchNodes);
    noteStatistic(StNumBlobCacheAdds, figures.blobNodes);
}

void CQuirnServerIndexWriteActivity::setFileProperties(IFileDescriptor *descriptor) const
{
    IPropertyTree &file = descriptor->queryProperties();
    IPropertyTree &part = descriptor->queryPartAt(0)->queryProperties();
    // Rows and blobs together: 10 rows of 92 bytes and 500 bytes of blobs give 10 * 100 + 500 =
    // 1500.
    auto plainSize = int64_t(figures.plainRows + figures.plainBlobs);
    part.writeInt64("@uncompressedSize", plainSize);
    part.writeInt64("@recordCount", int64_t(numRows));
    part.writeInt64("@offsetBranches", int64_t(figures.offsetBranches));

    file.writeText("@kind", "key");
    file.writeInt64("@uncompressedSize", plainSize);
    file.writeInt64("@duplicateKeyCount", int64_t(figures.duplicateKeys));
    file.writeInt64("@numLeafNodes", int64_t(figures.leafNodes));
    file.writeInt64("@numBranchNodes", int64_t(figures.branchNodes));
    file.writeInt64("@numBlobNodes", int64_t(figures.blobNodes));
    // This size and the two memory sizes below are left out if there is nothing to report, so a
    // reader of the properties must expect them to be absent.
    if (figures.blobNodes)
        file.writeInt64("@originalBlobSize", int64_t(figures.plainBlobs));
    if (figures.branchMemory)
        file.writeInt64("@branchMemorySize", int64_t(figures.branchMemory));
    if (figures.leafMemory)
        file.writeInt64("@leafMemorySize", int64_t(figures.leafMemory));
    const unsigned keyedSize = helper.getKeyedSize();
    file.writeInt64("@keyedSize", keyedSize == NotFound ? helper.queryDiskRecordSize()->getFixedSize() : keyedSize);
    file.writeInt64("@nodeSize", figures.nodeSize);
    file.writeInt64("@fileCrc", figures.fileCrc);
    setCommonProperties(file, {VIWexpires, VIWupdate, VIWrestricted});

    size32_t length = 0;
    void *layout = nullptr;
    if (helper.getIndexLayout(length, layout)) {
        // `owned` holds the buffer until the end of the block, so the layout has to be written
        // before that.
        RtlText owned(static_cast<char *>(layout));
        file.writeBinary("_record_layout", length, layout);
    }
    // The list ends with a null pointer, and there may be no list at all.
    for (auto bloom = helper.queryBloomFilters(); bloom && *bloom; ++bloom) {
        IPropertyTree *element = file.addChild("Bloom", createPTree("Bloom"));
        element->writeInt64("@bloomFieldMask", int64_t((*bloom)->fieldMask));
        element->writeInt64("@bloomLimit", int64_t((*bloom)->rowLimit));
        StringBuffer probability;
        // Stored as text with six decimals: 0.01 becomes 0.010000.
        element->writeText("@bloomProbability", probability.appendFormat("%f", (*bloom)->probability).text());
    }
}

class CQuirnServerIndexWriteActivityFactory : public CQuirnServerMultiOutputFactory
{
public:
    explicit CQuirnServerIndexWriteActivityFactory(const ActivityNode &node)
        : CQuirnServerMultiOutputFactory(node, indexWriteStatistics)
    {
        setNumOutputs(0);
    }
    bool isSink() const override { return isRoot; }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        return new CQuirnServerIndexWriteActivity(ctx, this, probeManager);
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerIndexWriteActivityFactory =
    createFactory<CQuirnServerIndexWriteActivityFactory>;
