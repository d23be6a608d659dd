#pragma once

// Rows as bytes: what is sent to other nodes and stored in files.
//
// The serialised form is the row's disk form (record.h): its fields, datasets inline. Raw blocks hold rows back to
// back, each followed, when grouped, by one byte (1 = its group ends).

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class ARowBuilder;
class CVundContiguousRowBuffer;
class ISerialInputStream;
class MemoryBuffer;

struct IRowSerializerTarget
{
    virtual void write(size32_t length, const void *data) = 0;
    virtual size32_t beginBlock() = 0;         // a 4-byte placeholder,
    virtual void endBlock(size32_t begun) = 0; //   patched with the length of what follows it
};

// Every read is bounded: 3001 past the end. A block never reaches past the one around it.
struct IRowDeserializerSource
{
    virtual void read(size32_t length, void *data) = 0;
    virtual bool eos() = 0;
    virtual size32_t beginBlock() = 0; // reads the length word
    virtual bool atBlockEnd() = 0;
    virtual void endBlock() = 0;
};

struct IOutputRowSerializer : IInterface
{
    virtual void serialize(IRowSerializerTarget &, const byte *row) = 0;
};
struct IOutputRowDeserializer : IInterface
{
    virtual size32_t deserialize(ARowBuilder &, IRowDeserializerSource &) = 0; // the row's size
};
struct ISourceRowPrefetcher : IInterface
{
    virtual void readAhead(CVundContiguousRowBuffer &) = 0; // to the end of one stored row; 3001 at a truncated one
};

class CVundDemoRowSerializer : public IRowSerializerTarget // appends to a buffer
{
public:
    explicit CVundDemoRowSerializer(MemoryBuffer &out) : out(out) {}
    void write(size32_t length, const void *data) override;
    size32_t beginBlock() override;
    void endBlock(size32_t begun) override;

private:
    MemoryBuffer &out;
};

class CStreamRowSource : public IRowDeserializerSource
{
public:
    explicit CStreamRowSource(ISerialInputStream *s = nullptr) : stream(s) {} // borrowed
    void setStream(ISerialInputStream *);
    void read(size32_t length, void *data) override;
    bool eos() override;
    size32_t beginBlock() override;
    bool atBlockEnd() override;
    void endBlock() override;

private:
    static constexpr unsigned MaxDepth = 33; // record layouts nest up to 32 deep

    void take(size32_t length);

    ISerialInputStream *stream;
    unsigned depth = 0;
    uint64_t consumed = 0;        // since the outermost block began
    uint64_t ends[MaxDepth] = {}; // of the open blocks, in the same count
};

// One stored row in one piece, in place over what a stream lets peek. Prefetchers extend the row by skip and
// readLength; finishedRow moves the stream behind it.
class CVundContiguousRowBuffer
{
public:
    explicit CVundContiguousRowBuffer(ISerialInputStream *s = nullptr) : stream(s) {} // borrowed
    void setStream(ISerialInputStream *s)
    {
        stream = s;
        clear();
    }
    void clear() // needed after the stream was moved
    {
        row = nullptr;
        size = available = flags = passed = 0;
    }

    void skip(size32_t length)
    {
        if (length > available - size)
            fetch(length);
        size += length;
    }
    uint32_t readLength();
    const byte *queryRow() const { return row; } // valid until the next call that reads
    size32_t queryRowSize() const { return size; }
    byte readGroupEnd(); // the flag byte behind a row of a grouped file; read it before queryRow
    void finishedRow()
    {
        const size32_t length = size + flags;
        row += length;
        available -= length;
        passed += length;
        size = flags = 0;
    }
    bool eos() { return !available && isStreamAtEnd(); }
    offset_t tell() const; // of the row's first byte; after finishedRow of the byte behind it

private:
    void fetch(uint64_t more);
    bool isStreamAtEnd();
    void skipPassed();

    ISerialInputStream *stream;
    const byte *row = nullptr;
    size32_t size = 0, available = 0, flags = 0;
    size32_t passed = 0; // bytes of finished rows in front of this one, which the stream still has to skip
};
