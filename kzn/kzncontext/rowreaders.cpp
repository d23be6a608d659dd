/*
 * Turns stored datasets into rows, either by deserialising raw bytes or by transforming the
 * elements of a tree. Both kinds of reader share a base that collects a whole rowset by calling
 * nextRow until the data ends. The raw reader works through one block at a time; its streamed form
 * asks a client for another block whenever the current one is used up. The functions at the end
 * bring the data into the form that a reader takes, so a workunit result becomes a single raw
 * block.
 */
#include "kzn/kzncontext/rowreaders.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "platform/core/caught.h"
#include "platform/formats/rawtransform.h"
#include "platform/formats/treecolumns.h"
#include "platform/io/stream.h"
#include "platform/observe/contextlogger.h"
#include "platform/observe/repeated.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/diskcallback.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/serialize.h"
#include "platform/tree/tree.h"
#include "platform/web/safesocket.h"
#include "platform/workunit/workunit.h"

namespace {
class WorkUnitRowReaderBase : public CInterfaceOf<IWorkUnitRowReader>
{
public:
    WorkUnitRowReaderBase(IEngineRowAllocator *rowAllocator, bool isGrouped)
        : rowAllocator(rowAllocator), isGrouped(isGrouped)
    {
    }

    // Ungrouped data ends at the first null. In grouped data, a null after a row closes the group
    // and is kept, and a null without an open group ends the data. So A, B, null, C, null, null
    // gives five entries, of which the last is the null after C.
    void getResultRowset(size32_t &count, const byte **&rowset) override
    {
        RtlLinkedDatasetBuilder rows(rowAllocator.get());
        for (bool groupIsOpen = false;;) {
            const void *row = nextRow();
            if (!row && !(isGrouped && groupIsOpen))
                break;
            rows.append(row);
            groupIsOpen = row != nullptr;
        }
        count = rows.count();
        rowset = rows.linkRows();
    }

protected:
    const Linked<IEngineRowAllocator> rowAllocator;
    const bool isGrouped;
};

/// Reads serialised rows that come in blocks. Each block holds whole rows. In grouped data, each row is followed by a
/// byte that shows whether its group ends there.
class RawDataReader : public WorkUnitRowReaderBase
{
public:
    RawDataReader(ICodeContext *ctx, IEngineRowAllocator *rowAllocator, bool isGrouped, MemoryBuffer &&firstBlock = {})
        : WorkUnitRowReaderBase(rowAllocator, isGrouped), block(std::move(firstBlock)),
          bufferStream(createBufferSerialStream(block)), rowSource(bufferStream.get()),
          rowDeserializer(rowAllocator->createDiskDeserializer(ctx))
    {
    }

    const void *nextRow() override
    {
        // Blocks hold whole rows, so a new one is needed only between rows. If the last row ended
        // a group and no block follows, the null for the end of the data closes that group, and
        // the next call returns the null that ends the rowset.
        if (!eof && !block.remaining()) {
            block = MemoryBuffer();
            eof = !nextBlock(block);
        }
        if (eof)
            return nullptr;
        // The byte after the previous row ended its group. This null has to come before the next
        // row, even if that row is in a new block.
        if (eogPending) {
            eogPending = false;
            return nullptr;
        }
        // Deserialising moves the read position of the block, so comparing it afterwards shows
        // whether the row took any bytes.
        const unsigned before = block.position();
        RtlDynamicRowBuilder builder(rowAllocator.get());
        size32_t size = rowDeserializer->deserialize(builder, rowSource);
        quirnmem::OwnedRow row(builder.finish(size)); // from now on, releasing the row also releases its children
        if (isGrouped)
            rowSource.read(sizeof(eogPending), &eogPending);
        // A row that takes no bytes would leave the block as full as before, and getResultRowset
        // would collect rows without end. In grouped data, the byte after the row already moves
        // the position.
        if (block.position() == before)
            throwError(errorBadData, "Rows without fields cannot have data");
        return row.detach();
    }

protected:
    /// Fills the empty block, whose read position may be after a head. Returns false if there are no more blocks.
    virtual bool nextBlock(MemoryBuffer &) { return false; }

private:
    // Has to be declared before the stream and the row source, which are built on it in this order
    // and destroyed in the reverse order. A refill changes this same object, so the stream stays
    // attached to it.
    MemoryBuffer block;
    const Owned<ISerialInputStream> bufferStream;
    CStreamRowSource rowSource;
    const Owned<IOutputRowDeserializer> rowDeserializer;
    bool eof = false;
    byte eogPending = 0;
};

class StreamedRawDataReader : public RawDataReader
{
public:
    StreamedRawDataReader(ICodeContext *ctx, IEngineRowAllocator *rowAllocator, bool isGrouped,
                          const IQuirnContextLogger &logctx, SafeSocket *client, const char *id,
                          std::function<void(std::string_view)> check)
        : RawDataReader(ctx, rowAllocator, isGrouped), logctx(logctx), client(client), id(id), check(std::move(check))
    {
    }

private:
    // Logs the failure here, where the context logger is known, and then throws a new exception
    // with the same code and text.
    bool nextBlock(MemoryBuffer &block) override
    {
        try {
            return askClient(block);
        } catch (...) {
            const Owned<IException> failure(takeCaught());
            logctx.logOperatorException(failure.get(), nullptr, 0, "Exception caught in RawDataReader::nextBlock");
            throwError(MSGAUD_programmer, failure->errorCode(), messageOf(*failure).c_str());
        }
    }
    bool askClient(MemoryBuffer &block)
    {
        // The offset tells the client where to go on. After pieces with 1000 and 500 bytes of
        // data, the next request asks from 1500.
        if (!client->askClient(id.get(), offset, readTimeout * 1000, room, block))
            return false;
        const char *answeredId;
        block.skip(sizeof(char) + sizeof(offset)); // kind and offset
        // The id is read just to move past it. What remains of the block from here on is data,
        // which the offset, the check and the deserialiser rely on.
        block.read(answeredId);
        offset += block.remaining();
        // The check comes before any row of the piece is built. If it throws, the piece is not
        // read.
        check({static_cast<const char *>(block.current()), block.remaining()});
        // A reply that has a head but no data ends the stream, just like a refused request.
        return block.remaining() != 0;
    }

