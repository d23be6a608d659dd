#include "kzn/kznserver/activity.h"
#include "platform/runtime/activities/relational.h"
#include "tests/kznserver/ids.h"

#include <algorithm>
#include <random>

// The local joins of all kinds and types against one nested loop, on random small inputs. Rows have the same key when
// their tens are the same.

namespace {

struct __attribute__((packed)) Row
{
    unsigned id;
    uint64_t trace = 0; // what it was joined with, four digits each: id, counter, flags
};
constexpr const char *layout = "unsigned4 id; unsigned8 trace";
constexpr Row missingLeft{98}, missingRight{99};

Row rowOf(const void *data)
{
    Row row;
    memcpy(&row, data, sizeof row);
    return row;
}

unsigned keyOf(unsigned id) { return id / 10; }

Row joined(Row left, Row right, unsigned counter, unsigned flags)
{
    left.trace = left.trace * 10000 + right.id * 100 + counter % 10 * 10 + flags;
    return left;
}

bool isMatch(Row left, Row right) { return (left.id + right.id) % 5 != 0; }

struct Case
{
    VundActivityKind kind;
    unsigned flags = 0, keep = 0, atmost = 0, limit = 0;
    bool useFewTable = false, isSorted = false;
    bool isSkipped(Row right) const { return flags & JFtransformMaySkip && right.id % 4 == 1; }
};

// ---- The helper --------------------------------------------------------------------------------------------------

/// left + shift against right, in units of `width` ids.
struct ByKey : ICompare, IHash
{
    explicit ByKey(int shift = 0, unsigned width = 10) : shift(shift), width(width) {}
    int docompare(const void *left, const void *right) const override
    {
        return int(rowOf(left).id / width) + shift - int(rowOf(right).id / width);
    }
    unsigned hash(const void *row) const override { return keyOf(rowOf(row).id); }
    const int shift;
    const unsigned width;
};

template <class I> struct JoinCommon : CVundArgOf<I>
{
    JoinCommon(IOutputMetaData *meta, const Case &join) : CVundArgOf<I>(meta), join(join) {}
    unsigned getJoinFlags() override { return join.flags; }
    unsigned getKeepLimit() override { return join.keep; }
    bool match(const void *left, const void *right) override { return isMatch(rowOf(left), rowOf(right)); }
    size32_t transform(ARowBuilder &out, const void *left, const void *right, unsigned counter, unsigned flags) override
    {
        if (flags == 3 && join.isSkipped(rowOf(right)))
            return 0;
        return write(out, joined(rowOf(left), rowOf(right), counter, flags));
    }
    size32_t transformGroup(ARowBuilder &out, const void *left, const void *firstRight, unsigned count,
                            const void **rows, unsigned flags) override
    {
        Row row = rowOf(left);
        if (!count)
            row = joined(row, rowOf(firstRight), 0, flags);
        for (unsigned i = 0; i < count; ++i)
            row = joined(row, rowOf(rows[i]), 0, flags);
        return write(out, row);
    }
    size32_t createDefaultLeft(ARowBuilder &out) override { return write(out, missingLeft); }
    size32_t createDefaultRight(ARowBuilder &out) override { return write(out, missingRight); }

    static size32_t write(ARowBuilder &out, Row row)
    {
        memcpy(out.row(), &row, sizeof row);
        return sizeof row;
    }
    const Case join;
};

template <class I> struct Join : JoinCommon<I>
{
    using JoinCommon<I>::JoinCommon;
    unsigned getMatchLimit() override { return this->join.limit; }
    unsigned getAtMostLimit() override { return this->join.atmost; }
    ICompare *queryLeftCompare() override { return &byKey; }
    ICompare *queryRightCompare() override { return &byKey; }
    ICompare *queryLeftRightCompare() override { return &byKey; }
    ICompare *queryLowerCompare() override { return &lower; }
    ICompare *queryUpperCompare() override { return &upper; }
    ICompare *queryPrefixCompare() override { return &prefix; }
    bool isLeftAlreadySorted() override { return this->join.isSorted; }
    bool isRightAlreadySorted() override { return this->join.isSorted; }
    size32_t transformOnFail(ARowBuilder &out, const void *left, const void *right, IException *, unsigned) override
    {
        return this->write(out, joined(rowOf(left), rowOf(right), 0, 7));
    }
    ByKey byKey, lower{1}, upper{-1}, prefix{0, 5};
};

struct HashJoin : Join<IHVundHashJoinArg>
{
    using Join::Join;
    IHash *queryLeftHash() override { return &byKey; }
    IHash *queryRightHash() override { return &byKey; }
};

// ---- The nested loop ---------------------------------------------------------------------------------------------

enum Family
{
    merge,
    lookup,
    all,
    self
};

Family familyOf(VundActivityKind kind)
{
    switch (kind) {
    case VAKjoin:
    case VAKdenormalize:
    case VAKdenormalizegroup:
        return merge;
    case VAKselfjoin:
        return self;
    case VAKalljoin:
    case VAKalldenormalize:
    case VAKalldenormalizegroup:
        return all;
    default:
        return lookup;
    }
}

using Rows = std::vector<Row>;
using Groups = std::vector<Rows>;

std::string textOf(const Groups &groups)
{
    std::string text;
    for (const Rows &group : groups) {
        if (group.empty())
            continue;
        text += text.empty() ? "" : " | ";
        for (size_t i = 0; i < group.size(); ++i)
            text += (i ? "; " : "") + std::to_string(group[i].id) + "," + std::to_string(group[i].trace);
    }
    return text;
}

void sortByKey(Rows &rows)
{
    std::stable_sort(rows.begin(), rows.end(), [](Row a, Row b) { return keyOf(a.id) < keyOf(b.id); });
}

class NestedLoop
{
public:
    NestedLoop(const Case &join, const Groups &left, const Rows &rightRows)
        : join(join), family(familyOf(join.kind)), right(rightRows), left(left)
    {
        isSorted = family == merge || family == self;
        if (family != all)
            sortByKey(right);
        matched.resize(right.size());
        gone.resize(right.size());
    }
    std::string run()
    {
        if (isSorted) {
            Rows rows;
            for (const Rows &group : left)
                rows.insert(rows.end(), group.begin(), group.end());
            sortByKey(rows);
            left = {rows};
        }
        if (join.flags & JFrightouter && !has(JFslidingmatch) && fails())
            for (Row row : right)
                if (join.limit && sameKey(row).size() > join.limit)
                    return "ERROR 1408";
        for (const Rows &group : left) {
            out.emplace_back();
            for (Row row : group) {
                if (isSorted)
                    rightOnly(&row);
                if (!joinLeft(row))
                    return "ERROR 1408";
            }
        }
        if (!isSorted)
            out.emplace_back();
        rightOnly(nullptr);
        if (has(JFsmart) || left.size() < 2) {
            Rows flat;
            for (const Rows &group : out)
                flat.insert(flat.end(), group.begin(), group.end());
            out = {flat};
        }
        return textOf(out);
    }

private:
    bool has(unsigned flag) const { return join.flags & flag; }
    bool fails() const { return !has(JFonfail) && !has(JFmatchAbortLimitSkips); }
    bool isKind(std::initializer_list<VundActivityKind> kinds) const
    {
        return std::find(kinds.begin(), kinds.end(), join.kind) != kinds.end();
    }
    bool isDenormalize() const
    {
        return isKind({VAKdenormalize, VAKalldenormalize, VAKlookupdenormalize, VAKsmartdenormalize});
    }
    bool isGroup() const
    {
        return isKind(
            {VAKdenormalizegroup, VAKalldenormalizegroup, VAKlookupdenormalizegroup, VAKsmartdenormalizegroup});
    }
    std::vector<size_t> sameKey(Row row) const
    {
        const int reach = has(JFslidingmatch) ? 1 : 0;
        std::vector<size_t> found;
        for (size_t i = 0; i < right.size(); ++i)
            if (family == all || std::abs(int(keyOf(right[i].id)) - int(keyOf(row.id))) <= reach)
                found.push_back(i);
        return found;
    }

