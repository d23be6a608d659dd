/*
 * Carries stored rows between memory and streams in three ways: appended to a buffer, copied out
 * of a stream with checks against the open blocks, or viewed in place through the stream's peek.
 * In the first two, a block is a 4-byte length followed by its contents, and inner blocks must be
 * closed before outer ones. The view in place extends a row step by step, and moves the stream
 * past finished rows only when more data is needed or the end is tested.
 */
#include "platform/runtime/serialize.h"
#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/io/stream.h"

#include <utility>

// ---- Into a buffer ---------------------------------------------------------------------------------------------

void CVundDemoRowSerializer::write(size32_t length, const void *data) { out.append(length, data); }

size32_t CVundDemoRowSerializer::beginBlock()
{
    size32_t begun = out.length();
    out.append(uint32_t(0));
    return begun;
}

// The 4 bytes of the length itself are not counted: a block begun at 10 with 6 bytes of contents
// ends at 20, and 20 - 10 - 4 = 6 is stored.
void CVundDemoRowSerializer::endBlock(size32_t begun) { out.writeAt(begun, uint32_t(out.length() - begun - 4)); }

// ---- From a stream ---------------------------------------------------------------------------------------------

static void throwShortData(uint64_t wanted, uint64_t left)
{
    throwErrorf(errorBadData, "Unexpected end of data (%llu bytes wanted, %llu left)", (unsigned long long)wanted,
                (unsigned long long)left);
}

void CStreamRowSource::setStream(ISerialInputStream *newStream)
{
    stream = newStream;
    depth = 0;
    consumed = 0;
}

void CStreamRowSource::take(size32_t length)
{
    // Comparing with the innermost block is enough, because beginBlock lets no block end after the
    // one around it.
    if (depth && length > ends[depth - 1] - consumed)
        throwShortData(length, ends[depth - 1] - consumed);
    consumed += length;
}

void CStreamRowSource::read(size32_t length, void *data)
{
    take(length);
    while (length) {
        size_t got = stream->read(length, data);
        if (!got)
            throwShortData(length, 0);
        length -= size32_t(got);
        data = static_cast<byte *>(data) + got;
    }
}

bool CStreamRowSource::eos() { return depth ? atBlockEnd() : stream->eos(); }

size32_t CStreamRowSource::beginBlock()
{
    uint32_t length;
    read(sizeof length, &length);
    if (depth == MaxDepth)
        throwError(errorBadData, "Row data nested too deeply");
    if (depth && length > ends[depth - 1] - consumed)
        throwShortData(length, ends[depth - 1] - consumed);
    ends[depth++] = consumed + length;
    return length;
}

bool CStreamRowSource::atBlockEnd()
{
    REQUIRE(depth);
    return consumed == ends[depth - 1];
}

void CStreamRowSource::endBlock()
{
    REQUIRE(depth);
    byte skipped[256];
    // Contents that the reader did not use are read and dropped, so that the next read starts
    // right after the block.
    while (uint64_t left = ends[depth - 1] - consumed)
        read(size32_t(left < sizeof skipped ? left : sizeof skipped), skipped);
    depth--;
}

// ---- Whole rows in place ---------------------------------------------------------------------------------------

// Reads on until `more` bytes after the row and its flags are in memory. The bytes before them may move.
void CVundContiguousRowBuffer::fetch(uint64_t more)
{
    // Peeking starts at the stream's position, so the finished rows must be skipped first.
    skipPassed();
    uint64_t wanted = size + more;
    size32_t got = 0;
    // A total that is too large is not cut to 32 bits: got stays 0, and the check below fails.
    const void *bytes = wanted < NotFound ? stream->peek(size32_t(wanted), got) : nullptr;
    if (got < wanted)
        throwShortData(wanted, got);
    row = static_cast<const byte *>(bytes);
    available = got;
}

uint32_t CVundContiguousRowBuffer::readLength()
{
    skip(4);
    uint32_t length;
    memcpy(&length, row + size - 4, 4);
    return length;
}

byte CVundContiguousRowBuffer::readGroupEnd()
{
    // The byte is counted in flags, not in size, so queryRowSize leaves it out while finishedRow
    // still steps over it.
    if (flags + 1 > available - size)
        fetch(uint64_t(flags) + 1);
    return row[size + flags++];
}

void CVundContiguousRowBuffer::skipPassed()
{
    if (passed)
        stream->skip(std::exchange(passed, 0));
}

bool CVundContiguousRowBuffer::isStreamAtEnd()
{
    skipPassed();
    return stream->eos();
}

offset_t CVundContiguousRowBuffer::tell() const { return stream->tell() + passed; }
