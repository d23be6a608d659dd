// Byte streams over files and buffers. A stream belongs to one thread.
#pragma once
#include "platform/core/buffer.h"
#include "platform/io/file.h"

class ISerialInputStream : public ISimpleReadStream
{
public:
    // Past the end: error -1.
    virtual void skip(size32_t len) = 0;
    // Exactly len bytes, else error -1.
    virtual void get(size32_t len, void *data) = 0;
    virtual bool eos() = 0;
    // Goes on at `pos`, up to `fileLength`, both counted from the start of the file.
    virtual void reset(offset_t pos, offset_t fileLength = unknownFileSize) = 0;
    // From the start of the file, not of the stream.
    virtual offset_t tell() const = 0;
    // The next bytes in place, valid until the next call: at least `wanted` unless the end is near; null and 0 at the
    // end.
    virtual const void *peek(size32_t wanted, size32_t &got) = 0;
};

// Reads `length` bytes from `start` on.
ISerialInputStream *createFileSerialStream(IFileIO *file, offset_t start = 0, offset_t length = unknownFileSize,
                                           size32_t bufferSize = 0x10000);
// Reads what the buffer holds at the moment of each call, from its read position, and moves that. The buffer is
// borrowed, and may be refilled or pointed elsewhere between calls.
ISerialInputStream *createBufferSerialStream(MemoryBuffer &buffer);

enum IFSmode
{
    IFSbegin = 0,
    IFScurrent = 1,
    IFSend = 2
};

// What is still buffered when the last reference goes is written, but an error is only logged then: whoever needs to
// know closes first.
class IFileIOStream : public ISimpleReadStream
{
public:
    // All of it, or an exception.
    virtual size_t write(size_t len, const void *data) = 0;
    virtual void seek(int64_t pos, IFSmode origin) = 0;
    virtual offset_t tell() = 0;
    // Counts what is still buffered.
    virtual offset_t size() = 0;
    // The buffer to the file.
    virtual void flush() = 0;
    // Flushes, then closes the file.
    virtual void close() = 0;
    virtual uint64_t getStatistic(StatisticKind kind) = 0;
};
IFileIOStream *createBufferedIOStream(IFileIO *file, size32_t bufferSize = 0x10000);
// For targets that take bytes in order only: a seek that would move throws.
IFileIOStream *createNoSeekIOStream(IFileIOStream *stream);
