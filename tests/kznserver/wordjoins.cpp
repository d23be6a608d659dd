/*
 * Checks N-way merge joins of an index against expect(), which computes the same text by itself.
 * Both sides start from lists: entries() writes them all into one index with the number of the
 * list as its first key field, and expect() goes through them directly. join() reads each input
 * with a Noted helper that selects by list number, joins them with Notes and keeps the statistics
 * of the run. Whatever Noted leaves out or Notes puts into a row, expect() and combine() must do
 * too, or the two texts differ.
 */
#include "kzn/kznfile/createresolvedfile.h"
#include "platform/runtime/activities/index.h"
#include "platform/runtime/activities/relational.h"
#include "platform/runtime/rowwriter.h"
#include "tests/kit/graph.h"
#include "tests/kit/helpers.h"
#include "tests/kit/indexes.h"
#include "tests/kit/package.h"
#include "tests/kznpilk/node.h"

#include <sstream>

// N-way merge joins over index reads, which are moved on by their keys, against plain loops over the same rows.

namespace {

// The list comes first, so the rows of one list stand together in the order of their ids. Both are
// big-endian, which makes the order of their bytes that of their numbers. fieldOf() counts from 0
// here: 1 is the id, 2 the note.
constexpr const char *entryLayout = "bigunsigned1 list; bigunsigned4 id; payload: unsigned1 note; "
                                    "bigunsigned8 place @fileposition";

struct Entry
{
    unsigned id, note;
};
using List = std::vector<Entry>;

// Only ids that 3 divides get all the copies. With step 7 and 2 copies, id 7 has the one note 7,
// and id 21 has the notes 1 and 2.
List multiplesOf(unsigned step, unsigned copies = 1)
{
    List list;
    for (unsigned id = step; id <= 6000; id += step)
        for (unsigned copy = 0; copy < (id % 3 ? 1 : copies); ++copy)
            list.push_back({id, (id + copy) % 10});
    return list;
}
// The place in this vector is the list number in the filters. The ids of a list must not descend,
// as entries() passes the rows on in this order. 455 is a multiple of both 7 and 65, so lists 1,
// 2, 3, 5 and 7 have it.
const std::vector<List> lists{
    {},
    multiplesOf(1),
    multiplesOf(7, 2),
    multiplesOf(65, 3),
    {{1, 1}, {5999, 2}},
    List(3000, {455, 3}), // over several leaves
    {{5999, 5}, {6001, 6}},
    {{70, 0}, {70, 4}, {455, 0}},
};

const TestIndex &entries()
{
    static const TestIndex index(entryLayout, [] {
        Owned<IOutputMetaData> meta(createRecordMeta(entryLayout));
        std::vector<std::string> rows;
        for (unsigned list = 0; list < lists.size(); ++list)
            for (const Entry &entry : lists[list]) {
                MemoryBuffer row;
                RtlBufferRowBuilder builder(row);
                builder.finish(RtlRowWriter(builder, *meta->queryTypeInfo())
                                   .put(list)
                                   .put(entry.id)
                                   .put(entry.note)
                                   .put(0)
                                   .finish());
                rows.emplace_back(reinterpret_cast<const char *>(row.toByteArray()), row.length());
            }
        return rows;
    }());
    return index;
}
const RtlRecord &entryRecord() { return *entries().meta->queryTypeInfo(); }
unsigned fieldOf(const void *row, unsigned field) { return unsigned(RtlDynRow(entryRecord(), row).getUInt(field)); }

/// Leaves out notes of 0.
struct Noted : CVundArgOf<IHVundIndexReadArg>
{
    Noted(std::string filter, uint64_t limit) : CVundArgOf(entries().meta.get()), filter(filter), limit(limit) {}
    unsigned getFlags() override { return VIRnewfilters; }
    char *getFileName() override { return rtlCopyText("entries"); }
    IOutputMetaData *queryDiskRecordSize() override { return entries().meta.get(); }
    void createSegmentMonitors(IIndexReadContext *filters) override
    {
        filters->append(FFnone, createFieldFilter(entryRecord(), filter.c_str()));
    }
    uint64_t getRowLimit() override { return limit; }
    bool canMatch(const void *row) override { return fieldOf(row, 2); }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const size32_t size = entryRecord().getRecordSize(row);
        memcpy(out.ensureCapacity(size, nullptr), row, size);
        return size;
    }
    ISteppingMeta *queryRawSteppingMeta() override { return &stepping; }
    const std::string filter;
    const uint64_t limit;
    RtlSteppingMeta stepping{entryRecord(), "id"};
};

