#include "platform/runtime/activities/index.h"
#include "platform/runtime/rowwriter.h"
#include "tests/kit/graph.h"
#include "tests/kit/indexes.h"
#include "tests/kit/package.h"
#include "tests/kznpilk/node.h"

// Reads of indexes in all the ways that they can take, against a plain loop over the same rows.

namespace {

constexpr const char *keyLayout = "bigunsigned2 city; bigunsigned4 id; payload: unsigned4 age; string name; "
                                  "bigunsigned8 place @fileposition";

IOutputMetaData *personMeta()
{
    static const Owned<IOutputMetaData> meta(createRecordMeta("unsigned4 id; string name"));
    return meta.get();
}

struct Person
{
    unsigned city, id, age;
};
Person personAt(unsigned i) { return {i / 40, i * 3, i * 7 % 90}; }
constexpr unsigned numPeople = 1000;

const TestIndex &people()
{
    static const TestIndex index(keyLayout, [] {
        Owned<IOutputMetaData> meta(createRecordMeta(keyLayout));
        std::vector<std::string> rows;
        for (unsigned i = 0; i < numPeople; ++i) {
            MemoryBuffer row;
            RtlBufferRowBuilder builder(row);
            Person person = personAt(i);
            builder.finish(RtlRowWriter(builder, *meta->queryTypeInfo())
                               .put(person.city)
                               .put(person.id)
                               .put(person.age)
                               .put("n" + std::to_string(person.id))
                               .put(i)
                               .finish());
            rows.emplace_back(reinterpret_cast<const char *>(row.toByteArray()), row.length());
        }
        return rows;
    }());
    return index;
}

struct Wanted // what a query asks for
{
    std::vector<const char *> filter = {}; // in field order
    unsigned minAge = 0;
    uint64_t rowLimit = NoLimit64, keyedLimit = NoLimit64, chooseN = NoChooseLimit;
    unsigned flags = 0;
    bool canMatchAny = true;
};

class ReadPeople : public CVundArgOf<IHVundIndexReadArg>
{
public:
    ReadPeople(const std::string &file, const Wanted &wanted) : CVundArgOf(personMeta()), file(file), wanted(wanted) {}
    unsigned getFlags() override { return VIRnewfilters | wanted.flags; }
    char *getFileName() override { return rtlCopyText(file.c_str()); }
    IOutputMetaData *queryDiskRecordSize() override { return people().meta.get(); }
    bool canMatchAny() override { return wanted.canMatchAny; }
    void createSegmentMonitors(IIndexReadContext *filters) override
    {
        for (const char *condition : wanted.filter)
            filters->append(FFnone, createFieldFilter(*people().meta->queryTypeInfo(), condition));
    }
    uint64_t getRowLimit() override { return wanted.rowLimit; }
    uint64_t getKeyedLimit() override { return wanted.keyedLimit; }
    uint64_t getChooseNLimit() override { return wanted.chooseN; }
    void onLimitExceeded() override { throwError(1, "too many rows"); }
    void onKeyedLimitExceeded() override { throwError(2, "too many keys"); }
    bool canMatch(const void *row) override { return ageOf(row) >= wanted.minAge; }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        RtlDynRow key(*people().meta->queryTypeInfo(), row);
        return RtlRowWriter(out, *personMeta()->queryTypeInfo()).put(key.getUInt(1)).put(key.getText(3)).finish();
    }
    size32_t mapOutputToInput(ARowBuilder &, const void *, unsigned) override { return 0; }

protected:
    static unsigned ageOf(const void *row)
    {
        return unsigned(RtlDynRow(*people().meta->queryTypeInfo(), row).getUInt(2));
    }

    const std::string &file;
    const Wanted &wanted;
};

class IndexReads : public NodeTest
{
protected:
    std::string read(const Wanted &wanted, const std::string &file = "people")
    {
        TestGraph graph("<Activity id='1' kind='indexread'/><Activity id='2' kind='workunitwrite' in='1'/>");
        graph.helper(1, [&] { return new ReadPeople(file, wanted); });
        return graph.files(package).run();
    }
    void provide(unsigned numParts = 1)
    {
        package.files["people"].take(people().write(directory, numParts).detach());
    }
    static std::string expect(const std::function<bool(const Person &)> &isWanted)
    {
        std::string rows;
        for (unsigned i = 0; i < numPeople; ++i)
            if (Person person = personAt(i); isWanted(person))
                rows += (rows.empty() ? "" : "; ") + std::to_string(person.id) + ",n" + std::to_string(person.id);
        return rows;
    }

    TestPackage package;
};

TEST_F(IndexReads, Find)
{
    provide();
    EXPECT_EQ(read({{"city=3", "id=363"}}), "363,n363");
    EXPECT_EQ(read({{"city=3", "id=364"}}), "");
    EXPECT_EQ(read({{"id=30..300"}, 50}),
              expect([](const Person &p) { return p.id >= 30 && p.id <= 300 && p.age >= 50; }));
    EXPECT_EQ(read({{"city=2,5", "age=..10"}}),
              expect([](const Person &p) { return (p.city == 2 || p.city == 5) && p.age <= 10; }));
    EXPECT_EQ(read({}), expect([](const Person &) { return true; }));
    EXPECT_EQ(read({.canMatchAny = false}), "");
}

TEST_F(IndexReads, KeepToTheirLimits)
{
    provide();
    auto read = [&](Wanted wanted) {
        wanted.filter = {"city=1"}; // 40 rows
        return this->read(wanted);
    };
    const std::string firstTwo = "120,n120; 123,n123";
    EXPECT_EQ(read({.chooseN = 2}), firstTwo);
    EXPECT_EQ(read({.chooseN = 0}), "");
    EXPECT_EQ(read({.rowLimit = 40}), read({}));
    EXPECT_EQ(read({.rowLimit = 39}), "ERROR 1: too many rows");
    for (unsigned flags : {0u, unsigned(VIRcountkeyedlimit)}) {
        EXPECT_EQ(read({.keyedLimit = 40, .flags = flags}), read({}));
        EXPECT_EQ(read({.keyedLimit = 39, .flags = flags}), "ERROR 2: too many keys");
        EXPECT_EQ(read({.keyedLimit = 39, .chooseN = 2, .flags = flags}), flags ? "ERROR 2: too many keys" : firstTwo);
    }
}

TEST_F(IndexReads, NeedAFileUnlessItIsOptional)
{
    EXPECT_EQ(read({.flags = VIRoptional}), "");
    EXPECT_EQ(read({}), "ERROR 1410: No file people");
}

} // namespace
