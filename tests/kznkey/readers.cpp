// Rows of flat files, read from their parts, from memory and by in-memory indexes.
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/fileioarray.h"
#include "kzn/kznfile/indexmanager.h"
#include "kzn/kznfile/translatorset.h"
#include "kzn/kznqueue/agentlogger.h"
#include "platform/core/buffer.h"
#include "platform/runtime/record.h"
#include "platform/tree/xml.h"
#include "tests/kit/errors.h"
#include "tests/kit/memoryfile.h"

#include <atomic>
#include <functional>
#include <gmock/gmock.h>
#include <random>
#include <thread>

namespace {

constexpr char storedLayout[] = "unsigned2 id; string name";
constexpr char otherLayout[] = "string name; unsigned1 more; unsigned4 id";

std::string bytesOf(auto value) { return {reinterpret_cast<const char *>(&value), sizeof(value)}; }
std::string textField(const std::string &text) { return bytesOf(uint32_t(text.size())) + text; }
std::string row(unsigned id, const std::string &name) { return bytesOf(uint16_t(id)) + textField(name); }

/// Every row ends where the next one begins.
struct Rows
{
    std::vector<std::string> texts; // "" where a group ends
    std::vector<std::string> positions;
};

class Readers : public testing::Test
{
protected:
    Readers() : stored(createRecordMeta(storedLayout)), wanted(createRecordMeta(storedLayout)) {}

    void addPart(const std::string &bytes, offset_t base = 0, unsigned subFile = 0, const char *name = "a::file",
                 int crc = 0)
    {
        files->addFile(new MemoryFile(bytes), base, subFile, name, crc);
    }
    void addMissingPart() { files->addFile(nullptr, 0, 0, nullptr, 0); }

    Owned<IInMemoryIndexManager> createManager(bool preload = false)
    {
        Owned<IInMemoryIndexManager> manager(
            createInMemoryIndexManager(stored->queryRecordAccessor(true), false, "a::file"));
        manager->load(files.get(), preload);
        return manager;
    }
    Owned<ITranslatorSet> createTranslators(std::vector<IOutputMetaData *> layouts)
    {
        std::vector<StoredRows> subFiles;
        for (IOutputMetaData *layout : layouts)
            subFiles.push_back({"a::file", true, FileFormatMode::flat, int(rtlFormatCrc(layout)), layout});
        const int crc = int(rtlFormatCrc(wanted.get()));
        return Owned<ITranslatorSet>(
            createTranslatorSet(subFiles, {crc, wanted.get(), crc, wanted.get(), RecordTranslationMode::Payload,
                                           FileFormatMode::flat, "q"}));
    }
    ScoredRowFilter createFilter(std::initializer_list<const char *> conditions)
    {
        ScoredRowFilter filter;
        for (const char *condition : conditions)
            filter.addFilter(createFieldFilter(wanted->queryRecordAccessor(true), condition));
        return filter;
    }

    /// All that is left. `cursors`: where to go on behind each row.
    Rows readAll(IDirectReader &reader, std::vector<std::string> *cursors = nullptr)
    {
        Rows read;
        RtlDynRow view(wanted->queryRecordAccessor(true));
        for (unsigned nulls = 0; nulls < 2;) {
            const byte *next = reader.nextRow();
            if (!next) {
                ++nulls;
                read.texts.emplace_back();
                continue;
            }
            nulls = 0;
            view.setRow(next);
            read.texts.push_back(std::to_string(view.getUInt(0)) + std::string(view.getText(1)));
            const uint64_t local = reader.getLocalFilePosition(next);
            read.positions.push_back(std::to_string(reader.getFilePosition(next)) + " " +
                                     std::to_string(local >> 48 & 0x7FFF) + ":" +
                                     std::to_string(local & 0xFFFFFFFFFFFF) + " " + reader.queryLogicalFilename(next));
            reader.finishedRow();
            if (cursors) {
                MemoryBuffer cursor;
                reader.serializeCursorPos(cursor);
                cursors->emplace_back(reinterpret_cast<const char *>(cursor.toByteArray()), cursor.length());
            }
        }
        read.texts.resize(read.texts.size() - 2);
        return read;
    }
    static offset_t positionOf(const std::string &cursor)
    {
        return MemoryBuffer(cursor.size(), cursor.data()).peek<uint64_t>();
    }

