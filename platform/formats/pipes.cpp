/*
 * Turns the output of a child program into rows, and rows into its input, as binary data, CSV or
 * XML depending on the pipe flags. The readers share `RowReader`: `attach` sets the stream, `eos`
 * reads one row ahead into `next`, and `nextRow` gives it away, while subclasses supply `begin`
 * and `readRow`. The senders share `RowSender`, which collects the bytes of many rows in `text`
 * and writes them when there are enough. `writeFooter` must be called at the end, since it sends
 * the rest.
 */
#include "platform/formats/pipes.h"
#include "platform/core/error.h"
#include "platform/formats/csv.h"
#include "platform/formats/markupparse.h"
#include "platform/io/stream.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/flags.h"
#include "platform/runtime/activities/write.h"
#include "platform/runtime/diskcallback.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/serialize.h"
#include "platform/runtime/textwriters.h"
#include "platform/threads/childprocess.h"

#include <string>

using quirnmem::OwnedRow;

// ---- Reading ---------------------------------------------------------------------------------------------------

namespace {

constexpr int errorIncompleteRow = 3221;

class RowReader : public CInterfaceOf<IReadRowStream>
{
public:
    explicit RowReader(IEngineRowAllocator *allocator) : allocator(allocator) {}

    void attach(ISimpleReadStream *in) override
    {
        // A row read ahead from the previous stream is dropped.
        next.clear();
        stream.take(in ? createPeekingStream(in) : nullptr);
        // Comes last, because the subclasses may use `stream` in it. It also runs when `in` is
        // null.
        begin();
    }
    bool eos() override
    {
        // A row that is still held is not overwritten, so `eos` can be called repeatedly. After
        // the end, each call asks `readRow` again.
        if (!next && stream)
            next.take(readRow());
        return !next;
    }
    // `eos` fills `next`, and `detach` hands the row over to the caller.
    const void *nextRow() override { return eos() ? nullptr : next.detach(); }

protected:
    virtual void begin() = 0;
    virtual const void *readRow() = 0; // returns null at the end

    /// Returns null if the transform skipped the row.
    template <class Transform> const void *make(Transform transform)
    {
        RtlDynamicRowBuilder builder(allocator);
        size32_t size = transform(builder);
        return size ? builder.finish(size) : nullptr;
    }

    IEngineRowAllocator *const allocator;
    Owned<ISerialInputStream> stream;

private:
    OwnedRow next;
};

class BinaryRowReader : public RowReader
{
public:
    BinaryRowReader(IEngineRowAllocator *allocator, IOutputRowDeserializer *deserializer)
        : RowReader(allocator), deserializer(*deserializer)
    {
    }

private:
    void begin() override { source.setStream(stream.get()); }
    const void *readRow() override
    {
        if (source.eos())
            return nullptr;
        try {
            return make([&](ARowBuilder &out) { return deserializer.deserialize(out, source); });
        } catch (IException *e) {
            Owned<IException> caught(e);
            // Bad data with nothing left in the stream means that the input stopped within a row.
            // If bytes follow, the error is passed on as it is.
            if (e->errorCode() == errorBadData && stream->eos())
                throwError(errorIncompleteRow, "Incomplete row in pipe input");
            throw caught.detach();
        }
    }

    IOutputRowDeserializer &deserializer;
    CStreamRowSource source;
};

class CsvRowReader : public RowReader
{
public:
    CsvRowReader(IEngineRowAllocator *allocator, ICsvToRowTransformer *transformer)
        : RowReader(allocator), transformer(*transformer), parameters(*transformer->queryCsvParameters())
    {
        splitter.init(transformer->getMaxColumns(), &parameters, nullptr, nullptr, nullptr, nullptr);
    }

private:
    // Runs for each attached stream, so the header lines of each one are left out.
    void begin() override { headerLines = parameters.getHeaderLines(); }
    const void *readRow() override
    {
        // `splitLine` leaves the line in the stream: `skip` consumes it, also for header lines.
        // The transform must run before that, since the columns may point into the stream's
        // buffer.
        while (size32_t length = splitter.splitLine(stream.get(), parameters.getMaxRowSize())) {
            const void *row = nullptr;
            if (headerLines)
                --headerLines;
            else
                row = make([&](ARowBuilder &out) {
                    return transformer.transform(out, splitter.queryLengths(), splitter.queryData());
                });
            stream->skip(length);
            // A row that the transform skipped must not be returned as null, which would mean the
            // end, so the loop goes on to the next line.
            if (row)
                return row;
        }
        return nullptr;
    }

