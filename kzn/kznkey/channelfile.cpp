/*
 * Lays the parts of a flat file end to end, so that readers work with one range of positions,
 * whether the bytes come from disk or from an image in memory. A ChannelFile notes where each part
 * lies and turns positions into those of the logical file. createChannelStream then chooses
 * between a stream over the image and one that opens part after part. Both move to the next part
 * in eos(), which peek() calls first, so a peek never returns bytes of two parts. A stream uses
 * the image only if loadImage was finished before the stream was created.
 */
#include "kzn/kznkey/channelfile.h"

#include "kzn/kzn/errors.h"
#include "platform/observe/log.h"

#include <algorithm>
#include <cstring>

namespace {

[[noreturn]] void failLoad(const char *reason)
{
    logOperatorError("%s", reason);
    throwError(MSGAUD_operator, errorOutOfMemory, reason);
}

[[noreturn]] void failShort(const char *name, offset_t got, offset_t length)
{
    throwErrorf(MSGAUD_operator, errorFile, "A part of file %s ends after %llu of %llu bytes", name,
                (unsigned long long)got, (unsigned long long)length);
}

// Reads in pieces of at most 1 GiB, because a single read takes a 32-bit length. A part of 2.5 GiB
// needs at least three reads, an empty one none.
void readWhole(IFileIO &file, offset_t length, byte *to, const char *name)
{
    constexpr offset_t atOnce = 0x40000000;
    for (offset_t done = 0; done < length;) {
        const size32_t got = file.read(done, size32_t(std::min(length - done, atOnce)), to + done);
        if (!got)
            failShort(name, done, length);
        done += got;
    }
}

} // namespace

// Parts that are not valid are left out, but the others keep their numbers. If only parts 1 and 3
// are valid, with 100 and 50 bytes, they start at 0 and 100, and size() is 150.
ChannelFile::ChannelFile(IFileIOArray *given) : files(given)
{
    offset_t start = 0;
    for (unsigned number = 0; files && number < files->length(); ++number) {
        if (!files->isValid(number))
            continue;
        offset_t base;
        Owned<IFileIO>(files->getFilePart(number, base));
        parts.push_back({start, files->partSize(number), base, number, files->getSubFile(number)});
        start = parts.back().end();
    }
}

const ChannelFile::Part &ChannelFile::findPart(offset_t pos) const
{
    // Finds the first part that starts behind `pos` and steps back by one. If several parts have
    // the same start, this gives the last of them, so empty parts before it are passed over.
    auto behind = std::upper_bound(parts.begin(), parts.end(), pos,
                                   [](offset_t pos, const Part &part) { return pos < part.start; });
    REQUIRE(behind != parts.begin());
    return behind[-1];
}

uint64_t ChannelFile::toFilePosition(offset_t pos) const
{
    const Part &part = findPart(pos);
    return part.base + (pos - part.start);
}

uint64_t ChannelFile::toLocalPosition(offset_t pos) const
{
    const Part &part = findPart(pos);
    const uint64_t partNo = part.number - 1; // virtual fields count parts from 0
    // The part number has 15 bits. A `number` of 0 has wrapped to a huge value above, so it fails
    // here, too.
    REQUIRE(partNo <= 0x7FFF);
    // Byte 30 of part 3 becomes 2 << 48 | 30, plus the flag.
    return LocalPositionFlag | partNo << 48 | (pos - part.start);
}

IFileIO *ChannelFile::getFile(const Part &part) const
{
    offset_t base;
    return files->getFilePart(part.number, base);
}

void ChannelFile::loadImage()
{
    LockScope block(loading);
    if (image)
        return;
    if (files && !files->allFormatsMatch())
        failLoad("Cannot load superfile with mismatching formats into memory");
    if (doTrace(traceQuirnFiles))
        DBGLOG("Loading in-memory file, size %lld", (long long)size());
    // Add 1, because malloc may return null for size 0.
    std::unique_ptr<byte, Free> loaded(static_cast<byte *>(malloc(size() + 1)));
    if (!loaded)
        failLoad("Insufficient memory to preload file");
    // If a read throws, `loaded` frees the block and `image` stays null, so a later call can try
    // again.
    for (const Part &part : parts)
        readWhole(*Owned<IFileIO>(getFile(part)), part.length, loaded.get() + part.start, queryLogicalName(part));
    bytes = std::move(loaded);
    // This comes last, because streams look at `image` without the lock. Whoever sees the pointer
    // also sees the bytes.
    image.store(bytes.get(), std::memory_order_release);
}

// ---- Streams --------------------------------------------------------------------------------------------------------