    Owned<CFileIOArray> files{new CFileIOArray};
    Owned<IOutputMetaData> stored, wanted;
    AgentContextLogger logger;
};

} // namespace

TEST_F(Readers, SeeTheSameFromPartsAndFromMemoryAndGoOnAnywhere)
{
    addPart(row(1, "a") + row(2, "bb"), 0);
    addMissingPart();
    addPart("", 100);
    addPart(row(3, "c") + row(4, "d"), 100);
    addPart(row(5, "e"), 0, 1, "a::other");
    Owned<ITranslatorSet> translators = createTranslators({stored.get(), stored.get()});
    for (bool preload : {false, true}) {
        Owned<IInMemoryIndexManager> manager = createManager(preload);
        auto readFrom = [&](offset_t pos, unsigned partNo, unsigned numParts, auto *cursors) {
            Owned<IDirectReader> reader(
                manager->createReader(createFilter({"id=1..3,5"}), false, pos, partNo, numParts, translators.get()));
            return readAll(*reader, cursors);
        };
        std::vector<std::string> cursors;
        const Rows all = readFrom(0, 0, 1, &cursors);
        EXPECT_THAT(all.texts, testing::ElementsAre("1a", "2bb", "3c", "5e"));
        EXPECT_THAT(all.positions,
                    testing::ElementsAre("0 0:0 a::file", "7 0:7 a::file", "100 3:0 a::file", "0 4:0 a::other"));
        for (size_t i = 0; i < cursors.size(); ++i)
            EXPECT_EQ(readFrom(positionOf(cursors[i]), 0, 1, (std::vector<std::string> *)nullptr).texts.size(),
                      all.texts.size() - i - 1);
        for (unsigned numParts : {2, 3, 7}) {
            std::vector<std::string> together;
            for (unsigned i = 0; i < numParts; ++i)
                for (const std::string &text : readFrom(0, i, numParts, (std::vector<std::string> *)nullptr).texts)
                    together.push_back(text);
            EXPECT_EQ(together, all.texts) << numParts << " side by side";
        }
        EXPECT_NE(errorOf([&] { readFrom(1000, 0, 1, (std::vector<std::string> *)nullptr); }), "");
    }
}

TEST_F(Readers, EndGroupsThatHadRows)
{
    stored.take(createRecordMeta(storedLayout, true));
    const std::string more(1, 0), end(1, 1);
    addPart(row(1, "a") + more + row(2, "a") + end + row(9, "x") + end + row(3, "b") + more + row(9, "x") + end);
    addPart(row(4, "c") + end);
    Owned<ITranslatorSet> translators = createTranslators({stored.get()});
    for (bool preload : {false, true}) {
        Owned<IInMemoryIndexManager> manager = createManager(preload);
        Owned<IDirectReader> reader(manager->createReader(createFilter({"id=1..8"}), true, 0, 0, 1, translators.get()));
        EXPECT_THAT(readAll(*reader).texts, testing::ElementsAre("1a", "2a", "", "3b", "", "4c"));
        reader.take(manager->createReader(createFilter({"id=1..8"}), false, 0, 0, 1, translators.get()));
        EXPECT_THAT(readAll(*reader).texts, testing::ElementsAre("1a", "2a", "3b", "4c")) << "for who wants none";
    }
}

