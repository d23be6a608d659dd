#pragma once

// Rows are sent to other nodes and stored in files in their disk form (record.h): all fields, with datasets inline. A
// raw block has whole rows, one after the other. If they are grouped, a byte follows each row, which is 1 at the end of
// a group.

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class ARowBuilder;
class CVundContiguousRowBuffer;
class ISerialInputStream;
class MemoryBuffer;

struct IRowSerializerTarget
{
    virtual void write(size32_t length, const void *data) = 0;
    virtual size32_t beginBlock() = 0;         // writes 4 bytes, which endBlock fills in,
    virtual void endBlock(size32_t begun) = 0; // with the length of what was written since
};

// All reads are checked: past the end they fail with 3001. No block can end after the one around it.
struct IRowDeserializerSource
{
    virtual void read(size32_t length, void *data) = 0;
    virtual bool eos() = 0;
    virtual size32_t beginBlock() = 0; // reads the length of the block
    virtual bool atBlockEnd() = 0;
    virtual void endBlock() = 0;
};

struct IOutputRowSerializer : IInterface
{
    virtual void serialize(IRowSerializerTarget &, const byte *row) = 0;
};
struct IOutputRowDeserializer : IInterface
{
    virtual size32_t deserialize(ARowBuilder &, IRowDeserializerSource &) = 0; // returns the size of the row
};
struct ISourceRowPrefetcher : IInterface
{
    // Reads to the end of one stored row; throws 3001 if it is cut off.
    virtual void readAhead(CVundContiguousRowBuffer &) = 0;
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
    static constexpr unsigned MaxDepth = 33; // record layouts may nest 32 deep

    void take(size32_t length);

    ISerialInputStream *stream;
    unsigned depth = 0;
    uint64_t consumed = 0;        // bytes since the outermost block began
    uint64_t ends[MaxDepth] = {}; // ends of the open blocks, counted in the same way
};

// Holds one stored row in one piece. If possible, it points into the data that the stream lets it peek at. Prefetchers
// extend the row with skip and readLength. finishedRow moves the stream to the end of the row.
class CVundContiguousRowBuffer
{
public:
    explicit CVundContiguousRowBuffer(ISerialInputStream *s = nullptr) : stream(s) {} // borrowed
    void setStream(ISerialInputStream *s)
    {
        stream = s;
        clear();
    }
    void clear() // to be called after the stream was moved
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
    byte readGroupEnd(); // reads the byte after a row of a grouped file; call it before queryRow
    void finishedRow()
    {
        const size32_t length = size + flags;
        row += length;
        available -= length;
        passed += length;
        size = flags = 0;
    }
    bool eos() { return !available && isStreamAtEnd(); }
    offset_t tell() const; // the position of the row's first byte; after finishedRow, the position after the row

private:
    void fetch(uint64_t more);
    bool isStreamAtEnd();
    void skipPassed();

    ISerialInputStream *stream;
    const byte *row = nullptr;
    size32_t size = 0, available = 0, flags = 0;
    size32_t passed = 0; // bytes of finished rows before this one, which the stream still has to skip
};
