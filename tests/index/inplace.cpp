// Index files that are changed while they are read.
#include "tests/index/support.h"
#include <atomic>
#include <fstream>
#include <thread>

namespace {

class ChangedInPlace : public testing::Test
{
protected:
    static constexpr unsigned numRows = 20000;

    ChangedInPlace()
    {
        build("index", 'a');
        build("other", 'b');
        setLeafCacheMem(8 * 4096); // else its leaves outlast it
    }
    ~ChangedInPlace() override
    {
        useMemoryMappedIndexes = false;
        setLeafCacheMem(50 << 20);
        clearKeyStoreCache(true);
    }
    void build(const std::string &name, char letter)
    {
        data.rows.clear();
        for (unsigned i = 0; i < numRows; i++)
            data.rows.push_back(std::string{0, 0, char(i >> 8), char(i)} + payload(i, letter) + std::string(8, '\0'));
        data.build(directory / name);
    }
    static std::string payload(unsigned i, char letter)
    {
        std::string text(30, letter);
        std::minstd_rand random(i + 1);
        for (unsigned at = 1; at < text.size(); at++)
            text[at] = char(random());
        return text;
    }
    /// "right", "wrong", or an error.
    std::string lookUp(IKeyIndex *key, unsigned i) const
    {
        std::string outcome = "wrong";
        const std::string error = errorOf([&] {
            Owned<IKeyManager> manager(createLocalKeyManager(data.record, key, nullptr, true, true));
            manager->append(FFnone, createFieldFilter(data.record, ("k=" + std::to_string(i)).c_str()));
            manager->sealFilter();
            manager->rewind(false);
            if (manager->nextMatch() && asRow(*manager).substr(4, 30) == payload(i, 'a'))
                outcome = "right";
        });
        return error.empty() ? outcome : error;
    }

    TestDirectory directory;
    TestRows data{"bigunsigned4 k; payload: data30 text; bigunsigned8 p @fileposition"};
};

TEST_F(ChangedInPlace, GivesItsRowsOrErrors)
{
    using Change = void (*)(const std::string &path, const std::string &other);
    static constexpr auto cutTo = [](const std::string &path, double part) {
        std::filesystem::resize_file(path, uintmax_t(double(std::filesystem::file_size(path)) * part));
    };
    struct
    {
        const char *name;
        Change change;
        bool isDamaged, isSeenAtOnce = true;
    } cases[] = {
        {"cut to nothing", [](auto &path, auto &) { cutTo(path, 0); }, true},
        {"cut in the middle", [](auto &path, auto &) { cutTo(path, 0.4999); }, true},
        {"another one written over it",
         [](auto &path, auto &other) { std::ofstream(path) << std::ifstream(other).rdbuf(); }, true},
        {"noise",
         [](auto &path, auto &) {
             std::fstream file(path, std::ios::in | std::ios::out);
             std::minstd_rand random;
             std::string noise(std::filesystem::file_size(path) - 2 * 4096, '\0');
             for (char &letter : noise)
                 letter = char(random() >> 8);
             file.seekp(4096);
             file << noise;
         },
         true, false},
        {"touched",
         [](auto &path, auto &) {
             std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now());
         },
         false},
    };
    for (bool isMapped : {true, false})
        for (const auto &one : cases) {
            SCOPED_TRACE(std::string(one.name) + (isMapped ? ", mapped" : ""));
            useMemoryMappedIndexes = isMapped;
            const std::string path = directory / "served";
            std::filesystem::copy_file(directory / "index", path);
            Owned<IKeyIndex> key(openKey(path));
            for (unsigned i = 0; i < numRows; i += 10)
                ASSERT_EQ(lookUp(key.get(), i), "right");

            std::atomic<bool> isDone{false};
            std::atomic<unsigned> numWrong{0};
            std::vector<std::thread> readers;
            for (unsigned reader = 0; reader < 3; reader++)
                readers.emplace_back([&, reader] {
                    for (unsigned i = reader; !isDone; i = (i + 7919) % numRows)
                        numWrong += lookUp(key.get(), i) == "wrong";
                });
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            one.change(path, directory / "other");
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            noticeChangedIndexes();
            isDone = true;
            for (std::thread &reader : readers)
                reader.join();

            unsigned numDamaged = 0;
            for (unsigned i = 0; i < numRows; i += 10) {
                const std::string outcome = lookUp(key.get(), i);
                if (outcome != "right") {
                    ASSERT_EQ(outcome.rfind("4102: ", 0), 0u) << outcome;
                    numDamaged++;
                }
            }
            EXPECT_EQ(numDamaged != 0, one.isDamaged);
            EXPECT_TRUE(!numWrong || !one.isSeenAtOnce) << numWrong;

            std::filesystem::copy_file(directory / "index", path + ".new");
            std::filesystem::rename(path + ".new", path);
            key.take(openKey(path));
            EXPECT_EQ(lookUp(key.get(), 4711), "right");
            std::filesystem::remove(path);
        }
}

// Until a change is noticed, a reader may meet keys in any order. It may return wrong rows then, but each read has to
// end. The builder is told to take the rows as they come, so this is the same in each run.
TEST(KeysOutOfOrder, EndEachRead)
{
    std::mt19937 random(3);
    const auto below = [&](unsigned number) { return unsigned(random() % number); };
    TestDirectory directory;
    TestRows data("bigunsigned2 a; bigunsigned2 b; payload: string30 t; bigunsigned8 p @fileposition");
    for (unsigned file = 0; file < 20; file++) {
        data.rows.clear();
        for (unsigned i = 0; i < 1000; i++) {
            std::string row(42, char(random()));
            row.replace(0, 4, {0, char(below(30) ? i / 8 : below(200)), 0, char(below(8))});
            data.rows.push_back(row);
        }
        data.build(directory / "index", {.checkOrder = false});
        Owned<IKeyIndex> key(openKey(directory / "index"));
        for (unsigned round = 0; round < 200; round++) {
            const auto range = [&](const char *field, unsigned values, unsigned most) {
                const unsigned first = below(values);
                const std::string text = field + std::to_string(first) + ".." + std::to_string(first + below(most));
                return createFieldFilter(data.record, text.c_str());
            };
            size_t found = 0;
            errorOf([&] { // some reads notice it
                Owned<IKeyManager> manager(below(4)
                                               ? createLocalKeyManager(data.record, key.get(), nullptr, true, true)
                                               : createSingleKeyMerger(data.record, key.get(), 2, nullptr, true, true));
                manager->append(FFnone, range("a=", 130, 70));
                manager->append(FFnone, range("b=", 8, 4));
                manager->sealFilter();
                manager->rewind(false);
                for (KeyRows rows{nullptr, 1, 0}; rows.count; found += rows.count) {
                    ASSERT_LE(found, data.rows.size());
                    rows = manager->nextRows(1 + below(40));
                }
            });
        }
    }
}

} // namespace
