// The data that random queries read, and the helpers that they consist of. Nearly all rows have the same format, so any
// step can follow any other.
#pragma once

#include <querylib.h>

// The helpers read these fields by position: 0 is the id, 1 the number, 2 the word and 3 the
// amount. A change of their order has to be repeated in each helper.
static const RowFormat row("unsigned4 id; unsigned4 number; string word; int8 amount");
static const RowFormat byId("bigunsigned4 id; payload: unsigned4 number; string word; int8 amount");
// Lookup decides what to search for by the name of a key's first field, so the leading field of
// these index formats matters.
static const RowFormat byNumber("bigunsigned4 number; bigunsigned4 id; payload: string word; int8 amount; "
                                "bigunsigned8 place @fileposition");
// The longest word that wordOf() makes has 5 letters, which fits the fixed length.
static const RowFormat byWord("string12 word; bigunsigned4 id; payload: unsigned4 number; int8 amount");
static const RowFormat byTag("string4 tag; bigunsigned4 id");
// Starts with the fields of `row`, followed by the child rows as field 4. These have the fields of
// `row` as well, so Children reads them with that format.
static const RowFormat nested("unsigned4 id; unsigned4 number; string word; int8 amount; "
                              "dataset{unsigned4 id; unsigned4 number; string word; int8 amount} found");
static const RowFormat total("unsigned4 number; unsigned8 rows; int8 amount; int8 largest");

// numWords must not exceed 25, the number of pairs of the five syllables in wordOf(), or its
// second index would leave the array.
constexpr unsigned numRows = 3000, numNumbers = 40, numWords = 25, numTags = 6;

// Spreads nearby values over all 64 bits. Each operation can be undone, so different values give
// different results, but 0 stays 0.
inline uint64_t mix(uint64_t value)
{
    value = (value ^ value >> 31) * 0x7fb5d329728ea185;
    return value ^ value >> 27;
}
// Each remainder picks its own pair of syllables, so there are 25 different words. For example, 32
// leaves 7, which gives "mi" and "lo"; 6 gives "lolon", with the "n" because it is divisible by 3.
inline std::string wordOf(uint64_t value)
{
    static const char *const syllables[] = {"ka", "lo", "mi", "ne", "ru"};
    value %= numWords;
    return std::string(syllables[value % 5]) + syllables[value / 5] + (value % 3 ? "" : "n");
}
inline std::string tagOf(unsigned value) { return "t" + std::to_string(value % numTags); }

// ---- Sources -----------------------------------------------------------------------------------------------------

struct Made : CVundArgOf<IHVundInlineTableArg>
{
    Made(unsigned count, unsigned from) : CVundArgOf(row), count(count), from(from) {}
    uint64_t getRowCount() override { return count; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        // The whole row follows from its id, so two tables that overlap agree on the rows they
        // share. Adding 1 avoids mix(0), which is 0.
        const uint64_t id = from + i, chance = mix(id + 1);
        // The shift comes before the mask, so this takes 11 bits and gives amounts from -1000 to
        // 1047.
        const int amount = int(chance >> 20 & 2047) - 1000;
        return row.write(out).put(id).put(chance % numNumbers).put(wordOf(chance >> 8)).put(amount).finish();
    }
    const unsigned count, from;
};

/// What a read looks for. `from` tells where the number comes from: the query itself, the request, or the row that a
/// child query runs for.
struct Wanted
{
    enum From : unsigned
    {
        Query,
        Request,
        Parent
    };
    // `kind` selects the condition in ReadOf::choose. `value` is used only if `from` is Query.
    unsigned kind, value;
    From from;
};

// Adds the choice of rows to any kind of read. The other arguments of the constructor go to `Read`
// unchanged.
template <class Read> struct ReadOf : Read
{
    template <class... Arguments>
    ReadOf(Wanted wanted, const Arguments &...arguments) : Read(arguments...), wanted(wanted)
    {
        // `this->` is needed because the base depends on a template parameter. The initial 0 of
        // `number` is set before this body runs, so it cannot overwrite what is done here.
        if (wanted.from == Wanted::Request)
            this->fromRequest("number", number);
    }
    void choose(Conditions &conditions) override
    {
        // With Parent, the extract is read as a `row` and its number is taken, so such a read may
        // only stand in a child graph whose parent has that format.
        const unsigned value = wanted.from == Wanted::Parent    ? row.read(this->parentExtract).getUInt(1)
                               : wanted.from == Wanted::Request ? number
                                                                : wanted.value;
        const unsigned least = value % numNumbers;
        // Kind 6 has no case, so the read then gets no condition here. `least` is below 40 and
        // thus a possible number, though a range from it can end above the highest one.
        switch (wanted.kind % 7) {
        case 0:
            conditions.equals("number", least);
            break;
        case 1:
            conditions.between("number", least, least + 3);
            break;
        case 2:
            // Two letters are exactly the first syllable: 7 makes "milo" and looks for "mi".
            conditions.beginsWith("word", wordOf(value).substr(0, 2));
            break;
        case 3:
            // A list of a single number and an open range: 47 has the least number 7 and gives
            // "3,37..".
            conditions.where("number", std::to_string(least / 2) + "," + std::to_string(least + 30) + "..");
            break;
        case 4:
            // Value 500 gives 3500 % 3000, so the ids from 500 to 800.
            conditions.between("id", value * 7 % numRows, value * 7 % numRows + 300);
            break;
        case 5:
            conditions.equals("word", wordOf(value));
            break;
        }
    }
    const Wanted wanted;
    int64_t number = 0;
};

