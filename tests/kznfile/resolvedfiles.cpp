// Logical files whose parts lie on the disk, as the channels of a cluster see them.
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznfile/fileioarray.h"
#include "kzn/kznfile/indexmanager.h"
#include "kzn/kznfile/translatorset.h"
#include "platform/index/keybuilder.h"
#include "platform/index/keyindex.h"
#include "platform/io/stream.h"
#include "platform/runtime/storedlayout.h"
#include "platform/store/filedesc.h"
#include "tests/kznpilk/node.h"

#include <filesystem>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class ResolvedFiles : public NodeTest
{
protected:
    // The number of channels is global. The base class sets it to 1, so it can be raised only
    // after that, and the destructor lowers it again for later tests.
    ResolvedFiles() { numChannels = 3; }
    ~ResolvedFiles() override { numChannels = 1; }

    // Files on the disk are numbered from 0, so part 1 of "one" is "one0".
    std::string path(const std::string &name, unsigned part) const
    {
        return directory + "/" + name + std::to_string(part);
    }

    /// The text of each part; null: it is missing on the disk.
    Owned<IFileDescriptor> createFile(const std::string &name, const std::vector<const char *> &parts)
    {
        // A null part is not written. describe() then finds no file and publishes no size for it.
        for (unsigned i = 0; i < parts.size(); ++i)
            if (parts[i])
                atomicWriteFile(path(name, i).c_str(), parts[i]);
        return describe(name, unsigned(parts.size()));
    }
    /// Every part but a top-level key at the end has one row.
    Owned<IFileDescriptor> createIndex(const std::string &name, unsigned numParts)
    {
        // Collects the parts as they are finished, because the top-level key is built from all of
        // them.
        Owned<IKeyIndexSet> keys(createKeyIndexSet());
        for (unsigned i = 0; i < numParts; ++i) {
            Owned<IFile> file(createFileObject(path(name, i).c_str()));
            Owned<IFileIOStream> out(createBufferedIOStream(Owned<IFileIO>(file->open(IFOcreate)).get()));
            // A single part is an ordinary one: the test on i keeps it from being taken for a
            // top-level key with nothing below it.
            if (i && i + 1 == numParts) {
                buildTopLevelKey(out.get(), keys.get(), 0);
                continue;
            }
            Owned<IKeyBuilder> builder(createKeyBuilder(out.get(), 0, 4, 4096, 4, 0, nullptr, nullptr, true, false));
            // Big-endian, so that comparing bytes orders the keys as numbers. Each part holds its
            // own number, which makes the parts ascend one after the other.
            const uint32_t row = __builtin_bswap32(i);
            builder->addRow(&row, 0, sizeof(row));
            builder->finish(nullptr, nullptr, 4, 0);
            // The part is opened for reading right below, so all of it has to be written out
            // first.
            out->close();
            keys->append(Owned<IKeyIndex>(createKeyIndex(path(name, i).c_str(), 0,
                                                         Owned<IFileIO>(file->open(IFOread)).get(), NotFound, false, 0))
                             .get());
        }
        Owned<IFileDescriptor> index = describe(name, numParts);
        index->queryProperties().setAttribute("@kind", "key");
        return index;
    }
    Owned<IFileDescriptor> describe(const std::string &name, unsigned numParts)
    {
        Owned<IFileDescriptor> file(createFileDescriptor());
        file->setPartCount(numParts);
        for (unsigned i = 0; i < numParts; ++i) {
            Owned<IPropertyTree> part(createPTree("Part"));
            const offset_t size = Owned<IFile>(createFileObject(path(name, i).c_str()))->size();
            // A part that is not on the disk is left without "@size". Whether a size is published
            // decides later if its absence can be excused, so it matters whether a test calls this
            // before or after removing a file.
            if (size != unknownFileSize)
                part->writeInt64("@size", int64_t(size));
            file->placePart(i, SocketEndpoint(), path(name, i).c_str(), part.detach());
        }
        return file;
    }
    static Owned<IResolvedFile> resolve(std::initializer_list<IFileDescriptor *> subFiles)
    {
        // More than one sub file makes it a super file.
        Owned<IResolvedFileCreator> file(createResolvedFile("a::file", nullptr, subFiles.size() > 1));
        for (IFileDescriptor *sub : subFiles)
            file->addSubFile(sub, nullptr);
        return file;
    }
    /// "BASE text" of each part, "-" where the channel has none.
    static std::vector<std::string> readParts(const IResolvedFile &file, unsigned channel, bool isOpt = false)
    {
        Owned<IFileIOArray> files(file.getIFileIOArray(isOpt, channel));
        std::vector<std::string> parts;
        // Entry 0 of the array is not a part, so the parts run from 1 to length() - 1.
        for (unsigned i = 1; i < files->length(); ++i) {
            offset_t base;
            Owned<IFileIO> part(files->getFilePart(i, base));
            // One byte less than the array is read into zeroed memory, so the text is always
            // terminated.
            char text[10] = {};
            if (part)
                part->read(0, sizeof(text) - 1, text);
            parts.push_back(part ? std::to_string(base) + " " + text : "-");
        }
        return parts;
    }
    /// The rows of each sub file's key, for each part.
    static std::vector<std::string> readKeys(const IResolvedFile &file, unsigned channel, bool isOpt = false)
    {
        Owned<IKeyArray> keys(file.getKeyArray(isOpt, channel));
        std::vector<std::string> parts;
        // Unlike readParts() this starts at 0, since on channel 0 the keys are in set 0.
        for (unsigned i = 0; i < keys->length(); ++i) {
            std::string part;
            IKeyIndexSet *set = keys->querySet(i);
            for (unsigned sub = 0; set && sub < set->count(); ++sub) {
                IKeyIndex *key = set->queryKey(sub);
                // A sub file with no key at this part still takes its place in the set and shows
                // as "-": "1-" is one row from the first sub file and nothing from the second.
                part += !key ? "-" : (key->isTopLevelKey() ? "top" : "") + std::to_string(key->numRows());
            }
            parts.push_back(part);
        }
        return parts;
    }
};

} // namespace

