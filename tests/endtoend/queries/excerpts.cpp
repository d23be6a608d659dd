// The excerpts of code in docs/, each in a query that needs it. A test compares them with the pages.
#include "docs/queries/books.h"

static const RowFormat person("string name; unsigned4 age; dataset{string title} books");

struct IsAdult : CVundArgOf<IHVundFilterArg>
{
    IsAdult() : CVundArgOf(person) {}
    bool accepts(const void *row) override { return person.read(row).getInt(1) >= 18; }
};

static const RowFormat tag("string text");
static const RowFormat note("string author; string day; dataset{string text} tags");

struct TagsAgain : CVundArgOf<IHVundProjectArg>
{
    TagsAgain() : CVundArgOf(note) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        std::vector<std::string> texts;
        {
            unsigned count;
            const byte **tags = note.read(row).queryRows(2, count);
            for (unsigned i = 0; i < count; ++i)
                texts.emplace_back(tag.read(tags[i]).getText(0));
        }
        Owned<IEngineRowAllocator> allocator(ctx->getRowAllocator(tag, 0));
        RtlLinkedDatasetBuilder tags(allocator.get());
        for (const std::string &text : texts) {
            RtlDynamicRowBuilder made(allocator.get());
            tags.append(made.finish(tag.write(made).put(text).finish()));
        }
        return note.write(out).put("Ada").put("2024-02-29").putRows(tags.count(), tags.linkRows()).finish();
    }
};

static const RowFormat labelled("string name; set<string> tags");

struct Labels : CVundArgOf<IHVundProjectArg>, Reads
{
    Labels() : CVundArgOf(labelled), Reads(note) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const RowFormat &person = labelled;
        const std::string name(note.read(row).getText(0));
        const std::vector<std::string> tags{"new", "red"};
        MemoryBuffer items;
        for (const std::string &tag : tags)
            items.append(uint32_t(tag.size())).append(tag.size(), tag.data());
        return person.write(out).put(name).putSet(false, items.length(), items.toByteArray()).finish();
    }
};

static const RowFormat exported("string title; decimal9_2 price"), offer("unsigned4 cents; string title");

struct ToCents : CVundArgOf<IHVundProjectArg>
{
    ToCents() : CVundArgOf(offer) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const RtlDynRow given = exported.read(row);
        return offer.write(out).put(inCents(given.getDecimal(1))).copySame(given).finish();
    }
};

struct Percentiles : CVundArgOf<IHVundQuantileArg>
{
    Percentiles() : CVundArgOf(offer) {}
    unsigned getFlags() override { return TQFneedtransform; }
    uint64_t getNumDivisions() override { return 100; }
    ICompare *queryRowCompare() override { return byCents.queryRowCompare(); }
    size32_t transform(ARowBuilder &out, const void *row, uint64_t) override
    {
        return offer.write(out).copySame(offer.read(row)).finish();
    }
    Sort byCents{offer, "cents"};
};

static const RowFormat order("string item; string buyer"), buyer("string id; string town");
static const RowFormat output("string item; string town");

/// Finds the books of all authors but one.
struct Others : IndexRead
{
    Others() : IndexRead("books::by_author", byAuthor, book) { fromRequest("from", from); }
    bool canMatch(const void *found) override { return byName.read(found).getText(0) != from; }
    const RowFormat &byName = byAuthor;
    std::string from;
};

static const RowFormat word("string32 word; bigunsigned4 book; bigunsigned4 place");

struct Word : SteppedRead
{
    explicit Word(const char *text) : SteppedRead("books::by_word", word, "book"), text(text) {}
    void choose(Conditions &conditions) override { conditions.equals("word", text); }
    const char *const text;
};

struct Phrase : MatchAll
{
    Phrase() : MatchAll("book") {}
    unsigned getJoinFlags() override { return MJFhasrange; }
    int64_t getPosition(const void *row) override { return word.read(row).getInt(2); }
    void getRange(unsigned, int64_t &low, int64_t &high) override { low = high = 1; }
};

QUIRN_QUERY
{
    query.option("timeLimit", "200");
    query.option("memoryLimit", "50000000");
    query.option("sinkMode", "parallel");
    STEPS(RequestRows(person, "people"), IsAdult, QueryResult("Adults"));
    STEPS(RequestRows(note, "notes"), Sort("author, -day"), GroupBy("author"), FirstRows(2), QueryResult("Notes"));
    STEPS(RequestRows(note, "tagged"), TagsAgain, Labels, QueryResult("Labels"));
    STEPS(RequestRows(exported, "offers"), ToCents, Percentiles, QueryResult("Percentiles"));
    const auto orders = STEPS(RequestRows(order, "orders"));
    const auto persons = STEPS(RequestRows(buyer, "persons"));
    inputs(orders, persons) >> STEPS(JoinRows("buyer = id", output), QueryResult("Orders"));
    STEPS(Others, QueryResult("Others"));
    inputs(STEPS(Word("san")), STEPS(Word("juan"))) >> STEPS(Phrase, QueryResult("Phrases"));
};