    bool joinLeft(Row row)
    {
        std::vector<size_t> candidates = sameKey(row);
        const bool many = family != lookup || has(JFmanylookup);
        if (family == lookup && !has(JFmanylookup | JFmatchrequired | JFtransformMaySkip) && candidates.size() > 1)
            candidates.resize(1);
        const size_t atmost = join.atmost ? join.atmost : SIZE_MAX, limit = join.limit ? join.limit : SIZE_MAX;
        if (has(JFlimitedprefixjoin) && candidates.size() > atmost) {
            std::erase_if(candidates, [&](size_t i) { return right[i].id / 5 != row.id / 5; });
            if (candidates.size() > atmost)
                candidates.clear();
        }
        if (limit <= atmost || has(JFlimitedprefixjoin) ? candidates.size() > limit : false) {
            for (size_t i : candidates)
                matched[i] = true;
            if (has(JFonfail) && !has(JFmatchAbortLimitSkips))
                emit(joined(row, missingRight, 0, 7));
            return !fails();
        }
        if (candidates.size() > atmost)
            candidates.clear();

        unsigned keep = !many ? 1 : join.keep ? join.keep : UINT32_MAX;
        unsigned counter = 0;
        bool any = false, changed = false;
        Row result = row;
        for (size_t i : candidates) {
            if (!keep)
                break;
            if (!isMatch(row, right[i]))
                continue;
            any = matched[i] = true;
            if (has(JFexclude))
                continue;
            ++counter;
            if (isGroup()) {
                result = joined(result, right[i], 0, 3);
            } else if (join.isSkipped(right[i]) && !(has(JFtransformmatchesleft) && !isDenormalize())) {
                keep -= family == lookup && isDenormalize();
                continue;
            } else if (isDenormalize())
                result = joined(result, right[i], counter, 3);
            else
                emit(has(JFtransformmatchesleft) ? row : joined(row, right[i], counter, 3));
            changed = true;
            --keep;
        }
        if (changed && (isGroup() || isDenormalize()))
            emit(result);
        if (!any && has(JFleftouter))
            emit(isDenormalize() || (has(JFtransformmatchesleft) && !isGroup()) ? row
                                                                                : joined(row, missingRight, 0, 1));
        return true;
    }
    /// Right rows that no left row from this one on can match.
    void rightOnly(const Row *next)
    {
        if (!has(JFrightouter))
            return;
        for (size_t i = 0; i < right.size();) {
            size_t end = i + 1;
            while (end < right.size() && (family == all || keyOf(right[end].id) == keyOf(right[i].id)))
                ++end;
            const unsigned reach = has(JFslidingmatch) ? 1 : 0;
            if (!gone[i] && (!next || keyOf(right[i].id) + reach < keyOf(next->id)))
                rightOnlyGroup(i, end, next);
            i = end;
        }
    }
    void rightOnlyGroup(size_t i, size_t end, const Row *next)
    {
        gone[i] = true;
        if (join.limit && end - i > join.limit && !has(JFslidingmatch)) {
            if (next || family == self)
                return;
            end = i + join.limit + 1;
        }
        Row result = missingLeft;
        unsigned counter = 0;
        for (; i < end; ++i) {
            if (matched[i])
                continue;
            ++counter;
            if (isGroup() || isDenormalize())
                result = joined(result, right[i], isGroup() ? 0 : counter, 2);
            else
                emit(has(JFtransformmatchesleft) ? missingLeft : joined(missingLeft, right[i], 0, 2));
        }
        if (counter && (isGroup() || isDenormalize()))
            emit(result);
    }
    void emit(Row row) { out.back().push_back(row); }

