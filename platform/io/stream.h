// Byte streams that read and write files and buffers. Only one thread may use a stream.
#pragma once
#include "platform/core/buffer.h"
#include "platform/io/file.h"

class ISerialInputStream : public ISimpleReadStream
{
public:
    // Throws error -1 if it would go beyond the end.
    virtual void skip(size32_t len) = 0;
    // Reads exactly `len` bytes, or throws error -1.
    virtual void get(size32_t len, void *data) = 0;
    virtual bool eos() = 0;
    // Continues at `pos`, and reads up to `fileLength`. Both are offsets from the start of the file.
    virtual void reset(offset_t pos, offset_t fileLength = unknownFileSize) = 0;
    // Returns the offset from the start of the file, not of the stream.
    virtual offset_t tell() const = 0;
    // Returns the next bytes without copying them. They are valid until the next call. There are at least `wanted`
    // bytes, unless the stream ends before. At the end it returns null and sets `got` to 0.
    virtual const void *peek(size32_t wanted, size32_t &got) = 0;
};

// Reads `length` bytes from offset `start` on.
ISerialInputStream *createFileSerialStream(IFileIO *file, offset_t start = 0, offset_t length = unknownFileSize,
                                           size32_t bufferSize = 0x10000);
// Reads a stream that has no positions, such as the output of a program. Links it.
ISerialInputStream *createPeekingStream(ISimpleReadStream *source);
// Reads from the buffer, and moves the buffer's read position. The buffer is borrowed. Between calls it may be filled
// again or point to other data.
ISerialInputStream *createBufferSerialStream(MemoryBuffer &buffer);

enum IFSmode
{
    IFSbegin = 0,
    IFScurrent = 1,
    IFSend = 2
};

// Buffers reads and writes. When the last reference is released, buffered data is written, but an error is then only
// logged. To be told about errors, call `close` first.
class IFileIOStream : public ISimpleReadStream
{
public:
    // Writes all bytes, or throws.
    virtual size_t write(size_t len, const void *data) = 0;
    virtual void seek(int64_t pos, IFSmode origin) = 0;
    virtual offset_t tell() = 0;
    // Includes data that is still in the buffer.
    virtual offset_t size() = 0;
    // Writes the buffer to the file.
    virtual void flush() = 0;
    // Writes the buffer and then closes the file.
    virtual void close() = 0;
    virtual uint64_t getStatistic(StatisticKind kind) = 0;
};
IFileIOStream *createBufferedIOStream(IFileIO *file, size32_t bufferSize = 0x10000);
// For targets that only accept bytes in order. A seek that would change the position throws.
IFileIOStream *createNoSeekIOStream(IFileIOStream *stream);
