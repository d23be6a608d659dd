/*
 * Checks the serial and buffered streams against content that is known in advance. The tests put a
 * stream over a file from the fixture, a memory buffer or a device that refuses writes, drive it,
 * and compare positions, lengths and bytes. Expected failures go through codeOf, whose result is
 * compared with the error code.
 */
#include "platform/io/stream.h"
#include "tests/io/support.h"
#include <cstring>
#include <gtest/gtest.h>
#include <random>

namespace {

class Streams : public testing::Test
{
protected:
    // The caller owns the returned IFileIO. The fixture keeps the IFile, so that a test can still
    // ask for its size after closing the stream.
    IFileIO *openNew(const std::string &content)
    {
        file.take(createFileObject((dir / "data").c_str()));
        IFileIO *io = file->open(IFOcreate);
        io->write(0, size32_t(content.size()), content.data());
        return io;
    }
    TestDirectory dir;
    Owned<IFile> file;
};

TEST_F(Streams, SerialStreamReadsItsPartOfTheFile)
{
    const std::string text = makeText(1000);
    Owned<IFileIO> io(openNew(text));
    // The stream covers 20000 bytes from offset 100, so it ends at 20100, well inside the text,
    // with a buffer of only 64 bytes.
    Owned<ISerialInputStream> in(createFileSerialStream(io.get(), 100, 20000, 64));

    size32_t got;
    const void *data = in->peek(10, got);
    ASSERT_GE(got, 10u);
    EXPECT_EQ(memcmp(data, text.data() + 100, got), 0);
    in->skip(50);
    EXPECT_EQ(in->tell(), 150u);
    data = in->peek(5000, got); // far more than the buffer
    ASSERT_GE(got, 5000u);
    EXPECT_EQ(memcmp(data, text.data() + 150, got), 0);
    in->skip(10000);
    std::string piece(9000, 0);
    in->get(9000, piece.data());
    EXPECT_EQ(piece, text.substr(10150, 9000));
    // The position is now 100 + 50 + 10000 + 9000 = 19150, which leaves 20100 - 19150 = 950 bytes.
    data = in->peek(0x80000000, got);
    EXPECT_EQ(got, 950u); // the end is near; nothing was taken for what is not there
    EXPECT_EQ(codeOf([&] { in->get(951, piece.data()); }), -1);

    in->reset(20100 - 3, 20100);
    EXPECT_FALSE(in->eos());
    EXPECT_EQ(in->read(9000, piece.data()), 3u);
    EXPECT_TRUE(in->eos());
    EXPECT_EQ(in->read(1, piece.data()), 0u);
    EXPECT_EQ(in->peek(1, got), nullptr);
    EXPECT_EQ(got, 0u);
    // Without a second argument the former end at 20100 no longer holds, so the skip can cross the
    // whole text.
    in->reset(0);
    in->skip(size32_t(text.size()));
    EXPECT_TRUE(in->eos());
    EXPECT_EQ(codeOf([&] { in->skip(1); }), -1);
}

TEST_F(Streams, BufferStreamFollowsItsBuffer)
{
    MemoryBuffer buffer;
    Owned<ISerialInputStream> in(createBufferSerialStream(buffer));
    EXPECT_TRUE(in->eos());
    buffer.append(5, static_cast<const void *>("first"));
    char text[10];
    in->get(3, text);
    EXPECT_EQ(buffer.position(), 3u);
    EXPECT_EQ(codeOf([&] { in->skip(3); }), -1);
    MemoryBuffer next(6, "second");
    // The stream refers to the buffer object and not to its memory, so after the swap it reads the
    // new content from its start.
    buffer.swap(next);
    EXPECT_EQ(in->read(sizeof(text), text), 6u);
    EXPECT_EQ(std::string(text, 6), "second");
}

// Against a plain string: any mixture of reads, writes and seeks gives what the file itself would.
TEST_F(Streams, BufferedStreamBehavesAsTheFile)
{
    std::string model = makeText(20);
    Owned<IFileIO> io(openNew(model));
    Owned<IFileIOStream> stream(createBufferedIOStream(io.get(), 64));
    std::mt19937 random(7);
    size_t pos = 0;
    for (unsigned step = 0; step < 5000; step++) {
        // About a quarter of the lengths may reach 199, so that some pieces exceed the 64 bytes of
        // the buffer.
        size_t len = random() % (random() % 4 ? 30 : 200);
        switch (random() % 4) {
        case 0: {
            std::string piece(len, char('a' + step % 26));
            stream->write(len, piece.data());
            if (model.size() < pos + len)
                model.resize(pos + len);
            model.replace(pos, len, piece);
            pos += len;
            break;
        }
        case 1:
            pos = random() % (model.size() + 1);
            stream->seek(int64_t(pos), IFSbegin);
            break;
        case 2:
            // With 101 bytes this goes back 50 from the end, to 51. The cast comes before the
            // minus because an unsigned value would wrap.
            stream->seek(-int64_t(model.size() / 2), IFSend);
            pos = model.size() - model.size() / 2;
            break;
        default:
            std::string piece(len, 0);
            size_t got = stream->read(len, piece.data());
            ASSERT_TRUE(got || !len || pos == model.size());
            ASSERT_EQ(piece.substr(0, got), model.substr(pos, got)) << step;
            pos += got;
        }
        ASSERT_EQ(stream->tell(), pos);
        ASSERT_EQ(stream->size(), model.size());
    }
    stream.clear(); // writes what is left
    // One byte more than expected, so that a file that is too long shows up too.
    std::string whole(model.size() + 1, 0);
    whole.resize(io->read(0, size32_t(whole.size()), whole.data()));
    EXPECT_EQ(whole, model);
}

TEST_F(Streams, NoSeekStreamOnlyGoesOn)
{
    Owned<IFileIO> io(openNew(""));
    Owned<IFileIOStream> buffered(createBufferedIOStream(io.get()));
    Owned<IFileIOStream> stream(createNoSeekIOStream(buffered.get()));
    stream->write(4, "abcd");
    // Both seeks lead to where the stream already is, at 4, and are therefore allowed.
    stream->seek(4, IFSbegin);
    stream->seek(0, IFSend);
    EXPECT_EQ(codeOf([&] { stream->seek(0, IFSbegin); }), ESPIPE);
    stream->close();
    EXPECT_EQ(file->size(), 4u);
}

TEST_F(Streams, FailedWritesAreReportedOnce)
{
    Owned<IFile> full(createFileObject("/dev/full"));
    Owned<IFileIO> io(full->open(IFOwrite));
    Owned<IFileIOStream> stream(createBufferedIOStream(io.get()));
    // These bytes fit in the buffer, so the device refuses them only when close writes them.
    stream->write(4, "abcd");
    EXPECT_EQ(codeOf([&] { stream->close(); }), ENOSPC);
}

} // namespace
