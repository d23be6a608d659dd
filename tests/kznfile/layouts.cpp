// What becomes of the rows and positions of a file whose layout and parts are as described.
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/filepartmap.h"
#include "kzn/kznfile/translatorset.h"
#include "platform/runtime/meta.h"
#include "platform/store/filedesc.h"
#include "tests/kznpilk/node.h"

TEST(FilePartMap, FindsThePartOfAPosition)
{
    // All bits set stands for a total that is not known. The second case expects it, because the
    // size of its last part is not recorded.
    constexpr offset_t unknown = ~offset_t(0);
    struct Case
    {
        std::vector<const char *> partSizes; // null: not recorded
        const char *fileSize;
        std::vector<std::pair<offset_t, unsigned>> positions; // and their parts; 0: none
        offset_t total;
        const char *error;
    };
    // With sizes 100, 200, 0 and 50 the parts begin at 0, 100, 300 and 300. Position 300 therefore
    // belongs to part 4, as the empty part 3 holds no position, and 350 is already past the end. A
    // size may be missing for the last part, which then takes every position from its base on, but
    // not for an earlier one, as later bases would be unknown. It may not be missing either when
    // the file states a total to check against.
    const Case cases[] = {
        {{"100", "200", "0", "50"}, "350", {{0, 1}, {99, 1}, {100, 2}, {300, 4}, {349, 4}, {350, 0}}, 350, ""},
        {{"100", nullptr}, nullptr, {{99, 1}, {100, 2}, {1ull << 60, 2}}, unknown, ""},
        {{"100", nullptr},
         "350",
         {},
         0,
         "1409: CFilePartMap: file part sizes do not add up to expected total size (-1 vs 350"},
        {{nullptr, "100"}, nullptr, {}, 0, "1409: CFilePartMap: file sizes not known for file a::file"},
        {{}, nullptr, {}, 0, "3000: assert(numParts) failed"},
    };
    for (const Case &c : cases) {
        Owned<IFileDescriptor> file(createFileDescriptor());
        file->setPartCount(unsigned(c.partSizes.size()));
        file->queryProperties().setAttribute("@size", c.fileSize);
        for (unsigned i = 0; i < c.partSizes.size(); ++i)
            file->queryPartAt(i)->queryProperties().setAttribute("@size", c.partSizes[i]);
        Owned<IFilePartMap> map;
        const std::string error = errorOf([&] { map.take(createFilePartMap("a::file", *file)); });
        EXPECT_EQ(error.empty(), !*c.error) << error;
        // The 1409 messages are compared in full. For the file without parts it is enough that
        // creation fails.
        if (error.starts_with("1409")) {
            EXPECT_EQ(error, c.error);
        }
        if (!map)
            continue;
        EXPECT_EQ(map->getTotalSize(), c.total);
        for (auto [position, part] : c.positions) {
            unsigned found = 0;
            // When mapOffset() throws, found keeps its 0, which is what the table gives for a
            // position in no part. One comparison thus serves both outcomes.
            const std::string outside = errorOf([&, place = position] { found = map->mapOffset(place); });
            EXPECT_EQ(found, part) << position;
            EXPECT_EQ(outside.starts_with("1409: CFilePartMap: file position"), !part) << outside;
            if (part) {
                EXPECT_LE(map->getBase(part), position);
            }
        }
        // Parts count from 1, so getNumParts() + 1 is the first number past the last part, and
        // asking for its base must fail.
        EXPECT_NE(errorOf([&] { map->getBase(map->getNumParts() + 1); }), "");
    }
}

