/*
 * Carries replies to the threads that wait for them without leaving the process. A packer gives
 * out room for a row with getBuffer, keeps the row with putBuffer, and on flush passes the filled
 * result to the collator found by its uid. The rows lie either in one buffer or in a list of data
 * blocks, and a cursor reads them back in the order in which they were written. A cursor holds a
 * link to its result, so the bytes it reads stay valid. Each putBuffer has to follow the getBuffer
 * for the same row.
 */
#include "kzn/kznqueue/localreplies.h"

#include "kzn/kzn/errors.h"
#include "kzn/kznqueue/localcollator.h"

#include <algorithm>
#include <vector>

using quirnmem::DataBlock;
using quirnmem::IRowManager;

static constexpr unsigned lengthSize = sizeof(RecordLengthType);
static unsigned prefixSize(bool variable) { return variable ? lengthSize : 0; }

// ---- Rows in one piece ---------------------------------------------------------------------------------------------

/// Returns room after the committed rows. The row stays there until it is committed.
static void *roomFor(MemoryBuffer &rows, unsigned len, bool variable)
{
    // The capacity is ensured here so that the reserve in commit does not move the buffer: the
    // caller has already written the row by then.
    rows.ensureCapacity(size_t(len) + prefixSize(variable));
    return const_cast<byte *>(rows.toByteArray()) + rows.length() + prefixSize(variable);
}

// Makes the row part of the buffer, with its length in front. If 100 bytes are committed, a
// variable row of 10 was written at 104; now its length goes to 100 and the buffer ends at 114.
// Nothing may be appended between roomFor and commit.
static void commit(MemoryBuffer &rows, unsigned len, bool variable)
{
    void *place = rows.reserve(size_t(len) + prefixSize(variable));
    if (variable)
        memcpy(place, &len, lengthSize);
}

void *CDummyMessagePacker::getBuffer(unsigned len, bool variable) { return roomFor(data, len, variable); }
void CDummyMessagePacker::putBuffer(const void *, unsigned len, bool variable) { commit(data, len, variable); }
void CDummyMessagePacker::flushBehind(const MemoryBuffer &, unsigned) { throwInternalError(); }
void CDummyMessagePacker::sendMetaInfo(const void *, unsigned) { throwInternalError(); }

namespace {

/// Reads rows that are stored one after another.
class LocalCursor : public CInterfaceOf<IMessageUnpackCursor>
{
public:
    LocalCursor(const LocalMessageResult &result, IRowManager *rowManager) : result(&result), rowManager(rowManager) {}

    // An empty variable row at the very end leaves no bytes after its length. Without `announced`
    // that row would be lost.
    bool atEOF() const override { return !left && !announced; }
    bool isSerialized() const override { return true; }
    const RecordLengthType *getNextLength() override
    {
        if (!left)
            return nullptr;
        // Holds because the packers never split a length between two blocks.
        REQUIRE(left >= lengthSize);
        announced = true;
        return static_cast<const RecordLengthType *>(take(lengthSize));
    }
    const void *getNext(int length) override
    {
        if (atEOF())
            return nullptr;
        announced = false;
        REQUIRE(length >= 0);
        // A row can be handed out in place only if it lies in one piece. An empty row is always
        // allocated, since there are no bytes to link.
        if (length && unsigned(length) <= left && rowsCanStay())
            return takeLinked(unsigned(length));
        REQUIRE(rowManager);
        void *row = rowManager->allocate(size_t(length), 0);
        // Releases the new row if the data ends too early and the check in the loop throws.
        quirnmem::OwnedRow copy(row);
        for (unsigned copied = 0; copied < unsigned(length);) {
            REQUIRE(left);
            unsigned piece = std::min(unsigned(length) - copied, left);
            memcpy(static_cast<byte *>(row) + copied, take(piece), piece);
            copied += piece;
        }
        return copy.detach();
    }

protected:
    virtual bool rowsCanStay() const = 0;
    virtual void nextPiece() {}

    const byte *current = nullptr;
    unsigned left = 0; // bytes of the piece; 0: there is no further piece

private:
    // Moves on to the next piece as soon as this one is used up, so that `left` is 0 only at the
    // end of the data. The returned bytes stay valid, because the result keeps its earlier pieces.
    const void *take(unsigned length)
    {
        const byte *place = current;
        current += length;
        left -= length;
        if (!left)
            nextPiece();
        return place;
    }
    const void *takeLinked(unsigned length)
    {
        // This must come before take, which moves `current` past the row. The link is the caller's
        // and keeps the row's memory after the result is gone.
        quirnmem::linkRow(current);
        return take(length);
    }