    const IQuirnContextLogger &logctx;
    SafeSocket *const client;
    const StringAttr id;
    const std::function<void(std::string_view)> check;
    uint64_t offset = 0;            // bytes of data received
    MemoryRoom room{requestMemory}; // of the longest block
};

class InlineXmlDataReader : public WorkUnitRowReaderBase
{
public:
    // Messages name the dataset. The row name "Row" says nothing about it, so in that case the
    // name of the enclosing element is used.
    InlineXmlDataReader(IEngineRowAllocator *rowAllocator, const IPropertyTree *xml, const char *rowName,
                        IXmlToRowTransformer *transformer)
        : WorkUnitRowReaderBase(rowAllocator, false), rows(createTreeRows(*xml, rowName)), rowTransformer(transformer),
          datasetName(strcmp(rowName, "Row") == 0 ? xml->queryName() : rowName)
    {
    }

    const void *nextRow() override
    {
        try {
            return readRow();
        } catch (IException *e) {
            Owned<IException> failure(e);
            // Only bad text gets the dataset's name and a new code, which includes the complaints
            // of tellUnknownField. Other failures go on unchanged, with their reference handed
            // over.
            if (e->errorCode() != errorBadText)
                throw failure.detach();
            throwErrorf(MSGAUD_user, errorDataValue, "%s: %s", datasetName.get(), messageOf(*e).c_str());
        }
    }

private:
    const void *readRow()
    {
        while (IColumnProvider *columns = rows->queryNext()) {
            ++numRows;
            NullDiskCallback callback;
            RtlDynamicRowBuilder builder(rowAllocator.get());
            const size32_t size = rowTransformer->transform(builder, columns, &callback);
            // A row for which the transform returns 0 is skipped, but it still counts in numRows.
            if (size)
                return builder.finish(size);
        }
        // This waits until the rows have run out, because the number of rows decides between
        // refusing and logging.
        tellUnknownField(rows->findUnknown());
        return nullptr;
    }
    /// Refuses a name that is probably misspelt, and several rows without any field that the query reads. A single row
    /// may just leave out its empty values.
    void tellUnknownField(const UnknownField &unknown) const
    {
        if (unknown.name.empty())
            return;
        StringBuffer text;
        text.appendFormat("the query knows no field of these rows, such as \"%.100s\"", unknown.name.c_str());
        if (!unknown.meant.empty())
            throwErrorf(MSGAUD_user, errorBadText, "%s; did you mean \"%s\"?", text.text(), unknown.meant.c_str());
        if (numRows > 1)
            throwErrorf(MSGAUD_user, errorBadText, "%s. Check the spelling", text.text());
        // The key joins the dataset's name and the text, so a message about one dataset does not
        // hold back the same message about another.
        if (isDueAgain((datasetName.get() + std::string(text.text())).c_str()))
            DBGLOG("%s: %s", datasetName.get(), text.text());
    }

    const Owned<ITreeRows> rows;
    const Linked<IXmlToRowTransformer> rowTransformer;
    const StringAttr datasetName;
    unsigned numRows = 0; // read so far
};
} // namespace

IWorkUnitRowReader *createInlineXmlReader(IEngineRowAllocator *rowAllocator, const IPropertyTree *element,
                                          const char *rowName, IXmlToRowTransformer *transformer)
{
    return new InlineXmlDataReader(rowAllocator, element, rowName, transformer);
}

IWorkUnitRowReader *createInlineRawReader(ICodeContext *ctx, IEngineRowAllocator *rowAllocator, bool isGrouped,
                                          const IPropertyTree *element)
{
    // The whole element becomes the first block. The base class has no further blocks, so the data
    // ends with it.
    MemoryBuffer rows;
    element->readBinary(nullptr, rows);
    return new RawDataReader(ctx, rowAllocator, isGrouped, std::move(rows));
}

IWorkUnitRowReader *createWorkUnitResultReader(ICodeContext *ctx, IEngineRowAllocator *rowAllocator, bool isGrouped,
                                               IWorkUnitResult *result, IXmlToRowTransformer *transformer)
{
    Owned<CXmlToRawTransformer> xmlToRaw;
    if (transformer)
        xmlToRaw.take(new CXmlToRawTransformer(*transformer, ptr_ignoreWhiteSpace));
    unsigned length;
    void *data;
    Variable2IDataVal value(&length, &data);
    // Fills length and data through the value object. The buffer then takes them over, and the
    // reader gets the buffer by move.
    result->getRaw(value, xmlToRaw.get());
    MemoryBuffer rows;
    rows.takeOver(length, data);
    return new RawDataReader(ctx, rowAllocator, isGrouped, std::move(rows));
}

IWorkUnitRowReader *createStreamedRawReader(ICodeContext *ctx, IEngineRowAllocator *rowAllocator, bool isGrouped,
                                            const IQuirnContextLogger &logctx, SafeSocket *client, const char *id,
                                            std::function<void(std::string_view)> check)
{
    return new StreamedRawDataReader(ctx, rowAllocator, isGrouped, logctx, client, id, std::move(check));
}
