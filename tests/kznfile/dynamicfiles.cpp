// Files that agents learn of from the server.
#include "kzn/kznfile/dynamicfiles.h"
#include "kzn/kzn/packetheader.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznfile/filecache.h"
#include "kzn/kznfile/filequestion.h"
#include "kzn/kznfile/subfile.h"
#include "kzn/kznqueue/agentlogger.h"
#include "platform/core/buffer.h"
#include "platform/core/clock.h"
#include "platform/core/runscope.h"
#include "platform/runtime/storedlayout.h"
#include "platform/udp/messagepacker.h"
#include "platform/udp/transport.h"
#include "tests/kit/transport.h"
#include "tests/kznpilk/node.h"

namespace {

Owned<IFileDescriptor> createFile(unsigned numParts, const char *layout, int crc)
{
    Owned<IFileDescriptor> file(createFileDescriptor());
    file->setPartCount(numParts);
    for (unsigned i = 0; i < numParts; ++i)
        file->placePart(i, SocketEndpoint(), ("/data/part" + std::to_string(i)).c_str(), nullptr);
    file->queryProperties().writeInt64("@formatCrc", crc);
    setRtlFormat(file->queryProperties(), Owned<IOutputMetaData>(createRecordMeta(layout)).get());
    return file;
}

std::string partsOf(IFileDescriptor *file)
{
    std::string parts;
    for (unsigned i = 0; file && i < file->countParts(); ++i)
        if (file->queryPartAt(i))
            parts += (parts.empty() ? "" : ",") + std::to_string(i);
    return parts;
}

} // namespace

TEST(DynamicFiles, TellAnAgentOfThePartsThatItReads)
{
    struct Case
    {
        unsigned numParts, channel;
        bool isLocal, isIndex;
        const char *sent;
    };
    numChannels = 4;
    for (const Case &c : {Case{10, 2, true, false, "1,5,9"},
                          {3, 2, false, false, "0,1,2"},
                          {9, 1, true, true, "0,4"},
                          {2, 1, false, true, "0,1"},
                          {1, 1, true, true, "0"},
                          {1, 2, true, false, ""}}) {
        Owned<IFileDescriptor> file = createFile(c.numParts, "unsigned4 id", 5);
        std::vector<SubFile> subFiles;
        for (const char *name : {"a::one", "a::two", "a::three"})
            subFiles.push_back(shareLayout(describeSubFile(name, file.get(), nullptr), subFiles));
        MemoryBuffer bytes;
        writeSubFiles(bytes, subFiles, c.channel, c.isLocal, c.isIndex);
        std::vector<SubFile> read = readSubFiles(bytes, "a::all");
        EXPECT_EQ(bytes.remaining(), 0u);
        ASSERT_EQ(read.size(), 3u);
        EXPECT_EQ(partsOf(read[1].descriptor.get()), c.sent);
        EXPECT_EQ(read[1].countParts(), *c.sent ? c.numParts : 0);
        EXPECT_EQ(read[1].layout.get(), read[2].layout.get());
        EXPECT_EQ(bool(read[1].layout), *c.sent != 0);

        for (unsigned length = 0; length < bytes.length(); length += 7) {
            MemoryBuffer cut(length, bytes.toByteArray());
            EXPECT_NE(errorOf([&] { readSubFiles(cut, "a::all"); }), "") << length;
        }
    }
    numChannels = 1;
}

namespace {

/// The server's end: it has one file, and loses the first questions.
class FileServer : public PlainTransport, private IPendingCallback
{
public:
    unsigned numLost = 0, numAsked = 0, numPending = 0;
    Owned<IResolvedFile> file;
    CDateTime date; // that it says the file has

