// Compressed files have these parts:
//
//   head    64 bytes; its last field is `end`, where the last complete version of the file ends (0: there is none)
//   blocks  each is packed separately
//   index   for each block: offset, stored length, unpacked length, CRC-32 of the unpacked bytes (0: not stored)
//   tail    offset of the index, unpacked size, number of blocks, CRC-32 of index and tail; it ends at `end`
//
// `end` is written last, after everything before it is on the disk. When a file is extended, the new data is written
// after `end`. So readers have the earlier version until the new one is complete, even after a crash.
#include "platform/core/hash.h"
#include "platform/io/compress.h"
#include "platform/io/localfile.h"
#include "platform/io/packing.h"
#include "platform/threads/lock.h"
#include <algorithm>
#include <memory>
#include <vector>

namespace {

constexpr int errorNotCompressed = 3020, errorDecryption = 3022;
constexpr size32_t defaultBlockSize = 0x10000;
// These must match what writeIndex() appends: 8 + 4 + 4 + 4 bytes for a block, and 8 + 8 + 4 + 4
// for the tail.
constexpr size32_t indexEntrySize = 20, tailSize = 24;

enum FileFlags : uint32_t
{
    FFkeepsCRC = 1,
    // The blocks were packed by the caller's compressor, so reading needs a matching expander.
    FFownCompressor = 2
};

// Goes to the disk exactly as it lies in memory, so the order and size of the fields are part of
// the file format.
struct Head
{
    char mark[4] = {'Q', 'C', 'F', '1'};
    uint16_t version = 1;
    uint16_t method = 0;
    uint32_t recordSize = 0;
    uint32_t blockSize = 0;
    uint32_t flags = 0;
    uint32_t reserved = 0;
    byte fileId[16]{};
    byte unused[16]{};
    uint64_t end = 0;
};
static_assert(sizeof(Head) == 64);

struct BlockEntry
{
    offset_t filePos;
    // The sum of the unpacked lengths of all earlier blocks. It is not stored in the index, and
    // load() computes it again.
    offset_t plainPos;
    uint32_t stored;
    uint32_t plain;
    uint32_t crc;
};

// Identifies the place of an encrypted block. A block can be decrypted only at its own place in its own file.
struct BlockPlace
{
    byte fileId[16];
    // Counts from 0 and goes on when a file is extended, so earlier blocks keep their places.
    uint64_t number;
};

uint32_t crcOf(size_t length, const void *data)
{
    Crc32 crc;
    crc.add(length, data);
    return crc.value();
}

// The head and the index of a complete file.
struct Contents
{
    Head head;
    std::vector<BlockEntry> blocks;
    offset_t plainSize = 0;

    // Follows the file from the head to the tail and from there to the index. Bytes after `end`
    // are ignored, since they can be left from an extension that was not completed. What read()
    // and expandBlock() rely on later is checked here, and any mismatch throws.
    void load(IFileIO &file, const char *name)
    {
        const offset_t fileSize = file.size();
        if (file.read(0, sizeof(head), &head) != sizeof(head) ||
            memcmp(head.mark, Head().mark, sizeof(head.mark)) != 0 || head.version != 1)
            fail(name, "it has a different format");
        if (head.end == 0)
            fail(name, "it was never completed");
        // The lower limit also keeps `tailPos` from falling into the head or below 0.
        if (head.end > fileSize || head.end < sizeof(head) + tailSize)
            fail(name, "it is cut off");

        MemoryBuffer tail;
        offset_t tailPos = head.end - tailSize, indexPos;
        uint32_t count, crc;
        readAll(file, tailPos, tailSize, tail, name);
        tail.read(indexPos).read(plainSize).read(count).read(crc);
        // The order matters: `indexPos` must not exceed `tailPos` before the two are subtracted.
        // The product is computed in 64 bits, because a damaged count could overflow 32. The last
        // test is needed because a single read takes a 32-bit length.
        if (indexPos < sizeof(head) || indexPos > tailPos || tailPos - indexPos != uint64_t(count) * indexEntrySize ||
            tailPos - indexPos > UINT32_MAX)
            fail(name, "its index is damaged");
        MemoryBuffer index;
        readAll(file, indexPos, size32_t(tailPos - indexPos), index, name);
        Crc32 check;
        check.add(index.length(), index.toByteArray());
        // The tail counts without its last field, which is the CRC itself.
        check.add(tailSize - sizeof(crc), tail.toByteArray());
        if (check.value() != crc)
            fail(name, "its index is damaged");

        offset_t plainPos = 0;
        blocks.reserve(count);
        while (index.remaining()) {
            BlockEntry block;
            index.read(block.filePos).read(block.stored).read(block.plain).read(block.crc);
            block.plainPos = plainPos;
            // The room is tested by subtraction, because adding the stored length to a damaged
            // position could overflow. The plausibility test limits the memory that expandBlock()
            // will reserve for the block.
            if (block.filePos < sizeof(head) || block.filePos > indexPos || indexPos - block.filePos < block.stored ||
                !block.plain || !isPlausibleLength(block.plain, block.stored))
                fail(name, "its index is damaged");
            plainPos += block.plain;
            blocks.push_back(block);
        }
        // Reading relies on this: each position below `plainSize` must lie in some block.
        if (plainPos != plainSize)
            fail(name, "its index is damaged");
    }
    // Without this test, encrypted blocks would go to LZ4 and be reported as damage, which would
    // hide that an expander is missing.
    void checkCompressor(bool given, const char *name) const
    {
        if (given != bool(head.flags & FFownCompressor))
            throwErrorf(errorDecryption, given ? "File is not encrypted: %s" : "File is encrypted: %s", name);
    }
    // Writer and reader both get the place from here, because encrypting and decrypting need the
    // same bytes.
    BlockPlace placeOf(uint64_t number) const
    {
        BlockPlace place{{}, number};
        memcpy(place.fileId, head.fileId, sizeof(place.fileId));
        return place;
    }
    [[noreturn]] static void fail(const char *name, const char *reason)
    {
        throwErrorf(errorNotCompressed, "Not a compressed file: %s (%s)", name, reason);
    }

private:
    static void readAll(IFileIO &file, offset_t pos, size32_t len, MemoryBuffer &out, const char *name)
    {
        if (file.read(pos, len, out.reserve(len)) != len)
            fail(name, "it is cut off");
    }
};

// Call start() for an empty file or goOn() for an existing one before the first write. Bytes
// collect in `block`, are packed into `pending`, and go from there to the file. Without a
// successful close(), a new file stays invalid and an extended one keeps its earlier version.
// There is no lock, so threads must not share a writer.
class CompressedFileWriter final : public CInterfaceOf<IFileIO>
{
public:
    CompressedFileWriter(IFileIO *taken, const char *name, ICompressor *compressor)
        : file(taken), name(name), compressor(compressor)
    {
    }

