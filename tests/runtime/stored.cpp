/*
 * Checks the stored form of a row with two levels of nested datasets: written to bytes, read back,
 * damaged and scanned in place. The fixture builds one row and its bytes before each test. Reading
 * goes from a memory buffer through a serial stream and a row source into the deserializer,
 * whereas the prefetcher only finds where a row ends. The row heap must be empty after each test,
 * so a failed read that leaves a row behind is noticed too.
 */
#include "platform/io/stream.h"
#include "platform/runtime/datasetbuilder.h"
#include "support.h"

using quirnmem::OwnedRow;

// ---- Rows as bytes ---------------------------------------------------------------------------------------------

class StoredRows : public RowTest
{
protected:
    void SetUp() override
    {
        IOutputMetaData *middle = meta->queryChildMeta(0), *inner = middle->queryChildMeta(0);
        RtlLinkedDatasetBuilder leaves(&allocatorOf(inner)), rows(&allocatorOf(middle));
        for (int i = 0; i < 3; i++)
            leaves.append(make(inner, [&](RtlRowWriter &out) { return out.put(i).finish(); }).detach());
        // Both middle rows hold the same three leaf rows, so linkRows is called anew for each.
        for (int i = 0; i < 2; i++)
            rows.append(make(middle, [&](RtlRowWriter &out) {
                            return out.putRows(leaves.count(), leaves.linkRows()).put(i).finish();
                        }).detach());
        row = make(meta.get(), [&](RtlRowWriter &out) {
            return out.put(7).put(std::string_view("name")).putRows(rows.count(), rows.linkRows()).put(8).finish();
        });
        bytes = storedBytes(meta.get(), row.get());
    }
    void TearDown() override
    {
        // The base class checks for live rows, so the member has to let go of its row first.
        row.clear();
        RowTest::TearDown();
    }
    OwnedRow read(const std::string &from)
    {
        MemoryBuffer buffer(from.size(), from.data());
        Owned<ISerialInputStream> stream(createBufferSerialStream(buffer));
        CStreamRowSource source(stream.get());
        Owned<IOutputRowDeserializer> deserializer(meta->createDiskDeserializer(nullptr, 1));
        RtlDynamicRowBuilder builder(&allocatorOf(meta.get()));
        OwnedRow made(builder.finish(deserializer->deserialize(builder, source)));
        EXPECT_TRUE(source.eos());
        return made;
    }

    Owned<IOutputMetaData> meta{
        createRecordMeta("int2 a; string s; dataset{dataset{string x} leaves; int2 y} rows; int2 z")};
    OwnedRow row;
    std::string bytes;
};

TEST_F(StoredRows, ReadBackAsTheyWere)
{
    // Datasets lie in place behind their size in bytes. A leaf takes 4 + 1 bytes, three take 15
    // (octal 17); a middle row takes 4 + 15 + 2 = 21, two take 42 (octal 52). With 14 bytes in
    // front and 2 behind that makes 58. The literal is split so that a digit after \0 does not
    // join the octal escape.
    EXPECT_EQ(bytes, std::string("\7\0\4\0\0\0name\52\0\0\0"
                                 "\17\0\0\0\1\0\0\0"
                                 "0\1\0\0\0"
                                 "1\1\0\0\0"
                                 "2\0\0"
                                 "\17\0\0\0\1\0\0\0"
                                 "0\1\0\0\0"
                                 "1\1\0\0\0"
                                 "2\1\0"
                                 "\10\0",
                                 58));
    EXPECT_EQ(storedBytes(meta.get(), read(bytes).get()), bytes);
}

TEST_F(StoredRows, DamageIsAnErrorAndLeavesNoRows)
{
    for (size_t length = 0; length < bytes.size(); length++)
        EXPECT_TRUE(errorOf([&] { read(bytes.substr(0, length)); }).starts_with("3001:")) << length;
    // A length that reaches beyond its block
    for (size_t at : {2u, 10u, 14u, 18u}) {
        std::string damaged = bytes;
        // The lengths start at 2 (s), 10 (rows), 14 (first leaves) and 18 (first x). The byte
        // changed is the highest of a little-endian length, which then exceeds two billion.
        damaged[at + 3] = '\x7f';
        EXPECT_TRUE(errorOf([&] { read(damaged); }).starts_with("3001:")) << at;
    }
}

TEST_F(StoredRows, PrefetchFindsWholeRows)
{
    std::string file;
    // Each row is followed by one group byte, set only after the second row.
    for (int i = 0; i < 3; i++)
        file += bytes + char(i == 1);
    MemoryBuffer buffer(file.size(), file.data());
    Owned<ISerialInputStream> stream(createBufferSerialStream(buffer));
    CVundContiguousRowBuffer rows(stream.get());
    Owned<ISourceRowPrefetcher> prefetcher(meta->createDiskPrefetcher());
    const RtlRecord &disk = *rtlDiskForm(meta.get())->queryTypeInfo();
    for (int i = 0; i < 3; i++) {
        ASSERT_FALSE(rows.eos());
        prefetcher->readAhead(rows);
        EXPECT_EQ(rows.queryRowSize(), bytes.size());
        // Takes the byte behind the row, yet the row stays readable until finishedRow.
        EXPECT_EQ(rows.readGroupEnd(), byte(i == 1));
        EXPECT_EQ(memcmp(rows.queryRow(), bytes.data(), bytes.size()), 0);
        EXPECT_EQ(RtlDynRow(disk, rows.queryRow()).getInt(3), 8);
        rows.finishedRow();
    }
    EXPECT_TRUE(rows.eos());

    MemoryBuffer cut(bytes.size() - 1, bytes.data());
    Owned<ISerialInputStream> shortStream(createBufferSerialStream(cut));
    rows.setStream(shortStream.get());
    EXPECT_TRUE(errorOf([&] { prefetcher->readAhead(rows); }).starts_with("3001:"));
}
