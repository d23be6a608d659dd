// What data.cpp writes and the other queries read.
#include <querylib.h>

static const RowFormat book("unsigned4 id; string title; string author; string subject; unsigned2 year; string words"),
    byId("bigunsigned4 id; payload: string title; string author; unsigned2 year"),
    bySubject("string32 subject; string96 title; bigunsigned4 id; payload: string author; unsigned2 year"),
    byWord("string16 word; bigunsigned4 id; payload: unsigned2 year; string subject"),
    byAuthor("string40 author; payload: unsigned4 books"), loansByBook("bigunsigned4 book; bigunsigned4 reader"),
    loansByReader("bigunsigned4 reader; bigunsigned4 book"),
    loansByDay("string10 day; payload: unsigned4 reader; decimal7_2 fee");

inline const RtlRecord &recordOf(const RowFormat &format)
{
    return *static_cast<IOutputMetaData *>(format)->queryTypeInfo();
}

inline std::vector<std::string> wordsOf(const std::string &text)
{
    std::vector<std::string> words(1);
    for (char c : text)
        if (c == ' ')
            words.emplace_back();
        else
            words.back() += c;
    return words;
}

struct Top : CVundArgOf<IHVundTopNArg> // topn
{
    Top(const RowFormat &format, const char *fields, int64_t limit)
        : CVundArgOf(format), order(recordOf(format), fields), limit(limit)
    {
    }
    ICompare *queryRowCompare() override { return &order; }
    int64_t getLimit() override { return limit; }
    RtlFieldOrder order;
    const int64_t limit;
};

/// Rows by the value of a field, for activities that gather groups. The groups have it as their first one.
struct Grouping
{
    Grouping(const RowFormat &rows, const char *field, const RowFormat &groups)
        : ofRows(recordOf(rows), field), ofGroups(recordOf(groups), recordOf(groups).nameOf(0)),
          ofBoth(recordOf(rows), field, recordOf(groups), recordOf(groups).nameOf(0))
    {
    }
    RtlFieldOrder ofRows, ofGroups, ofBoth;
};

struct CountBy : CVundArgOf<IHVundHashAggregateArg> // hashaggregate
{
    CountBy(const RowFormat &rows, const char *field, const RowFormat &groups)
        : CVundArgOf(groups), rows(rows), groups(groups), field(rows.field(field)), grouping(rows, field, groups)
    {
    }
    IHash *queryHash() override { return &grouping.ofRows; }
    IHash *queryGroupHash() override { return &grouping.ofGroups; }
    ICompare *queryRowGroupCompare() override { return &grouping.ofBoth; }
    ICompare *queryGroupCompare() override { return &grouping.ofGroups; }
    size32_t clearAggregate(ARowBuilder &out) override { return rtlDefaultRow(out, groups); }
    size32_t processFirst(ARowBuilder &out, const void *row) override
    {
        return groups.write(out)
            .putField(recordOf(rows).typeOf(field), rows.read(row).queryField(field))
            .put(1)
            .finish();
    }
    size32_t processNext(ARowBuilder &out, const void *) override { return add(out, 1); }
    size32_t mergeAggregate(ARowBuilder &out, const void *partial) override
    {
        return add(out, unsigned(groups.read(partial).getUInt(1)));
    }
    /// The number is the last field of a group.
    size32_t add(ARowBuilder &out, unsigned more)
    {
        const size32_t size = recordOf(groups).getRecordSize(out.row());
        unsigned count;
        memcpy(&count, out.row() + size - sizeof(count), sizeof(count));
        count += more;
        memcpy(out.row() + size - sizeof(count), &count, sizeof(count));
        return size;
    }
    const RowFormat &rows, &groups;
    const unsigned field;
    Grouping grouping;
};

// ---- Books that have all words of `q` ------------------------------------------------------------------------------

struct WordRead : IndexRead
{
    explicit WordRead(unsigned number) : IndexRead("library::by_word", byWord, byWord), number(number)
    {
        fromRequest("q", q);
    }
    bool canMatchAny() override { return wordsOf(q).size() > number; }
    void choose(Conditions &conditions) override { conditions.equals("word", wordsOf(q)[number]); }
    ISteppingMeta *queryRawSteppingMeta() override { return &stepping; }
    const unsigned number;
    std::string q;
    RtlSteppingMeta stepping{recordOf(byWord), "id"};
};

struct UsedWords : CTakesValues<IHVundNWayInputArg> // nwayinput: as many of the reads as there are words
{
    UsedWords() : CTakesValues(byWord) { fromRequest("q", q); }
    void getSelection(VundNumberList &list) override
    {
        const size_t count = std::min<size_t>(wordsOf(q).size(), 4);
        list.isAll = false;
        list.length = unsigned(count * sizeof(unsigned));
        list.numbers = malloc(list.length);
        for (unsigned i = 0; i < count; i++)
            static_cast<unsigned *>(list.numbers)[i] = i + 1;
    }
    std::string q;
};

struct AllWords : CVundArgOf<IHVundNWayMergeJoinArg> // nwaymergejoin
{
    AllWords() : CVundArgOf(byWord) {}
    ICompare *queryRowCompare() override { return &order; }
    ISteppingMeta *queryStepping() override { return &stepping; }
    RtlFieldOrder order{recordOf(byWord), "id"};
    RtlSteppingMeta stepping{recordOf(byWord), "id"};
};

#define FIND_ALL_WORDS                                                                                                 \
    QUIRN_HELPER(2, WordRead(0))                                                                                       \
    QUIRN_HELPER(3, WordRead(1))                                                                                       \
    QUIRN_HELPER(4, WordRead(2))                                                                                       \
    QUIRN_HELPER(5, WordRead(3))                                                                                       \
    QUIRN_HELPER(6, UsedWords)                                                                                         \
    QUIRN_HELPER(7, AllWords)