    ICsvToRowTransformer &transformer;
    ICsvParameters &parameters;
    CSVSplitter splitter;
    unsigned headerLines = 0;
};

class XmlRowReader : public RowReader, IXMLSelect
{
public:
    XmlRowReader(IEngineRowAllocator *allocator, IXmlToRowTransformer *transformer, const char *iteratorPath,
                 unsigned pipeFlags)
        : RowReader(allocator), transformer(*transformer), pipeFlags(pipeFlags)
    {
        bool hasRoot = !(pipeFlags & VPFreadnoroot);
        // Without a given path, rows are "Row" elements in a "Dataset" root, or at the top if
        // there is no root.
        path = iteratorPath ? iteratorPath : hasRoot ? "/Dataset/Row" : "Row";
        options = hasRoot ? ptr_none : ptr_noRoot; // as in files, blanks around a text are part of it
    }

private:
    void begin() override
    {
        // The new parser is made in `readRow` and not here, as `stream` is null if `attach` got
        // null.
        parse.clear();
        selected.clear();
    }
    const void *readRow() override
    {
        if (!parse)
            parse.take(createXMLParse(stream.get(), path.c_str(), *this, options, pipeFlags & VPFreadusexmlcontents));
        // `next` calls `match` before it returns true, so `selected` is the element just found.
        while (parse->next()) {
            NullDiskCallback callback;
            const void *row =
                make([&](ARowBuilder &out) { return transformer.transform(out, selected.get(), &callback); });
            if (row)
                return row;
        }
        return nullptr;
    }
    // Links the entry, which the parser would otherwise release after this call.
    void match(IColumnProvider &entry, offset_t, offset_t) override { selected.set(&entry); }

    IXmlToRowTransformer &transformer;
    const unsigned pipeFlags;
    std::string path;
    PTreeReaderOptions options;
    Owned<IXMLParse> parse;
    Linked<IColumnProvider> selected;
};

} // namespace

// CSV is tested first and wins if both flags are set. The object for the chosen format must not be
// null, as the readers dereference it; the others are not used.
IReadRowStream *createReadRowStream(IEngineRowAllocator *allocator, IOutputRowDeserializer *deserializer,
                                    IXmlToRowTransformer *xml, ICsvToRowTransformer *csv, const char *xmlIteratorPath,
                                    unsigned pipeFlags)
{
    if (pipeFlags & VPFreadcsvfrompipe)
        return new CsvRowReader(allocator, csv);
    if (pipeFlags & VPFreadxmlfrompipe)
        return new XmlRowReader(allocator, xml, xmlIteratorPath, pipeFlags);
    return new BinaryRowReader(allocator, deserializer);
}

// ---- Writing ---------------------------------------------------------------------------------------------------

namespace {

/// Collects the rows, so that the program does not have to be woken for each row.
class RowSender : public CInterfaceOf<IPipeWriteXformHelper>
{
public:
    // Drops what is left from an earlier run, so it must come before `writeHeader`, whose text
    // would be lost.
    void ready() override { text.clear(); }
    void writeHeader(IPipeProcess *) override {}
    void writeRow(const void *row, IPipeProcess *to) override
    {
        addRow(static_cast<const byte *>(row));
        // Rows of 100 bytes are sent in groups of 656, the first count that reaches 65536 bytes.
        if (text.length() >= 0x10000)
            send(to);
    }
    void writeFooter(IPipeProcess *to) override { send(to); }

protected:
    virtual void addRow(const byte *row) = 0;
    void add(size_t length, const char *more) { text.append(length, static_cast<const void *>(more)); }
    void send(IPipeProcess *to)
    {
        if (text.length())
            to->write(text.length(), text.toByteArray());
        text.clear();
    }