TEST_F(ResolvedFiles, GiveEachChannelItsParts)
{
    Owned<IResolvedFile> file =
        resolve({createFile("one", {"a", "bb", "c", "d", "e"}).get(), createFile("two", {"x", "y"}).get()});
    // The parts of "one" hold 6 bytes and those of "two" 2.
    EXPECT_EQ(file->getFileSize(), 8u);
    // Parts are dealt out in turn to the three channels, so channel 1 gets parts 1 and 4. Both the
    // dealing and the bases start again with each sub file: "x" is at 0 and on channel 1, though
    // it is the sixth part of all.
    EXPECT_THAT(readParts(*file, 1), ElementsAre("0 a", "-", "-", "4 d", "-", "0 x", "-"));
    EXPECT_THAT(readParts(*file, 2), ElementsAre("-", "1 bb", "-", "-", "5 e", "-", "1 y"));
    // Channel 0 sees every part.
    EXPECT_THAT(readParts(*file, 0), ElementsAre("0 a", "1 bb", "3 c", "4 d", "5 e", "0 x", "1 y"));
    // With no part missing, isOpt makes no difference and the same array is handed out again. Both
    // references live until the comparison is done, so equal addresses do mean one object.
    EXPECT_EQ(Owned<IFileIOArray>(file->getIFileIOArray(false, 1)).get(),
              Owned<IFileIOArray>(file->getIFileIOArray(true, 1)).get());
}