size_t ChannelStream::read(size_t length, void *data)
{
    size32_t got;
    const void *from = peek(size32_t(std::min<size_t>(length, NotFound)), got);
    // peek may offer more than was asked for.
    got = size32_t(std::min<size_t>(got, length));
    if (got) {
        memcpy(data, from, got);
        skip(got);
    }
    return got;
}

// The bytes have to lie within one part, because peek does not look beyond it. If there are too
// few, nothing is consumed.
void ChannelStream::get(size32_t length, void *data)
{
    size32_t got;
    const void *from = peek(length, got);
    if (got < length)
        throwErrorf(errorNone, "Requested %u bytes of a file part, only %u available", length, got);
    memcpy(data, from, length);
    skip(length);
}

void ChannelStream::reset(offset_t, offset_t) { throwInternalError(); }

unsigned ChannelStream::queryFilePart() const
{
    // At the end this is the number after the last part of the whole channel, even if the stream
    // had to stop at an earlier one.
    auto &parts = file->queryParts();
    return current < end ? parts[current].number : parts.empty() ? 0 : parts.back().number + 1;
}

namespace {

class ImageStream final : public ChannelStream
{
public:
    ImageStream(const ChannelFile &file, size_t first, size_t end, offset_t pos)
        : ChannelStream(file, end), image(file.queryImage()), pos(pos)
    {
        current = first;
        findEnd();
    }

    const void *peek(size32_t, size32_t &got) override
    {
        constexpr offset_t most = NotFound - 1;
        got = eos() ? 0 : size32_t(std::min(partEnd - pos, most));
        return got ? image + pos : nullptr;
    }
    void skip(size32_t length) override
    {
        REQUIRE(length <= partEnd - pos);
        pos += length;
    }
    bool eos() override
    {
        // Moving on waits until here, so after skip() queryFilePart still gives the part of the
        // bytes just read. `pos` can stay as it is, because the next part starts where this one
        // ends.
        while (pos == partEnd && current < end) {
            ++current;
            findEnd();
        }
        return current == end;
    }
    offset_t tell() const override { return pos; }

private:
    void findEnd() { partEnd = current < end ? file->queryParts()[current].end() : pos; }

    const byte *const image;
    offset_t pos;
    offset_t partEnd = 0;
};

/// Reads the parts from disk. Only one part is open at a time.
class PartStream final : public ChannelStream
{
public:
    PartStream(const ChannelFile &file, size_t first, size_t end, offset_t pos) : ChannelStream(file, end), pos(pos)
    {
        current = first;
        open();
    }

    const void *peek(size32_t wanted, size32_t &got) override
    {
        got = 0;
        if (eos())
            return nullptr;
        const void *bytes = stream->peek(wanted, got);
        // Fewer bytes are normal only at the end of the part. If it should have 1000 bytes, and a
        // peek for 200 at 500 gets 100, it ends at 600, and checkEnd throws.
        if (got < wanted)
            checkEnd(stream->tell() + got);
        return bytes;
    }
    void skip(size32_t length) override
    {
        if (!stream)
            throwErrorf(errorNone, "Tried to skip %u bytes past the end of a file", length);
        stream->skip(length);
    }
    bool eos() override
    {
        while (stream && stream->eos()) {
            // Without this check, a truncated part would look finished, and its missing rows would
            // go unnoticed.
            checkEnd(stream->tell());
            pos = file->queryParts()[current++].end();
            open();
        }
        return !stream;
    }
    offset_t tell() const override { return stream ? file->queryParts()[current].start + stream->tell() : pos; }

private:
    /// Throws if the open part ends here, but should be longer. It may have been truncated since its size was
    /// determined.
    void checkEnd(offset_t at) const
    {
        const ChannelFile::Part &part = file->queryParts()[current];
        if (at < part.length)
            failShort(file->queryLogicalName(part), at, part.length);
    }
    void open()
    {
        stream.clear();
        if (current == end)
            return;
        const ChannelFile::Part &part = file->queryParts()[current];
        // Not 0 only for the first part, if reading begins in its middle.
        const offset_t from = pos - part.start;
        stream.take(createFileSerialStream(Owned<IFileIO>(file->getFile(part)).get(), from, part.length - from));
    }

    offset_t pos; // where reading the open part began
    Owned<ISerialInputStream> stream;
};

} // namespace

ChannelStream *createChannelStream(const ChannelFile &file, size_t first, size_t end, offset_t pos)
{
    // Passes over parts that end at or before `pos`, so that it lies inside the first one left. If
    // `pos` is the end of the last part, nothing is left, and the stream is at its end at once.
    while (first < end && pos >= file.queryParts()[first].end())
        ++first;
    if (file.queryImage())
        return new ImageStream(file, first, end, pos);
    return new PartStream(file, first, end, pos);
}
