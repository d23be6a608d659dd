// New data under a running node, by every way that the documentation names.

#include "platform/core/clock.h"
#include "platform/index/keybuilder.h"
#include "platform/io/file.h"
#include "platform/io/stream.h"
#include "platform/runtime/record.h"
#include "platform/tree/tree.h"
#include "tests/endtoend/node.h"
#include "tests/kit/port.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <set>
#include <sys/wait.h>
#include <thread>

using namespace std::string_literals;
namespace fs = std::filesystem;

class ReleaseTest : public NodeTest
{
protected:
    static constexpr unsigned numRows = 500;

    void SetUp() override
    {
        NodeTest::SetUp();
        readerPort = reservePort();
        writeConfiguration(directory + "/reader.yaml", readerPort,
                           "{querySets: releases, queryDir: readers, resolveLocally: true}");
    }
    void TearDown() override
    {
        stopReader();
        NodeTest::TearDown();
    }
    void stopReader()
    {
        if (reader > 0) {
            int status = -1;
            kill(reader, SIGTERM);
            waitpid(reader, &status, 0);
            EXPECT_EQ(status, 0) << readFile(directory + "/reader.log");
        }
        reader = 0;
    }
    void startReader(const std::string &query, const std::vector<std::string> &libraries = {},
                     const std::vector<std::string> &environment = {})
    {
        if (!fs::exists(libraryPath(query))) {
            std::vector<std::string> publishing{"--config=reader.yaml", "--querySet=releases", copyLibrary(query)};
            for (const std::string &library : libraries)
                publishing.push_back(copyLibrary(library));
            ASSERT_EQ(run("quirnpublish", publishing), 0);
        }
        reader = startProgram(directory, "quirn", {"--config=reader.yaml"}, "reader.log", environment);
        for (int i = 0; i < 3000 && ask(query, 1).status != 200; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    Reply ask(const std::string &query, unsigned n)
    {
        return HttpClient(readerPort).get("releases/" + query + "/json?n=" + std::to_string(n));
    }
    void reload() { EXPECT_EQ(HttpClient(readerPort).get("control/reload/json").status, 200); }
    static std::string row(unsigned n, unsigned edition)
    {
        return "{\"n\": " + std::to_string(n) + ",\"edition\": " + std::to_string(edition) + "}";
    }

    /// Asks from several threads until the work is done: each result has to be one of the latest two editions, and with
    /// `areSame`, all results of a reply have to be of the same one.
    void askDuring(const std::string &query, const std::vector<std::string> &results, const std::function<void()> &work,
                   bool areSame = false)
    {
        std::atomic<bool> isDone{false};
        std::atomic<unsigned> numAsked{0}, numFailed{0};
        std::string failure;
        std::vector<std::thread> clients;
        for (unsigned client = 0; client < 3; ++client)
            clients.emplace_back([&, client] {
                HttpClient http(readerPort);
                for (unsigned n = client; !isDone; n = (n + 101) % numRows) {
                    const unsigned oldest = edition > 1 ? edition - 1 : 1;
                    const Reply reply = http.get("releases/" + query + "/json?n=" + std::to_string(n));
                    const unsigned latest = edition;
                    std::set<std::string> right;
                    bool isOneWhole = false;
                    for (unsigned one = oldest; one <= latest; ++one) {
                        size_t numOfThis = 0;
                        for (const std::string &result : results)
                            if (reply.body.find("\"" + result + "\": {\"Row\": [" + row(n, one) + "]}") !=
                                std::string::npos) {
                                right.insert(result);
                                ++numOfThis;
                            }
                        isOneWhole |= numOfThis == results.size();
                    }
                    const bool isRight = reply.status == 200 && (areSame ? isOneWhole : right.size() == results.size());
                    ++numAsked;
                    if (!isRight && !numFailed++)
                        failure = std::to_string(oldest) + " to " + std::to_string(latest) + ": " + reply.body;
                }
            });
        work();
        isDone = true;
        for (std::thread &client : clients)
            client.join();
        EXPECT_EQ(numFailed, 0u) << "of " << numAsked << "\n" << failure;
        EXPECT_GT(numAsked, 50u);
    }

    unsigned short readerPort = 0;
    std::atomic<unsigned> edition{0};

private:
    int reader = 0;
};

/// Indexes that nobody published: they are replaced by others of their name.
class ReplacedFiles : public ReleaseTest
{
protected:
    void build(const std::string &name)
    {
        Owned<IOutputMetaData> layout(createRecordMeta(("bigunsigned4 n; payload: " + std::string(newField) +
                                                        "unsigned4 edition; bigunsigned8 place @fileposition")
                                                           .c_str()));
        const std::string path = directory + "/" + name;
        Owned<IFile> file(createFileObject((path + ".new").c_str()));
        Owned<IFileIOStream> out(createBufferedIOStream(Owned<IFileIO>(file->open(IFOcreate)).get()));
        const unsigned rowSize = *newField ? 12 : 8;
        Owned<IKeyBuilder> builder(createKeyBuilder(out.get(), 0, rowSize, 4096, 4, 0, nullptr, nullptr, true, false));
        for (unsigned n = 0; n < numRows; ++n) {
            const uint32_t fields[] = {__builtin_bswap32(n), *newField ? ~0u : unsigned(edition), edition};
            builder->addRow(fields, 0, rowSize);
        }
        Owned<IPropertyTree> metadata(createPTree("metadata"));
        metadata->writeText("_record_OXT", layout->queryTypeInfo()->queryLayout());
        builder->finish(metadata.get(), nullptr, 0, 0);
        out->close();
        fs::rename(path + ".new", path);
    }
    void publishMap()
    {
        CDateTime time;
        StringBuffer text;
        Owned<IFile>(createFileObject((directory + "/timed.key").c_str()))->getModified(time);
        time.dropFraction();
        std::ofstream(directory + "/map.xml") << "<PackageMap><Package id='replaced' resolveLocally='1'>"
                                              << "<File id='replaced::timed' kind='key' directory='" << directory
                                              << "' partmask='timed.key' numparts='1'>"
                                              << "<Part num='1' size='" << fs::file_size(directory + "/timed.key")
                                              << "' modified='" << time.getText(text).text() << "'/></File>"
                                              << "<File id='replaced::untimed' kind='key' directory='" << directory
                                              << "' partmask='untimed.key' numparts='1'/></Package></PackageMap>";
        std::string output;
        EXPECT_EQ(run("quirnpublish", {"--config=reader.yaml", "--querySet=releases", "--packages=map.xml"}, &output),
                  0)
            << output;
    }
    void release(const std::vector<const char *> &indexes)
    {
        ++edition;
        for (const char *name : indexes)
            build(name);
    }
    void expectLatest(const std::vector<std::string> &results)
    {
        const std::string reply = ask("replaced", edition).body;
        for (const std::string &result : results)
            EXPECT_NE(reply.find("\"" + result + "\": {\"Row\": [" + row(edition, edition) + "]}"), reply.npos)
                << reply;
    }

    const char *newField = ""; // of the next indexes, with its type
};

/// Only the indexes themselves tell which fields they have.
TEST_F(ReplacedFiles, MayHaveOtherFields)
{
    release({"timed.key", "untimed.key", "local.key"});
    publishMap();
    startReader("replaced");
    for (const char *field : {"unsigned4 price; ", ""}) {
        newField = field;
        release({"timed.key", "untimed.key", "local.key"});
        publishMap();
        reload();
        expectLatest({"Timed", "Untimed", "Local"});
    }
}

TEST_F(ReplacedFiles, ComeIntoServiceWithAReload)
{
    release({"timed.key", "untimed.key", "local.key"});
    publishMap();
    startReader("replaced");
    const std::vector<std::string> plain{"Untimed", "Local"}, all{"Timed", "Untimed", "Local"};
    askDuring("replaced", plain, [&] {
        for (unsigned i = 0; i < 10; ++i) {
            release({"untimed.key", "local.key"});
            reload();
            expectLatest(plain);
        }
    });
    release({"timed.key", "untimed.key", "local.key"});
    publishMap();
    reload();
    askDuring("replaced", all, [&] {
        for (unsigned i = 0; i < 10; ++i) {
            release({"timed.key", "untimed.key", "local.key"});
            publishMap();
            reload();
            expectLatest(all);
        }
    });
}

TEST_F(ReplacedFiles, MayArriveLaterIfTheyAreOptional)
{
    release({"timed.key", "local.key"});
    publishMap();
    startReader("replaced");
    expectLatest({"Timed", "Local"});
    release({"untimed.key"});
    reload();
    expectLatest({"Untimed"});
}

TEST_F(ReplacedFiles, ServeAgainOnceTheyAreRestored)
{
    release({"timed.key", "untimed.key", "local.key"});
    publishMap();
    startReader("replaced");
    const std::string path = directory + "/local.key", content = readFile(path);
    const fs::file_time_type time = fs::last_write_time(path);
    for (const bool isReloadedBetween : {false, true}) {
        fs::resize_file(path, 0);
        EXPECT_NE(ask("replaced", 1).status, 200);
        if (isReloadedBetween)
            reload();
        std::ofstream(path) << content; // into the same file
        fs::last_write_time(path, time);
        reload();
        expectLatest({"Timed", "Untimed", "Local"});
    }
    // One whose time is published has to have it again
    const std::string timed = directory + "/timed.key", timedContent = readFile(timed);
    const fs::file_time_type published = fs::last_write_time(timed);
    fs::resize_file(timed, 0);
    EXPECT_NE(ask("replaced", 1).status, 200);
    std::ofstream(timed) << timedContent;
    fs::last_write_time(timed, published + std::chrono::hours(1));
    reload();
    EXPECT_NE(ask("replaced", 1).status, 200);
    const std::string reply = HttpClient(readerPort).get("control/reload/json").body;
    EXPECT_NE(reply.find("timed.key does not match"), reply.npos) << reply;
    fs::last_write_time(timed, published);
    reload();
    expectLatest({"Timed", "Untimed", "Local"});
}

/// Files and indexes that a data program writes, and the index leads to places in the file.
class Editions : public ReleaseTest
{
protected:
    /// Each in another order, so that no index fits to the file of another one.
    void write()
    {
        const unsigned next = edition + 1;
        {
            std::ofstream rows(directory + "/edition.csv");
            for (unsigned i = 0; i < numRows; ++i)
                rows << (i * 7 + next * 131) % numRows << "," << next << "\n";
        }
        edition = next;
        std::string output;
        ASSERT_EQ(run("start_query",
                      {"--config=node.yaml", "--resolveLocally=true", "--loadWorkunit=" + libraryPath("editions_data")},
                      &output),
                  0)
            << output;
    }
    void expectLatest()
    {
        const std::string reply = ask("editions", edition).body;
        EXPECT_NE(reply.find("[" + row(edition, edition) + "]"), reply.npos) << reply;
    }
};

/// A request reads the data with which it began to its end, also if it calls a library late, or names a file itself.
TEST_F(Editions, ChangeForAQueryAndItsLibraryTogether)
{
    copyLibrary("editions_data");
    write();
    startReader("compared", {"edition"});
    constexpr bool areSame = true;
    askDuring(
        "compared", {"Own", "ByLibrary", "ByName"},
        [&] {
            for (unsigned i = 0; i < 5; ++i) {
                write();
                reload();
            }
        },
        areSame);
}

TEST_F(Editions, AreServedByANodeThatLearnsLittleOfItsMachine)
{
    copyLibrary("editions_data");
    write();
    startReader("editions");
    stopReader();
    startReader("editions", {}, {"LD_PRELOAD=" + builtFile("lib/libhardened.so")});
    expectLatest();
}

TEST_F(Editions, ChangeWithAllTheirFiles)
{
    copyLibrary("editions_data");
    write();
    startReader("editions");
    std::atomic<bool> isDone{false};
    std::thread reloading([&] {
        while (!isDone) {
            reload();
            std::this_thread::sleep_for(std::chrono::milliseconds(30));
        }
    });
    askDuring("editions", {"Found"}, [&] {
        for (unsigned i = 0; i < 10; ++i) {
            write();
            reload();
            expectLatest();
        }
    });
    isDone = true;
    reloading.join();
}
