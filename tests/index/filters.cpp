#include "platform/runtime/fieldranges.h"
#include "tests/index/support.h"
#include <map>

// Random conditions on random rows: what a key manager finds, counts and skips is what a plain loop does.

namespace {

struct Access // how the nodes come into memory
{
    const char *name;
    bool isMapped;
    uint64_t branchCache, leafCache;
    bool hasFixedRows = false;
};
constexpr Access accesses[] = {
    {"mapped", true, 100 << 20, 0},          {"cached", false, 100 << 20, 50 << 20},
    {"tightCaches", false, 20000, 20000},    {"noCaches", false, 0, 0}, // up to here with rows of different sizes
    {"fixedRows", true, 100 << 20, 0, true},
};

class Filters : public testing::TestWithParam<Access>
{
protected:
    Filters()
        : data(("bigunsigned2 a; string3 b; bigint1 c; payload: unsigned4 d; " +
                std::string(GetParam().hasFixedRows ? "string7 e" : "string e") + "; bigunsigned8 p @fileposition")
                   .c_str())
    {
        useMemoryMappedIndexes = GetParam().isMapped;
        setNodeCacheMem(GetParam().branchCache);
        setLeafCacheMem(GetParam().leafCache);
        for (unsigned i = 0; i < 5000; i++)
            data.rows.push_back(makeRow(i));
        data.sort();
        data.build(directory / "index");
        key.take(openKey(directory / "index"));
    }
    ~Filters() override
    {
        useMemoryMappedIndexes = false;
        setNodeCacheMem(100 << 20);
        setLeafCacheMem(50 << 20);
    }

    unsigned below(unsigned limit) { return unsigned(random() % limit); }
    std::string makeRow(unsigned i)
    {
        std::string row;
        row += '\0';
        row += char(below(20));
        for (unsigned letter = 0; letter < 3; letter++)
            row += char('a' + below(4));
        row += char(below(256));
        uint32_t d = below(10), length = GetParam().hasFixedRows ? 7 : below(50);
        row.append(reinterpret_cast<char *>(&d), 4);
        if (!GetParam().hasFixedRows)
            row.append(reinterpret_cast<char *>(&length), 4);
        for (unsigned letter = 0; letter < length; letter++)
            row += char('A' + below(26));
        uint64_t position = __builtin_bswap64(i);
        return row.append(reinterpret_cast<char *>(&position), 8);
    }
    std::string makeCondition(unsigned field)
    {
        auto value = [&]() -> std::string {
            if (field == 1)
                return {char('a' + below(5)), char('a' + below(5)), char('a' + below(5))};
            return std::to_string(field == 0 ? below(22) : field == 2 ? int(below(260)) - 130 : int(below(12)));
        };
        std::string text = std::string(data.record.nameOf(field)) + "=";
        for (unsigned i = 0, ranges = 1 + below(3); i < ranges; i++) {
            text += i ? "," : "";
            switch (below(4)) {
            case 0:
                text += value() + "..";
                break;
            case 1:
                text += "(" + value() + ".." + value() + ")";
                break;
            default:
                text += value();
            }
        }
        return text;
    }
    void choose(bool withPayload)
    {
        conditions.clear();
        for (unsigned field = 0; field < (withPayload ? 4 : 3); field++)
            if (below(3))
                conditions.push_back(makeCondition(field));
        findWanted();
    }
    void findWanted()
    {
        RowFilter filters;
        for (const std::string &condition : conditions)
            filters.addFilter(createFieldFilter(data.record, condition.c_str()));
        wanted.clear();
        RtlDynRow view(data.record);
        for (const std::string &row : data.rows) {
            view.setRow(row.data());
            if (filters.matches(view))
                wanted.push_back(row);
        }
    }
    void start(IKeyManager &manager, bool resumed = false)
    {
        manager.clearFilter();
        for (const std::string &condition : conditions)
            manager.append(FFnone, createFieldFilter(data.record, condition.c_str()));
        manager.sealFilter();
        manager.rewind(resumed);
    }
    std::string describe() const { return testing::PrintToString(conditions); }
    std::vector<std::string> readAll(IKeyManager &manager)
    {
        std::vector<std::string> rows;
        while (manager.nextMatch()) {
            rows.push_back(asRow(manager));
            if (!below(2))
                continue;
            const KeyRows next = manager.nextRows(1 + below(50));
            for (unsigned i = 0; i < next.count; i++) {
                rows.emplace_back(reinterpret_cast<const char *>(next[i]), data.record.getRecordSize(next[i]));
                EXPECT_EQ(next.sizeOf(i), rows.back().size());
            }
            EXPECT_TRUE(!next.count || asRow(manager) == rows.back()); // it is at the last one
        }
        return rows;
    }
    size_t groupSize(const std::string &row, size32_t length) const
    {
        return size_t(std::count_if(wanted.begin(), wanted.end(), [&](const std::string &other) {
            return other.compare(0, length, row, 0, length) == 0;
        }));
    }