    MemoryBuffer text;
};

class BinaryRowSender : public RowSender
{
public:
    explicit BinaryRowSender(IOutputRowSerializer *serializer) : serializer(*serializer) {}

private:
    // `target` writes straight into `text`, so `add` is not needed.
    void addRow(const byte *row) override { serializer.serialize(target, row); }

    IOutputRowSerializer &serializer;
    CVundDemoRowSerializer target{text};
};

class CsvRowSender : public RowSender
{
public:
    explicit CsvRowSender(IHVundCsvWriteExtra *extra) : extra(*extra), parameters(*extra->queryCsvParameters())
    {
        line.init(&parameters, false);
    }
    // Only collects the header, which goes out with the first rows or the footer.
    void writeHeader(IPipeProcess *) override { addText(parameters.getHeader()); }
    void writeFooter(IPipeProcess *to) override
    {
        addText(parameters.getFooter());
        send(to);
    }

private:
    void addText(char *taken)
    {
        // Takes over the string, so that it is freed on return. Null or empty text adds no line.
        RtlText given(taken);
        if (!given || !*given)
            return;
        line.beginLine();
        line.writeHeaderLn(size32_t(strlen(given.get())), given.get());
        add(line.length(), line.text());
    }
    void addRow(const byte *row) override
    {
        line.beginLine();
        extra.writeRow(row, line);
        line.endLine();
        add(line.length(), line.text());
    }

    IHVundCsvWriteExtra &extra;
    ICsvParameters &parameters;
    CSVOutputStream line;
};

class XmlRowSender : public RowSender
{
public:
    XmlRowSender(IHVundXmlWriteExtra *extra, unsigned pipeFlags)
        : extra(*extra), hasRoot(!(pipeFlags & VPFwritenoroot)), rowPath(extra->getRowPath()),
          writer(extra->getXmlFlags())
    {
    }
    void writeHeader(IPipeProcess *) override
    {
        if (hasRoot)
            addText(extra.getHeader(), "<Dataset>\n");
    }
    void writeFooter(IPipeProcess *to) override
    {
        if (hasRoot)
            addText(extra.getFooter(), "</Dataset>\n");
        send(to);
    }

private:
    void addText(char *taken, const char *otherwise)
    {
        RtlText given(taken);
        // Null stands for the default, while an empty text is used as it is and adds nothing.
        const char *used = given ? given.get() : otherwise;
        add(strlen(used), used);
    }
    void addRow(const byte *row) override
    {
        const char *name = rowPath ? rowPath.get() : "Row";
        // Without this, the text of the earlier rows would be added again.
        writer.clear();
        writer.outputBeginNested(name, true);
        extra.writeRow(row, writer);
        writer.outputEndNested(name);
        add(writer.length(), writer.str());
    }

    IHVundXmlWriteExtra &extra;
    const bool hasRoot;
    const RtlText rowPath;
    CommonXmlWriter writer;
};

} // namespace

// As for reading, CSV wins over XML, and the object for the chosen format must not be null.
IPipeWriteXformHelper *createPipeWriteXformHelper(unsigned pipeFlags, IHVundXmlWriteExtra *xml,
                                                  IHVundCsvWriteExtra *csv, IOutputRowSerializer *serializer)
{
    if (pipeFlags & VPFwritecsvtopipe)
        return new CsvRowSender(csv);
    if (pipeFlags & VPFwritexmltopipe)
        return new XmlRowSender(xml, pipeFlags);
    return new BinaryRowSender(serializer);
}