TEST_F(Readers, TranslateRowsAndConditionsForEachSubFile)
{
    Owned<IOutputMetaData> other(createRecordMeta(otherLayout));
    wanted.take(createRecordMeta("unsigned2 id; string name; unsigned8 pos @fileposition"));
    auto otherRow = [](unsigned id, const char *name) { return textField(name) + "!" + bytesOf(id); };
    addPart(row(1, "a") + row(2, "b"), 0, 0, "a::file", 11);
    addPart(otherRow(100000, "x") + otherRow(2, "b") + otherRow(1, "a"), 50, 1, "a::file", 12);
    Owned<ITranslatorSet> translators = createTranslators({stored.get(), other.get()});
    Owned<IDirectReader> reader(
        createManager()->createReader(createFilter({"id=2..", "name=b..w"}), false, 0, 0, 1, translators.get()));
    const byte *next = reader->nextRow();
    ASSERT_TRUE(next);
    reader->finishedRow();
    next = reader->nextRow();
    ASSERT_TRUE(next);
    RtlDynRow view(wanted->queryRecordAccessor(true), next);
    EXPECT_EQ(view.getUInt(0), 2u);
    EXPECT_EQ(view.getText(1), "b");
    EXPECT_EQ(view.getUInt(2), 60u) << "behind the first row";
    reader->finishedRow();
    EXPECT_FALSE(reader->nextRow());
    EXPECT_NE(errorOf([&] { reader->queryDirectStreamReader(); }), "");
    EXPECT_EQ(errorOf([&] { createManager(true); }),
              "1412: Cannot load superfile with mismatching formats into memory");
}

TEST_F(Readers, ReadTextPartByPart)
{
    addPart("one\ntwo", 0);
    addPart("three", 7);
    Owned<ITranslatorSet> translators = createTranslators({stored.get()});
    for (bool preload : {false, true}) {
        Owned<IDirectReader> reader(
            createManager(preload)->createReader(RowFilter(), false, 0, 0, 1, translators.get()));
        IDirectStreamReader &text = *reader->queryDirectStreamReader();
        size32_t got;
        text.peek(100, got);
        EXPECT_EQ(got, 7u);
        text.skip(4);
        char word[6] = {};
        EXPECT_NE(errorOf([&] { text.get(5, word); }), "");
        EXPECT_EQ(text.read(5, word), 3u);
        EXPECT_STREQ(word, "two");
        EXPECT_FALSE(text.eos());
        EXPECT_EQ(text.queryFilePart(), 2u);
        text.get(5, word);
        EXPECT_STREQ(word, "three");
        EXPECT_EQ(text.makeFilePositionLocal(8), LocalPositionFlag | 1ull << 48 | 1);
        EXPECT_EQ(text.makeFilePosition(5), 5u) << "of a part that is done with";
        EXPECT_TRUE(text.eos());
        EXPECT_EQ(text.tell(), 12u);
    }
}

TEST_F(Readers, FindByIndexWhatAScanFinds)
{
    std::mt19937 random(7);
    for (unsigned part = 0; part < 3; ++part) {
        std::string bytes;
        for (unsigned i = 0; i < 200; ++i)
            bytes += row(random() % 20, std::string(random() % 3, char('a' + random() % 4)));
        addPart(bytes);
    }
    Owned<ITranslatorSet> translators = createTranslators({stored.get()});
    Owned<IInMemoryIndexManager> manager = createManager();
    Owned<IPropertyTree> indexes(createPTreeFromXMLString(
        "<MemIndex><FieldSet><Field name='name'/><Field name='id'/></FieldSet><FieldSet><Field name='id'/></FieldSet>"
        "</MemIndex>"));
    manager->setKeyInfo(*indexes);
    manager->setKeyInfo(*indexes);

    const std::initializer_list<const char *> filters[] = {
        {"name=a..b", "id=3..5,9"}, {"id=4,(7..9),19.."}, {"name=cc"}, {"id=30"},
        {"id=5", "name=..a,c.."},   {"name=", "id=1"}};
    for (auto &conditions : filters) {
        const ScoredRowFilter filter = createFilter(conditions);
        Owned<IDirectReader> scan(manager->createReader(filter, false, 0, 0, 1, translators.get()));
        Owned<IDirectReader> keyed(manager->selectKey(filter, translators.get(), logger));
        ASSERT_TRUE(keyed && keyed->isKeyed());
        std::vector<std::string> cursors;
        const Rows found = readAll(*keyed, &cursors);
        EXPECT_THAT(found.positions, testing::UnorderedElementsAreArray(readAll(*scan).positions))
            << *conditions.begin();
        for (size_t i = 0; i < cursors.size(); i += 5) {
            MemoryBuffer cursor(cursors[i].size(), cursors[i].data());
            Owned<IDirectReader> resumed(manager->selectKey(cursor, filter, translators.get()));
            EXPECT_EQ(readAll(*resumed).positions,
                      std::vector<std::string>(found.positions.begin() + i + 1, found.positions.end()));
        }
    }
    MemoryBuffer damaged;
    damaged.append("id.0").append(600u);
    EXPECT_NE(errorOf([&] { manager->selectKey(damaged, createFilter({}), translators.get()); }), "");

    EXPECT_FALSE(Owned<IDirectReader>(manager->selectKey(createFilter({}), translators.get(), logger)));
    inMemoryKeysEnabled = false;
    EXPECT_FALSE(Owned<IDirectReader>(manager->selectKey(createFilter({"id=1"}), translators.get(), logger)));
    inMemoryKeysEnabled = true;
}

