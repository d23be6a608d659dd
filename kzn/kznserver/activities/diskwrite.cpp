/*
 * Writes the rows of an input to a file as flat, CSV, XML or JSON data, and creates the activity
 * that suits a node's kind and number of outputs. At the start, the cluster and the compression
 * are settled and the file is opened as the shared stream `diskout`. writeFile() then lets the
 * format's writeRows() fill that stream, after which it measures and closes it.
 * setFileProperties() describes the file from what writing leaves behind, such as row count, plain
 * size, checksum and header length, so its values are right only once writeFile() is done. A node
 * with outputs writes no file and hands its rows on instead.
 */
#include "kzn/kzn/errors.h"
#include "kzn/kzn/signals.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activities/filewriter.h"
#include "kzn/kznserver/simpleactivities.h"
#include "platform/core/atend.h"
#include "platform/core/hash.h"
#include "platform/formats/csv.h"
#include "platform/io/compress.h"
#include "platform/io/stream.h"
#include "platform/runtime/textwriters.h"
#include "platform/streams/rowwriter.h"
#include "platform/workunit/workunit.h"

#include <cstring>

// OUTPUT to a file: flat, CSV, XML or JSON. A spill is not written to a file: its readers get the rows from this
// activity.

namespace {

// ---- Any kind of file --------------------------------------------------------------------------------------------

/// Opens the file, compressed and encrypted if the query asks for it, and closes it. The formats write to `diskout`.
template <class Helper> class DiskWriterBase : public FileWriterActivity<Helper>
{
public:
    using FileWriterActivity<Helper>::FileWriterActivity;

    void reset() override
    {
        // Still set only if the run ended before writeFile() released the stream, for example by
        // an exception in writeRows().
        diskout.clear();
        FileWriterActivity<Helper>::reset();
    }
    void setFileProperties(IFileDescriptor *descriptor) const override
    {
        IPropertyTree &file = descriptor->queryProperties();
        IPropertyTree &part = descriptor->queryPartAt(0)->queryProperties();
        // On entry "@size" is the size on disk. It has to be copied before it is overwritten: a
        // part of 300 bytes that holds 1000 bytes of rows gets "@compressedSize" 300 and "@size"
        // 1000.
        if (isCompressed) {
            file.writeBool("@blockCompressed", true);
            part.writeInt64("@compressedSize", part.readInt64("@size"));
            part.writeInt64("@size", int64_t(plainSize));
            file.writeInt64("@size", int64_t(plainSize));
        }
        if (isEncrypted)
            file.writeBool("@encrypted", true);
        part.writeInt64("@recordCount", int64_t(this->numRows));
        if (has(VDWpersist))
            file.writeBool("@persistent", true);
        if (has(VDXgrouped))
            file.writeBool("@grouped", true);
        if (has(VDWowned | VDXjobtemp | VDXtemporary))
            file.writeBool("@owned", true);
        if (has(VDWresult))
            file.writeBool("@result", true);
        this->setCommonProperties(file, {VDWexpires, VDWupdate, VDWrestricted});
        setFormatProperties(file, part);
    }

protected:
    // Called with `diskout` open. An implementation leaves all its data in `diskout`, but neither
    // flushes nor closes that stream itself.
    virtual void writeRows() = 0;
    // `diskout` is already released once the file is written, so a format keeps in members
    // whatever it has to report here.
    virtual void setFormatProperties(IPropertyTree &file, IPropertyTree &part) const = 0;

    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        FileWriterActivity<Helper>::doStart(parentExtractSize, parentExtract, paused);
        REQUIRE_AS(!has(VDXtemporary), "(helper.getFlags() & VDXtemporary) == 0");
        StringArray clusters = this->getHelpersClusters();
        // This test has to come before the default cluster is filled in below. Otherwise the list
        // would never be empty and every EXTEND would be refused.
        if (clusters.length() && has(VDWextend))
            throwErrorf(0, "Cannot combine EXTEND and CLUSTER flags on disk write of file %s",
                        RtlText(this->helper.getFileName()).get());
        if (!clusters.length())
            clusters.append(this->getDefaultCluster(has(VDWpersist)).text());
        // The first cluster alone decides whether compression is the default. Without a plane for
        // it, the flags of the query decide.
        Owned<IPropertyTree> plane(getStoragePlane(clusters.item(0)));
        // Assigned afresh at each start, because openFile() only ever adds to it with `|=`.
        isCompressed = isCompressionAsked(plane && plane->readBool("@compressLogicalFiles"));
        // openFile() takes the file from the writer, so the writer must be opened first.
        this->openWriter(clusters, has(VDWoverwrite), has(VDWextend));
        openFile();
    }
    void writeFile() final
    {
        writeRows();
        // The position is read after the flush, when all data has been passed on, and before the
        // stream is gone. With EXTEND it includes the old content: 1000 old bytes and 200 new ones
        // give 1200.
        diskout->flush();
        plainSize = diskout->tell();
        diskout->close();
        diskout.clear();
    }
    // True if at least one of the given flags is set, not only if all of them are.
    bool has(unsigned flags) const { return this->helper.getFlags() & flags; }
    /// Returns the size of a row as it is stored, or 0 if it varies.
    size32_t getRecordSize() const
    {
        // A grouped file needs one more byte per row to mark the ends of groups, so rows of 20
        // bytes count as 21. A varying size must stay 0 and is not raised to 1.
        const size32_t size = rtlNeedMeta(rtlDiskForm(this->helper.queryDiskRecordSize())).getFixedSize();
        return size && has(VDXgrouped) ? size + 1 : size;
    }
    void write(const StringBuffer &text) { diskout->write(text.length(), text.text()); }