    void start(size32_t recordSize, bool keepCRC, unsigned method, size32_t blockSize)
    {
        Head &head = contents.head;
        blockSize = blockSize ? blockSize : defaultBlockSize;
        // Rounds down to whole records, so that none is split between blocks. With records of 100
        // bytes, 65536 becomes 655 * 100 = 65500. A record larger than the block size gets a block
        // of its own.
        if (recordSize)
            blockSize = std::max(blockSize / recordSize, 1u) * recordSize;
        head.method = uint16_t(method);
        head.recordSize = recordSize;
        head.blockSize = blockSize;
        // An encrypted block has an authentication tag, which proves more than a CRC. A CRC would also reveal something
        // about the content.
        head.flags = compressor ? uint32_t(FFownCompressor) : keepCRC ? uint32_t(FFkeepsCRC) : 0;
        secureRandom(sizeof(head.fileId), head.fileId);
        // `end` is still 0 here, so load() refuses the file until close() writes the head again.
        file->write(0, sizeof(head), &head);
        filePos = sizeof(head);
    }
    // The settings of the existing head go on to apply. The earlier blocks stay in `contents`, so
    // the next index lists old and new ones together. The old index remains in the file, because
    // the earlier version needs it until close() is done.
    void goOn()
    {
        contents.load(*file, name.get());
        contents.checkCompressor(bool(compressor), name.get());
        // With a block size of 0, write() would take pieces of 0 bytes and never end.
        if (!contents.head.blockSize)
            Contents::fail(name.get(), "its header is damaged");
        filePos = contents.head.end;
    }
    // At 0, each block is written as soon as it is packed. The limit of 16 MiB bounds the memory
    // for waiting blocks.
    void setBufferSize(size32_t size) { bufferSize = size == NotFound ? 0 : std::min<size32_t>(size, 0x1000000); }

