/*
 * Checks reads over several index files at once against answers worked out from the rows in
 * memory. Rows of one layout are drawn at random, sorted, written to files in a test directory,
 * opened and put into a key set. From there they go either to a merger, which must give the rows
 * of all files in one order, or into a top-level key, whose own rows tell which parts a filter
 * needs. The generator has a fixed seed, so a failure can be repeated.
 */
#include "tests/index/support.h"
#include <map>

// Several index files that belong together: merged ones, and parts behind a top-level key.

namespace {

class Distributed : public testing::Test
{
protected:
    Distributed() : all("bigunsigned1 a; string2 b; bigunsigned1 c; payload: bigunsigned8 p @fileposition") {}

    static uint64_t pass(std::mt19937 &random, unsigned limit) { return random() % limit; }
    // Makes a row of 12 bytes: a from 0 to 5, two letters from a to e for b, c from 0 to 19, then
    // i as a big-endian position. Braces evaluate from left to right, so the order of the random
    // draws is fixed.
    std::string makeRow(unsigned i)
    {
        std::string row{char(pass(random, 6)), char('a' + pass(random, 5)), char('a' + pass(random, 5)),
                        char(pass(random, 20))};
        const uint64_t position = __builtin_bswap64(i);
        return row.append(reinterpret_cast<const char *>(&position), 8);
    }
    // Sorts its own copy of the rows, so callers may pass them in any order. The caller owns the
    // key that is returned.
    IKeyIndex *build(const std::string &name, std::vector<std::string> rows)
    {
        TestRows part(all.record.queryLayout());
        part.rows = std::move(rows);
        part.sort();
        part.build(directory / name);
        return openKey(directory / name);
    }

