/*
 * Builds index files from rows kept in memory and checks that readers give back those rows, or a
 * known error when the file, a cursor or the layout does not fit. Rows are put together as raw
 * bytes, written through TestRows or a builder, opened with openKey and read through a key
 * manager, which gets its filter sealed and a rewind before the first nextMatch. Cache sizes and
 * the switch for memory mapping are shared by all tests, so a test that changes them sets them
 * back at its end.
 */
#include "platform/observe/statistics.h"
#include "platform/runtime/activities/write.h"
#include "platform/runtime/translate.h"
#include "tests/index/support.h"
#include "tests/kit/directory.h"
#include "tests/kit/plainlogger.h"
#include <fstream>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// What a builder writes, and what readers make of it, also when it is damaged.

namespace {

// Reads the whole index in key order. The filter is sealed even though it is empty, and rows are
// copied out before the manager moves on.
std::vector<std::string> readAll(const TestRows &data, IKeyIndex *key)
{
    Owned<IKeyManager> manager(createLocalKeyManager(data.record, key, nullptr, true, true));
    manager->sealFilter();
    manager->rewind(false);
    std::vector<std::string> rows;
    while (manager->nextMatch())
        rows.push_back(asRow(*manager));
    return rows;
}

// Gives the lowest bytes of value in the wanted order: 258 in four bytes is 00 00 01 02, or 02 01
// 00 00 if not big-endian. Big-endian keys sort by their bytes as their numbers do. At most 8
// bytes make sense, since a shift by 64 is undefined.
std::string stored(uint64_t value, unsigned bytes, bool isBigEndian = true)
{
    std::string text;
    for (unsigned i = 0; i < bytes; i++)
        text.insert(isBigEndian ? text.begin() : text.end(), char(value >> 8 * i));
    return text;
}

TEST(IndexFiles, HoldRowsOfAllSizes)
{
    std::mt19937 random(7);
    TestDirectory directory;
    for (unsigned keyWidth : {4, 3000}) {
        TestRows data(
            ("data" + std::to_string(keyWidth) + " k; payload: data d; bigunsigned8 p @fileposition").c_str());
        for (unsigned i = 0; i < 600; i++) {
            // 600 rows share 500 possible numbers, so short keys repeat.
            std::string key = stored(random() % 500, 4), payload;
            // Fills the long key with one random character; a key of width 4 is full already and
            // stays as it is.
            key.resize(keyWidth, char(random()));
            // About one row in twenty may have up to 28999 bytes, far more than a node of 4096
            // bytes; the others stay below 60.
            const unsigned length = random() % 20 ? random() % 60 : random() % 29000;
            for (unsigned at = 0; at < length; at++)
                payload += char(i % 2 ? random() : i);
            // A data field is stored with its length in front, in four bytes with the lowest
            // first.
            data.rows.push_back(key + stored(length, 4, false) + payload + stored(random(), 8));
        }
        data.sort();
        for (unsigned nodeSize : {4096, 65536})
            for (const char *compression : {"lz4", "lz4hc", "none"}) {
                data.build(directory / "index", {nodeSize, compression});
                EXPECT_TRUE(isIndexFile((directory / "index").c_str()));
                for (bool isMapped : {false, true}) {
                    // Set before openKey, so that the same file is read both ways.
                    useMemoryMappedIndexes = isMapped;
                    Owned<IKeyIndex> key(openKey(directory / "index"));
                    EXPECT_EQ(readAll(data, key.get()), data.rows);
                    EXPECT_EQ(key->numRows(), data.rows.size());
                }
                useMemoryMappedIndexes = false;
            }
    }
}

TEST(IndexFiles, RefuseWhatCannotBeBuilt)
{
    TestDirectory directory;
    // Gives the error text, or an empty string if all rows were taken. Keys have 4 bytes and rows
    // at most 100, so 3 and 101 bytes lie just outside. finish is never called.
    auto build = [&](const BuildOptions &options, std::vector<std::string> rows) {
        return errorOf([&] {
            Owned<IKeyBuilder> builder(createBuilder(directory / "bad", 4, KBFvariablesize, options, 100));
            for (const std::string &row : rows)
                builder->addRow(row.data(), 0, size32_t(row.size()));
        });
    };
    EXPECT_EQ(build({.nodeSize = 5000}, {}), "4105: Invalid index node size 5000");
    EXPECT_EQ(build({.compression = "zip"}, {}), "4106: Unknown index compression zip");
    EXPECT_EQ(build({}, {"abc"}), "4107: Index row of 3 bytes is out of range");
    EXPECT_EQ(build({}, {std::string(101, 'a')}), "4107: Index row of 101 bytes is out of range");
    // The row in the message is counted from 0, so row 1 is the second one.
    EXPECT_EQ(build({}, {"bbbb", "aaaa"}), "4108: Index rows are not in key order (row 1)");
    EXPECT_EQ(build({.checkOrder = false}, {"bbbb", "aaaa"}), "");
    // The last build took its rows but was not finished, and that must not pass for an index.
    EXPECT_FALSE(isIndexFile((directory / "bad").c_str()));
    EXPECT_FALSE(isIndexFile((directory / "missing").c_str()));
}

// ---- Damage --------------------------------------------------------------------------------------------------------

class Damage : public testing::Test
{
protected:
    Damage() : data("bigunsigned4 k; payload: string20 t; bigunsigned8 p @fileposition")
    {
        for (unsigned i = 0; i < 2000; i++) {
            // Texts of one to three digits in mixed order, padded to the 20 bytes of the field.
            // The keys rise by 3 with each row, so the rows need no sorting.
            std::string text = std::to_string(i * 7919 % 1000);
            text.resize(20, ' ');
            data.rows.push_back(stored(i * 3, 4) + text + stored(i, 8));
        }
        data.build(directory / "good");
        good = readFile(directory / "good");
    }
    // The rows that a reader finds, or the code of its error.
    std::string read(const std::string &bytes)
    {
        // The stream is a temporary, so it is closed and its bytes are written before the file is
        // opened below.
        std::ofstream(directory / "damaged", std::ios::binary) << bytes;
        std::vector<std::string> rows;
        std::string error = errorOf([&] {
            Owned<IKeyIndex> key(openKey(directory / "damaged"));
            rows = readAll(data, key.get());
            // Reads the metadata too, so that damage there has a chance to show.
            Owned<IPropertyTree> metadata(key->getMetadata());
        });
        // Each call writes other bytes to the same path, so nodes kept from the last call must not
        // answer for this one.
        clearKeyStoreCache(true);
        return error.empty() ? rows == data.rows ? "same" : "OTHER" : error.substr(0, 4);
    }

