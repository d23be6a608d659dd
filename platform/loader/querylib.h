#pragma once

// Authors of query libraries include this file. It has the contract with the engine, and short forms of what every
// query needs.

#include "platform/loader/queryfiles.h"
#include "platform/loader/querytotals.h"
#include "platform/loader/queryvalues.h"
#include "platform/loader/resources.h"
#include "platform/runtime/runtime.h"

#include <climits>
#include <cmath>
#include <numeric>
#include <string>

// The format of a query's rows. Make it once, when the library is loaded: static const RowFormat people("string name");
class RowFormat
{
public:
    explicit RowFormat(const char *layout, unsigned line = __builtin_LINE())
    try : meta(createRecordMeta(layout)), record(*meta->queryTypeInfo()) {
        if (auto *format = dynamic_cast<IStrictFormat *>(meta.get()))
            format->beStrict();
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer reason;
        throwErrorf(MSGAUD_user, e->errorCode(), "%s (line %u)", e->errorMessage(reason).text(), line);
    }
    operator IOutputMetaData *() const & { return meta.get(); }
    operator IOutputMetaData *() const && = delete; // helpers keep the pointer

    // Writes a row: return people.write(out).put("Ada").finish();
    RtlRowWriter write(ARowBuilder &out) const { return RtlRowWriter(out, record); }
    // Reads a row: people.read(row).getText(0)
    RtlDynRow read(const void *row) const
    {
        if (__builtin_expect(!row || rtlTriesCode, 0))
            rtlCheckRow(record, row);
        return RtlDynRow(record, row);
    }
    // Returns the number of a field, for a helper to keep: const unsigned age = people.field("age");
    unsigned field(const char *name) const
    {
        const unsigned place = record.findField(name);
        if (place == NotFound)
            // An empty name is not the author's: it comes from a file or a request.
            throwErrorf(MSGAUD_user, *name ? RtlErrBadLayout : RtlErrBadFilter, "There is no field %s in \"%s\"", name,
                        record.queryLayout());
        return place;
    }

private:
    Owned<IOutputMetaData> meta;
    const RtlRecord &record;
};

// Returns a price in cents: 50, 50.0 and 50.00 are all 5000. Refuses parts of a cent: round the price first.
inline int64_t inCents(const RtlDecimal &price)
{
    RtlDecimal cents = price + RtlDecimal::of(0, 2); // has two digits after the point, or more
    while (cents.scale > 2 && cents.digits % 10 == 0) {
        cents.digits /= 10;
        --cents.scale;
    }
    if (cents.scale > 2 || cents.digits > INT64_MAX) {
        StringBuffer text;
        throwErrorf(MSGAUD_user, 1409, "%s is not a price with two digits after the point",
                    price.appendText(text).text());
    }
    return cents.negative ? -int64_t(cents.digits) : int64_t(cents.digits);
}

// Sends the rows of activity `id`, a workunitwrite, to the client as the result `name`. Results are numbered from 0.
#define QUIRN_RESULT(id, number, name, format)                                                                         \
    QUIRN_EXPORT IHVundArg *fAc##id() { return new QueryResult(format, number, name); }

class QueryResult : public CVundArgOf<IHVundWorkUnitWriteArg>
{
public:
    QueryResult(GivenFormat format, int number, const char *name)
        : CVundArgOf(format), number_(number), name_(rtlCheckName(name))
    {
    }
    explicit QueryResult(const char *name) : QueryResult(formatOfInput(), numberOfStep, name) {}
    void takeNumber(unsigned number) { number_ = number_ == numberOfStep ? int(number) : number_; }
    int getSequence() override { return number_; }
    const char *queryName() override { return name_; }

private:
    static constexpr int numberOfStep = INT_MIN; // results are numbered in the order of their steps
    int number_;
    const char *const name_;
};

// ---- Helpers that need no code of their own: STEPS(Sort("surname, -age")) ------------------------------------------