struct FileRows : ReadOf<DiskRead>
{
    explicit FileRows(Wanted wanted) : ReadOf(wanted, "made::rows", row, row) {}
};
struct IdRows : ReadOf<IndexRead>
{
    explicit IdRows(Wanted wanted) : ReadOf(wanted, "made::by_id", byId, row) {}
};
struct NumberRows : ReadOf<IndexRead>
{
    explicit NumberRows(Wanted wanted) : ReadOf(wanted, "made::by_number", byNumber, row) {}
};
struct WordRows : ReadOf<IndexRead>
{
    explicit WordRows(Wanted wanted) : ReadOf(wanted, "made::by_word", byWord, row) {}
};
struct NumberTotals : ReadOf<IndexTotals>
{
    explicit NumberTotals(Wanted wanted)
        : ReadOf(wanted, "made::by_number", byNumber, "number", total, "largest = highest amount")
    {
    }
};
struct Tagged : SteppedRead // the rows with a tag, for MatchAll
{
    // The generator passes tags up to 9, which tagOf() wraps: 9 reads "t3".
    explicit Tagged(unsigned tag) : SteppedRead("made::by_tag", byTag, "id"), tag(tag) {}
    void choose(Conditions &conditions) override { conditions.equals("tag", tagOf(tag)); }
    const unsigned tag;
};

// ---- Steps -------------------------------------------------------------------------------------------------------

struct Some : CVundArgOf<IHVundFilterArg>
{
    explicit Some(unsigned number) : CVundArgOf(row), number(number) {}
    // Drops the rows whose id plus `number` is divisible by 4: with 10, ids 2, 6 and so on.
    bool accepts(const void *given) override { return (row.read(given).getUInt(0) + number) % 4; }
    const unsigned number;
};

struct Change : CTakesValues<IHVundProjectArg>
{
    explicit Change(unsigned number) : CTakesValues(row), number(number) {}
    size32_t transform(ARowBuilder &out, const void *given) override
    {
        const RtlDynRow from = row.read(given);
        // 0 means that no row fails, so the row with id 0 cannot be chosen to fail. In a plain
        // Change it stays 0.
        if (fail && from.getInt(0) == fail)
            throwErrorf(MSGAUD_user, 77, "Row %d is bad", int(fail));
        // The remainder keeps the number among the 40 that reads and lookups search for: 35 plus
        // 10 becomes 5. The word is left as it was.
        return row.write(out)
            .put(from.getUInt(0))
            .put((from.getUInt(1) + number) % numNumbers)
            .put(from.getText(2))
            .put(from.getInt(3) - number)
            .finish();
    }
    const unsigned number;
    int64_t fail = 0;
};

/// The request can choose a row that fails here.
struct ChangeOrFail : Change
{
    explicit ChangeOrFail(unsigned number) : Change(number) { fromRequest("fail", fail); }
};

struct FromTotals : CVundArgOf<IHVundProjectArg>
{
    FromTotals() : CVundArgOf(row) {}
    size32_t transform(ARowBuilder &out, const void *given) override
    {
        const RtlDynRow from = total.read(given);
        // The count of rows becomes the id, so different numbers can end up with the same id. A
        // total of 12 rows for number 7 gives id 12 and the word "milo".
        return row.write(out)
            .put(from.getUInt(1))
            .put(from.getUInt(0))
            .put(wordOf(from.getUInt(0)))
            .put(from.getInt(2) + from.getInt(3))
            .finish();
    }
};

/// Makes a row of each child and its parent.
struct Children : CVundArgOf<IHVundNormalizeArg>
{
    Children() : CVundArgOf(row) {}
    // The count decides how often transform() runs for a parent, so both have to read the same
    // field 4. A parent without children gives no rows.
    unsigned getRowCount(const void *given) override
    {
        unsigned count;
        nested.read(given).queryRows(4, count);
        return count;
    }
    size32_t transform(ARowBuilder &out, const void *given, unsigned counter) override
    {
        unsigned count;
        // `counter` starts at 1, the array of children at 0.
        const RtlDynRow parent = nested.read(given), child = row.read(parent.queryRows(4, count)[counter - 1]);
        return row.write(out)
            .put(child.getUInt(0))
            .put(child.getUInt(1))
            .put(parent.getText(2))
            .put(child.getInt(3) + parent.getInt(0))
            .finish();
    }
};