namespace {

// Against this layout smallLayout lacks name and largeLayout has a field too many. keyedChange is
// for indexes: it widens id, which is a keyed field there, while name is payload.
constexpr char wantedLayout[] = "unsigned4 id; string name";
constexpr char smallLayout[] = "unsigned4 id";
constexpr char largeLayout[] = "unsigned4 id; string name; real8 more";
constexpr char keyedChange[] = "unsigned8 id; payload: string name";

struct Stored
{
    const char *layout; // null: unknown
    // Sub files with the same nonzero crc share a translator. With 0 they do not, even if both
    // need one: two files of crc 0 with different layouts give "0 1".
    int crc;
    FileFormatMode fileMode = FileFormatMode::flat;
    bool isPresent = true;
};

/// For each sub file "-" when its rows fit, or the first of those with the same translator: "0 0 2"; or the error.
std::string translate(RecordTranslationMode mode, const std::vector<Stored> &files, int expectedCrc = 1,
                      FileFormatMode fileMode = FileFormatMode::flat)
{
    Owned<IOutputMetaData> wanted(
        createRecordMeta(fileMode == FileFormatMode::index ? "unsigned4 id; payload: string name" : wantedLayout));
    // Owns the layouts, while the entries of stored hold bare pointers to them, so it has to live
    // until the set has been asked. Growth of the vector moves the owners and not the layouts, so
    // earlier pointers stay good.
    std::vector<Owned<IOutputMetaData>> layouts;
    std::vector<StoredRows> stored;
    for (const Stored &file : files) {
        layouts.emplace_back(file.layout ? createRecordMeta(file.layout) : nullptr);
        stored.push_back({"a::file", file.isPresent, file.fileMode, file.crc, layouts.back().get()});
    }
    Owned<ITranslatorSet> set;
    const std::string error = errorOf([&] {
        set.take(createTranslatorSet(stored, {1, wanted.get(), expectedCrc, wanted.get(), mode, fileMode, "q"}));
    });
    if (!set)
        return error;
    std::string found;
    bool any = false, same = true;
    for (unsigned i = 0; i < files.size(); ++i) {
        // Looks for the first sub file with the same translator pointer. The search ends at i at
        // the latest, where a file is compared with itself.
        unsigned first = 0;
        while (set->queryTranslator(first) != set->queryTranslator(i))
            ++first;
        any |= set->queryTranslator(i) != nullptr;
        // Consistent means that every sub file has what file 0 has, and having no translator
        // counts as well: "- -" is consistent and "0 -" is not.
        same &= !first;
        found += (i ? " " : "") + (set->queryTranslator(i) ? std::to_string(first) : "-");
    }
    EXPECT_EQ(set->isTranslating(), any);
    EXPECT_EQ(set->hasConsistentTranslation(), same);
    return found;
}

} // namespace

TEST(TranslatorSet, MakesWhatEachSubFileNeeds)
{
    using enum RecordTranslationMode;
    constexpr char untranslatable[] =
        "1411: Untranslatable record layout mismatch detected for file a::file (disk format not serialized)";
    struct Case
    {
        RecordTranslationMode mode;
        std::vector<Stored> files;
        const char *translators;
        // The entries with wantedLayout carry crc 1 too, so by default their rows fit and they
        // need no translator.
        int expectedCrc = 1;
        FileFormatMode fileMode = FileFormatMode::flat;
    };
    // In the second case the two files of crc 5 share a translator and the one of crc 6 gets its
    // own, hence "0 0 2". An unknown layout can do with the translator of a file with the same
    // crc, but alone with crc 5 it is an error. With crc 0, or the expected 1, it is taken to fit.
    const Case cases[] = {
        {Payload, {{wantedLayout, 1}, {wantedLayout, 1}}, "- -"},
        {Payload, {{largeLayout, 5}, {largeLayout, 5}, {smallLayout, 6}}, "0 0 2"},
        {Payload, {{largeLayout, 5}, {nullptr, 5}}, "0 0"}, // the same rows
        {Payload, {{largeLayout, 0}, {smallLayout, 0}}, "0 1"},
        {Payload, {{nullptr, 0}, {nullptr, 1}}, "- -"},
        {Payload, {{nullptr, 5}}, untranslatable},
        {Payload, {{largeLayout, 5}, {largeLayout, 5, FileFormatMode::csv}}, "0 -"},
        {Payload, {{nullptr, 0, FileFormatMode::flat, false}, {largeLayout, 5}}, "0 0"},
        {PayloadRemoveOnly, {{largeLayout, 5}}, "0"},
        {PayloadRemoveOnly,
         {{smallLayout, 6}},
         "0: Translatable file layout mismatch reading file a::file but translation disabled when expected fields are "
         "missing from source. It lacks: name. Write the file again, or remove these fields from the query"},
        {AlwaysOXT, {{smallLayout, 6}, {nullptr, 7}}, "- -"},
        {Payload,
         {{keyedChange, 5, FileFormatMode::index}},
         "1411: Record layout mismatch detected in keyed fields for file a::file: field 1 is \"unsigned8 id\" in the "
         "file, and \"unsigned4 id\" in the query",
         1,
         FileFormatMode::index},
    };
    // The index of the case is printed on failure, since several cases differ in little but a crc.
    for (const Case &c : cases)
        EXPECT_EQ(translate(c.mode, c.files, c.expectedCrc, c.fileMode), c.translators) << (&c - cases);
    EXPECT_THAT(translate(None, {{wantedLayout, 1}, {largeLayout, 5}}), testing::HasSubstr("Layout of file a::file"));
}