// sort: "-" before a field means descending. Several threads sort if there are many rows.
class Sort : public CVundArgOf<IHVundSortArg>
{
public:
    explicit Sort(const char *fields) : Sort(formatOfInput(), fields) {}
    Sort(GivenFormat format, const char *fields) : CVundArgOf(format), order_(*format->queryTypeInfo(), fields) {}
    ICompare *queryRowCompare() override { return &order_; }
    char *getAlgorithmName() override { return rtlCopyText("parmergesort"); }

private:
    RtlFieldOrder order_;
};

// group: a new group begins where one of the fields changes. Fields are compared as Sort compares them, so a sort by
// the same fields puts the rows of each group together.
class GroupBy : public CVundArgOf<IHVundGroupArg>
{
public:
    explicit GroupBy(const char *fields) : GroupBy(formatOfInput(), fields) {}
    GroupBy(GivenFormat format, const char *fields) : CVundArgOf(format), order_(*format->queryTypeInfo(), fields) {}
    bool sameGroup(const void *left, const void *right) override { return !order_.docompare(left, right); }

private:
    RtlFieldOrder order_;
};

class Split : public CVundArgOf<IHVundSplitArg> // split: several steps can read it
{
public:
    Split() : Split(formatOfInput(), 0) {}
    Split(GivenFormat format, unsigned branches) : CVundArgOf(format), branches_(branches) {}
    void takeNumber(unsigned numReaders) { branches_ = branches_ ? branches_ : numReaders; }
    unsigned numBranches() override { return branches_; }

private:
    unsigned branches_;
};

class Concatenate : public CVundArgOf<IHVundFunnelArg> // funnel: reads one input after the other
{
public:
    explicit Concatenate(GivenFormat format = formatOfInput()) : CVundArgOf(format) {}
    bool isOrdered() override { return true; }
};

class FirstRows : public CVundArgOf<IHVundFirstNArg> // firstn: only the first `limit` rows
{
public:
    explicit FirstRows(int64_t limit) : FirstRows(formatOfInput(), limit) {}
    FirstRows(GivenFormat format, int64_t limit) : CVundArgOf(format), limit_(rtlCheckCount(limit)) {}
    uint64_t getLimit() override { return limit_; }

private:
    const uint64_t limit_;
};

// firstn: returns the page of rows that the request asks for with its values `limit` (`size` if it has none) and
// `offset`.
class Page : public CTakesValues<IHVundFirstNArg>
{
public:
    explicit Page(int64_t size) : Page(formatOfInput(), size) {}
    Page(IOutputMetaData *format, int64_t size) : CTakesValues(format), size_(rtlCheckCount(size))
    {
        fromRequest("limit", limit_);
        fromRequest("offset", offset_);
    }
    uint64_t getLimit() override { return limit_ ? limit_ : size_; }
    uint64_t getSkip() override { return offset_; }

private:
    const uint64_t size_;
    uint64_t limit_ = 0, offset_ = 0;
};

// topn: returns what Sort and FirstRows return together, but does not sort the other rows.
class TopRows : public CVundArgOf<IHVundTopNArg>
{
public:
    TopRows(const char *fields, int64_t limit) : TopRows(formatOfInput(), fields, limit) {}
    TopRows(IOutputMetaData *format, const char *fields, int64_t limit)
        : CVundArgOf(format), order_(*format->queryTypeInfo(), fields), limit_(rtlCheckCount(limit))
    {
    }
    ICompare *queryRowCompare() override { return &order_; }
    int64_t getLimit() override { return int64_t(limit_); }

private:
    RtlFieldOrder order_;
    const uint64_t limit_;
};

