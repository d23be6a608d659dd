/*
 * Copies a published flat file or index row by row into a new set of part files, and then
 * publishes them under the target name. splitPublishedFile checks the request, creates one
 * NewParts and hands it to a FlatSplitter or an IndexSplitter. Both splitters follow the same
 * cycle: begin creates a part file, rows are added until the part has its share, and end closes
 * the file and notes its figures. The rows keep their order, and a new part may take rows from
 * several source parts. Nothing is published until the splitter has finished, so an exception
 * before that leaves only files that NewParts removes.
 */
#include "kzn/kznfile/splitfile.h"
#include "kzn/kzn/errors.h"
#include "platform/fileservice/fileservice.h"
#include "platform/index/keybuilder.h"
#include "platform/index/keyindex.h"
#include "platform/io/compress.h"
#include "platform/io/stream.h"
#include "platform/observe/keepgoing.h"
#include "platform/runtime/activities/write.h"
#include "platform/runtime/record.h"
#include "platform/runtime/serialize.h"
#include "platform/runtime/storedlayout.h"
#include "platform/store/catalogue.h"
#include "platform/store/filemark.h"
#include "platform/store/publishingturn.h"

#include <optional>
#include <set>

namespace {

constexpr size32_t positionSize = 8; // size of the file position at the end of a key's row

[[noreturn]] void throwUnreadable(IFile &file)
{
    // Names that start with two slashes include a host. The hint about QUIRN_HOST is added only
    // for these, and only if the variable is set.
    const char *name = file.queryFilename(), *host = getenv("QUIRN_HOST");
    const bool isElsewhere = host && strncmp(name, "//", 2) == 0;
    throwErrorf(MSGAUD_operator, errorFile, "Cannot read %s%s%s", name,
                isElsewhere ? ". If the file is on this machine, remove the environment variable QUIRN_HOST=" : "",
                isElsewhere ? host : "");
}

/// The new parts. Their files are removed unless the parts are published.
class NewParts
{
public:
    // `numParts` counts files, so for an index it includes the top-level key. `target` is kept as
    // a pointer, so the string has to outlive this object.
    NewParts(IFileDescriptor &source, const char *target, unsigned numParts)
        : descriptor(createFileDescriptor(copyProperties(source))), target(target)
    {
        StringBuffer cluster, directory, mask;
        source.getClusterLabel(0, cluster);
        StringArray clusters;
        clusters.append(cluster.text());
        Owned<ILocalOrDistributedFile> place(
            createLocalOrDistributedFile(target, false, true, AccessMode::writeSequential, true, &clusters));
        if (!place)
            throwErrorf(MSGAUD_user, errorFile, "Cannot write %s", target);
        // The directory and the mask come from the place resolved for the target, not from the
        // source. The parts can therefore be written before the catalogue knows about them.
        place->getDirectoryAndMask(directory, mask);
        Owned<IFile>(createFileObject(directory.text()))->makeDirectory();
        clearAbandonedFiles(directory.text());
        // The suffix becomes part of the mask, so the new files get other names than those already
        // there, even when the target is the source's own name. The old files stay readable while
        // the new ones are written.
        const StringBuffer suffix = getUniqueSuffix();
        mark.emplace(directory.text(), suffix.text(), false);
        descriptor->setLogicalName(place->queryName());
        descriptor->setPartCount(numParts);
        descriptor->setDirectory(directory.text());
        descriptor->setMask(mask.append(suffix).text());
        if (source.countClusters()) // other clusters may have copies of the source, but not of the new parts
            descriptor->addCluster(source.queryClusterNodes(0), ClusterPartDiskMapSpec(), cluster.text());
    }
    ~NewParts()
    {
        // `files` holds just what is still ours to remove: after publish it is empty, unless the
        // catalogue refused the file. Each removal has its own try block, because a destructor
        // must not throw and one failure must not keep the other files from being removed.
        for (IFile *file : files)
            try {
                file->remove();
            } catch (...) {
                logCaught("Could not remove a part of a file that was not written");
            }
        // The mark is settled only after the removals, so it covers the files for as long as they
        // may exist.
        mark->settle();
    }