    const Linked<const LocalMessageResult> result;
    const Linked<IRowManager> rowManager;
    bool announced = false; // the next row's length was read, so there is a row, even if it is empty
};

class BufferCursor final : public LocalCursor
{
public:
    BufferCursor(const LocalMessageResult &result, const MemoryBuffer &rows, IRowManager *rowManager)
        : LocalCursor(result, rowManager)
    {
        current = rows.toByteArray();
        left = rows.length();
    }

private:
    // These rows lie in an ordinary buffer and not in row memory, so they cannot be linked one by
    // one and are copied.
    bool rowsCanStay() const override { return false; }
};

class BufferResult final : public LocalMessageResult
{
public:
    using LocalMessageResult::LocalMessageResult;
    IMessageUnpackCursor *getCursor(IRowManager *rowManager) const override
    {
        return new BufferCursor(*this, data, rowManager);
    }
    unsigned rowBytes() const override { return data.length(); }

    MemoryBuffer data;
};

// ---- Rows in data blocks -------------------------------------------------------------------------------------------

/// Each block begins with the u16 number of row bytes that follow. A row that fits into one block is not split, and a
/// length never is.
using DataBlocks = std::vector<DataBlock *>;
constexpr unsigned blockHead = sizeof(uint16_t);
unsigned blockCapacity() { return DataBlock::dataSize() - blockHead; }

class BlockCursor final : public LocalCursor
{
public:
    BlockCursor(const LocalMessageResult &result, const DataBlocks &blocks, IRowManager *rowManager)
        : LocalCursor(result, rowManager), blocks(blocks)
    {
        // The base class cannot do this in its constructor, where the override is not active yet.
        // Without blocks, `left` stays 0 and the cursor is at its end at once.
        nextPiece();
    }

private:
    /// While memory is short, blocks are only for replies that arrive.
    bool rowsCanStay() const override { return !quirnmem::isRowMemoryShort(); }
    void nextPiece() override
    {
        // Leaves `left` at 0, which ends the reading. A block without rows would end it too, but
        // only the last block can be empty: the packer adds another one only after bytes have gone
        // into the current one.
        if (nextBlock == blocks.size())
            return;
        const byte *data = blocks[nextBlock++]->data();
        uint16_t length;
        memcpy(&length, data, sizeof(length));
        left = length;
        current = data + blockHead;
    }

    const DataBlocks &blocks; // the result's
    size_t nextBlock = 0;
};

class BlockResult final : public LocalMessageResult
{
public:
    using LocalMessageResult::LocalMessageResult;
    ~BlockResult() override
    {
        // Gives up only the result's own links. Rows that a cursor has handed out in place have
        // their own.
        for (DataBlock *block : blocks)
            block->Release();
    }
    IMessageUnpackCursor *getCursor(IRowManager *rowManager) const override
    {
        return new BlockCursor(*this, blocks, rowManager);
    }
    unsigned rowBytes() const override { return totalDataLen; }
    bool attachTo(IRowManager *rowManager) override
    {
        // Stops at the first block that is refused. The blocks before it stay attached.
        return std::all_of(blocks.begin(), blocks.end(),
                           [&](DataBlock *block) { return block->attachToRowMgr(rowManager); });
    }