// hashdedup: keeps one of all rows that have the same `fields`, the first in the given order. The cheapest fare of each
// connection: BestOf(fare, "from, to", "price")
class BestOf : public CVundArgOf<IHVundHashDedupArg>
{
public:
    BestOf(const char *fields, const char *order) : BestOf(formatOfInput(), fields, order) {}
    BestOf(GivenFormat format, const char *fields, const char *order)
        : CVundArgOf(format), keys_(*format->queryTypeInfo(), fields), order_(*format->queryTypeInfo(), order)
    {
    }
    unsigned getFlags() override { return HDFkeepbest; }
    IHash *queryHash() override { return &keys_; }
    IOutputMetaData *queryKeyMeta() override { return queryOutputMeta(); }
    ICompare *queryKeyCompare() override { return &keys_; }
    ICompare *queryBestCompare() override { return &order_; }

private:
    RtlFieldOrder keys_, order_;
};

// lookupjoin: joins each row of the first input with all rows of the second that have the same `fields`. Write "stop,
// trip = id" if the names differ. The output has the fields of both by name; if both have a field, the first input's
// value is taken. With JFleftouter a row without a match stays, and the fields of the second input are empty. The
// second input is kept in memory. The activity `join` sorts both inputs instead, and with JFrightouter it keeps
// unmatched rows of the second, too.
class JoinRows : public CTakesValues<IHVundHashJoinArg>, public Reads
{
public:
    static constexpr auto kind = VAKlookupjoin;
    JoinRows(const char *fields, GivenFormat output, unsigned flags = 0)
        : JoinRows(formatOfInput(0), formatOfInput(1), fields, output, flags)
    {
    }
    JoinRows(GivenFormat left, GivenFormat right, const char *fields, GivenFormat output, unsigned flags = 0)
        : JoinRows(left, right, RtlFieldPairs(fields), output, flags)
    {
    }
    unsigned getJoinFlags() override
    {
        const bool keepsLeft = (flags_ & (JFleftouter | JFrightouter)) == JFleftouter;
        const bool passesLeft = keepsLeft && copies_ && queryOutputMeta() == left_;
        return flags_ | JFmanylookup | (passesLeft ? unsigned(JFtransformmatchesleft) : 0);
    }
    ICompare *queryLeftCompare() override { return &leftOrder_; }
    ICompare *queryRightCompare() override { return &rightOrder_; }
    ICompare *queryLeftRightCompare() override { return &order_; }
    IHash *queryLeftHash() override { return &leftOrder_; }
    IHash *queryRightHash() override { return &rightOrder_; }
    size32_t createDefaultLeft(ARowBuilder &out) override { return rtlDefaultRow(out, left_); }
    size32_t createDefaultRight(ARowBuilder &out) override { return rtlDefaultRow(out, right_); }
    size32_t transform(ARowBuilder &out, const void *left, const void *right, unsigned, unsigned found) override
    {
        if (!(found & JTFmatchedleft))
            return keepSecond(out, right);
        return sources_.convert(out, queryOutputMeta(), {left_, left},
                                {right_, found & JTFmatchedright ? right : nullptr});
    }
    void checkWhenLoaded() override
    {
        if (copies_)
            RtlFieldSources::check(queryOutputMeta(), left_, right_);
    }
    template <class T> void noteClass(const T *) { copies_ = joinsAsIn<JoinRows, T>; }

private:
    JoinRows(IOutputMetaData *left, IOutputMetaData *right, const RtlFieldPairs &fields, IOutputMetaData *output,
             unsigned flags)
        : CTakesValues(output), Reads(left, right), left_(left), right_(right),
          leftOrder_(*left->queryTypeInfo(), fields.left.c_str()),
          rightOrder_(*right->queryTypeInfo(), fields.right.c_str()),
          order_(*left->queryTypeInfo(), fields.left.c_str(), *right->queryTypeInfo(), fields.right.c_str()),
          sources_(output, left, right), pairs_(fields), flags_(flags)
    {
    }
    // Even without a match, a row of the second input fills the fields by which the inputs are joined.
    size32_t keepSecond(ARowBuilder &out, const void *row)
    {
        const RtlRecord &output = *queryOutputMeta()->queryTypeInfo();
        const RtlDynRow from(*right_->queryTypeInfo(), row);
        RtlRowWriter writer(out, output);
        for (const RtlField &field : output.queryFields()) {
            const unsigned source = findInSecond(field.name);
            if (source == NotFound)
                writer.skip();
            else
                writer.putField(from.queryRecord().typeOf(source), from.queryField(source));
        }
        return writer.finish();
    }
    unsigned findInSecond(const std::string &name) const
    {
        const RtlRecord &left = *left_->queryTypeInfo(), &right = *right_->queryTypeInfo();
        const unsigned inFirst = left.findField(name);
        if (inFirst == NotFound)
            return right.findField(name);
        std::string_view firsts = pairs_.left, seconds = pairs_.right;
        while (!firsts.empty()) {
            std::string_view first = takeItem(firsts, ','), second = takeItem(seconds, ',');
            first.remove_prefix(first.starts_with('-')); // "-" means descending
            second.remove_prefix(second.starts_with('-'));
            if (left.findField(first) == inFirst)
                return right.findField(second);
        }
        return NotFound;
    }