    std::mt19937 random{11};
    TestDirectory directory;
    TestRows all;
};

TEST_F(Distributed, MergeInSteppingOrder)
{
    constexpr unsigned numKeys = 3;
    std::vector<std::vector<std::string>> rows(numKeys);
    // There are 6 * 25 * 20 = 3000 possible keys, so 6000 rows give about two for each, within one
    // file and across files. Positions rise with i, so equal keys have a definite order.
    for (unsigned i = 0; i < 6000; i++)
        rows[pass(random, numKeys)].push_back(makeRow(i));
    Owned<IKeyIndexSet> keys(createKeyIndexSet());
    for (unsigned i = 0; i < numKeys; i++) {
        Owned<IKeyIndex> key(build(std::to_string(i), rows[i]));
        keys->append(key.get());
        // Leaves an empty place after each key, which the merger has to pass over.
        keys->append(nullptr);
    }
    // Offset 0 orders by the whole key, 1 by b and c, and 3 by c alone.
    for (unsigned stepOffset : {0, 1, 3}) {
        // By the bytes behind the offset, then by key, then by place.
        std::vector<std::string> wanted;
        for (std::vector<std::string> &of : rows) {
            std::stable_sort(of.begin(), of.end(), [](const std::string &left, const std::string &right) {
                return left.compare(0, 4, right, 0, 4) < 0;
            });
            for (const std::string &row : of)
                if (byte(row[0]) >= 2 && byte(row[3]) < 15)
                    wanted.push_back(row);
        }
        // wanted was filled file by file, and a stable sort keeps that order among equal bytes.
        // With offset 3, rows with the same c stay in the order of the files, and within a file by
        // a and b.
        std::stable_sort(wanted.begin(), wanted.end(), [&](const std::string &left, const std::string &right) {
            return left.compare(stepOffset, 4 - stepOffset, right, stepOffset, 4 - stepOffset) < 0;
        });
        Owned<IKeyManager> merger(createKeyMerger(all.record, keys.get(), stepOffset, nullptr, true, true));
        merger->append(FFnone, createFieldFilter(all.record, "a=2.."));
        merger->append(FFnone, createFieldFilter(all.record, "c=0..14"));
        merger->sealFilter();
        merger->rewind(false);
        for (const std::string &row : wanted) {
            ASSERT_TRUE(merger->nextMatch());
            ASSERT_EQ(asRow(*merger), row);
        }
        EXPECT_FALSE(merger->nextMatch());
        EXPECT_EQ(merger->countMatches(), wanted.size());

        merger->rewind(false);
        size_t next = 0;
        // For offset 1 the values become two letters: 3 gives "ad" and 24 gives "ee". For offset 3
        // the value is c itself, and 15 is the first that the filter lets no row reach, so the
        // loop ends there.
        for (unsigned value = 0; value < 26; value += 3) {
            const std::string text{stepOffset == 3 ? char(value) : char('a' + value / 5), char('a' + value % 5)};
            const size32_t length = stepOffset == 3 ? 1 : 2;
            if (!stepOffset)
                break;
            // Targets rise from round to round, so next only moves forward, as the merger does.
            while (next < wanted.size() && wanted[next].compare(stepOffset, length, text, 0, length) < 0)
                next++;
            ASSERT_EQ(merger->skipTo(stepOffset, length, text.data()), next < wanted.size());
            if (next == wanted.size())
                break;
            // Moves next behind the row that the merger now stands on.
            ASSERT_EQ(asRow(*merger), wanted[next++]);
        }
    }
}

TEST_F(Distributed, GroupOverAllKeys)
{
    Owned<IKeyIndexSet> keys(createKeyIndexSet());
    std::map<std::string, uint64_t> groups;
    for (unsigned part = 0; part < 2; part++) {
        std::vector<std::string> rows;
        for (unsigned i = 0; i < 2000; i++) {
            rows.push_back(makeRow(i));
            // The first three bytes are the fields a and b. The map orders them by unsigned bytes,
            // which is the order in which the merger gives its groups.
            groups[rows.back().substr(0, 3)]++;
        }
        Owned<IKeyIndex> key(build(std::to_string(part), rows));
        keys->append(key.get());
    }
    Owned<IKeyManager> merger(createKeyMerger(all.record, keys.get(), 0, nullptr, true, true));
    merger->sealFilter();
    merger->rewind(false);
    bool more = merger->nextMatch();
    for (const auto &[values, count] : groups) {
        ASSERT_TRUE(more);
        EXPECT_EQ(asRow(*merger).substr(0, 3), values);
        // The 2 stands for the leading fields a and b. Rows of a group lie in both files, so the
        // count has to add them up, and it must leave the merger able to go on to the next group.
        EXPECT_EQ(merger->countGroup(2), count);
        more = merger->nextGroup(2);
    }
    EXPECT_FALSE(more);
}

// Spreads all.rows over seven parts, builds a file for each and a top-level key over them.
// partsWith answers from the same parts in memory, so it is of use only after distribute.
class TopLevel : public Distributed
{
protected:
    // Parts hold what `partOf` says, from 1.
    IKeyIndex *distribute(unsigned partitionFields, const std::function<unsigned(const std::string &)> &partOf)
    {
        // Calls partOf once for each row and in row order, which a function that counts its calls
        // relies on.
        for (const std::string &row : all.rows)
            parts[partOf(row) - 1].push_back(row);
        Owned<IKeyIndexSet> keys(createKeyIndexSet());
        for (unsigned i = 0; i < parts.size(); i++) {
            Owned<IKeyIndex> key(build("part" + std::to_string(i), parts[i]));
            keys->append(key.get());
        }
        Owned<IFile> file(createFileObject((directory / "top").c_str()));
        Owned<IFileIO> io(file->open(IFOcreate));
        Owned<IFileIOStream> out(createBufferedIOStream(io.get()));
        buildTopLevelKey(out.get(), keys.get(), partitionFields);
        return openKey(directory / "top", NotFound, true);
    }
    // Tests each row against the condition and returns the numbers of the parts, from 1, that hold
    // a match.
    std::set<unsigned> partsWith(const char *condition) const
    {
        Owned<const IFieldFilter> filter(createFieldFilter(all.record, condition));
        std::set<unsigned> found;
        RtlDynRow view(all.record);
        for (unsigned i = 0; i < parts.size(); i++)
            for (const std::string &row : parts[i]) {
                view.setRow(row.data());
                if (filter->matches(view.queryField(filter->getField())))
                    found.insert(i + 1);
            }
        return found;
    }