/// The id and the notes of all that it combines.
struct Notes : CVundArgOf<IHVundNWayMergeJoinArg>
{
    explicit Notes(unsigned flags) : CVundArgOf(meta()), flags(flags) {}
    static IOutputMetaData *meta()
    {
        static const Owned<IOutputMetaData> meta(createRecordMeta("unsigned4 id; unsigned4 notes"));
        return meta.get();
    }
    unsigned getJoinFlags() override { return flags | MJFtransform; }
    IOutputMetaData *queryInputMeta() override { return entries().meta.get(); }
    ICompare *queryRowCompare() override { return &order; }
    ISteppingMeta *queryStepping() override { return &stepping; }
    // Counts for MJFmofn; expect() has the same 2.
    unsigned getMinMatches() override { return 2; }
    size32_t transform(ARowBuilder &out, unsigned count, const void **rows) override
    {
        // Writes the notes behind each other as decimal digits, in the order of the inputs: 2 and
        // 9 give 29. This needs notes of one digit, and an input without a match must add none.
        unsigned notes = 0;
        for (unsigned i = 0; i < count; ++i)
            notes = notes * 10 + fieldOf(rows[i], 2);
        return RtlRowWriter(out, *meta()->queryTypeInfo()).put(fieldOf(rows[0], 1)).put(notes).finish();
    }
    const unsigned flags;
    RtlFieldOrder order{entryRecord(), "id"};
    RtlSteppingMeta stepping{entryRecord(), "id"};
};

/// Notes of that id in each list. An empty text stands for none.
void combine(const std::vector<std::string> &notes, size_t at, const std::string &sofar, unsigned id, std::string &out)
{
    // sofar has a digit here, because expect() calls this just for ids with at least one match;
    // stoul() would throw on an empty text.
    if (at == notes.size()) {
        out += (out.empty() ? "" : "; ") + std::to_string(id) + "," + std::to_string(std::stoul(sofar));
        return;
    }
    if (notes[at].empty())
        combine(notes, at + 1, sofar, id, out);
    // The last input changes fastest: the texts 12 and 34 give 13, 14, 23 and 24.
    for (char note : notes[at])
        combine(notes, at + 1, sofar + note, id, out);
}

std::string expect(unsigned flags, const std::vector<unsigned> &joined)
{
    std::map<unsigned, std::vector<std::string>> notes; // by id
    for (size_t i = 0; i < joined.size(); ++i)
        for (const Entry &entry : lists[joined[i]])
            if (entry.note) {
                notes[entry.id].resize(joined.size());
                notes[entry.id][i] += char('0' + entry.note);
            }
    std::string rows;
    for (const auto &[id, each] : notes) {
        const auto matches = size_t(std::count_if(each.begin(), each.end(), [](auto &text) { return !text.empty(); }));
        // The last case is MJFmofn. A left outer join needs the id in the first input only, and a
        // left only join wants it in no other.
        const bool isWanted = flags == MJFinner       ? matches == joined.size()
                              : flags == MJFleftonly  ? !each[0].empty() && matches == 1
                              : flags == MJFleftouter ? !each[0].empty()
                                                      : matches >= 2;
        if (isWanted)
            combine(each, 0, "", id, rows);
    }
    return rows;
}

class IndexJoins : public NodeTest
{
protected:
    IndexJoins() { package.files["entries"].take(entries().write(directory).detach()); }

    /// `filters`: of each input.
    std::string join(unsigned flags, const std::vector<std::string> &filters, uint64_t limitOfLast = NoLimit64)
    {
        std::string reads, inputs;
        for (size_t i = 0; i < filters.size(); ++i) {
            reads += "<Activity id='" + std::to_string(i + 1) + "' kind='indexread'/>";
            inputs += (i ? "," : "") + std::to_string(i + 1);
        }
        // The join and the writer have the fixed ids 8 and 9, so there can be up to seven inputs.
        TestGraph graph((reads + "<Activity id='8' kind='nwaymergejoin' in='" + inputs +
                         "'/><Activity id='9' kind='workunitwrite' in='8'/>")
                            .c_str());
        for (unsigned i = 0; i < filters.size(); ++i) {
            const uint64_t limit = i + 1 == filters.size() ? limitOfLast : NoLimit64;
            graph.helper(i + 1, [=, filter = filters[i]] { return new Noted(filter, limit); });
        }
        graph.helper(8, [=] { return new Notes(flags); }).files(package);
        const std::string result = graph.run();
        statistics = graph.statistics();
        return result;
    }

