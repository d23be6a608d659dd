#include "platform/io/compress.h"
#include "tests/io/support.h"
#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace {

std::string randomBytes(size_t length)
{
    std::string bytes(length, 0);
    secureRandom(length, bytes.data());
    return bytes;
}

TEST(Compression, BlocksFollowEachOtherInOneBuffer)
{
    const std::string texts[] = {"", "x", makeText(500), randomBytes(1000), std::string(100000, 0)};
    MemoryBuffer packed;
    for (unsigned method : {COMPRESS_METHOD_NONE, COMPRESS_METHOD_LZ4, COMPRESS_METHOD_LZW_LITTLE_ENDIAN})
        for (auto &text : texts)
            compressToBuffer(packed, unsigned(text.size()), text.data(), method);
    EXPECT_LT(packed.length(), 140000u); // one time plain, two times small
    for (unsigned i = 0; i < 3; i++)
        for (auto &text : texts) {
            MemoryBuffer plain;
            plain.append('>');
            decompressToBuffer(plain, packed);
            ASSERT_EQ(std::string((const char *)plain.toByteArray(), plain.length()), ">" + text);
        }
    EXPECT_EQ(packed.remaining(), 0u);
}

TEST(Compression, DamagedBlocksAreErrors)
{
    const std::string text = makeText(100);
    MemoryBuffer good;
    compressToBuffer(good, unsigned(text.size()), text.data(), COMPRESS_METHOD_LZ4);
    auto expand = [&](auto change) {
        MemoryBuffer bad(good.length(), good.toByteArray()), out;
        change(bad);
        int code = codeOf([&] { decompressToBuffer(out, bad); });
        EXPECT_EQ(out.length(), code ? 0u : out.length());
        return code;
    };
    EXPECT_EQ(expand([](MemoryBuffer &) {}), 0);
    EXPECT_EQ(expand([](MemoryBuffer &b) { b.setLength(b.length() - 1); }), 3001);
    EXPECT_EQ(expand([](MemoryBuffer &b) { b.writeAt(0, byte(77)); }), 3001);
    EXPECT_EQ(expand([](MemoryBuffer &b) { b.writeAt(1, 0xFFFFFFF0u); }), 3001); // would take 4 GiB
    EXPECT_EQ(expand([](MemoryBuffer &b) { b.writeAt(1, b.length()); }), 3001);
    EXPECT_EQ(expand([](MemoryBuffer &b) { b.writeAt(5, ~0u); }), 3001);
    for (unsigned i = 0; i < 2000; i++) // must never read or write out of bounds, whatever comes out
        expand([&](MemoryBuffer &b) { b.writeAt(9 + i % (b.length() - 9), byte(i * 31)); });
}

class CompressedFiles : public testing::Test
{
protected:
    void SetUp() override { file.take(createFileObject((dir / "data").c_str())); }

    void write(const std::string &text, bool extend, ICompressor *compressor = nullptr, bool close = true,
               size32_t recordSize = 0)
    {
        Owned<IFileIO> out(
            createCompressedFileWriter(file.get(), recordSize, extend, true, compressor, COMPRESS_METHOD_LZ4, 1000));
        offset_t pos = out->size();
        for (size_t done = 0; done < text.size(); done += 777)
            out->write(pos + done, size32_t(std::min<size_t>(777, text.size() - done)), text.data() + done);
        if (close)
            out->close();
    }
    std::string read(IExpander *expander = nullptr)
    {
        Owned<IFileIO> in(createCompressedFileReader(file.get(), expander));
        std::string text(in->size() + 10, 0);
        text.resize(in->read(0, size32_t(text.size()), text.data()));
        return text;
    }
    void damage(offset_t at)
    {
        Owned<IFileIO> io(file->open(IFOwrite));
        byte b;
        io->read(at, 1, &b);
        b ^= 0x55;
        io->write(at, 1, &b);
    }
    TestDirectory dir;
    Owned<IFile> file;
};