    // Seven parts that start empty; one that stays empty still gets its file.
    std::vector<std::vector<std::string>> parts{7};
};

TEST_F(TopLevel, TellsThePartsOfARange)
{
    for (unsigned i = 0; i < 1000; i++)
        all.rows.push_back(makeRow(i));
    // Has to come before distribute, which cuts the rows into ranges in the order they have here.
    all.sort();
    unsigned at = 0;
    Owned<IKeyIndex> top(distribute(0, [&](const std::string &) {
        // Rows 0 to 539 go to parts 1 to 3, rows 540 to 719 to part 5, and the last 100 rows to
        // part 7.
        const unsigned part = at++ / 180;
        return part < 3 ? part + 1 : part + 2; // the fourth is empty
    }));
    EXPECT_TRUE(top->isFullySorted());
    Owned<IKeyManager> manager(createLocalKeyManager(all.record, top.get(), nullptr, true, true));
    for (const char *condition : {"a=0", "a=3", "a=5", "a=2..4", "a=0,5", "a=9", "a=*"}) {
        manager->clearFilter();
        manager->append(FFnone, createFieldFilter(all.record, condition));
        manager->sealFilter();
        manager->rewind(false);
        std::set<unsigned> found;
        while (manager->nextMatch())
            found.insert(unsigned(manager->queryFilePosition()));
        const std::set<unsigned> needed = partsWith(condition);
        // A part too many only costs a read, but a missing one would lose rows, so found may be
        // larger than needed but must contain it.
        EXPECT_TRUE(std::includes(found.begin(), found.end(), needed.begin(), needed.end())) << condition;
        EXPECT_LE(found.size(), needed.size() + 2) << condition; // those whose range only touches it
        EXPECT_EQ(found.count(4) + found.count(0), 0u);
    }
}

TEST_F(TopLevel, TellsNoPartOfAnIndexWithoutKeys)
{
    // There are no rows, so the function is never called and all seven parts are empty.
    Owned<IKeyIndex> top(distribute(0, [](const std::string &) { return 1; }));
    Owned<IKeyManager> manager(createLocalKeyManager(all.record, top.get(), nullptr, true, true));
    manager->sealFilter();
    manager->rewind(false);
    EXPECT_FALSE(manager->nextMatch());
}

TEST_F(TopLevel, TellsThePartOfAValue)
{
    for (unsigned i = 0; i < 1000; i++)
        all.rows.push_back(makeRow(i));
    // Spreads rows by their first three bytes, the fields a and b, over seven parts. Neighbouring
    // keys can thus lie in different parts, and the whole is not sorted.
    Owned<IKeyIndex> top(distribute(2, [](const std::string &row) { return keyPartition(row.data(), 3, 7); }));
    EXPECT_FALSE(top->isFullySorted());
    EXPECT_EQ(top->numPartitions(), 7u);
    Owned<IKeyManager> manager(createLocalKeyManager(all.record, top.get(), nullptr, true, true));
    auto select = [&](std::initializer_list<const char *> conditions) {
        manager->clearFilter();
        for (const char *condition : conditions)
            manager->append(FFnone, createFieldFilter(all.record, condition));
        manager->sealFilter();
        return manager->selectedPartition();
    };
    // The octal escape ends before the c, so this is the byte 3 followed by "cd", just as a row
    // begins.
    EXPECT_EQ(select({"a=3", "b=cd"}), keyPartition("\3cd", 3, 7));
    EXPECT_EQ(select({"a=3", "b=cd", "c=5..6"}), keyPartition("\3cd", 3, 7));
    // Zero means that no single part can be named: here b is open, and below a has two values. A
    // range on c does no harm above, as c does not decide the part.
    EXPECT_EQ(select({"a=3"}), 0u);
    EXPECT_EQ(select({"a=3,4", "b=cd"}), 0u);
}

} // namespace