    // The caller gets a reference to an object that `files` owns. The file is registered before
    // anything is written to it, so a failure while writing still leads to its removal.
    IFile &create(unsigned part)
    {
        RemoteFilename place;
        IFile *file = createFileObject(descriptor->queryPartAt(part)->locateCopy(0, place));
        files.append(file);
        // The directory is taken from the part's own path and made here, since that path need not
        // lie directly in the directory that the constructor made.
        StringBuffer directory;
        splitFilename(file->queryFilename(), &directory, &directory, nullptr, nullptr);
        Owned<IFile>(createFileObject(directory.text()))->makeDirectory();
        return *file;
    }
    /// Notes the figures for the part whose file was created last. The file has to be closed. Without `plainSize`, the
    /// size of the file is used.
    void note(unsigned part, std::optional<uint64_t> plainSize, uint64_t numRows)
    {
        // This relies on the order create, write, close, note for one part after another. Creating
        // a second file before noting the first would attach the figures to the wrong file.
        IFile &file = *files.item(files.length() - 1);
        Owned<IFileIO>(file.open(IFOwrite))->flush();
        IPropertyTree &properties = descriptor->queryPartAt(part)->queryProperties();
        // For a flat file this is the number of bytes before compression, which the splitter has
        // counted. For an index it is the length of the file on disk. With compression the length
        // on disk is recorded as well, under its own attribute.
        const uint64_t size = plainSize.value_or(file.size());
        properties.writeInt64("@size", int64_t(size));
        properties.writeInt64("@recordCount", int64_t(numRows));
        if (descriptor->isCompressed())
            properties.writeInt64("@compressedSize", int64_t(file.size()));
        CDateTime modified;
        StringBuffer time;
        if (file.getModified(modified)) {
            modified.dropFraction();
            properties.setAttribute("@modified", modified.getText(time).text());
        }
        // Adds up the same sizes as in the parts, so that the total for the whole file, set in
        // publish, agrees with them.
        totalSize += size;
    }
    void publish()
    {
        // All parts must have been noted by now, because the total is written into the descriptor
        // before the catalogue entry is created from it.
        descriptor->queryProperties().writeInt64("@size", int64_t(totalSize));
        syncDirectoryOf(files.item(0)->queryFilename());
        Owned<IDistributedFile> file(queryDistributedFileDirectory().createFile(descriptor.get()));
        // Held until the method returns, so it spans both the offer of the mark and the publishing
        // itself.
        const PublishingTurn turn;
        mark->offer();
        // Moving the array out empties `files`, so the destructor removes nothing after a success
        // or an unclear failure. Deleting parts that the catalogue may already refer to would lose
        // data, while leaving unused files behind only costs space.
        IArrayOf<IFile> offered = std::move(files); // unless the store refuses them, it may have them, whatever fails
        try {
            file->publishAs(target, true);
        } catch (IException *e) {
            // With this error the catalogue has not taken the new parts, so they go back into
            // `files` and the destructor removes them.
            if (e->errorCode() == errorFileInCatalogue)
                files = std::move(offered);
            throw;
        }
    }

private:
    /// Copies the properties, but not the places of the source.
    static IPropertyTree *copyProperties(const IFileDescriptor &source)
    {
        // Works on a copy of the tree, so removing elements does not change the source's
        // descriptor, which the splitter still needs to find its parts.
        Owned<IPropertyTree> whole(source.getTree());
        Owned<IPropertyTree> tree(copyPTree(whole.get()));
        // A name can occur several times, as Part does, so each is removed until none is left. The
        // constructor sets the new places afterwards.
        for (const char *place : {"@group", "@fileCrc", "@modified", "Cluster", "Part"})
            while (tree->remove(place)) {
            }
        return tree.detach();
    }