    DataBlocks blocks;
    unsigned totalDataLen = 0;
};

// ---- Streams -------------------------------------------------------------------------------------------------------

/// Fills a result, and hands it over at the end.
template <class Result> class LocalPacker : public CInterfaceOf<IMessagePacker>
{
public:
    LocalPacker(QuirnLocalReceiveManager &receivers, const QuirnPacketHeader &header, bool outOfBand)
        : result(new Result(header)), receivers(&receivers), outOfBand(outOfBand)
    {
    }
    void sendMetaInfo(const void *buf, unsigned len) override { result->meta.append(len, buf); }
    unsigned size() const override { return result->rowBytes(); }
    // Gives the result away, so the packer has none afterwards: no rows, metadata or size() after
    // this.
    void flush() override { deliver(result.detach()); }
    void flushBehind(const MemoryBuffer &first, unsigned headerLength) override
    {
        // `first` is a complete reply, with its header in front of the rows. It becomes a separate
        // result under its own header and is delivered before the packer's own rows.
        Owned<BufferResult> other(new BufferResult(*reinterpret_cast<const QuirnPacketHeader *>(first.toByteArray())));
        other->data.append(first.length() - headerLength, first.toByteArray() + headerLength);
        deliver(other.detach());
        flush();
    }

protected:
    Owned<Result> result;

private:
    void deliver(LocalMessageResult *taken)
    {
        Owned<LocalMessageResult> reply(taken);
        // If nobody waits for this uid any more, `reply` still owns the result and releases it
        // here.
        if (Owned<CLocalMessageCollator> collator{receivers->lookupCollator(reply->header.uid)})
            collator->enqueueMessage(outOfBand, reply.detach());
    }

    const Linked<QuirnLocalReceiveManager> receivers;
    const bool outOfBand;
};

class LocalMessagePacker final : public LocalPacker<BufferResult>
{
public:
    using LocalPacker::LocalPacker;
    void *getBuffer(unsigned len, bool variable) override { return roomFor(result->data, len, variable); }
    void putBuffer(const void *, unsigned len, bool variable) override { commit(result->data, len, variable); }
};

class LocalBlockedMessagePacker final : public LocalPacker<BlockResult>
{
public:
    using LocalPacker::LocalPacker;

    // Chooses where the row is written, and putBuffer relies on that choice. With 20 bytes left in
    // the block, a variable row of 17 needs 21 and starts a new block; the 20 bytes stay unused. A
    // row longer than a whole block is first gathered in tempBuffer.
    void *getBuffer(unsigned len, bool variable) override
    {
        // In 64 bits, because a length close to the u32 limit would wrap around when the prefix is
        // added.
        const uint64_t needed = uint64_t(len) + prefixSize(variable);
        packed = needed <= blockCapacity();
        if (!packed) {
            tempBuffer.clear();
            return roomFor(tempBuffer, len, variable);
        }
        if (!position || needed > bufferRemaining)
            addBlock();
        return position + prefixSize(variable);
    }

    void putBuffer(const void *buf, unsigned len, bool variable) override
    {
        const unsigned prefix = prefixSize(variable);
        // `buf` has to be the pointer that getBuffer returned: the room for the length is directly
        // in front of it.
        byte *start = static_cast<byte *>(const_cast<void *>(buf)) - prefix;
        if (variable)
            memcpy(start, &len, lengthSize);
        if (packed)
            advance(len + prefix);
        else
            spread(start, uint64_t(len) + prefix, prefix);
        // Counts the lengths in front of the rows, but not the heads of the blocks.
        result->totalDataLen += len + prefix;
    }

private:
    /// Writes a row that is longer than a block: it continues in the next blocks.
    void spread(const byte *row, uint64_t length, unsigned prefix)
    {
        // Keeps the length in one block, as getNextLength needs it. With 3 bytes left, a variable
        // row starts in a new block; a row of fixed size would still use those 3 bytes.
        if (bufferRemaining < std::max(prefix, 1u))
            addBlock();
        while (length) {
            if (!bufferRemaining)
                addBlock();
            const unsigned piece = unsigned(std::min<uint64_t>(length, bufferRemaining));
            memcpy(position, row, piece);
            advance(piece);
            row += piece;
            length -= piece;
        }
    }

    void advance(unsigned length)
    {
        position += length;
        bufferRemaining -= length;
        // The count in the block's head is renewed after each write, so it always covers exactly
        // the bytes written so far.
        const uint16_t used = uint16_t(blockCapacity() - bufferRemaining);
        memcpy(result->blocks.back()->data(), &used, sizeof(used));
    }

    void addBlock()
    {
        // Makes room in the list first. If push_back had to allocate and failed, nobody would
        // release the new block.
        result->blocks.reserve(result->blocks.size() + 1);
        DataBlock *block = bufferManager->allocate();
        result->blocks.push_back(block);
        // Until a row is committed, the block has to read as empty.
        memset(block->data(), 0, blockHead);
        position = block->data() + blockHead;
        bufferRemaining = blockCapacity();
    }

    bool packed = true;      // the row being written is in the last block
    MemoryBuffer tempBuffer; // the row being written, if it is not `packed`
    byte *position = nullptr;
    unsigned bufferRemaining = 0;
};

} // namespace

IMessagePacker *createLocalMessagePacker(QuirnLocalReceiveManager &receivers, const QuirnPacketHeader &header,
                                         bool outOfBand, bool blocked)
{
    if (blocked)
        return new LocalBlockedMessagePacker(receivers, header, outOfBand);
    return new LocalMessagePacker(receivers, header, outOfBand);
}