    TestPackage package;
    std::string statistics;
};

TEST_F(IndexJoins, FindWhatLoopsFind)
{
    // In the case of 7 and 5, both lists have 455, but its note in list 7 is 0, so the inner join
    // is empty.
    const std::vector<unsigned> cases[] = {{1, 2},    {2, 1}, {2, 3},    {3, 2, 1}, {1, 0}, {0, 1},    {1, 0, 2},
                                           {4, 1},    {1, 4}, {4, 6, 1}, {5, 1},    {1, 5}, {2, 5, 3}, {7, 2},
                                           {2, 7, 3}, {6, 4}, {3, 3},    {2},       {7, 5}};
    for (const auto &joined : cases)
        for (unsigned flags : {MJFinner, MJFleftonly, MJFleftouter, MJFmofn}) {
            std::vector<std::string> filters;
            for (unsigned list : joined)
                filters.push_back("list=" + std::to_string(list));
            std::string name = "flags " + std::to_string(flags);
            for (const std::string &filter : filters)
                name += " " + filter;
            const std::string expected = expect(flags, joined);
            EXPECT_TRUE(join(flags, filters) == expected) << name;
            constexpr uint64_t enough = 1000000;
            EXPECT_TRUE(join(flags, filters, enough) == expected) << "counts each row: " << name;
        }
}

TEST_F(IndexJoins, FindTheSameInSeveralFiles)
{
    constexpr unsigned numFiles = 3;
    std::vector<std::string> rows[numFiles];
    // Deals out the rows by id: 65 goes to rows[2], 130 to rows[1] and 195 to rows[0]. The ids of
    // list 3 thus come in order only if the files are merged.
    for (const std::string &row : entries().rows)
        rows[fieldOf(row.data(), 1) % numFiles].push_back(row);
    Owned<IResolvedFileCreator> all(createResolvedFile("entries", nullptr, true));
    for (const auto &some : rows)
        all->addSubFile(TestIndex(entryLayout, some).write(directory).get());
    package.files["entries"].take(all.detach());
    for (unsigned flags : {MJFinner, MJFleftonly, MJFmofn})
        EXPECT_TRUE(join(flags, {"list=3", "list=2", "list=1"}) == expect(flags, {3, 2, 1})) << flags;
    // Lists 4 and 6 have the ids 1, 5999, 5999 and 6001 with the notes 1, 2, 5 and 6. List 1 has 1
    // and 5999 with the notes 1 and 9, and ends before 6001.
    EXPECT_EQ(join(MJFinner, {"list=4,6", "list=1"}), "1,11; 5999,29; 5999,59");
    EXPECT_EQ(statistics.find("NumAgentRequests"), statistics.npos) << "they are read in this process";
}

TEST_F(IndexJoins, TakeSeveralListsAsOneInput)
{
    const std::string both = "list=4,6", all = "list=1";
    EXPECT_EQ(join(MJFinner, {both, all}), "1,11; 5999,29; 5999,59");
    // Only 5999 is in all three. Its notes are 9, then 2 or 5, then 5.
    EXPECT_EQ(join(MJFinner, {all, both, "list=6"}), "5999,925; 5999,955");
}

TEST_F(IndexJoins, MakeNoRowsThatCannotMatch)
{
    // Gives 0 if the statistic is missing. The inner join would pass then, but the MJFmofn case
    // would not, as it wants at least 300.
    auto rowsOfFirst = [this] {
        const char *name = "a1:NumRowsProcessed=";
        const size_t at = statistics.find(name);
        return at == statistics.npos ? 0 : std::stoul(statistics.substr(at + strlen(name)));
    };
    for (unsigned flags : {MJFinner, MJFmofn}) {
        join(flags, {"list=1", "list=3"});
        // List 3 has 92 ids, the multiples of 65 up to 5980, and an inner join needs no others of
        // list 1. With MJFmofn the first input still gives its rows by the hundreds.
        EXPECT_EQ(rowsOfFirst() < 300, flags == MJFinner) << statistics;
    }
}

} // namespace