    IOutputMetaData *const left_, *const right_;
    RtlFieldOrder leftOrder_, rightOrder_, order_;
    RtlFieldSources sources_;
    const RtlFieldPairs pairs_;
    const unsigned flags_;
    bool copies_ = false;
};

// nwayinput: reads only its first inputs, as many as countInputs() returns for this run.
class FirstInputs : public CTakesValues<IHVundNWayInputArg>
{
public:
    explicit FirstInputs(GivenFormat format = formatOfInput()) : CTakesValues(format) {}
    virtual unsigned countInputs() = 0;
    void getSelection(VundNumberList &list) override
    {
        const unsigned count = countInputs();
        list.isAll = false;
        list.length = count * sizeof(unsigned);
        list.numbers = malloc(list.length);
        std::iota(static_cast<unsigned *>(list.numbers), static_cast<unsigned *>(list.numbers) + count, 1);
    }
};

// nwaymergejoin: rows whose `fields` are in all inputs. Returns the row of the first input, or what your `transform`
// makes of the rows of all inputs.
class MatchAll : public CVundArgOf<IHVundNWayMergeJoinArg>
{
public:
    explicit MatchAll(const char *fields) : MatchAll(formatOfInput(), fields) {}
    MatchAll(IOutputMetaData *format, const char *fields)
        : CVundArgOf(format), order_(*format->queryTypeInfo(), fields), stepping_(*format->queryTypeInfo(), fields)
    {
    }
    unsigned getJoinFlags() override { return transforms_ ? MJFtransform : MJFinner; }
    ICompare *queryRowCompare() override { return &order_; }
    ISteppingMeta *queryStepping() override { return &stepping_; }
    void checkWhenLoaded() override
    {
        if (transforms_ && !(getJoinFlags() & MJFtransform))
            throwError(
                MSGAUD_user, RtlErrBadLayout,
                "transform is only called if getJoinFlags returns MJFtransform, too, as in MJFmofn | MJFtransform");
    }
    template <class T> void noteClass(const T *) { transforms_ = !hasTransformOf<MatchAll, T>; }

private:
    RtlFieldOrder order_;
    RtlSteppingMeta stepping_;
    bool transforms_ = false; // whether the query has a transform of its own
};

class RequestRows : public CVundArgOf<IHVundWorkunitReadArg> // workunitread: the rows that the request passes as `name`
{
public:
    RequestRows(GivenFormat format, const char *name) : CVundArgOf(format), name_(rtlCheckName(name)) {}
    const char *queryName() override { return name_; }
    int querySequence() override { return ResultSequenceStored; }

private:
    const char *const name_;
};

// The inputs and outputs of a child query, of the body of a loop, and of a library are numbered. These are a loop's.
enum LoopRows : unsigned
{
    LoopOutput = 0, // the rows that the body writes
    LoopInput = 1,  // the rows that the body reads
    LoopCounter = 2 // with LFcounter, the body can also read one row "unsigned4 iteration", which counts from 1
};

