#include "platform/io/stream.h"
#include "platform/observe/keepgoing.h"
#include <algorithm>
#include <memory>

namespace {

[[noreturn]] void failPastEnd(const char *operation, size32_t len)
{
    throwErrorf(-1, "Tried to %s %u bytes past the end of the data", operation, len);
}

// The buffer holds the bytes from `start` to `end`. `filePos` is the offset of the first of them in the file.
class FileSerialStream : public CInterfaceOf<ISerialInputStream>
{
public:
    FileSerialStream(IFileIO *file, offset_t from, offset_t length, size32_t bufferSize)
        : file(file), pieceSize(std::max<size32_t>(bufferSize, 1)), filePos(from),
          limit(length > unknownFileSize - from ? unknownFileSize : from + length)
    {
    }

    size_t read(size_t len, void *data) override
    {
        size_t held = end - start;
        if (held == 0 && len >= pieceSize) { // copying the data twice would not be worth it
            size32_t got = readFile(filePos, size32_t(std::min<size_t>(len, 0x40000000)), data);
            filePos += got;
            return got;
        }
        if (held == 0 && !fill(1))
            return 0;
        size_t taken = std::min<size_t>(len, end - start);
        memcpy(data, buffer.get() + start, taken);
        consume(taken);
        return taken;
    }
    void skip(size32_t len) override
    {
        size32_t held = size32_t(std::min<size_t>(len, end - start));
        consume(held);
        if (size32_t beyond = len - held) {
            if (filePos + beyond > std::min(limit, file->size()))
                failPastEnd("skip", len);
            filePos += beyond;
        }
    }
    void get(size32_t len, void *data) override
    {
        for (size32_t done = 0; done < len;) {
            size_t got = read(len - done, static_cast<byte *>(data) + done);
            if (!got)
                failPastEnd("read", len);
            done += size32_t(got);
        }
    }
    bool eos() override { return start == end && !fill(1); }
    void reset(offset_t pos, offset_t fileLength) override
    {
        filePos = pos;
        limit = fileLength;
        start = end = 0;
    }
    offset_t tell() const override { return filePos; }
    const void *peek(size32_t wanted, size32_t &got) override
    {
        if (end - start < std::max<size32_t>(wanted, 1))
            fill(std::max<size32_t>(wanted, 1));
        got = size32_t(end - start);
        return got ? buffer.get() + start : nullptr;
    }

protected:
    void consume(size_t len)
    {
        start += len;
        filePos += len;
    }

private:
    virtual size32_t readFile(offset_t pos, size32_t len, void *data)
    {
        return pos >= limit ? 0 : file->read(pos, size32_t(std::min<offset_t>(len, limit - pos)), data);
    }
    // Reads until there are `wanted` bytes or the file ends. Returns whether there are any bytes. The buffer grows only
    // as bytes arrive, because `wanted` may be far more than there are.
    bool fill(size_t wanted)
    {
        while (end - start < wanted) {
            size_t held = end - start;
            makeRoom(held, std::min(wanted - held, std::max<size_t>(held, pieceSize)));
            size32_t got =
                readFile(filePos + held, size32_t(std::min<size_t>(room - end, 0x40000000)), buffer.get() + end);
            if (!got)
                break;
            end += got;
        }
        return end != start;
    }
    void makeRoom(size_t held, size_t more)
    {
        size_t needed = std::max<size_t>(held + more, pieceSize);
        if (needed > room) {
            std::unique_ptr<byte[]> larger(new byte[needed]);
            if (held)
                memcpy(larger.get(), buffer.get() + start, held);
            buffer.swap(larger);
            room = needed;
        } else if (start && held) {
            memmove(buffer.get(), buffer.get() + start, held);
        }
        start = 0;
        end = held;
    }

    Linked<IFileIO> file;
    const size32_t pieceSize;
    offset_t filePos;
    offset_t limit; // nothing is read from this offset of the file on
    std::unique_ptr<byte[]> buffer;
    size_t room = 0, start = 0, end = 0;
};

class PeekingStream final : public FileSerialStream
{
public:
    explicit PeekingStream(ISimpleReadStream *source)
        : FileSerialStream(nullptr, 0, unknownFileSize, 0x10000), source(source)
    {
    }
    void skip(size32_t len) override
    {
        size32_t got;
        peek(len, got);
        if (got < len)
            failPastEnd("skip", len);
        consume(len);
    }
    void reset(offset_t, offset_t) override { throwUnexpectedCall("reset"); }

private:
    size32_t readFile(offset_t, size32_t len, void *data) override { return size32_t(source->read(len, data)); }

    Linked<ISimpleReadStream> source;
};

class BufferSerialStream final : public CInterfaceOf<ISerialInputStream>
{
public:
    explicit BufferSerialStream(MemoryBuffer &buffer) : buffer(buffer) {}