    const Owned<IFileDescriptor> descriptor;
    const char *const target;
    std::optional<FileMark> mark;
    IArrayOf<IFile> files;
    uint64_t totalSize = 0;
};

// Uses the first copy of the part. The result only names the file; the caller opens it and handles
// a failure.
Owned<IFile> openPart(IFileDescriptor &source, unsigned part)
{
    RemoteFilename place;
    return Owned<IFile>(createFileObject(source.queryPartAt(part)->locateCopy(0, place)));
}

// ---- Flat files --------------------------------------------------------------------------------------------------

/// Splits a flat file. A part ends as soon as it has its share of the bytes, after a whole row and a whole group.
class FlatSplitter
{
public:
    FlatSplitter(IFileDescriptor &source, NewParts &parts, const SplitOptions &options)
        : source(source), parts(parts), numParts(options.numParts),
          isGrouped(source.queryProperties().readBool("@grouped")),
          format(readRtlFormat(source.queryProperties(), isGrouped))
    {
        // Without the format there is no way to tell where a row ends, so no safe place to cut.
        if (!format)
            throwError(MSGAUD_user, errorFile, "Cannot split a file whose row format is unknown");
        // The source is read and the new parts are written with the same key, so whoever can read
        // the old file can read the new one.
        if (source.queryProperties().readBool("@encrypted")) {
            const std::string &key = options.encryptionKey;
            if (key.empty())
                throwError(MSGAUD_user, errorFile,
                           "The file is encrypted. Name the file that has its key: --keyFile=PATH");
            encryption.take(createAESCompressor256(size32_t(key.size()), key.data()));
            decryption.take(createAESExpander256(size32_t(key.size()), key.data()));
        }
        // The sum of the sizes before compression. The limits in copyPart are fractions of it, and
        // `position` counts in the same unit.
        for (unsigned i = 0; i < source.countParts(); ++i)
            size += uint64_t(source.queryPartAt(i)->queryProperties().readInt64("@size"));
    }

    void run()
    {
        begin();
        for (unsigned i = 0; i < source.countParts(); ++i)
            copyPart(i);
        // Closes the part that is still open, then adds empty ones. With one row of 100 bytes and
        // 3 parts, the row fills part 0 because 100 >= 33, and copyPart opens part 1. This loop
        // closes part 1, then opens and closes part 2.
        for (end(); part < numParts; end()) // there may be fewer rows than parts
            begin();
    }

private:
    void begin()
    {
        IFile &file = parts.create(part);
        const size32_t recordSize = format->getFixedSize();
        // In a grouped file each row is followed by one byte that tells whether the group ends, so
        // a fixed row of 20 bytes takes 21. A row size of 0 stands for rows of varying length.
        Owned<IFileIO> io(source.isCompressed()
                              ? createCompressedFileWriter(&file, recordSize ? recordSize + isGrouped : 0, false, true,
                                                           encryption.get())
                              : file.open(IFOcreate));
        if (!io)
            throwErrorf(MSGAUD_operator, errorFile, "Cannot write %s", file.queryFilename());
        out.take(createBufferedIOStream(io.get()));
        // `position` runs on through the whole file, so the size of a part is the difference from
        // this start.
        partStart = position;
        numRows = 0;
    }
    void end()
    {
        // The stream is flushed, closed and released first, because note measures the file on
        // disk.
        out->flush();
        out->close();
        out.clear();
        parts.note(part++, position - partStart, numRows);
    }
    // Appends the rows of one source part to whichever new part is open. The open part is left
    // open at the end, so the next source part continues it.
    void copyPart(unsigned number)
    {
        Owned<IFile> file = openPart(source, number);
        Owned<IFileIO> io(source.isCompressed() ? createCompressedFileReader(file.get(), decryption.get())
                                                : file->open(IFOread));
        if (!io)
            throwUnreadable(*file);
        Owned<ISerialInputStream> stream(createFileSerialStream(io.get()));
        CVundContiguousRowBuffer row(stream.get());
        Owned<ISourceRowPrefetcher> prefetcher(format->createDiskPrefetcher());
        while (!row.eos()) {
            prefetcher->readAhead(row);
            // An ungrouped file counts as if each row ended a group, so that the test below can
            // use one condition for both kinds.
            const byte endsGroup = isGrouped ? row.readGroupEnd() : 1;
            out->write(row.queryRowSize(), row.queryRow());
            if (isGrouped)
                out->write(1, &endsGroup);
            // The size of the row does not include the group byte, so it is added here. This has
            // to happen before finishedRow, which moves on from the current row.
            position += row.queryRowSize() + isGrouped;
            row.finishedRow();
            ++numRows;
            // For 300 bytes in rows of 100 and 3 parts, the limits are 100 and 200, so each part
            // gets one row. The last part has no limit and takes all that remains. One row can end
            // at most one part: a row that passes several limits is followed by parts that end at
            // the next end of a group.
            if (endsGroup && part + 1 < numParts && position >= size * (part + 1) / numParts) {
                end();
                begin();
            }
        }
    }

