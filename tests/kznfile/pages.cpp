// What is remembered of the page cache.
#include "kzn/kzn/settings.h"
#include "kzn/kzncontrol/control.h"
#include "kzn/kznfile/pagerecord.h"
#include "kzn/kznplan/logger.h"
#include "platform/index/keybuilder.h"
#include "platform/io/stream.h"
#include "tests/kit/directory.h"
#include "tests/kznfile/support.h"

using testing::HasSubstr;

namespace {

std::string reportOf(const PageRecord &record, unsigned channel = PageRecord::allChannels)
{
    StringBuffer text;
    record.format(record.getPages(), channel, text);
    return text.text();
}

/// Writes down what the reader calls.
class Listener final : public ICacheWarmer
{
public:
    void startFile(const char *name) override { calls += name + std::string("("); }
    bool warmBlock(const char *, NodeType type, offset_t start, offset_t end) override
    {
        // Positions become numbers of 8192-byte pages, in decimal, and the end is exclusive: "1a"
        // in the text is told as "26-27".
        calls += std::to_string(type) + ":" + std::to_string(start >> 13) + "-" + std::to_string(end >> 13) + " ";
        // False asks the reader to skip the rest of the current file. Blobs answer so here to let
        // a test see that this is heeded.
        return type != NodeBlob;
    }
    void endFile() override { calls += ")"; }
    void report() override {}
    std::string calls;
};

} // namespace

TEST(PageRecord, KeepsTheLatestPagesAndTellsThemAsRuns)
{
    // Room for 8 pages, given in bytes.
    PageRecord record(8 << 13);
    unsigned a = record.addFile("a", 2), b = record.addFile("b", 3);
    // A name with the separator "|" in it would make the line unreadable, and the reports below do
    // not have this file.
    record.noteRead(record.addFile("a|b", 2), 0, 1);
    record.noteRead(a, 8000, 20000); // pages 0 to 3
    record.noteRead(b, 8192, 1);
    record.noteRead(b, 0, 0);
    // Page 2 is already known from the first read, yet it is noted again as a newer entry. This
    // decides what is left after the overwriting below.
    record.noteRead(a, 2 << 13, 1);
    record.noteRead(a, 5 << 13, 1);
    EXPECT_EQ(reportOf(record), "2|a| 0-3 5\n3|b| 1\n");
    EXPECT_EQ(reportOf(record, 3), "3|b| 1\n");
    // Six new pages leave room for the two latest older entries, the second reading of page 2 and
    // page 5 of a. Pages are written in hexadecimal, so these six are 20 to 25.
    record.noteRead(b, 0x20 << 13, 6 << 13);
    EXPECT_EQ(reportOf(record), "2|a| 2 5\n3|b| 20-25\n") << "the oldest are overwritten";
    // This read covers 0x280000 pages, and the 8 that fit are the last ones, 27fff8 to 27ffff.
    record.noteRead(b, 0, offset_t(5) << 32);
    EXPECT_EQ(reportOf(record), "3|b| 27fff8-27ffff\n") << "the end of a long run";
    record.clear();
    EXPECT_EQ(reportOf(record), "");

    // Zero turns recording off, while a size from 1 to 8191 could not hold one page and is
    // refused.
    EXPECT_FALSE(PageRecord(0).isActive());
    EXPECT_EQ(errorOf([] { PageRecord(8191); }), "1410: cacheTrackSize(8191) is the size in bytes it cannot be < 8192");
}

TEST(CacheInfo, IsReadUpToWhatCannotBeRead)
{
    struct Case
    {
        const char *text, *calls;
        bool isComplete;
    };
    // A letter after "*" gives the node type of that entry alone, and an entry without one is told
    // as 127. At text that cannot be read the reader stops with false, but the file it had begun
    // is still ended and earlier entries stay told. Blank lines around the entries do no harm.
    for (const Case &c : {Case{"1|f| 0-3\n", "f(127:0-4 )", true},
                          {"2|k| *R0 *L5-6 1A", "k(0:0-1 1:5-7 127:26-27 )", true},
                          {"\n1|f| 1a\n2|g| 0\n ", "f(127:26-27 )g(127:0-1 )", true}, // as a reply has it
                          {"1|f| *B1 2 3\n1|g| 4\n", "f(2:1-2 )g(127:4-5 )", true},   // the listener wants no more of f
                          {"1|f| 1\n1|g", "f(127:1-2 )", false},
                          {"1|f| 1x\n1|g| 1\n", "f(127:1-2 )", false},
                          {"", "", true},
                          {"nothing", "", false}}) {
        Listener listener;
        EXPECT_EQ(warmOsCache(c.text, listener), c.isComplete) << c.text;
        EXPECT_EQ(listener.calls, c.calls) << c.text;
    }
    Listener listener;
    // A node type that does not exist is an exception, unlike other unreadable text.
    EXPECT_THAT(errorOf([&] { warmOsCache("1|f| *X1", listener); }), HasSubstr("Unknown node type"));
}

