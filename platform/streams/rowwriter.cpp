/*
 * Serializes rows into a block in memory and writes the block to the file once it has reached 64
 * KiB. With rwGrouped, the byte after a row waits for the next putRow or flush, so flush has to be
 * called after the last row, or that byte and the rest of the block are not written.
 */
#include "platform/streams/rowwriter.h"
#include "platform/core/buffer.h"
#include "platform/core/hash.h"
#include "platform/io/stream.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/serialize.h"

namespace {

class RowWriter : public CInterfaceOf<IExtRowWriter>
{
public:
    RowWriter(IFileIOStream *out, IRowInterfaces *rows, unsigned flags)
        : out(out), rows(rows), serializer(*rows->querySerializer()), flags(flags)
    {
    }

    void putRow(const void *row) override
    {
        quirnmem::OwnedRow owned(row);
        // Rows A, B, null, C and then a flush give A 0 B 1 C 1. A null with no row before it
        // writes nothing, so empty groups leave no trace.
        if (flags & rwGrouped)
            endRow(!row);
        if (!row)
            return;
        serializer.serialize(target, static_cast<const byte *>(row));
        rowIsOpen = true;
        if (block.length() >= blockSize)
            writeBlock();
    }
    void flush(Crc32 *sum) override
    {
        // Must precede writeBlock, so that the byte is still part of this block and its checksum.
        endRow(true); // the last row ends its group
        writeBlock();
        out->flush();
        if (sum)
            *sum = crc;
    }
    // Does not count the group byte that is still due for the last row.
    offset_t position() const override { return written + block.length(); }

private:
    static constexpr unsigned blockSize = 0x10000;

    /// Writes the byte after the previous row. It is called late, because only the next entry shows whether the row
    /// ends its group.
    void endRow(bool endsGroup)
    {
        if (std::exchange(rowIsOpen, false) && (flags & rwGrouped))
            block.append(byte(endsGroup));
    }
    void writeBlock()
    {
        if (flags & rwKeepCrc)
            crc.add(block.length(), block.toByteArray());
        out->write(block.length(), block.toByteArray());
        written += block.length();
        block.clear();
    }

    Linked<IFileIOStream> out;
    Linked<IRowInterfaces> rows;
    // Belongs to `rows`, whose link keeps it valid.
    IOutputRowSerializer &serializer;
    const unsigned flags;
    MemoryBuffer block;
    CVundDemoRowSerializer target{block};
    bool rowIsOpen = false;
    offset_t written = 0;
    Crc32 crc; // the checksum of everything that was written
};

} // namespace

IExtRowWriter *createRowWriter(IFileIOStream *out, IRowInterfaces *rows, unsigned flags)
{
    return new RowWriter(out, rows, flags);
}