    IFileDescriptor &source;
    NewParts &parts;
    const unsigned numParts;
    const bool isGrouped;
    const Owned<IOutputMetaData> format;
    Owned<ICompressor> encryption; // null if the file is not encrypted
    Owned<IExpander> decryption;
    Owned<IFileIOStream> out;
    uint64_t size = 0, position = 0, partStart = 0, numRows = 0;
    unsigned part = 0;
};

// ---- Indexes -----------------------------------------------------------------------------------------------------

/// Provides the builder of a part with the layout and the Bloom filters of the source.
class PartHelper : public CVundArgOf<IHVundIndexWriteArg>
{
public:
    PartHelper(const IPropertyTree &file, IOutputMetaData *format) : format(format)
    {
        Owned<IPTreeIterator> elements(file.getMatches("Bloom"));
        for (bool more = elements->first(); more; more = elements->next()) {
            const IPropertyTree &element = elements->query();
            filters.push_back({uint64_t(element.readInt64("@bloomFieldMask")),
                               uint64_t(element.readInt64("@bloomLimit")), element.readReal("@bloomProbability")});
        }
        // The pointers are collected only when `filters` is complete, because adding to the vector
        // can move its elements and leave earlier pointers dangling.
        for (const VundBloomFilter &filter : filters)
            list.push_back(&filter);
        // The null pointer marks the end of the list. Without filters it is the only entry.
        list.push_back(nullptr);
    }
    IOutputMetaData *queryDiskRecordSize() override { return format; }
    const VundBloomFilter *const *queryBloomFilters() override { return list.data(); }

private:
    IOutputMetaData *const format; // owned by the splitter
    std::vector<VundBloomFilter> filters;
    std::vector<const VundBloomFilter *> list;
};

/// Splits an index. When a part has its share of the rows, it ends before the next row that has another key.
class IndexSplitter
{
public:
    IndexSplitter(IFileDescriptor &source, NewParts &parts, const SplitOptions &options)
        : source(source), parts(parts), numParts(options.numParts),
          format(readRtlFormat(source.queryProperties(), false)), newKeys(createKeyIndexSet())
    {
        if (!format)
            throwError(MSGAUD_user, errorFile, "Cannot split an index whose row format is unknown");
        helper.take(new PartHelper(source.queryProperties(), format.get()));
        // Has to come before the check below, which is only needed if no field was named.
        findBlobFields(options.blobFields);
        // Nothing has been copied yet, so `blobSize` is 0 and any positive size recorded for the
        // source's blobs makes this throw.
        if (blobFields.empty())
            checkBlobSize(); // check it before everything is copied
        // With 5 files the loop opens 0 to 3; with a single file it opens that one. The rows of
        // all opened keys are counted now, since the limits in copyKey need the total in advance.
        const unsigned numFiles = source.countParts();
        // The last one of several parts is the top-level key.
        for (unsigned i = 0; i < (numFiles > 1 ? numFiles - 1 : 1); ++i) {
            Owned<IFile> file = openPart(source, i);
            keys.append(openKey(*file));
            total += keys.item(i)->numRows();
        }
    }