TEST_F(FileCacheTest, WarmsUpFromWhatThePreviousRunKept)
{
    // The pages are kept below this directory, in one named after quirnName, which is "here".
    setenv("ZORV_DLLSERVER_PATH", directory.c_str(), 1);
    const std::string options = "  cacheTrackSize: 1048576\n";
    configure(options);
    const std::string text(100000, 'x');
    write("f.1", text);
    Owned<IFileDescriptor> file = describe("f", text);
    // Byte 99999 lies in page 99999 / 8192 = 12, hence the "c".
    const std::string line = "1|" + pathOf("f.1") + "| 0 c\n";
    const std::filesystem::path kept = directory + "/here/cacheInfo.1";
    {
        Owned<ILazyFileIO> part = find(*file);
        char byte;
        part->read(0, 1, &byte);
        part->read(99999, 1, &byte);
        // One second lets the reporter write while soon() is waiting. The period is global and is
        // put back afterwards.
        cacheReportPeriodSeconds = 1;
        queryFileCache()->startCacheReporter();
        ASSERT_TRUE(soon([&] { return std::filesystem::exists(kept); }));
        cacheReportPeriodSeconds = 300;
    }
    EXPECT_EQ(readFile(kept), line);

    // Starts over with a new cache that has recorded nothing, so the pages reported below must
    // come from the kept file.
    configure(options);
    Owned<ILazyFileIO> part = find(*file);
    testing::internal::CaptureStderr();
    queryFileCache()->loadSavedOsCacheInfo();
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::Not(HasSubstr("kzncache failed")));
    StringBuffer report;
    queryFileCache()->reportOsCache(report, ~0U);
    EXPECT_EQ(report.text(), line);
    // The range goes far beyond the file, and the report must end at its last page, c.
    queryFileCache()->warmOsCache(("1|" + pathOf("f.1") + "| 0-ffffffffffff\n").c_str());
    queryFileCache()->reportOsCache(report, ~0U);
    EXPECT_THAT(report.text(), HasSubstr("| 0-c\n")) << "no further than the file";
    unsetenv("ZORV_DLLSERVER_PATH");
}

namespace {

std::string runControl(const std::string &request)
{
    StringBuffer reply;
    StringContextLogger logctx;
    doControlMessage(*Owned<IPropertyTree>(createPTreeFromXMLString(request.c_str())), reply, logctx);
    return reply.text();
}

} // namespace

TEST_F(FileCacheTest, LoadsTheIndexNodesThatAreListed)
{
    configure("  cacheTrackSize: 1048576\n");
    const std::string path = pathOf("k.1");
    write("k.1", "");
    Owned<IFile> target(createFileObject(path.c_str()));
    Owned<IFileIO> out(target->open(IFOcreate));
    Owned<IFileIOStream> stream(createBufferedIOStream(out.get()));
    Owned<IKeyBuilder> builder(createKeyBuilder(stream.get(), 0, 8, 8192, 8, 0, nullptr, "none", true, false));
    // Swapping the bytes makes the order of the stored bytes that of the numbers, so the rows
    // arrive in ascending order as the builder needs them. They are enough to make pages 1 to 3
    // leaves.
    for (uint64_t i = 0; i < 50000; ++i) {
        uint64_t row = __builtin_bswap64(i * 0x10000001);
        builder->addRow(&row, i, sizeof(row));
    }
    unsigned crc;
    builder->finish(nullptr, &crc, 8, 0);
    stream->close();
    // The text is only there for its length, so that the published size is that of the index just
    // built.
    Owned<IFileDescriptor> file = describe("k", std::string(target->size(), ' '), 1, "key");
    // The index was written now, and describe() publishes a fixed time that it would not match.
    file->queryPartAt(0)->queryProperties().setAttribute("@modified", nullptr);
    Owned<ILazyFileIO> part = find(*file, 0, false, QUIRN_KEY);

    // What one node reports can be sent to another as it stands.
    const std::string info = " <CacheInfo>\n1|" + path + "| *L1-3 5\n </CacheInfo>\n";
    runControl("<control:setCacheInfo>" + info + "</control:setCacheInfo>");
    EXPECT_THAT(runControl("<control:cacheInfo/>"), HasSubstr("*L1-3"));
}