    Owned<IFileIOStream> diskout; // exists from the start until everything is written
    // Also true for every encrypted file once openFile() has run.
    bool isCompressed = false;

private:
    bool isCompressionAsked(bool byPlane) const
    {
        // VDWnocompress overrules the other wishes here. The plane and VDWnewcompress apply to
        // rows of any size, but VDXcompress alone only to rows that vary or have at least 8 bytes:
        // rows of 6 bytes stay plain, while grouped rows of 7 bytes count as 8 and are compressed.
        constexpr size32_t leastWorthwhile = 8;
        const size32_t size = getRecordSize();
        return !has(VDWnocompress) &&
               (byPlane || has(VDWnewcompress) || (has(VDXcompress) && (!size || size >= leastWorthwhile)));
    }
    /// Returns null if the query gives no key.
    Owned<ICompressor> createEncryption() const
    {
        size32_t length = 0;
        void *key = nullptr;
        this->helper.getEncryptKey(length, key);
        // The helper hands over the key's memory, which is wiped and freed on every way out,
        // exceptions included. The returned compressor is built before this runs, so the key is
        // still intact at that point. explicit_bzero() is used because a plain memset() just
        // before a free may be optimised away.
        const AtEnd wipe([&] {
            if (key)
                explicit_bzero(key, length);
            rtlFree(key);
        });
        return Owned<ICompressor>(key && length ? createAESCompressor256(length, key) : nullptr);
    }
    void openFile()
    {
        Owned<ICompressor> encryption = createEncryption();
        isEncrypted = bool(encryption);
        // Encryption is done by the compressing writer, so a key forces compression even if the
        // query has set VDWnocompress.
        isCompressed |= isEncrypted;
        IFile *file = this->writer->queryFile();
        const bool extend = has(VDWextend);
        Owned<IFileIO> io(isCompressed
                              ? createCompressedFileWriter(file, getRecordSize(), extend, true, encryption.get())
                              : file->open(extend ? IFOwrite : IFOcreate));
        if (!io)
            throwErrorf(errno, "Failed to create%s file %s for writing (%s)",
                        isEncrypted    ? " encrypted"
                        : isCompressed ? " compressed"
                                       : "",
                        file->queryFilename(), strerrordesc_np(errno));
        diskout.take(createBufferedIOStream(io.get()));
        // Opening for EXTEND keeps the old content. Without this step the new rows would be
        // written over its beginning.
        if (extend)
            diskout->seek(0, IFSend);
    }
    void noteFile(IWorkUnit &wu, const char *name, const IQuirnWriteHandler &file) override
    {
        // The order matters if both flags are set: VDXjobtemp wins over VDWowned.
        const WUFileKind kind = has(VDXjobtemp) ? WUFileJobOwned : has(VDWowned) ? WUFileOwned : WUFileStandard;
        StringArray clusters;
        file.getClusters(clusters);
        wu.addFile(name, clusters, this->helper.getTempUsageCount(), kind);
        // A negative sequence means that the file is not a result of the workunit, so it is only
        // listed among the files.
        if (this->helper.getSequence() >= 0)
            wu.setResultFile(this->helper.getSequence(), this->numRows, name, has(VDWresult));
    }

    bool isEncrypted = false;
    offset_t plainSize = 0; // size before compression
};

// ---- Rows as they are --------------------------------------------------------------------------------------------