TEST_F(CompressedFiles, ReadBackByManyThreadsAtAnyPlace)
{
    const std::string text = makeText(3000);
    write(text, false);
    EXPECT_LT(file->size(), text.size() / 2);
    EXPECT_EQ(read(), text);
    Owned<IFileIO> in(createCompressedFileReader(file.get()));
    std::vector<std::thread> threads;
    std::atomic<unsigned> wrong{0};
    for (unsigned t = 0; t < 4; t++)
        threads.emplace_back([&, t] {
            char piece[2500];
            for (size_t i = 0; i < 300; i++) {
                size_t pos = (i * 9973 + t * 31337) % text.size();
                size32_t got = in->read(pos, sizeof(piece), piece);
                wrong += std::string(piece, got) != text.substr(pos, sizeof(piece));
            }
        });
    for (auto &thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0u);
}

TEST_F(CompressedFiles, AnInterruptedExtensionLosesNothing)
{
    write("one ", true); // starts a file that is not there yet
    write(makeText(100), true, nullptr, false);
    EXPECT_EQ(read(), "one ");
    write("two", true);
    EXPECT_EQ(read(), "one two");
    write("", true);
    EXPECT_EQ(read(), "one two");

    write("never closed", false, nullptr, false);
    EXPECT_EQ(codeOf([&] { read(); }), 3020);
    EXPECT_EQ(codeOf([&] { write("x", true); }), 3020);
    Owned<IFileIO> plain(file->open(IFOcreate));
    plain->write(0, 100, makeText(10).data());
    EXPECT_EQ(codeOf([&] { read(); }), 3020);
    EXPECT_EQ(codeOf([&] { write("x", true); }), 3020);
    file->remove();
    EXPECT_EQ(createCompressedFileReader(file.get()), nullptr);
}

TEST_F(CompressedFiles, DamageIsFoundWhereverItIs)
{
    write(randomBytes(5000), false); // stored as it is: only the CRC can tell
    const offset_t size = file->size();
    for (offset_t at : {offset_t(0), offset_t(64), offset_t(3000), size - 100, size - 20, size - 1}) {
        damage(at);
        int code = codeOf([&] { read(); });
        EXPECT_TRUE(code == 3020 || code == 3001) << at << " gave " << code;
        damage(at);
    }
    EXPECT_EQ(read().size(), 5000u);
    Owned<IFileIO> io(file->open(IFOwrite));
    io->setSize(size - 1);
    EXPECT_EQ(codeOf([&] { read(); }), 3020);
}

TEST_F(CompressedFiles, EncryptedBlocksOpenOnlyAtTheirPlace)
{
    Owned<ICompressor> compressor(createAESCompressor256(6, "secret"));
    Owned<IExpander> expander(createAESExpander256(6, "secret")), wrong(createAESExpander256(6, "Secret"));
    const std::string text(2000, 'q'); // two equal blocks of one length
    write(text, false, compressor.get());
    write("more", true, compressor.get());
    EXPECT_EQ(read(expander.get()), text + "more");
    EXPECT_EQ(codeOf([&] { read(wrong.get()); }), 3022);
    EXPECT_EQ(codeOf([&] { read(); }), 3022);
    EXPECT_EQ(codeOf([&] { write("plain", true); }), 3022);

    // Exchange the first two blocks.
    Owned<IFileIO> io(file->open(IFOwrite));
    const size32_t blockSize = 44 + 1000;
    std::string all(file->size(), 0);
    io->read(0, size32_t(all.size()), all.data());
    size_t second = all.find(all.substr(64, 16), 65); // each block begins with the salt of this process
    ASSERT_LT(second, 64 + blockSize);
    std::string first = all.substr(64, second - 64);
    io->write(64, size32_t(first.size()), all.data() + second);
    io->write(second, size32_t(first.size()), first.data());
    EXPECT_EQ(codeOf([&] { read(expander.get()); }), 3022);
}

} // namespace