    TestDirectory directory;
    TestRows data;
    std::string good;
};

TEST_F(Damage, OfAnyByteIsNoticed)
{
    std::set<std::string> seen;
    for (bool isMapped : {false, true}) {
        useMemoryMappedIndexes = isMapped;
        // Goes byte by byte while the offset within a block of 4096 is below 40, and else in steps
        // of 331: 0 to 40, then 371, 702 and so on.
        for (size_t at = 0; at < good.size(); at += at % 4096 < 40 ? 1 : 331) {
            std::string bytes = good;
            // Flips a single bit, which changes with the offset: at 10 it is bit 2.
            bytes[at] = char(bytes[at] ^ 1 << at % 8);
            const std::string result = read(bytes);
            seen.insert(result);
            // "same" is allowed because some bytes may have no influence on what is read. Wrong
            // rows are not.
            ASSERT_TRUE(result == "same" || result == "4101" || result == "4102") << at << ": " << result;
        }
    }
    useMemoryMappedIndexes = false;
    // All three results must have turned up; otherwise the loop would not have reached every kind
    // of damage.
    EXPECT_EQ(seen.size(), 3u);
}

TEST_F(Damage, OfTheLengthIsNoticed)
{
    // Nothing, part of a block, one block, about half the file in whole blocks, all but the last
    // block, and all but the last byte.
    for (size_t length :
         {size_t(0), size_t(100), size_t(4096), good.size() / 8192 * 4096, good.size() - 4096, good.size() - 1})
        EXPECT_EQ(read(good.substr(0, length)), "4101") << length;
    // A file that is too long is refused as well, even if only zeros follow.
    EXPECT_EQ(read(good + std::string(4096, '\0')), "4101");
}

// Copied over while it is open: the new nodes are as good as the old ones, but not of this file.
TEST_F(Damage, OfAReplacedFileIsNoticed)
{
    // Without a leaf cache the reader has to go back to the file, where it meets the new nodes.
    setLeafCacheMem(0);
    Owned<IKeyIndex> key(openKey(directory / "good"));
    Owned<IKeyManager> manager(createLocalKeyManager(data.record, key.get(), nullptr, true, true));
    manager->sealFilter();
    manager->rewind(false);
    EXPECT_TRUE(manager->nextMatch());
    for (std::string &row : data.rows)
        row[10] = 'x';
    data.build(directory / "other");
    // Writes into the file that is already open; putting a new file in its place would leave the
    // reader with the old one.
    std::filesystem::copy_file(directory / "other", directory / "good",
                               std::filesystem::copy_options::overwrite_existing);
    EXPECT_EQ(errorOf([&] {
                  while (manager->nextMatch())
                      ;
              }).substr(0, 4),
              "4102");
    setLeafCacheMem(50 << 20);
}

TEST_F(Damage, OfACursorIsNoticed)
{
    Owned<IKeyIndex> key(openKey(directory / "good"));
    // The same rows in a file built separately, so only the identity of the file can tell the two
    // apart.
    data.build(directory / "other");
    Owned<IKeyIndex> other(openKey(directory / "other"));
    // Returns a manager at the start of the index, which the caller owns.
    auto create = [&](IKeyIndex *of, bool isMerger) {
        IKeyManager *manager = isMerger ? createSingleKeyMerger(data.record, of, 2, nullptr, true, true)
                                        : createLocalKeyManager(data.record, of, nullptr, true, true);
        manager->sealFilter();
        manager->rewind(false);
        return manager;
    };
    for (bool isMerger : {false, true}) {
        Owned<IKeyManager> first(create(key.get(), isMerger));
        // Moves well into the index, so that the cursor does not stand for the start.
        for (unsigned i = 0; i < 700; i++)
            first->nextMatch();
        MemoryBuffer cursor;
        first->saveCursor(cursor);
        // Restores the first length bytes of the cursor, with the byte at changed raised by one,
        // then reads to the end. NotFound is beyond any length and so changes nothing.
        auto restore = [&](IKeyIndex *into, size_t length, size_t changed) {
            MemoryBuffer bytes(length, cursor.toByteArray());
            if (changed < length)
                bytes.writeAt(unsigned(changed), byte(cursor.toByteArray()[changed] + 1));
            Owned<IKeyManager> second(create(into, isMerger));
            return errorOf([&] {
                second->restoreCursor(bytes);
                // true goes on from the restored place, where false would start again.
                second->rewind(true);
                while (second->nextMatch())
                    second->queryRow();
            });
        };
        EXPECT_EQ(restore(key.get(), cursor.length(), NotFound), "");
        const std::string refusal = "4103: Index cursor does not fit " + (directory / "other");
        EXPECT_EQ(restore(other.get(), cursor.length(), NotFound), refusal);
        // Every cut, down to no bytes at all, must be refused with the cursor's own error.
        for (size_t length = 0; length < cursor.length(); length++)
            EXPECT_EQ(restore(key.get(), length, NotFound).substr(0, 4), "4103") << length;
        // A change to any of the first 15 bytes must lead to an error, whichever it is.
        for (size_t at = 0; at < 15; at++)
            EXPECT_NE(restore(key.get(), cursor.length(), at), "") << at;
        for (size_t at = 15; at < cursor.length(); at++)
            restore(key.get(), cursor.length(), at); // some lead to another good place
    }
}

TEST_F(Damage, OfTheLayoutIsNoticed)
{
    Owned<IKeyIndex> key(openKey(directory / "good"));
    // One text has no fixed length and the other is a byte longer than the 20 in the file, so
    // neither describes the stored rows.
    for (const char *layout : {"bigunsigned4 k; payload: string t; bigunsigned8 p @fileposition",
                               "bigunsigned4 k; payload: string21 t; bigunsigned8 p @fileposition"}) {
        TestRows other(layout);
        EXPECT_EQ(errorOf([&] { readAll(other, key.get()); }).substr(0, 4), "4101");
    }
}

// ---- Other parts of a file -----------------------------------------------------------------------------------------

TEST(IndexFiles, HoldBlobs)
{
    TestDirectory directory;
    TestRows data("bigunsigned4 k; payload: unsigned8 blob; bigunsigned8 p @fileposition");
    std::mt19937 random(3);
    // Depends on i alone, so the reader can make the same blob again to compare. Blob 7 has 100007
    // bytes, blob 8 has 300 and blob 14 is empty.
    auto blobOf = [](unsigned i) {
        std::string blob(i % 50 == 7 ? 100000 + i : i % 7 * 300, char(i));
        std::mt19937 noise(i);
        // Puts noise on every byte, every second or every third one, so that blobs compress to
        // different degrees.
        for (size_t at = 0; at < blob.size(); at += 1 + i % 3)
            blob[at] = char(noise());
        return blob;
    };
    constexpr unsigned count = 3000;
    {
        Owned<IKeyBuilder> builder(createBuilder(directory / "index", 4, 0));
        for (unsigned i = 0; i < count; i++) {
            const std::string blob = blobOf(i);
            // The blob is created first, because its id becomes part of the row. The id is stored
            // with the lowest byte first, as unsigned8 is.
            const std::string row =
                stored(i, 4) + stored(builder->createBlob(size32_t(blob.size()), blob.data()), 8, false);
            builder->addRow(row.data(), i, size32_t(row.size()));
        }
        // Completes the file; the block then ends and releases the builder before the index is
        // opened.
        builder->finish(nullptr, nullptr, 0, 0);
        EXPECT_GT(builder->queryStatistic(StNumBlobCacheAdds), 10u);
    }
    // Once with a size of 0 and once with 1 MB, which is less than the 60 large blobs of about
    // 100000 bytes take together.
    for (uint64_t cacheSize : {0, 1 << 20}) {
        setBlobCacheMem(cacheSize);
        Owned<IKeyIndex> key(openKey(directory / "index"));
        Owned<IKeyManager> manager(createLocalKeyManager(data.record, key.get(), nullptr, true, true));
        manager->sealFilter();
        manager->rewind(false);
        for (unsigned i = 0; i < count; i++) {
            ASSERT_TRUE(manager->nextMatch());
            uint64_t id;
            // The id follows the four key bytes and need not be aligned, so it is copied out.
            memcpy(&id, manager->queryRow() + 4, 8);
            size32_t size;
            const byte *blob = manager->fetchBlob(id, size, nullptr);
            ASSERT_EQ(std::string(reinterpret_cast<const char *>(blob), size), blobOf(i)) << i;
            // Drops blobs only now and then and after the comparison, so that several are held at
            // a time.
            if (i % 10 == 0)
                manager->dropBlobs();
        }
        size32_t size;
        // None of these ids came from createBlob; each must give an error, from a small number up
        // to the largest.
        for (uint64_t id : {uint64_t(1), uint64_t(4095), uint64_t(4096 * 5 + 4000), uint64_t(1) << 40, ~uint64_t(0)})
            EXPECT_EQ(errorOf([&] { manager->fetchBlob(id, size, nullptr); }).substr(0, 4), "4102") << id;
    }
    setBlobCacheMem(0);
}

// Hands the builder a layout and one bloom filter. It lives on the stack, so Link and Release
// count nothing, and it must outlive the build, as must the meta and the filter it points to.
struct WriteHelper : IHVundIndexWriteArg
{
    // The list of filters ends with a null pointer.
    WriteHelper(IOutputMetaData *meta, const VundBloomFilter &bloom) : meta(meta), blooms{&bloom, nullptr} {}
    IOutputMetaData *queryDiskRecordSize() override { return meta; }
    const VundBloomFilter *const *queryBloomFilters() override { return blooms; }
    void Link() const override {}
    bool Release() const override { return false; }