TEST_F(ResolvedFiles, GiveEachChannelItsKeys)
{
    Owned<IResolvedFile> file = resolve({createIndex("one", 5).get(), createIndex("two", 3).get()});
    EXPECT_TRUE(file->isKey());
    // On channel 0 each index is represented by its top-level key, which has one row more than
    // there are ordinary parts: 5 for the four of "one".
    EXPECT_THAT(readKeys(*file, 0), ElementsAre("top5top3"));
    EXPECT_THAT(readKeys(*file, 1), ElementsAre("", "11", "", "", "1-")); // the top-level key of two is no part
    // Part 3 is the only one of this channel. In "two" the third file is its top-level key, so
    // there it has no part 3.
    EXPECT_THAT(readKeys(*file, 3), ElementsAre("", "", "", "1-", ""));
    // Without a top-level key the single part itself is what channel 0 gets.
    EXPECT_THAT(readKeys(*resolve({createIndex("three", 1).get()}), 0), ElementsAre("1"));
    Owned<IFileDescriptor> flat = createFile("flat", {"a"});
    flat->queryProperties().setAttribute("@kind", "flat");
    // Keys and flat files cannot be sub files of one file.
    EXPECT_NE(errorOf([&] { resolve({createIndex("four", 1).get(), flat.get()}); }), "");
}

TEST_F(ResolvedFiles, AreReadHereIfTheyAreSmallAndTheDiskHasAllOfThisVersion)
{
    CDateTime past;
    past.setText("2020-02-20T20:20:20");
    struct Case
    {
        const char *name, *published;
        offset_t largestPart;
        bool isHere;
    };
    // The files on the disk all get the first of these times. A part published with another time,
    // or with none, cannot be taken for the same version, so the small array is refused.
    for (const Case &one :
         {Case{"same", "2020-02-20T20:20:20", 0, true}, Case{"other", "2020-02-20T20:20:22", 0, false},
          Case{"unknown", nullptr, 0, false}, Case{"large", "2020-02-20T20:20:20", getSmallIndexSize() + 1, false}}) {
        Owned<IFileDescriptor> index = createIndex(one.name, 4);
        for (unsigned i = 0; i < 4; ++i) {
            IPropertyTree &part = index->queryPartAt(i)->queryProperties();
            if (one.published)
                part.setAttribute("@modified", one.published);
            if (i == 1 && one.largestPart) {
                // The file on the disk grows along with its published size. They still agree, and
                // what rules this index out is the limit alone.
                std::filesystem::resize_file(path(one.name, i), one.largestPart);
                part.writeInt64("@size", int64_t(one.largestPart));
            }
            // This has to follow the resizing, which changes the time of the file.
            Owned<IFile>(createFileObject(path(one.name, i).c_str()))->setModified(past);
        }
        Owned<IKeyArray> keys(resolve({index.get()})->getSmallKeyArray());
        EXPECT_EQ(bool(keys), one.isHere) << one.name;
        // There are four files but only three ordinary parts, as the last file is the top-level
        // key. Set 3 is thus the last ordinary part, with its one row.
        EXPECT_TRUE(!keys || (keys->length() == 4 && keys->querySet(3)->queryKey(0)->numRows() == 1));
        // One part gone is enough for there to be no array, even for the index that was accepted
        // above.
        remove(path(one.name, 2).c_str());
        EXPECT_FALSE(Owned<IKeyArray>(resolve({index.get()})->getSmallKeyArray())) << one.name;
    }
}