    const Case join;
    const Family family;
    Rows right;
    Groups left;
    bool isSorted;
    std::vector<bool> matched, gone;
    Groups out;
};

// ---- Random cases ------------------------------------------------------------------------------------------------

class Random
{
public:
    unsigned below(unsigned end) { return std::uniform_int_distribution<unsigned>(0, end - 1)(generator); }
    template <class T> T oneOf(std::initializer_list<T> values)
    {
        return values.begin()[below(unsigned(values.size()))];
    }
    Rows rows()
    {
        Rows made(oneOf({0u, 1u, 3u, 8u, 14u}));
        for (Row &row : made)
            row = Row{10 + below(50)};
        return made;
    }

private:
    std::mt19937 generator{4711};
};

std::string runJoin(const Case &join, const std::string &left, const std::string &right)
{
    static const Owned<IOutputMetaData> plain(createTestMeta(layout, "")), grouped(createTestMeta(layout, "|"));
    const Family family = familyOf(join.kind);
    const bool keepsGroups = (family == lookup && !(join.flags & JFsmart)) || family == all;
    IOutputMetaData *meta = keepsGroups && left.find('|') != left.npos ? grouped.get() : plain.get();
    auto helper = [&]() -> IHVundArg * {
        if (family == all)
            return new JoinCommon<IHVundAllJoinArg>(meta, join);
        if (family == lookup)
            return new HashJoin(meta, join);
        return new Join<IHVundJoinArg>(meta, join);
    };
    const std::string kind = std::to_string(join.kind), inputs = family == self ? "1" : "1,2";
    const std::string sources = family == self ? "<Activity id='1' kind='inlinetable'/>"
                                               : "<Activity id='1' kind='inlinetable'/>"
                                                 "<Activity id='2' kind='inlinetable'/>";
    TestGraph graph((sources + "<Activity id='3' kind='" + kind + "' in='" + inputs +
                     "'><hint name='usefewtable' value='" + (join.useFewTable ? "1" : "0") +
                     "'/></Activity><Activity id='4' kind='workunitwrite' in='3'/>")
                        .c_str());
    graph.rows(1, layout, left.c_str());
    if (family != self)
        graph.rows(2, layout, right.c_str());
    graph.helper(3, helper);
    return graph.run();
}

void checkAgainstNestedLoop(Random &random, const Case &join)
{
    Groups left{random.rows()};
    if (random.below(3) == 0)
        left = {random.rows(), random.rows(), random.rows()};
    std::erase_if(left, [](const Rows &group) { return group.empty(); });
    Rows right = random.rows();
    if (familyOf(join.kind) == self) {
        right.clear();
        for (const Rows &group : left)
            right.insert(right.end(), group.begin(), group.end());
    }
    if (join.isSorted) {
        sortByKey(right);
        for (Rows &group : left)
            sortByKey(group);
        if (left.size() > 1 && familyOf(join.kind) != lookup)
            left.resize(1);
        if (familyOf(join.kind) == self)
            right = left.empty() ? Rows() : left[0];
    }
    std::string expected = NestedLoop(join, left, right).run();
    std::string found = runJoin(join, textOf(left), textOf({right}));
    if (found.starts_with("ERROR 1408: More than " + std::to_string(join.limit) + " match candidates in "))
        found.resize(10);
    ASSERT_EQ(found, expected) << "kind " << join.kind << " flags " << std::hex << join.flags << std::dec << " keep "
                               << join.keep << " atmost " << join.atmost << " limit " << join.limit << "\nleft "
                               << textOf(left) << "\nright " << textOf({right});
}

constexpr std::initializer_list<unsigned> joinTypes{0,          JFleftouter, JFrightouter, JFleftouter | JFrightouter,
                                                    JFleftonly, JFrightonly, JFtypemask};

void addLimits(Random &random, Case &join)
{
    join.isSorted = random.below(4) == 0;
    join.flags |= random.below(10) ? 0u : 0u + JFparallel;
    join.keep = random.oneOf({0u, 0u, 1u, 2u});
    join.limit = random.oneOf({0u, 0u, 1u, 3u});
    join.flags |= random.oneOf({0u, 0u + JFonfail, 0u + JFmatchAbortLimitSkips});
    join.flags |= random.oneOf({0u, 0u, 0u + JFtransformMaySkip, 0u + JFtransformmatchesleft});
}

constexpr int casesOfEachType = 40;

TEST(Join, DoesWhatANestedLoopDoes)
{
    Random random;
    for (VundActivityKind kind : {VAKjoin, VAKdenormalize, VAKdenormalizegroup})
        for (unsigned type : joinTypes)
            for (int i = 0; i < casesOfEachType && !HasFatalFailure(); ++i) {
                Case join{kind, type};
                addLimits(random, join);
                if (random.below(3) == 0)
                    join.flags |= JFslidingmatch;
                else if (!(type & JFrightouter)) {
                    join.atmost = random.oneOf({0u, 1u, 2u, 4u});
                    join.flags |= join.atmost ? random.oneOf({0u, 0u + JFlimitedprefixjoin}) : 0;
                }
                checkAgainstNestedLoop(random, join);
            }
}

TEST(Join, WithATableDoesWhatANestedLoopDoes)
{
    Random random;
    for (VundActivityKind kind : {VAKlookupjoin, VAKsmartjoin, VAKlookupdenormalize, VAKsmartdenormalize,
                                  VAKlookupdenormalizegroup, VAKsmartdenormalizegroup})
        for (unsigned type : {0u, 0u + JFleftouter, 0u + JFleftonly})
            for (int i = 0; i < casesOfEachType && !HasFatalFailure(); ++i) {
                Case join{kind, type};
                addLimits(random, join);
                join.atmost = random.oneOf({0u, 1u, 2u, 4u});
                join.flags |= random.oneOf({0u, 0u + JFmanylookup, 0u + JFmatchrequired});
                if (kind == VAKsmartjoin || kind == VAKsmartdenormalize || kind == VAKsmartdenormalizegroup)
                    join.flags |= JFsmart;
                join.useFewTable = random.below(2);
                checkAgainstNestedLoop(random, join);
            }
}

TEST(Join, OfAllRowsDoesWhatANestedLoopDoes)
{
    Random random;
    for (VundActivityKind kind : {VAKalljoin, VAKalldenormalize, VAKalldenormalizegroup})
        for (unsigned type : joinTypes)
            for (int i = 0; i < casesOfEachType && !HasFatalFailure(); ++i) {
                Case join{kind, type};
                addLimits(random, join);
                join.limit = 0;
                checkAgainstNestedLoop(random, join);
            }
}

TEST(Join, WithItselfDoesWhatANestedLoopDoes)
{
    Random random;
    for (unsigned type : joinTypes)
        for (int i = 0; i < 3 * casesOfEachType && !HasFatalFailure(); ++i) {
            Case join{VAKselfjoin, type};
            addLimits(random, join);
            if (!(type & JFrightouter)) {
                join.atmost = random.oneOf({0u, 1u, 2u, 4u});
                join.flags |= join.atmost ? random.oneOf({0u, 0u + JFlimitedprefixjoin}) : 0;
            }
            checkAgainstNestedLoop(random, join);
        }
}

TEST(Join, NamesTheRowWithTooManyCandidates)
{
    EXPECT_EQ(runJoin({VAKjoin, 0, 0, 0, 1}, "11", "12; 13"),
              "ERROR 1408: More than 1 match candidates in join 3 for row <id>11</id>\n<trace>0</trace>\n");
    EXPECT_EQ(runJoin({VAKjoin, JFrightouter, 0, 0, 1}, "", "12; 13"),
              "ERROR 1408: More than 1 match candidates in join 3 for row ");
    EXPECT_EQ(runJoin({VAKlookupjoin, JFmanylookup, 0, 0, 1}, "11", "12; 13"),
              "ERROR 1408: More than 1 match candidates in join 3 for row <id>11</id>\n<trace>0</trace>\n");
    EXPECT_EQ(runJoin({VAKselfjoin, 0, 0, 0, 1}, "11; 12", ""),
              "ERROR 1408: More than 1 match candidates in self-join 3 for row <id>12</id>\n<trace>0</trace>\n");
}

} // namespace