    IOutputMetaData *meta;
    const VundBloomFilter *blooms[2];
};

TEST(IndexFiles, KnowWhatTheyDoNotHold)
{
    TestDirectory directory;
    TestRows data("bigunsigned4 a; bigunsigned4 b; payload: bigunsigned8 p @fileposition");
    // b takes the multiples of 6, each once, so a lookup by b finds one row or none.
    for (unsigned i = 0; i < 10000; i++)
        data.rows.push_back(stored(i / 10, 4) + stored(i * 6, 4) + stored(i, 8));
    const VundBloomFilter onB{2, 20000, 0.01};
    WriteHelper helper(data.meta.get(), onB);
    data.build(directory / "index", {.helper = &helper});
    Owned<IKeyIndex> key(openKey(directory / "index"));
    SilentLogger logger;
    Owned<IKeyManager> manager(createLocalKeyManager(data.record, key.get(), &logger, true, true));
    for (unsigned i = 0; i < 2000; i++) {
        manager->clearFilter();
        manager->append(FFnone, createFieldFilter(data.record, ("b=" + std::to_string(i * 3)).c_str()));
        manager->sealFilter();
        // An even i asks for a multiple of 6 and finds one row, an odd i finds none: 4 asks for
        // 12, which row 2 holds, and 5 asks for 15.
        EXPECT_EQ(manager->countMatches(), 1 - i % 2);
    }
    // Each of the 2000 lookups must have asked the bloom filter exactly once.
    EXPECT_EQ(logger.queryStats().get(StNumBloomAccepts) + logger.queryStats().get(StNumBloomRejects), 2000u);
    // 1000 lookups are for absent values. The filter may wrongly let some through, but fewer than
    // 50.
    EXPECT_GT(logger.queryStats().get(StNumBloomRejects), 950u);

    TestRows unsorted("real8 a; payload: bigunsigned8 p @fileposition");
    WriteHelper refused(unsorted.meta.get(), onB);
    EXPECT_EQ(errorOf([&] {
                  // The layout alone is refused, as there are no rows. The message must start with
                  // this text, so find has to give 0.
                  unsorted.build(directory / "bad", {.helper = &refused});
              }).find("4109: Field a cannot be a keyed field: "),
              0u);
}

TEST(IndexFiles, CountWithoutReadingThem)
{
    TestDirectory directory;
    TestRows data("bigunsigned4 a; payload: bigunsigned8 p @fileposition");
    for (unsigned i = 0; i < 300000; i++)
        data.rows.push_back(stored(i, 4) + stored(i, 8));
    data.build(directory / "index");
    Owned<IKeyIndex> key(openKey(directory / "index"));
    SilentLogger logger;
    Owned<IKeyManager> manager(createLocalKeyManager(data.record, key.get(), &logger, true, true));
    manager->append(FFnone, createFieldFilter(data.record, "a=5..290000"));
    manager->sealFilter();
    // Both ends belong to the range: 290000 - 5 + 1 = 289996.
    EXPECT_EQ(manager->countMatches(), 289996u);
    EXPECT_LE(logger.queryStats().get(StNumIndexSeeks), 2u);
    // Walking the range would read far more leaves than this, so the count has to come from its
    // two ends.
    EXPECT_LE(logger.queryStats().get(StNumLeafDiskFetches), 4u);
}

TEST(IndexFiles, GiveTranslatedRows)
{
    TestDirectory directory;
    TestRows data("bigunsigned2 a; payload: string3 t; unsigned2 n; bigunsigned8 p @fileposition");
    for (unsigned i = 0; i < 100; i++)
        data.rows.push_back(stored(i, 2) + "abc" + stored(i % 10, 2, false) + stored(i, 8));
    data.build(directory / "index");
    Owned<IKeyIndex> key(openKey(directory / "index"));
    Owned<IOutputMetaData> wanted(
        createRecordMeta("bigunsigned2 a; payload: unsigned8 n; string t; bigunsigned8 p @fileposition"));
    const RtlRecord &record = *wanted->queryTypeInfo();
    Owned<IDynamicTransform> translator(createRecordTranslator(data.record, record));
    // The manager takes the layout that is wanted, not that of the file; the translator turns
    // stored rows into it.
    Owned<IKeyManager> manager(createLocalKeyManager(record, key.get(), nullptr, true, true));
    manager->useTranslator(translator.get());
    // n is a payload field, and the filter names it by the wanted layout, where it is wider and in
    // another place. It matches rows 7, 17 and so on up to 97.
    manager->append(FFnone, createFieldFilter(record, "n=7"));
    manager->sealFilter();
    manager->rewind(false);
    for (unsigned i = 7; i < 100; i += 10) {
        ASSERT_TRUE(manager->nextMatch());
        // n has grown from two bytes to eight, and the text now has its length in front.
        EXPECT_EQ(asRow(*manager), stored(i, 2) + stored(7, 8, false) + stored(3, 4, false) + "abc" + stored(i, 8));
    }
    EXPECT_FALSE(manager->nextMatch());
}

// ---- Other processes and threads -----------------------------------------------------------------------------------

TEST(IndexFiles, AreReadOnByAnotherProcess)
{
    TestDirectory directory;
    TestRows data("bigunsigned4 a; payload: string5 t; bigunsigned8 p @fileposition");
    // Three rows in a row share each key.
    for (unsigned i = 0; i < 5000; i++)
        data.rows.push_back(stored(i / 3, 4) + "hello" + stored(i, 8));
    data.build(directory / "index");
    Owned<IKeyIndex> key(openKey(directory / "index"));
    Owned<IKeyManager> manager(createLocalKeyManager(data.record, key.get(), nullptr, true, true));
    manager->sealFilter();
    manager->rewind(false);
    // Reads rows 0 to 1233. Row 1234 has the same key, 411, as the one before it, so the cursor
    // must hold more than the key to go on at the right row.
    for (unsigned i = 0; i < 1234; i++)
        manager->nextMatch();
    MemoryBuffer cursor;
    manager->saveCursor(cursor);
    // The cursor must also fit an exact copy under another name.
    std::filesystem::copy_file(directory / "index", directory / "copy");

    const pid_t child = fork();
    if (!child) {
        Owned<IKeyIndex> copy(openKey(directory / "copy"));
        Owned<IKeyManager> reader(createLocalKeyManager(data.record, copy.get(), nullptr, true, true));
        reader->restoreCursor(cursor);
        reader->sealFilter();
        reader->rewind(true);
        bool isRight = true;
        for (unsigned i = 1234; i < 5000; i++)
            isRight = isRight && reader->nextMatch() && asRow(*reader) == data.rows[i];
        // Leaves at once, so that the child neither runs destructors nor goes on with the other
        // tests. Its exit code is the only result the parent gets.
        _exit(isRight && !reader->nextMatch() ? 0 : 1);
    }
    int status;
    waitpid(child, &status, 0);
    // The whole status is compared, so a child that was ended by a signal fails the test too.
    EXPECT_EQ(status, 0);
}

TEST(IndexFiles, AreReadByManyThreadsFromATightCache)
{
    TestDirectory directory;
    TestRows data("bigunsigned4 a; payload: string5 t; bigunsigned8 p @fileposition");
    for (unsigned i = 0; i < 30000; i++)
        data.rows.push_back(stored(i, 4) + "hello" + stored(i, 8));
    data.build(directory / "index");
    // 40960 bytes against 510000 bytes of rows, so the threads keep pushing out one another's
    // leaves.
    setLeafCacheMem(10 * 4096);
    Owned<IKeyIndex> key(openKey(directory / "index"));
    std::atomic<unsigned> wrong{0};
    std::vector<std::thread> threads;
    for (unsigned thread = 0; thread < 4; thread++)
        threads.emplace_back([&, thread] {
            std::mt19937 random(thread);
            // The key is shared by the threads, but each has a manager of its own, since that
            // holds the position.
            Owned<IKeyManager> manager(createLocalKeyManager(data.record, key.get(), nullptr, true, true));
            manager->sealFilter();
            for (unsigned i = 0; i < 3000; i++) {
                const unsigned row = random() % 30000;
                // The next row may lie before the current one, so each lookup starts again from
                // the front.
                manager->rewind(false);
                if (!manager->skipTo(0, 4, data.rows[row].data()) || asRow(*manager) != data.rows[row])
                    wrong++;
                // Each thread empties the caches six times while the others are reading.
                if (i % 500 == thread)
                    releaseNodeCaches();
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0u);
    setLeafCacheMem(50 << 20);
}

// Lookups in many files pass over those without a match. Some keys fill several leaves, and some files are empty.
TEST(IndexFiles, ArePassedOverOnlyIfTheyHaveNoMatch)
{
    constexpr unsigned numFiles = 40, numKeys = 3000, lookups = 1500, numThreads = 3;
    TestDirectory directory;
    std::vector<TestRows> files;
    Owned<IKeyIndexSet> keys(createKeyIndexSet());
    std::mt19937 numbers(5);
    useMemoryMappedIndexes = true;
    for (unsigned file = 0; file < numFiles; file++) {
        TestRows &data = files.emplace_back("data5 k; payload: bigunsigned8 p @fileposition");
        // Every eighth file is empty, the first one included. The others have keys from a window
        // of 500 that starts at first.
        const unsigned numRows = file % 8 ? numbers() % 3000 : 0, first = numbers() % numKeys;
        // Every fourth row has the key in the middle of the window, up to 750 equal ones in a
        // file.
        for (unsigned i = 0; i < numRows; i++)
            data.rows.push_back(stored(i % 4 ? first + numbers() % 500 : first + 250, 5) + stored(i, 8));
        data.sort();
        const std::string path = directory / "index" + std::to_string(file);
        data.build(path);
        // The temporary gives up its reference at the end of the statement, so the set has to keep
        // its own.
        keys->append(Owned<IKeyIndex>(openKey(path)).get());
    }
    std::atomic<unsigned> wrong{0}, numRead{0};
    const auto lookUp = [&](unsigned thread) {
        std::mt19937 random(thread);
        Owned<IKeyManager> manager(createLocalKeyManager(files[0].record, nullptr, nullptr, true, true));
        for (unsigned i = 0; i < lookups; i++) {
            // Two lookups in three are for a single key, the rest for a range of up to 30 keys.
            const unsigned low = random() % (numKeys + 500), high = low + (i % 3 ? 0 : random() % 30);
            const std::string least = stored(low, 5), behind = stored(high + 1, 5), most = stored(high, 5);
            // The manager was made without a key, so it gets one before its filter is built. The
            // sealed filter then serves all the files.
            manager->useKey(keys->queryKey(0));
            manager->clearFilter();
            manager->append(FFnone, createRangeFilter(files[0].record, 0, {least.begin(), least.end()},
                                                      {most.begin(), most.end()}));
            manager->sealFilter();
            std::vector<std::string> found, expected;
            // File 0 is read without asking; after that findNextKey names the next file that may
            // have a match.
            for (unsigned file = 0; file < numFiles; file = manager->findNextKey(*keys, file + 1)) {
                manager->useKey(keys->queryKey(file));
                manager->rewind(false);
                while (manager->nextMatch())
                    found.push_back(asRow(*manager));
                numRead++;
            }
            // A bound of five bytes sorts before every row that starts with it. Rows with the key
            // least are thus included, and those with the key behind are not.
            for (const TestRows &data : files)
                expected.insert(expected.end(), std::lower_bound(data.rows.begin(), data.rows.end(), least),
                                std::lower_bound(data.rows.begin(), data.rows.end(), behind));
            // The order counts too: file by file, and sorted within each.
            wrong += found != expected;
            if (i % 100 == 0)
                releaseNodeCaches();
        }
    };
    std::vector<std::thread> threads;
    for (unsigned thread = 0; thread < numThreads; thread++)
        threads.emplace_back(lookUp, thread);
    for (std::thread &thread : threads)
        thread.join();
    useMemoryMappedIndexes = false;
    EXPECT_EQ(wrong, 0u);
    // wrong tells that no match was passed over; this tells that files are in fact passed over,
    // more than half of the 180000 possible reads.
    EXPECT_LT(numRead, numThreads * lookups * numFiles / 2);
}

} // namespace