TEST_F(ResolvedFiles, MissPartsOnlyWhenTheyAreOptional)
{
    Owned<IResolvedFile> file = resolve({createFile("one", {"a", "b", "c", nullptr}).get()});
    // The missing fourth part belongs to channel 1, like the first.
    EXPECT_THAT(readParts(*file, 1, true), ElementsAre("0 a", "-", "-", "-"));
    EXPECT_TRUE(errorOf([&] { readParts(*file, 1); }).starts_with("1420: Could not open file"));
    // Neither the failure nor the array with a gap may be remembered, or the part would stay
    // missing in one of the two reads that follow.
    atomicWriteFile(path("one", 3).c_str(), "d");
    EXPECT_THAT(readParts(*file, 1), ElementsAre("0 a", "-", "-", "3 d")) << "found once it is there";
    EXPECT_THAT(readParts(*file, 1, true), ElementsAre("0 a", "-", "-", "3 d"));

    // The first is described while its part exists, so it has a published size and its later
    // absence is an error even if the file is optional. The second is described before there is
    // anything at its path.
    Owned<IFileDescriptor> known = createFile("two", {"a"}), outOfReach = describe("loop", 1);
    remove(path("two", 0).c_str());
    EXPECT_TRUE(errorOf([&] { readParts(*resolve({known.get()}), 1, true); }).starts_with("1420: Could not open file"))
        << "somebody has published it";
    // The link points to itself, so opening it fails for another reason than absence, and being
    // optional does not excuse that.
    ASSERT_EQ(symlink("loop0", path("loop", 0).c_str()), 0);
    EXPECT_THAT(errorOf([&] { readParts(*resolve({outOfReach.get()}), 1, true); }), HasSubstr("symbolic links"));

    // A super file without sub files: reading its keys is an error unless it is optional, which
    // gives an empty array.
    Owned<IResolvedFile> empty(createResolvedFile("a::empty", nullptr, true));
    EXPECT_EQ(errorOf([&] { readKeys(*empty, 0); }), "1410: Key a::empty has no key parts");
    EXPECT_THAT(readKeys(*empty, 0, true), ElementsAre());
    EXPECT_EQ(empty->getFileMap(), nullptr);
}

TEST_F(ResolvedFiles, AreReadThroughOneManagerForEachChannelAndLayout)
{
    // Both layouts have rows of one byte and differ only in the type of the field, so it is the
    // type that must tell the managers apart.
    Owned<IOutputMetaData> layout(createRecordMeta("string1 name")), other(createRecordMeta("data1 name"));
    Owned<IFileDescriptor> parts = createFile("one", {"ab", "c", "d", "e"});
    setRtlFormat(parts->queryProperties(), layout.get());
    parts->queryProperties().writeInt64("@formatCrc", rtlFormatCrc(layout.get()));
    Owned<IResolvedFile> file = resolve({parts.get()});
    const int crc = int(rtlFormatCrc(layout.get()));
    Owned<ITranslatorSet> translators(file->getTranslators(crc, layout.get(), crc, layout.get(),
                                                           RecordTranslationMode::Payload, FileFormatMode::flat, "q"));
    auto manage = [&](IOutputMetaData *stored, bool preload) {
        return Owned<IInMemoryIndexManager>(file->getIndexManager(false, 1, stored, preload));
    };
    Owned<IInMemoryIndexManager> manager = manage(translators->queryActualLayout(0), false);
    std::string rows;
    Owned<IDirectReader> reader(manager->createReader(RowFilter(), false, 0, 0, 1, translators.get()));
    // A row has to be finished before the next one is asked for. A null row ends the loop.
    for (; const byte *row = reader->nextRow(); reader->finishedRow())
        rows += char(*row);
    // Channel 1 of three has parts 1 and 4, "ab" and "e", and each byte is a row.
    EXPECT_EQ(rows, "abe");
    // Asking to preload does not make another manager when channel and layout are the same.
    EXPECT_EQ(manage(layout.get(), true).get(), manager.get());
    EXPECT_NE(manage(other.get(), false).get(), manager.get());
}

TEST_F(ResolvedFiles, SayHowTheirLinesAreSplit)
{
    Owned<IFileDescriptor> parts = createFile("one", {"a;b"});
    parts->queryProperties().setAttribute("@csvSeparate", ";");
    Owned<IResolvedFile> file = resolve({parts.get()});
    Owned<IResolvedFileCreator> super(createResolvedFile("a::super", nullptr, true));
    super->addSubFile(file.get());
    MemoryBuffer sent;
    file->serializePartial(sent, 1, true);
    // Made from the serialized form alone, so the separator must have travelled with it.
    Owned<IResolvedFile> onAgent(createResolvedFile("a::file", sent));
    // The cast gives the three pointers one type, without which the list in braces would not
    // compile.
    for (const IResolvedFile *each : {file.get(), static_cast<IResolvedFile *>(super.get()), onAgent.get()}) {
        ASSERT_TRUE(each->queryProperties());
        EXPECT_STREQ(each->queryProperties()->queryAttribute("@csvSeparate"), ";");
    }
}