    void run()
    {
        begin();
        for (IKeyIndex *key : keys)
            copyKey(*key);
        // Now `blobSize` has the bytes really copied, so this finds the case where some but not
        // all blob fields were named. It throws before anything is published.
        checkBlobSize();
        for (end(); part < numParts; end())
            begin();
        // The top-level key gets the number after the last part. It is built from `newKeys`, so
        // all parts, including empty ones, must have been finished and reopened by end.
        IFile &file = parts.create(numParts);
        Owned<IFileIOStream> stream = openStream(file);
        buildTopLevelKey(stream.get(), newKeys.get(), 0);
        stream->close();
        parts.note(numParts, {}, 0);
    }

private:
    /// Throws if not all blobs were copied. If a reference to a blob is copied as a number, it leads nowhere.
    void checkBlobSize() const
    {
        if (blobSize < uint64_t(source.queryProperties().readInt64("@originalBlobSize")))
            throwError(MSGAUD_user, errorFile,
                       "More fields refer to blobs than you have named. Name all of them: --blobs=FIELD,...");
    }
    void findBlobFields(const std::vector<std::string> &names)
    {
        const RtlRecord &record = *format->queryTypeInfo();
        for (const std::string &name : names) {
            const unsigned field = record.findField(name.c_str());
            // NotFound is tested first, so that typeOf is only asked about a field that exists.
            // Keyed fields are refused because copyBlobs changes the value, which would alter the
            // key and its place in the order.
            if (field == NotFound || field < record.countKeyedFields() ||
                strcmp(record.typeOf(field).queryText(), "unsigned8") != 0)
                throwErrorf(MSGAUD_user, errorFile,
                            "Field %s cannot refer to blobs: only payload fields of type unsigned8 can", name.c_str());
            blobFields.insert(field);
        }
    }
    static IKeyIndex *openKey(IFile &file)
    {
        Owned<IFileIO> io(file.open(IFOread));
        if (!io)
            throwUnreadable(file);
        return createKeyIndex(file.queryFilename(), 0, io.get(), NotFound, false, 0);
    }
    static Owned<IFileIOStream> openStream(IFile &file)
    {
        Owned<IFileIO> io(file.open(IFOcreate));
        if (!io)
            throwErrorf(MSGAUD_operator, errorFile, "Cannot write %s", file.queryFilename());
        return Owned<IFileIOStream>(createBufferedIOStream(io.get(), largePageSize));
    }
    // The node size and the keyed size come from the first source key, so the constructor must
    // have opened the keys already.
    void begin()
    {
        newFile = &parts.create(part);
        out = openStream(*newFile);
        constexpr unsigned maxRowSize = 0x7fff;
        // Rows count as variable in size when the format reports no fixed size.
        const unsigned flags = KBFleafcompress | KBFtrailer | (format->getFixedSize() ? 0u : unsigned(KBFvariablesize));
        builder.take(createKeyBuilder(out.get(), flags, maxRowSize, keys.item(0)->nodeSize(), keys.item(0)->keyedSize(),
                                      0, helper.get(), nullptr, true, false));
        numRows = 0;
        largest = 0;
    }
    void end()
    {
        Owned<IPropertyTree> metadata(keys.item(0)->getMetadata());
        builder->finish(metadata.get(), nullptr, largest, 0);
        builder.clear();
        out->close();
        out.clear();
        // The finished file is opened again as an index for the top-level key. This only works
        // after the builder has finished and the stream is closed.
        newKeys->append(Owned<IKeyIndex>(openKey(*newFile)).get());
        parts.note(part++, {}, numRows);
    }
    // The builder, `copied` and `lastKey` carry over from one source key to the next, so a new
    // part can span several of them.
    void copyKey(IKeyIndex &key)
    {
        Owned<IKeyManager> rows(createLocalKeyManager(*format->queryTypeInfo(), &key, nullptr, true, true));
        // No condition is added before the filter is sealed, so the loop below goes through all
        // rows of the key.
        rows->sealFilter();
        const size32_t keyedSize = key.keyedSize();
        for (rows->rewind(false); rows->nextMatch(); ++copied) {
            const byte *row = rows->queryRow();
            // With 10 rows and 3 parts, the first limit is 3, so the fourth row starts part 1 if
            // its key differs from the third row's. Otherwise the part goes on until the key
            // changes, which keeps equal keys in one part. A part needs at least one row before it
            // can end, which also ensures that `lastKey` is filled.
            if (numRows && part + 1 < numParts && copied >= total * (part + 1) / numParts &&
                memcmp(lastKey.data(), row, keyedSize) != 0) {
                end();
                begin();
            }
            // The builder gets the file position as a separate argument, so it is not counted
            // here: a row of 60 bytes is added with size 52.
            const size32_t size = rows->queryRowSize() - positionSize;
            builder->addRow(copyBlobs(*rows), rows->queryFilePosition(), size);
            lastKey.assign(row, row + keyedSize);
            largest = std::max(largest, size);
            ++numRows;
        }
    }
    /// Copies the blobs of the row, and returns the row with references to the copies.
    const byte *copyBlobs(IKeyManager &rows)
    {
        const byte *row = rows.queryRow();
        if (blobFields.empty())
            return row;
        // The row belongs to the key manager, so the references are changed in a copy. Only 8
        // bytes are overwritten in place each time, so the offsets computed from the original row
        // stay valid for the copy.
        newRow.assign(row, row + rows.queryRowSize());
        for (unsigned field : blobFields) {
            byte *reference = newRow.data() + format->queryTypeInfo()->offsetOf(row, field);
            uint64_t id;
            // Copied with memcpy since a field in a packed row need not be aligned for a 64-bit
            // number.
            memcpy(&id, reference, sizeof(id));
            size32_t size;
            const byte *blob = rows.fetchBlob(id, size, nullptr);
            // The blob goes into the part being built, and its new number is valid only there.
            // That is why copyKey starts a new part before it copies the blobs of the row.
            id = builder->createBlob(size, blob);
            memcpy(reference, &id, sizeof(id));
            blobSize += size;
        }
        rows.dropBlobs();
        return newRow.data();
    }