    size_t read(size_t len, void *data) override
    {
        size_t taken = std::min<size_t>(len, buffer.remaining());
        buffer.read(taken, data);
        return taken;
    }
    void skip(size32_t len) override
    {
        if (len > buffer.remaining())
            failPastEnd("skip", len);
        buffer.skip(len);
    }
    void get(size32_t len, void *data) override
    {
        if (len > buffer.remaining())
            failPastEnd("read", len);
        buffer.read(len, data);
    }
    bool eos() override { return buffer.remaining() == 0; }
    void reset(offset_t pos, offset_t) override { buffer.setPosition(pos); }
    offset_t tell() const override { return buffer.position(); }
    const void *peek(size32_t, size32_t &got) override
    {
        got = buffer.remaining();
        return got ? buffer.current() : nullptr;
    }

private:
    MemoryBuffer &buffer;
};

// Uses one buffer for both directions. It holds the bytes of the file from `bufferPos` on. They were read ahead, or, if
// `dirty` is set, they still have to be written. `pos` is always in the buffer or at its end. Otherwise the buffer is
// empty.
class BufferedIOStream final : public CInterfaceOf<IFileIOStream>
{
public:
    BufferedIOStream(IFileIO *file, size32_t bufferSize)
        : file(file), room(std::max<size32_t>(bufferSize, 1)), buffer(new byte[room])
    {
    }
    ~BufferedIOStream() override
    {
        try {
            flush();
        } catch (...) {
            logCaught("Could not write the last data of a file");
        }
    }

    size_t read(size_t len, void *data) override
    {
        flush();
        if (pos == bufferPos + held) {
            if (len >= room) {
                size32_t got = file->read(pos, size32_t(std::min<size_t>(len, 0x40000000)), data);
                place(pos + got);
                return got;
            }
            place(pos);
            held = file->read(pos, room, buffer.get());
        }
        size_t taken = std::min<size_t>(len, bufferPos + held - pos);
        memcpy(data, buffer.get() + (pos - bufferPos), taken);
        pos += taken;
        return taken;
    }
    size_t write(size_t len, const void *data) override
    {
        if (!dirty)
            place(pos); // drops what was read ahead
        auto *from = static_cast<const byte *>(data);
        for (size_t left = len; left;) {
            if (!held && left >= room) {
                size32_t piece = size32_t(std::min<size_t>(left, 0x40000000));
                file->write(pos, piece, from);
                place(pos + piece);
                from += piece;
                left -= piece;
                continue;
            }
            size32_t piece = size32_t(std::min<size_t>(left, room - held));
            memcpy(buffer.get() + held, from, piece);
            dirty = true;
            held += piece;
            pos += piece;
            from += piece;
            left -= piece;
            if (held == room)
                flush();
        }
        return len;
    }
    void seek(int64_t offset, IFSmode origin) override
    {
        int64_t base = origin == IFSbegin ? 0 : int64_t(origin == IFScurrent ? pos : size());
        int64_t target;
        if (__builtin_add_overflow(base, offset, &target) || target < 0)
            throwErrorf(EINVAL, "Tried to move to a place before the start of a file");
        if (offset_t(target) == pos)
            return;
        flush();
        if (offset_t(target) >= bufferPos && offset_t(target) <= bufferPos + held)
            pos = offset_t(target);
        else
            place(offset_t(target));
    }
    offset_t tell() override { return pos; }
    offset_t size() override { return dirty ? std::max(file->size(), bufferPos + held) : file->size(); }
    void flush() override
    {
        if (!dirty)
            return;
        dirty = false; // reset first, so that the destructor does not report a failed write again
        offset_t at = bufferPos;
        size32_t len = held;
        place(pos);
        file->write(at, len, buffer.get());
    }
    void close() override
    {
        flush();
        file->close();
    }
    uint64_t getStatistic(StatisticKind kind) override { return file->getStatistic(kind); }

private:
    void place(offset_t at)
    {
        pos = bufferPos = at;
        held = 0;
    }

    Linked<IFileIO> file;
    const size32_t room;
    std::unique_ptr<byte[]> buffer;
    offset_t pos = 0, bufferPos = 0;
    size32_t held = 0;
    bool dirty = false;
};

class NoSeekIOStream final : public CInterfaceOf<IFileIOStream>
{
public:
    explicit NoSeekIOStream(IFileIOStream *stream) : stream(stream) {}

    size_t read(size_t len, void *data) override { return stream->read(len, data); }
    size_t write(size_t len, const void *data) override { return stream->write(len, data); }
    void seek(int64_t pos, IFSmode origin) override
    {
        offset_t base = origin == IFSbegin ? 0 : origin == IFScurrent ? tell() : size();
        if (base + offset_t(pos) != tell())
            throwErrorf(ESPIPE, "This output cannot change its position");
    }
    offset_t tell() override { return stream->tell(); }
    offset_t size() override { return stream->size(); }
    void flush() override { stream->flush(); }
    void close() override { stream->close(); }
    uint64_t getStatistic(StatisticKind kind) override { return stream->getStatistic(kind); }

private:
    Linked<IFileIOStream> stream;
};

} // namespace

ISerialInputStream *createFileSerialStream(IFileIO *file, offset_t start, offset_t length, size32_t bufferSize)
{
    return new FileSerialStream(file, start, length, bufferSize);
}

ISerialInputStream *createPeekingStream(ISimpleReadStream *source) { return new PeekingStream(source); }

ISerialInputStream *createBufferSerialStream(MemoryBuffer &buffer) { return new BufferSerialStream(buffer); }

IFileIOStream *createBufferedIOStream(IFileIO *file, size32_t bufferSize)
{
    return new BufferedIOStream(file, bufferSize);
}

IFileIOStream *createNoSeekIOStream(IFileIOStream *stream) { return new NoSeekIOStream(stream); }