class CQuirnServerDiskWriteActivity : public DiskWriterBase<IHVundDiskWriteArg>
{
public:
    using DiskWriterBase::DiskWriterBase;

private:
    void writeRows() override
    {
        Owned<IRowInterfaces> format(
            createRowInterfaces(input->queryOutputMeta(), activityId, factory->getHeapFlags(), queryCodeContext()));
        // The checksum is kept for uncompressed files only, which matches the test in
        // setFormatProperties().
        const unsigned flags = rwBuffered | (has(VDXgrouped) ? rwGrouped : 0u) | (isCompressed ? 0u : rwKeepCrc);
        Owned<IExtRowWriter> out(createRowWriter(diskout.get(), format.get(), flags));
        for (;;) {
            const void *row = rows->nextRow(allRows);
            // One null ends a group, two in a row end the input. For A, B, null, C, null, null the
            // grouped file gets A, B, null, C: the end of the last group is not written. Without
            // VDXgrouped the ends of groups are dropped, and an empty input writes nothing.
            if (!row) {
                row = rows->nextRow(allRows);
                if (!row)
                    break;
                if (has(VDXgrouped))
                    out->putRow(nullptr);
            }
            // Counted before putRow(), which takes the row over; nothing here releases it. Ends of
            // groups are not counted.
            countRow(row);
            out->putRow(row);
        }
        out->flush(&crc);
    }
    void setFormatProperties(IPropertyTree &file, IPropertyTree &part) const override
    {
        // A checksum of 0 is treated as none and left out.
        if (!isCompressed && crc.value())
            part.writeInt64("@fileCrc", crc.value());
        // Includes the extra byte of grouped rows. Rows of varying size get no such property.
        if (const size32_t size = getRecordSize())
            file.writeInt64("@recordSize", size);
        file.writeText("@kind", "flat");
    }

    Crc32 crc; // checksum of all rows
};

// ---- CSV ---------------------------------------------------------------------------------------------------------

class CQuirnServerCsvWriteActivity : public DiskWriterBase<IHVundCsvWriteArg>
{
public:
    using DiskWriterBase::DiskWriterBase;

private:
    void writeRows() override
    {
        ICsvParameters &parameters = *helper.queryCsvParameters();
        CSVOutputStream line;
        line.init(&parameters, false);
        writeLine(line, RtlText(parameters.getHeader()));
        while (quirnmem::OwnedRow row{nextUngroupedRow()}) {
            // The same buffer serves every line and write() sends all that it holds, so each row
            // has to begin a new line here.
            line.beginLine();
            wrapped([&] { helper.writeRow(static_cast<const byte *>(row.get()), line); });
            line.endLine();
            write(line);
        }
        writeLine(line, RtlText(parameters.getFooter()));
    }
    void writeLine(CSVOutputStream &line, const RtlText &text)
    {
        // A query without a header or footer gets no line for it, not even an empty one.
        if (!text)
            return;
        line.beginLine();
        line.writeHeaderLn(size32_t(strlen(text.get())), text.get());
        write(line);
    }
    void setFormatProperties(IPropertyTree &file, IPropertyTree &) const override
    {
        ICsvParameters &parameters = *helper.queryCsvParameters();
        file.writeText("@format", "utf8n");
        StringBuffer separator; // readers expect a list of separators, joined by commas
        // Only the first separator is recorded. A comma within it is escaped so that it isn't
        // taken for the end of a list item: "," becomes "\,", and "|" stays as it is.
        for (const char *at = parameters.separatorAt(0); at && *at; ++at) {
            if (*at == ',')
                separator.append('\\');
            separator.append(*at);
        }
        file.writeText("@csvSeparate", separator.text());
        file.writeText("@csvQuote", parameters.quoteAt(0));
        file.writeText("@csvTerminate", parameters.terminatorAt(0));
        file.writeText("@csvEscape", parameters.escapeAt(0));
        file.writeText("@kind", "csv");
    }
};

// ---- XML and JSON ------------------------------------------------------------------------------------------------