    size32_t read(offset_t, size32_t, void *) override { throwUnexpectedCall("CompressedFileWriter::read"); }
    // Includes the bytes that are not packed yet, since write() expects the next position to be
    // exactly this.
    offset_t size() override { return contents.plainSize + block.length(); }
    size32_t write(offset_t pos, size32_t len, const void *data) override
    {
        if (finished || pos != size())
            throwErrorf(ESPIPE, "A compressed file can only be written from start to end: %s", name.get());
        auto *from = static_cast<const byte *>(data);
        for (size32_t left = len; left;) {
            // Fills the current block first. If 65000 of 65536 bytes are there, a write of 1000
            // bytes ends the block with 536 of them and starts the next with 464.
            size32_t piece = std::min(left, contents.head.blockSize - block.length());
            block.append(piece, from);
            from += piece;
            left -= piece;
            if (block.length() == contents.head.blockSize)
                endBlock();
        }
        return len;
    }
    offset_t appendFile(IFile *from, offset_t pos, offset_t len) override
    {
        return appendByCopy(*this, from, pos, len);
    }
    void setSize(offset_t newSize) override
    {
        if (newSize != size())
            throwUnexpectedCall("CompressedFileWriter::setSize");
    }
    // Does not cover the bytes that still wait in `block` and `pending`. They reach the file at
    // the latest in close().
    void flush() override { file->flush(); }
    void close() override
    {
        if (finished)
            return;
        // Set before anything can throw, so a failed close is not repeated, and later writes are
        // refused.
        finished = true;
        // Throwing here leaves the head on the disk alone, so its `end` still points to the
        // earlier version, or is 0.
        if (failed)
            throwErrorf(EIO, "File is incomplete because an earlier write failed: %s", name.get());
        endBlock();
        writeIndex();
        file->flush();
        // writeIndex() has emptied `pending`, so `filePos` is now just behind the tail.
        contents.head.end = filePos;
        file->write(0, sizeof(Head), &contents.head);
        file->flush();
        file->close();
    }
    uint64_t getStatistic(StatisticKind kind) override { return file->getStatistic(kind); }

private:
    void endBlock()
    {
        // Happens on closing if the data ended exactly at a block's end, or if there was none.
        // load() refuses index entries for empty blocks.
        if (!block.length())
            return;
        failed = true; // reset at the end if everything succeeds
        const unsigned before = pending.length(), plain = block.length();
        if (compressor) {
            BlockPlace place = contents.placeOf(contents.blocks.size());
            compressor->compress(pending, plain, block.toByteArray(), sizeof(place), &place);
        } else if (contents.head.method == COMPRESS_METHOD_NONE) {
            pending.append(plain, block.toByteArray());
        } else {
            packBytes(pending, plain, block.toByteArray());
        }
        // Computed from the unpacked bytes, so that the reader's check covers the unpacking too.
        uint32_t crc = contents.head.flags & FFkeepsCRC ? crcOf(plain, block.toByteArray()) : 0;
        // The block is not in the file yet. As `pending` will be written at `filePos` in one
        // piece, its position is known already: with `filePos` 64 and 500 bytes waiting, it is
        // 564.
        contents.blocks.push_back({filePos + before, contents.plainSize, pending.length() - before, plain, crc});
        contents.plainSize += plain;
        block.clear();
        if (pending.length() > bufferSize)
            writePending();
        failed = false;
    }
    void writePending()
    {
        file->write(filePos, pending.length(), pending.toByteArray());
        filePos += pending.length();
        pending.clear();
    }
    void writeIndex()
    {
        // `pending` must be empty before the index goes into it. Otherwise `indexPos` would be the
        // position of waiting blocks, and the CRC below would include them.
        writePending();
        const offset_t indexPos = filePos;
        for (const BlockEntry &entry : contents.blocks)
            pending.append(entry.filePos).append(entry.stored).append(entry.plain).append(entry.crc);
        pending.append(indexPos).append(contents.plainSize).append(uint32_t(contents.blocks.size()));
        pending.append(crcOf(pending.length(), pending.toByteArray()));
        writePending();
    }

    Owned<IFileIO> file;
    StringAttr name;
    Linked<ICompressor> compressor;
    Contents contents;
    MemoryBuffer block;   // the unpacked bytes of the current block
    MemoryBuffer pending; // packed blocks that will be written at `filePos`
    size32_t bufferSize = 0;
    offset_t filePos = 0;
    bool failed = false, finished = false;
};

// `contents` does not change after the constructor, so threads use it without a lock. Only the
// recent blocks need one.
class CompressedFileReader final : public CInterfaceOf<IFileIO>
{
public:
    CompressedFileReader(IFileIO *taken, const char *name, IExpander *expander)
        : file(taken), name(name), expander(expander)
    {
        contents.load(*file, name);
        contents.checkCompressor(bool(expander), name);
    }