struct Groups : CVundArgOf<IHVundGroupArg>
{
    Groups() : CVundArgOf(row) {}
    bool sameGroup(const void *left, const void *right) override
    {
        // Compares only two rows, so equal numbers have to be adjacent already; the generator
        // sorts by number first.
        return row.read(left).getUInt(1) == row.read(right).getUInt(1);
    }
};

struct Lookup : KeyedJoin
{
    Lookup(const char *index, const RowFormat &key, unsigned flags, unsigned most)
        : KeyedJoin(row, index, key, row), flags(flags), most(most)
    {
        fromRequest("fail", fail);
    }
    Lookup(unsigned flags, unsigned most) // with the whole records
        : KeyedJoin(row, "made::by_number", byNumber, "made::rows", row, row), flags(flags), most(most)
    {
        fromRequest("fail", fail);
    }
    // Adds to the flags of the base instead of replacing them.
    unsigned getJoinFlags() override { return KeyedJoin::getJoinFlags() | flags; }
    unsigned getKeepLimit() override { return most; }
    /// This runs on an agent if the layout has any. It fails less often than ChangeOrFail.
    void choose(Conditions &conditions, const void *given) override
    {
        const RtlDynRow left = row.read(given);
        // Only a `fail` that is divisible by 10 acts here: 20 stops the lookup for row 20, while
        // 25 can only fail in ChangeOrFail.
        if (fail && fail % 10 == 0 && left.getInt(0) == fail)
            throwErrorf(MSGAUD_user, 77, "Row %d cannot be looked up", int(fail));
        // One helper serves every index, because the first field of the key tells what to search
        // for.
        const std::string_view field = key_->queryTypeInfo()->nameOf(0);
        // Looks up a different id than the row's own: 10 finds 31. The remainder keeps it below
        // numRows.
        if (field == "id")
            conditions.equals("id", (left.getUInt(0) * 3 + 1) % numRows);
        else if (field == "number")
            conditions.equals("number", left.getUInt(1));
        else
            conditions.equals("word", std::string(left.getText(2)));
        // A number or word is shared by many rows, so a range of ids that starts at the row's own
        // narrows the matches.
        if (field != "id")
            conditions.between("id", left.getUInt(0) % numRows, left.getUInt(0) % numRows + 400);
    }
    size32_t transform(ARowBuilder &out, const void *given, const void *match, uint64_t, unsigned counter) override
    {
        const RtlDynRow left = row.read(given);
        const RtlRecord &record = *record_->queryTypeInfo();
        const RtlDynRow found(record, match);
        // A `counter` of 0 means that there was no match, as the outer and left-only joins can
        // report. No field of `match` is read then: the amount counts as -1 and the number becomes
        // 0.
        const int64_t amount = counter ? found.getInt(record.findField("amount")) : -1;
        return row.write(out)
            .put(left.getUInt(0))
            .put(counter ? found.getUInt(record.findField("number")) : 0)
            .put(left.getText(2))
            .put(left.getInt(3) + amount)
            .finish();
    }
    const unsigned flags, most;
    int64_t fail = 0;
};

/// Looks up the rows that MatchAll has found by their tags.
struct ByTag : KeyedJoin
{
    ByTag() : KeyedJoin(byTag, "made::by_id", byId, row) {}
    void choose(Conditions &conditions, const void *given) override
    {
        conditions.equals("id", byTag.read(given).getUInt(1));
    }
};
struct AllInputs : FirstInputs
{
    AllInputs() : FirstInputs(byTag) {}
    // Has to agree with the two inputs that the generator gives to its nwayinput.
    unsigned countInputs() override { return 2; }
};

/// Runs the body of a loop `count` times.
struct Times : CVundArgOf<IHVundLoopArg>
{
    explicit Times(int count) : CVundArgOf(row), count(count) {}
    int getIterationCount() override { return count; }
    const int count;
};

struct AtMost : CVundArgOf<IHVundLimitArg>
{
    explicit AtMost(unsigned limit) : CVundArgOf(row), limit(limit) {}
    uint64_t getRowLimit() override { return limit; }
    const unsigned limit;
};

using Plain = CVundArgOf<IHVundArg>;
// Overrides nothing and only supplies the row format.
struct NoRows : CVundArgOf<IHVundCatchArg>
{
    NoRows() : CVundArgOf(row) {}
};
struct OnAgents : CVundArgOf<IHVundRemoteArg>
{
    OnAgents() : CVundArgOf(row) {}
};