class CQuirnServerXmlWriteActivity : public DiskWriterBase<IHVundXmlWriteArg>
{
public:
    using DiskWriterBase::DiskWriterBase;

private:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        DiskWriterBase::doStart(parentExtractSize, parentExtract, paused);
        const RtlText path(helper.getRowPath());
        const char *tag = path ? path.get() : "Row";
        // "/Item" and "Item" both give the tag "Item". A path of several levels, such as
        // "Items/Item", still contains a slash and is refused below.
        rowTag = StringBuffer(*tag == '/' ? tag + 1 : tag);
        if (strchr(rowTag.text(), '/'))
            UNIMPLEMENTED;
    }
    void writeRows() override
    {
        const RtlText givenHeader(helper.getHeader()), givenFooter(helper.getFooter());
        StringBuffer header, footer;
        if (isJson()) {
            buildJsonHeader(header, givenHeader.get(), rowTag.text());
            buildJsonFooter(footer.append('\n'), givenFooter.get(), rowTag.text());
        } else {
            header.append(givenHeader ? givenHeader.get() : "<Dataset>\n");
            footer.append(givenFooter ? givenFooter.get() : "</Dataset>");
        }
        // Kept for setFormatProperties(). The default XML header and footer have 10 bytes each,
        // the line break of the header included. For JSON the footer's length includes the line
        // break put before it.
        headerLength = header.length();
        footerLength = footer.length();

        write(header);
        // JSON uses a writer without a root of its own, since the header and footer supply the
        // text around the rows.
        Owned<IXmlWriterExt> text(createIXmlWriterExt(helper.getXmlFlags() | (isJson() ? XWFonlyindentroot : 0u), 0,
                                                      nullptr, isJson() ? WTJSONRootless : WTStandard));
        // Only changes the state of the writer: the header contains the beginning already.
        text->outputBeginArray(rowTag.text());
        while (quirnmem::OwnedRow row{nextUngroupedRow()}) {
            // Drops the previous row, which is already in `diskout`. Before the first row it drops
            // the text of outputBeginArray(), which would otherwise repeat the header.
            text->clear();
            text->outputBeginNested(rowTag.text(), false);
            wrapped([&] { helper.writeRow(static_cast<const byte *>(row.get()), *text); });
            text->outputEndNested(rowTag.text());
            diskout->write(text->length(), text->str());
        }
        // This closes what the header has opened, which is why the array begun in `text` is never
        // ended there.
        write(footer);
    }
    void setFormatProperties(IPropertyTree &file, IPropertyTree &) const override
    {
        file.writeText("@format", "utf8n");
        file.writeText("@rowTag", rowTag.text());
        file.writeText("@kind", isJson() ? "json" : "xml");
        file.writeInt64("@headerLength", headerLength);
        file.writeInt64("@footerLength", footerLength);
    }
    bool isJson() const { return getKind() == VAKjsonwrite; }

    StringBuffer rowTag;
    unsigned headerLength = 0;
    unsigned footerLength = 0;
};

// ---- Factory -----------------------------------------------------------------------------------------------------

class CQuirnServerDiskWriteActivityFactory : public CQuirnServerMultiOutputFactory
{
public:
    explicit CQuirnServerDiskWriteActivityFactory(const ActivityNode &node) : CQuirnServerMultiOutputFactory(node)
    {
        // This helper exists only to be asked for its flags and its number of readers. It is
        // released when the constructor ends, so the answers are kept in members.
        Owned<IHVundArg> taken(&getHelper());
        auto &helper = helperAs<IHVundDiskWriteArg>(*taken, id, kind);
        isTemp = helper.getFlags() & VDXtemporary;
        setNumOutputs(helper.getTempUsageCount());
        REQUIRE_AS(kind == VAKspillwrite || numOutputs == 0, "numOutputs == 0");
    }
    // A node with outputs is driven by its readers and is no sink. A spill without readers is one,
    // while the other kinds must also be at the root and not temporary.
    bool isSink() const override { return numOutputs == 0 && (kind == VAKspillwrite || (!isTemp && isRoot)); }
    IQuirnServerActivity *createActivity(IQuirnAgentContext *ctx, IProbeManager *probeManager) const override
    {
        // The constructor allows outputs for spills only, so this case and the next never concern
        // the file formats. Several readers need the rows to be shared out among them; a single
        // one can take them directly.
        if (numOutputs > 1)
            return createQuirnServerThroughSpillActivity(ctx, this, probeManager, numOutputs);
        if (numOutputs == 1)
            return createQuirnServerPassThroughActivity(ctx, this, probeManager);
        switch (kind) {
        case VAKdiskwrite:
            return new CQuirnServerDiskWriteActivity(ctx, this, probeManager);
        case VAKcsvwrite:
            return new CQuirnServerCsvWriteActivity(ctx, this, probeManager);
        case VAKxmlwrite:
        case VAKjsonwrite:
            return new CQuirnServerXmlWriteActivity(ctx, this, probeManager);
        // Reached only by a spill that has no readers.
        case VAKspillwrite:
            return createQuirnServerNullSinkActivity(ctx, this, probeManager);
        default:
            throwInternalError();
        }
    }

private:
    bool isTemp = false;
};

} // namespace

// A const at namespace scope is visible to other source files only if it was declared extern
// before, so the header that declares it has to stay included.
ServerActivityCreator *const createQuirnServerDiskWriteActivityFactory =
    createFactory<CQuirnServerDiskWriteActivityFactory>;