    size32_t read(offset_t pos, size32_t len, void *data) override
    {
        size32_t done = 0;
        while (done < len && pos + done < contents.plainSize) {
            // Finds the first block that starts after the position, so the one before it has the
            // data. It exists, because the first block starts at 0. With blocks at 0, 65536 and
            // 131072, position 70000 finds the third, so the second is used from its byte 4464.
            auto next = std::upper_bound(contents.blocks.begin(), contents.blocks.end(), pos + done,
                                         [](offset_t at, const BlockEntry &entry) { return at < entry.plainPos; });
            const BlockEntry &entry = next[-1];
            // This reference keeps the bytes alive while they are copied, even if another thread
            // replaces the block in `recent`.
            std::shared_ptr<const MemoryBuffer> plain = getBlock(unsigned(&entry - contents.blocks.data()));
            size32_t from = size32_t(pos + done - entry.plainPos), piece = std::min(len - done, entry.plain - from);
            memcpy(static_cast<byte *>(data) + done, plain->toByteArray() + from, piece);
            done += piece;
        }
        return done;
    }
    offset_t size() override { return contents.plainSize; }
    size32_t write(offset_t, size32_t, const void *) override { throwUnexpectedCall("CompressedFileReader::write"); }
    offset_t appendFile(IFile *, offset_t, offset_t) override
    {
        throwUnexpectedCall("CompressedFileReader::appendFile");
    }
    void setSize(offset_t) override { throwUnexpectedCall("CompressedFileReader::setSize"); }
    void flush() override {}
    void close() override { file->close(); }
    uint64_t getStatistic(StatisticKind kind) override { return file->getStatistic(kind); }

private:
    // A block that was read recently. With these, each of several threads that read forward unpacks each block only
    // once.
    struct Recent
    {
        unsigned number = NotFound;
        // 0 means not used yet. Such entries have the lowest value, so they are filled before a
        // block is replaced.
        uint64_t lastUse = 0;
        std::shared_ptr<const MemoryBuffer> plain;
    };

    std::shared_ptr<const MemoryBuffer> getBlock(unsigned number)
    {
        {
            LockScope block(crit);
            for (Recent &entry : recent)
                if (entry.number == number) {
                    entry.lastUse = ++uses;
                    return entry.plain;
                }
        }
        // Runs without the lock, so that other threads need not wait for the disk and the
        // unpacking. Two threads that miss the same block at the same time may therefore both
        // unpack it.
        std::shared_ptr<const MemoryBuffer> plain = expandBlock(number);
        LockScope block(crit);
        Recent &oldest = *std::min_element(std::begin(recent), std::end(recent),
                                           [](const Recent &a, const Recent &b) { return a.lastUse < b.lastUse; });
        oldest = {number, ++uses, plain};
        return plain;
    }
    std::shared_ptr<const MemoryBuffer> expandBlock(unsigned number) const
    {
        const BlockEntry &entry = contents.blocks[number];
        MemoryBuffer stored;
        if (file->read(entry.filePos, entry.stored, stored.reserve(entry.stored)) != entry.stored)
            failDamaged(entry);
        auto plain = std::make_shared<MemoryBuffer>();
        if (expander) {
            BlockPlace place = contents.placeOf(number);
            expander->expand(*plain, entry.plain, entry.stored, stored.toByteArray(), sizeof(place), &place);
        } else {
            unpackBytes(*plain, entry.plain, entry.stored, stored.toByteArray());
        }
        // Damaged bytes can still unpack to the right length. In a file that keeps CRCs, the
        // second test finds that.
        if (plain->length() != entry.plain ||
            ((contents.head.flags & FFkeepsCRC) && crcOf(plain->length(), plain->toByteArray()) != entry.crc))
            failDamaged(entry);
        return plain;
    }
    [[noreturn]] void failDamaged(const BlockEntry &entry) const
    {
        throwErrorf(errorNotCompressed, "Compressed file is damaged: %s (at %llu)", name.get(),
                    (unsigned long long)entry.filePos);
    }

    Owned<IFileIO> file;
    StringAttr name;
    Linked<IExpander> expander;
    Contents contents;
    Mutex crit;
    Recent recent[8] GUARDED_BY(crit);
    uint64_t uses GUARDED_BY(crit) = 0;
};

} // namespace

IFileIO *createCompressedFileWriter(IFile *file, size32_t recordSize, bool extend, bool keepCRC,
                                    ICompressor *compressor, unsigned method, size32_t blockSize, size32_t bufferSize,
                                    IFEflags)
{
    Owned<IFileIO> opened(file->open(extend ? IFOwrite : IFOcreate));
    if (!opened)
        return nullptr;
    // An empty file has no head to go on from, so it is started as new even with `extend`. For a
    // file with content, the caller's record size, block size, method and CRC choice are not used.
    bool empty = opened->size() == 0;
    Owned<CompressedFileWriter> writer(new CompressedFileWriter(opened.detach(), file->queryFilename(), compressor));
    if (empty)
        writer->start(recordSize, keepCRC, method, blockSize);
    else
        writer->goOn();
    writer->setBufferSize(bufferSize);
    return writer.detach();
}

IFileIO *createCompressedFileReader(IFile *file, IExpander *expander, IFEflags)
{
    Owned<IFileIO> opened(file->open(IFOread));
    return opened ? new CompressedFileReader(opened.detach(), file->queryFilename(), expander) : nullptr;
}

// The reader takes over the caller's reference to the file. Without an expander, an encrypted file
// is refused with an error.
IFileIO *createCompressedFileReader(IFileIO *taken, const char *name)
{
    return new CompressedFileReader(taken, name, nullptr);
}