TEST_F(Readers, AreRightWhileOthersLoadAndIndexTheFile)
{
    std::string bytes;
    for (unsigned i = 0; i < 2000; ++i)
        bytes += row(i % 100, "x");
    addPart(bytes);
    addPart(bytes);
    Owned<ITranslatorSet> translators = createTranslators({stored.get()});
    Owned<IPropertyTree> byId(createPTreeFromXMLString("<MemIndex><FieldSet><Field name='id'/></FieldSet></MemIndex>"));
    const ScoredRowFilter filter = createFilter({"id=7"});
    for (unsigned round = 0; round < 5; ++round) {
        Owned<IInMemoryIndexManager> manager = createManager();
        std::atomic<unsigned> found{0};
        std::vector<std::thread> threads;
        for (unsigned i = 0; i < 4; ++i)
            threads.emplace_back([&, i] {
                if (i % 2)
                    manager->setKeyInfo(*byId);
                for (unsigned share = 0; share < 2; ++share) {
                    Owned<IDirectReader> reader(manager->createReader(filter, false, 0, share, 2, translators.get()));
                    for (; reader->nextRow(); reader->finishedRow())
                        ++found;
                }
                Owned<IDirectReader> keyed(manager->selectKey(filter, translators.get(), logger));
                for (unsigned left = 40; keyed && keyed->nextRow(); --left)
                    EXPECT_TRUE(left);
            });
        for (std::thread &thread : threads)
            thread.join();
        EXPECT_EQ(found, 4 * 40u);
    }
}

TEST_F(Readers, RefuseFilesThatAreNotWhole)
{
    Owned<IPropertyTree> byId(createPTreeFromXMLString("<MemIndex><FieldSet><Field name='id'/></FieldSet></MemIndex>"));
    Owned<IPropertyTree> byNobody(
        createPTreeFromXMLString("<MemIndex><FieldSet><Field name='nobody'/></FieldSet></MemIndex>"));
    EXPECT_EQ(errorOf([&] { createManager()->setKeyInfo(*byNobody); }),
              "0: Invalid MemIndex specification - field name nobody not found (fields are id,name)");

    // The last row of a part runs on into the next one.
    const std::string whole = row(1, "abcdef");
    addPart(whole.substr(0, 8));
    addPart(whole.substr(8) + row(2, "b"));
    Owned<ITranslatorSet> translators = createTranslators({stored.get()});
    for (bool preload : {false, true}) {
        Owned<IDirectReader> reader(
            createManager(preload)->createReader(RowFilter(), false, 0, 0, 1, translators.get()));
        EXPECT_NE(errorOf([&] { reader->nextRow(); }), "");
    }
    EXPECT_NE(errorOf([&] { createManager()->setKeyInfo(*byId); }), "");

    files.take(new CFileIOArray);
    files->addFile(new MemoryFile(row(1, "a"), 100), 0, 0, "a::file", 0);
    for (bool preload : {false, true})
        EXPECT_EQ(errorOf([&] {
                      Owned<IDirectReader> reader(
                          createManager(preload)->createReader(RowFilter(), false, 0, 0, 1, translators.get()));
                      readAll(*reader);
                  }),
                  "1410: A part of file a::file ends after 7 of 100 bytes");
}