    IFileDescriptor &source;
    NewParts &parts;
    const unsigned numParts;
    const Owned<IOutputMetaData> format;
    Owned<PartHelper> helper;
    std::set<unsigned> blobFields;
    IArrayOf<IKeyIndex> keys;
    const Owned<IKeyIndexSet> newKeys;
    IFile *newFile = nullptr;
    Owned<IFileIOStream> out;
    Owned<IKeyBuilder> builder;
    std::vector<byte> lastKey, newRow;
    uint64_t total = 0, copied = 0, numRows = 0, blobSize = 0;
    size32_t largest = 0;
    unsigned part = 0;
};

} // namespace

unsigned splitPublishedFile(const char *name, const char *target, const SplitOptions &options)
{
    const unsigned numParts = options.numParts;
    // One less than the maximum, because an index needs one more file for its top-level key.
    if (!numParts || numParts >= maxFileParts)
        throwErrorf(MSGAUD_user, errorFile, "A file can have 1 to %u parts", maxFileParts - 1);
    Owned<IDistributedFile> file(lookupDistributedFile(name, AccessMode::readSequential, true));
    if (!file || file->queryAsSuperFile())
        throwErrorf(MSGAUD_user, errorFile, file ? "%s is a superfile: split its files" : "There is no file %s", name);
    CDfsLogicalFileName newName;
    if (!newName.setChecked(target))
        throwErrorf(MSGAUD_user, errorFile, "%s is not a valid logical name", target);
    // Compares the names after newName has parsed the target. The file's own name needs no
    // permission to be replaced; another existing name does.
    const bool isCopy = strcmp(newName.get(), file->queryName()) != 0;
    if (isCopy && !options.overwrite && Owned<IDistributedFile>(lookupDistributedFile(newName, AccessMode::none, true)))
        throwErrorf(MSGAUD_user, errorFile, "File %s already exists. To replace it, add --overwrite", target);
    Owned<IFileDescriptor> source(file->getDescriptor());
    const char *kind = source->queryKind();
    const bool isIndex = kind && strcmp(kind, "key") == 0;
    if (!isIndex && (!kind || strcmp(kind, "flat") != 0))
        throwErrorf(MSGAUD_user, errorFile, "%s is neither a flat file nor an index", name);
    // Has to happen before NewParts is created, which copies these properties.
    if (isCopy)
        source->queryProperties().remove("@madeFrom"); // the program that wrote the source does not write this file
    const unsigned numFiles = isIndex ? numParts + 1 : numParts;
    // Declared outside the splitters, which only keep a reference to it. If one of them throws,
    // its destructor removes the files.
    NewParts parts(*source, target, numFiles);
    // The splitter is a temporary, so it is gone, with its open source files, before the parts are
    // published.
    if (isIndex)
        IndexSplitter(*source, parts, options).run();
    else
        FlatSplitter(*source, parts, options).run();
    parts.publish();
    return numFiles;
}