    std::mt19937 random{42};
    TestDirectory directory;
    TestRows data;
    Owned<IKeyIndex> key;
    std::vector<std::string> conditions, wanted;
};

TEST_P(Filters, FindAndCount)
{
    Owned<IKeyManager> manager(createLocalKeyManager(data.record, key.get(), nullptr, true, true));
    for (unsigned round = 0; round < 100; round++) {
        choose(round % 3 == 0);
        SCOPED_TRACE(describe());
        start(*manager);
        if (round % 2)
            manager->aim();
        ASSERT_EQ(readAll(*manager), wanted);
        EXPECT_FALSE(manager->nextMatch());
        ASSERT_EQ(manager->countMatches(), wanted.size());
        const uint64_t half = wanted.size() / 2;
        EXPECT_EQ(manager->countMatches(half) > half, wanted.size() > half);
    }
}

// As joins give their conditions: other values for each lookup, of the same fields as before or of others.
TEST_P(Filters, FindRanges)
{
    Owned<IKeyManager> manager(createLocalKeyManager(data.record, key.get(), nullptr, true, true));
    FieldRanges ranges;
    for (unsigned round = 0, fields = 0; round < 300; round++) {
        if (!below(3))
            fields = below(16);
        const RtlDynRow like(data.record, data.rows[below(unsigned(data.rows.size()))].data());
        conditions.clear();
        ranges.clear();
        for (unsigned i = 0; i < 4; i++) {
            const unsigned field = round % 2 ? i : 3 - i; // helpers name them in any order
            if (!(fields & 1u << field))
                continue;
            const char *name = data.record.nameOf(field);
            std::string low, high;
            if (field == 1) {
                low = high = like.getText(field);
                high.back() += char(below(2));
                ASSERT_TRUE(ranges.addTexts(data.record, name, low, high));
            } else {
                const int64_t number = like.getInt(field), last = std::min<int64_t>(number + below(3), 127);
                ASSERT_TRUE(ranges.addIntegers(data.record, name, number, last));
                low = std::to_string(number);
                high = std::to_string(last);
            }
            conditions.push_back(std::string(name) + "=" + low + ".." + high);
        }
        SCOPED_TRACE(describe());
        manager->clearFilter();
        static_cast<IIndexReadContext &>(*manager).append(data.record, ranges);
        manager->sealFilter();
        manager->rewind(false);
        findWanted();
        ASSERT_EQ(readAll(*manager), wanted);
    }
}

// One lookup after another, each of single values: of the same fields as before, or of others.
TEST_P(Filters, FindValues)
{
    Owned<IKeyManager> manager(createLocalKeyManager(data.record, key.get(), nullptr, true, true));
    for (unsigned round = 0, fields = 0; round < 300; round++) {
        if (!below(3))
            fields = below(16);
        const std::string &like = data.rows[below(unsigned(data.rows.size()))];
        RtlDynRow view(data.record, like.data());
        RowFilter filters;
        manager->clearFilter();
        for (unsigned field = 0; field < 4; field++) {
            if (!(fields & 1u << field))
                continue;
            Owned<IFieldFilter> filter(
                createValueFilter(data.record, field, data.record.typeOf(field).size, view.queryField(field)));
            filters.addFilter(filter.getLink());
            manager->append(FFnone, filter.detach());
        }
        manager->sealFilter();
        manager->rewind(false);
        wanted.clear();
        for (const std::string &row : data.rows) {
            view.setRow(row.data());
            if (filters.matches(view))
                wanted.push_back(row);
        }
        ASSERT_EQ(readAll(*manager), wanted) << "fields " << fields << ", round " << round;
    }
}

TEST_P(Filters, SkipAndGroup)
{
    constexpr size32_t ends[] = {0, 2, 5, 6}; // of the fields
    Owned<IKeyManager> manager(createLocalKeyManager(data.record, key.get(), nullptr, true, true));
    for (unsigned round = 0; round < 60; round++) {
        choose(round % 3 == 0);
        SCOPED_TRACE(describe());
        start(*manager);
        size_t next = 0;
        for (bool more = true; more;) {
            const unsigned fields = 1 + below(3);
            const size32_t length = ends[fields];
            if (unsigned how = below(3); how == 0) {
                more = manager->nextMatch();
            } else if (how == 1 || !next) {
                const std::string value = data.rows[below(unsigned(data.rows.size()))].substr(0, length);
                while (next < wanted.size() && wanted[next].compare(0, length, value) < 0)
                    next++;
                more = manager->skipTo(0, length, value.data());
            } else {
                const std::string last = wanted[next - 1].substr(0, length);
                ASSERT_EQ(manager->countGroup(fields), groupSize(last, length));
                ASSERT_EQ(asRow(*manager), wanted[next - 1]);
                while (next < wanted.size() && wanted[next].compare(0, length, last) == 0)
                    next++;
                more = manager->nextGroup(fields);
            }
            ASSERT_EQ(more, next < wanted.size());
            if (more) {
                ASSERT_EQ(asRow(*manager), wanted[next]);
                ASSERT_EQ(manager->queryFilePosition(), TestRows::positionOf(wanted[next]));
                next++;
            }
        }
    }
}

TEST_P(Filters, GoOnFromACursor)
{
    for (unsigned stepOffset : {0, 2}) {
        auto create = [&] {
            return stepOffset ? createSingleKeyMerger(data.record, key.get(), stepOffset, nullptr, true, true)
                              : createLocalKeyManager(data.record, key.get(), nullptr, true, true);
        };
        for (unsigned round = 0; round < 40; round++) {
            choose(round % 3 == 0);
            SCOPED_TRACE(describe());
            Owned<IKeyManager> whole(create()), begun(create()), resumed(create());
            start(*whole);
            const std::vector<std::string> all = readAll(*whole);
            const size_t before = below(unsigned(all.size() + 2));
            start(*begun);
            for (size_t i = 0; i < before; i++)
                begun->nextMatch();
            MemoryBuffer cursor;
            begun->saveCursor(cursor);
            resumed->restoreCursor(cursor);
            EXPECT_EQ(cursor.remaining(), 0u);
            start(*resumed, true);
            const std::vector<std::string> rest(all.begin() + ptrdiff_t(std::min(before, all.size())), all.end());
            ASSERT_EQ(readAll(*resumed), rest);
            ASSERT_EQ(readAll(*begun), rest);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Access, Filters, testing::ValuesIn(accesses),
                         [](const auto &test) { return test.param.name; });

// Numbers that have any of their bytes in common, and ranges of each: most rows between the first and the last that is
// allowed are not.
TEST(RangesBehindRanges, FindWhatAPlainLoopFinds)
{
    std::mt19937_64 random(7);
    for (unsigned file = 0; file < 8; file++) {
        TestDirectory directory;
        TestRows data("bigunsigned3 y; bigint8 x; bigunsigned4 z; payload: unsigned2 d; bigunsigned8 p @fileposition");
        const uint64_t differ[] = {0x30303ull << 4 * (random() % 3), random() & random() & random(),
                                   0xFF00FF & random()};
        const uint64_t same = random();
        for (unsigned i = 0; i < 3000; i++) {
            std::string row(25, '\0');
            const uint64_t y = random() & differ[0], x = (random() & differ[1]) | (same & ~differ[1]),
                           z = random() & differ[2];
            const auto put = [&](unsigned at, unsigned size, uint64_t number) {
                number = __builtin_bswap64(number << (64 - 8 * size));
                memcpy(&row[at], &number, size);
            };
            put(0, 3, y);
            put(3, 8, x);
            put(11, 4, z);
            row[15] = char(random() % 4);
            put(17, 8, i);
            data.rows.push_back(row);
        }
        data.sort();
        data.build(directory / "index");
        Owned<IKeyIndex> key(openKey(directory / "index"));
        Owned<IKeyManager> manager(createLocalKeyManager(data.record, key.get(), nullptr, true, true));
        for (unsigned round = 0; round < 30; round++) {
            const RtlDynRow one(data.record, data.rows[random() % data.rows.size()].data()),
                other(data.record, data.rows[random() % data.rows.size()].data());
            FieldRanges ranges;
            int64_t low[4], high[4];
            for (unsigned field = 0; field < 4; field++) {
                const bool isAsked = random() % 4 && (field < 3 || round % 3 == 0);
                low[field] = isAsked ? std::min(one.getInt(field), other.getInt(field)) : INT64_MIN;
                high[field] = isAsked ? std::max(one.getInt(field), other.getInt(field)) : INT64_MAX;
                const char *name = data.record.nameOf(field);
                ASSERT_TRUE(!isAsked || ranges.addIntegers(data.record, name, low[field], high[field]));
            }
            std::vector<std::string> wanted, found;
            for (const std::string &row : data.rows) {
                const RtlDynRow view(data.record, row.data());
                bool isWanted = true;
                for (unsigned field = 0; field < 4; field++)
                    isWanted = isWanted && view.getInt(field) >= low[field] && view.getInt(field) <= high[field];
                if (isWanted)
                    wanted.push_back(row);
            }
            manager->clearFilter();
            static_cast<IIndexReadContext &>(*manager).append(data.record, ranges);
            manager->sealFilter();
            manager->rewind(false);
            for (KeyRows rows; (rows = manager->nextRows(1 + unsigned(random() % 50))).count;) {
                for (unsigned i = 0; i < rows.count; i++)
                    found.emplace_back(reinterpret_cast<const char *>(rows[i]), 25);
                ASSERT_EQ(asRow(*manager), found.back());
                ASSERT_EQ(manager->queryFilePosition(), TestRows::positionOf(found.back()));
                if (random() % 4 == 0 && manager->nextMatch())
                    found.push_back(asRow(*manager));
            }
            ASSERT_EQ(found, wanted) << "file " << file << ", round " << round;
        }
    }
}

// Two numbers in a key, of which some bytes are the same in all rows: one or both are looked up, also where they lack.
TEST(KeysOfTwoNumbers, FindWhatAPlainLoopFinds)
{
    std::mt19937 random(11);
    const auto varying = [&] { // some bytes of a number
        uint32_t bytes = 0;
        for (unsigned i = 0; i < 4; i++)
            bytes = bytes << 8 | (random() % 2 ? 0x13u : 0u);
        return bytes;
    };
    for (unsigned file = 0; file < 40; file++) {
        TestDirectory directory;
        TestRows data("bigunsigned4 a; bigunsigned4 b; payload: bigunsigned8 p @fileposition");
        const uint32_t differ[] = {varying(), varying()}, same[] = {uint32_t(random()), file % 2 ? ~0u : 0u};
        const auto number = [&](unsigned i) { return (random() & differ[i]) | (same[i] & ~differ[i]); };
        std::vector<std::pair<uint32_t, uint32_t>> rows(1000);
        for (auto &[a, b] : rows) {
            const uint32_t stored[4] = {__builtin_bswap32(a = number(0)), __builtin_bswap32(b = number(1))};
            data.rows.emplace_back(reinterpret_cast<const char *>(stored), sizeof(stored));
        }
        data.sort();
        data.build(directory / "index");
        Owned<IKeyIndex> index(openKey(directory / "index"));
        Owned<IKeyManager> manager(createLocalKeyManager(data.record, index.get(), nullptr, true, true));
        for (unsigned round = 0; round < 100; round++) {
            const auto near = [&](unsigned i) -> uint32_t { // most are there
                const unsigned bit = random() % 64;
                return number(i) ^ (bit < 32 ? 1u << bit : 0);
            };
            const uint32_t a = near(0), ends[] = {near(1), near(1)};
            const bool isWild = round % 3 == 0, isSingle = round % 3 == 1;
            const uint32_t low = isWild ? 0 : isSingle ? ends[0] : std::min(ends[0], ends[1]);
            const uint32_t high = isWild ? ~0u : isSingle ? ends[0] : std::max(ends[0], ends[1]);
            FieldRanges ranges;
            ASSERT_TRUE(ranges.addIntegers(data.record, "a", a, a));
            ASSERT_TRUE(isWild || ranges.addIntegers(data.record, "b", low, high));
            manager->clearFilter();
            static_cast<IIndexReadContext &>(*manager).append(data.record, ranges);
            manager->sealFilter();
            manager->rewind(false);
            unsigned found = 0;
            while (manager->nextMatch())
                found++;
            ASSERT_EQ(found, std::count_if(rows.begin(), rows.end(),
                                           [&](const auto &row) {
                                               return row.first == a && row.second >= low && row.second <= high;
                                           }))
                << a << ", " << low << " to " << high << " in file " << file;
        }
    }
}

// Keys that a guess by proportion, or by their first bytes, would miss.
TEST(KeysOfAnyForm, AreFoundAloneAndMissedWhereTheyLack)
{
    const std::pair<const char *, std::function<std::string(unsigned)>> forms[] = {
        {"alike at first", [](unsigned i) { return "customer of the north " + std::to_string(1000000 + i * 2); }},
        {"alike in parts",
         [](unsigned i) { return std::to_string(10 + i / 2000) + "-branch-" + std::to_string(i % 2000 + 1000) + "x"; }},
        {"skewed",
         [](unsigned i) { return i < 19000 ? "a" + std::to_string(100000 + i) : std::string(1 + i % 20, 'z'); }},
        {"often the same", [](unsigned i) { return "k" + std::to_string(i / 1500); }},
        {"all the same", [](unsigned) { return std::string("one"); }},
    };
    for (const auto &[name, form] : forms) {
        SCOPED_TRACE(name);
        TestDirectory directory;
        TestRows data("string30 k; payload: bigunsigned8 p @fileposition");
        std::map<std::string, unsigned> counts;
        for (unsigned i = 0; i < 20000; i++) {
            std::string key = form(i);
            counts[key]++;
            key.resize(30, ' ');
            data.rows.push_back(key + std::string(8, '\0'));
        }
        data.sort();
        data.build(directory / "index");
        Owned<IKeyIndex> index(openKey(directory / "index"));
        Owned<IKeyManager> manager(createLocalKeyManager(data.record, index.get(), nullptr, true, true));
        auto count = [&](const std::string &key) {
            manager->clearFilter();
            manager->append(FFnone, createValueFilter(data.record, 0, size32_t(key.size()), key.data()));
            manager->sealFilter();
            manager->rewind(false);
            unsigned found = 0;
            while (manager->nextMatch())
                found++;
            return found;
        };
        for (const auto &[key, expected] : counts) {
            ASSERT_EQ(count(key), expected) << key;
            ASSERT_EQ(count(key + "!"), 0u) << key;
        }
        EXPECT_EQ(count(""), 0u);
        EXPECT_EQ(count("~"), 0u);
    }
}

} // namespace