    IMessagePacker *createOutputStream(const QuirnPacketHeader &header, bool outOfBand,
                                       const IQuirnContextLogger &) override
    {
        EXPECT_TRUE(outOfBand);
        EXPECT_EQ(header.activityId, unsigned(QUIRN_FILECALLBACK));
        return new Question(*this);
    }
    IPendingCallback *notePendingCallback(const QuirnPacketHeader &, const char *) override
    {
        ++numPending;
        answer.clear();
        return this;
    }
    void removePendingCallback(IPendingCallback *) override { --numPending; }

private:
    struct Question : CInterfaceOf<IMessagePacker>
    {
        explicit Question(FileServer &server) : server(server) {}
        void *getBuffer(unsigned len, bool) override
        {
            row.resize(len);
            return row.data();
        }
        void putBuffer(const void *, unsigned, bool) override {}
        void flush() override { server.ask(row); }
        void flushBehind(const MemoryBuffer &, unsigned) override { flush(); }
        void sendMetaInfo(const void *, unsigned) override {}
        unsigned size() const override { return 0; }
        FileServer &server;
        std::string row;
    };
    void ask(const std::string &row)
    {
        ++numAsked;
        EXPECT_STREQ(row.c_str() + 2, "a::file");
        if (numLost) {
            --numLost;
            return;
        }
        file->serializePartial(answer, 1, row[1]);
        MemoryBuffer stamp;
        date.serialize(stamp);
        answer.writeAt(1, stamp.peek<uint64_t>());
        packFileAnswer(answer);
        EXPECT_LT(answer.length(), 65000u) << "one datagram";
    }
    void Link() const override { PlainTransport::Link(); }
    bool Release() const override { return PlainTransport::Release(); }
    bool wait(unsigned msecs) override
    {
        if (!answer.length())
            sleepMs(msecs);
        return answer.length() != 0;
    }
    MemoryBuffer &queryData() override { return answer; }

    MemoryBuffer answer;
};

} // namespace

TEST(DynamicFiles, AreAskedForUntilTheServerAnswersAndThenKept)
{
    numChannels = 1;
    FileServer server;
    Owned<IResolvedFileCreator> file(createResolvedFile("a::file", nullptr, false));
    file->addSubFile(createFile(3, "unsigned4 id", 5).get(), nullptr);
    server.file.take(file.detach());
    server.numLost = 2;

    AgentContextLogger logger;
    QuirnPacketHeader packet(RemoteActivityId{1, 7}, 10, 1, 0);
    CDateTime date;
    int waits = 0;
    auto findAgain = [&](bool isLocal) {
        return Owned<const IResolvedFile>(queryAgentDynamicFileCache()->lookupDynamicFile(
            logger, "a::file", date, 0, packet, false, isLocal, [&](bool begins) { waits += begins ? 1 : -1; }));
    };
    auto find = [&](bool isLocal) { // for another run
        ++packet.uid;
        return findAgain(isLocal);
    };
    ElapsedTimer timer;
    Owned<const IResolvedFile> first = find(true);
    EXPECT_LT(timer.elapsedMs(), 2 * callbackTimeout) << "not that long for each lost datagram";
    EXPECT_EQ(server.numAsked, 3u);
    EXPECT_EQ(first->getNumParts(), 3u);
    EXPECT_EQ(findAgain(true).get(), first.get()) << "one for all requests of a run";
    EXPECT_EQ(server.numAsked, 3u);
    EXPECT_NE(find(true).get(), first.get()) << "without a date it may be another file by now";
    EXPECT_EQ(server.numPending, 0u);
    EXPECT_EQ(waits, 0);

    date.set(1000);
    server.date = date;
    Owned<const IResolvedFile> local = find(true), all = find(false);
    EXPECT_NE(local.get(), all.get()) << "it has only some of the parts";
    EXPECT_EQ(find(false).get(), all.get());
    EXPECT_EQ(find(true).get(), all.get());
    EXPECT_EQ(server.numAsked, 6u);
    date.set(2000);
    server.date = date;
    EXPECT_NE(find(true).get(), all.get());
    EXPECT_EQ(server.numAsked, 7u);
    date.clear();

    Owned<IResolvedFileCreator> large(createResolvedFile("a::file", nullptr, false));
    large->addSubFile(createFile(3000, "unsigned4 id", 5).get(), nullptr);
    server.file.take(large.detach());
    EXPECT_EQ(find(true)->getNumParts(), 3000u);

    server.numLost = 100;
    {
        struct EndedRun : IRunCheck
        {
            void checkAbort() override { throwError(7, "ended"); }
        } ended;
        RunScope scope(&ended);
        timer.restart();
        EXPECT_EQ(errorOf([&] { find(true); }), "7: ended") << "nobody waits for the file any more";
        EXPECT_LT(timer.elapsedMs(), callbackTimeout);
    }
    callbackRetries = 1;
    callbackTimeout = 50;
    EXPECT_TRUE(errorOf([&] { find(true); }).starts_with("1462")) << "no reply: the server asks again";
    EXPECT_EQ(server.numPending, 0u);
    callbackRetries = 3;
    callbackTimeout = 5000;
    releaseAgentDynamicFileCache();
}