class GraphInput : public CVundArgOf<IHVundLocalResultReadArg> // localresultread, localstreamread
{
public:
    GraphInput(GivenFormat format, unsigned number) : CVundArgOf(format), number_(number) {}
    unsigned querySequence() override { return number_; }

private:
    const unsigned number_;
};

class GraphOutput : public CVundArgOf<IHVundLocalResultWriteArg> // localresultwrite
{
public:
    explicit GraphOutput(unsigned number) : GraphOutput(formatOfInput(), number) {}
    GraphOutput(GivenFormat format, unsigned number) : CVundArgOf(format), number_(number) {}
    unsigned querySequence() override { return number_; }

private:
    const unsigned number_;
};

// project: adds to each row what its child query finds for it. Output fields that the row does not have are datasets:
// the first takes result 0 of the child query, the next one result 1. Helpers in the child query can read the row:
// people.read(parentExtract).getText(0)
class WithChildren : public CVundArgOf<IHVundProjectArg>, public Reads
{
public:
    WithChildren(IOutputMetaData *rows, unsigned childQuery, IOutputMetaData *output)
        : CVundArgOf(output), Reads(rows), rows_(rows), childQuery_(childQuery)
    {
    }
    explicit WithChildren(GivenFormat output) : WithChildren(formatOfInput(), 0, output) {}
    void takeNumber(unsigned childQuery) { childQuery_ = childQuery; }
    void onCreate(ICodeContext *, IHVundArg *, MemoryBuffer *) override
    {
        graph_.take(ctx->resolveChildQuery(childQuery_, this));
    }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        Owned<IOxtGraphResults> results(graph_->evaluate(rows_->getRecordSize(row), static_cast<const byte *>(row)));
        const RtlRecord &given = *rows_->queryTypeInfo(), &wanted = *queryOutputMeta()->queryTypeInfo();
        const RtlDynRow from(given, row);
        RtlRowWriter writer(out, wanted);
        for (unsigned i = 0, result = 0; i < wanted.countFields(); ++i) {
            const unsigned field = given.findField(wanted.nameOf(i));
            if (field != NotFound) {
                writer.putField(given.typeOf(field), from.queryField(field));
                continue;
            }
            unsigned count;
            const byte **children;
            results->getLinkedResult(count, children, result++);
            writer.putRows(count, children);
        }
        return writer.finish();
    }
    void checkWhenLoaded() override
    {
        if (!childQuery_)
            throwError(
                MSGAUD_user, RtlErrBadLayout,
                "WithChildren has no child query. Give its step one: .runs([&] { STEPS(..., GraphOutput(0)); })");
        for (const RtlField &field : queryOutputMeta()->queryTypeInfo()->queryFields())
            if (copies_ &&
                (field.type.kind != RtlTypeKind::dataset || rows_->queryTypeInfo()->findField(field.name) != NotFound))
                RtlFieldSources::checkField(field, rows_);
        if (copies_ && !queryChildFormat(0))
            throwErrorf(MSGAUD_user, RtlErrBadLayout,
                        "WithChildren: \"%s\" has no field for the rows of the child query. Add one such as "
                        "\"dataset{string title} books\"",
                        queryOutputMeta()->queryTypeInfo()->queryLayout());
    }
    template <class T> void noteClass(const T *) { copies_ = hasTransformOf<WithChildren, T>; }
    unsigned queryChildQuery() override { return childQuery_; }
    IOutputMetaData *queryChildFormat(unsigned result) override
    {
        if (result == NotFound) // the format of the row that the child query gets
            return rows_;
        for (const RtlField &field : queryOutputMeta()->queryTypeInfo()->queryFields())
            if (copies_ && rows_->queryTypeInfo()->findField(field.name) == NotFound && !result--)
                return field.type.child.get();
        return nullptr;
    }

private:
    IOutputMetaData *const rows_;
    unsigned childQuery_;
    Owned<IVundChildGraph> graph_;
    bool copies_ = false;
};
