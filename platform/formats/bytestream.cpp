/*
 * Puts a growing buffer in front of a plain stream, so that bytes can be seen before they are
 * used. The reading methods take bytes from the buffer and call fill if it holds too few. As fill
 * moves and reallocates the buffer, a pointer from peek is valid only until the next call that may
 * fill.
 */
#include "platform/formats/bytestream.h"
#include "platform/core/error.h"

#include <cstring>
#include <vector>

namespace {

class PeekingStream : public CInterfaceOf<ISerialInputStream>
{
public:
    explicit PeekingStream(ISimpleReadStream *source) : source(source) {}

    size_t read(size_t length, void *to) override
    {
        // Waits for more only if nothing is held, so the result may be shorter than `length`
        // before the stream ends.
        if (!held() && !fill(1))
            return 0;
        size_t taken = std::min(length, held());
        memcpy(to, bytes.data() + start, taken);
        start += taken;
        return taken;
    }
    void skip(size32_t length) override
    {
        need(length);
        start += length;
    }
    void get(size32_t length, void *to) override
    {
        need(length);
        memcpy(to, bytes.data() + start, length);
        start += length;
    }
    bool eos() override { return !held() && !fill(1); }
    void reset(offset_t, offset_t) override { throwUnexpectedCall("reset"); }
    offset_t tell() const override { return before + start; }
    const void *peek(size32_t wanted, size32_t &got) override
    {
        // A failed fill is no error here: at the end of the stream, `got` is simply less than
        // `wanted`.
        if (held() < wanted)
            fill(wanted);
        got = size32_t(held());
        return got ? bytes.data() + start : nullptr;
    }

private:
    static constexpr size_t piece = 0x10000;

    size_t held() const { return end - start; }
    void need(size32_t length)
    {
        if (held() < length && !fill(length))
            throwErrorf(errorBadData, "The stream ended %u bytes too early", unsigned(length - held()));
    }
    /// Reads until there are `wanted` bytes. Returns false if the stream ends before that.
    bool fill(size_t wanted)
    {
        if (held())
            memmove(bytes.data(), bytes.data() + start, held());
        // With before 100, start 30 and end 50, the 20 bytes left move to the front, and before
        // becomes 130. So tell() still returns 130.
        before += start;
        end -= std::exchange(start, 0);
        while (end < wanted && !ended) {
            if (bytes.size() < end + piece)
                bytes.resize(std::max(end + piece, bytes.size() * 2));
            size_t got = source->read(bytes.size() - end, bytes.data() + end);
            // Remembered, so that the source is not read again after its end.
            ended = got == 0;
            end += got;
        }
        return end >= wanted;
    }

    Linked<ISimpleReadStream> source;
    std::vector<byte> bytes;
    size_t start = 0, end = 0; // the part of `bytes` that was read but not yet used
    offset_t before = 0;       // the offset of the first byte in the stream
    bool ended = false;
};

} // namespace

ISerialInputStream *createPeekingStream(ISimpleReadStream *source) { return new PeekingStream(source); }
