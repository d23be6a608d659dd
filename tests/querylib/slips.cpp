// Slips of authors: one wrong name, format or number in a query that is right otherwise. Each is refused with words
// that say what is wrong.

#include "launcher/checklibrary.h"
#include "platform/loader/querylib.h"
#include "tests/kit/errors.h"
#include "tests/kit/graph.h"
#include "tests/kit/library.h"
#include "tests/kit/page.h"

#include <filesystem>
#include <regex>
#include <set>
#include <utility>
#include <vector>

namespace {

// Small query graphs written as XML are paired with helper factories, built into a test library by
// check and handed to checkQuery, whose error or notes are then compared with expected words. The
// row formats come first because the helpers and cases share them; a slip often differs from a
// valid neighbour in one format, field name or number only. Most helper types below carry one
// trait that the check has to refuse, to note or to let pass. The tests after the big table run
// graphs with TestGraph for mistakes that show only in values, and cover source lines, the table
// of operations and ranges in text fields.
const RowFormat order("unsigned4 id; string buyer; decimal9_2 price");
const RowFormat person("string name; string town");
const RowFormat bought("unsigned4 id; string buyer; string town; decimal9_2 price");
const RowFormat spent("string buyer; decimal12_2 price");
const RowFormat family("string name; string town; dataset{unsigned4 id; string buyer} orders");
// Both variants hold the same kind of data as kid: turned swaps the two fields and renamed changes
// just the name of the second. The cases expect both to be refused where kid is declared, so order
// and names count as well as types.
const RowFormat kid("unsigned4 id; string buyer"), turned("string buyer; unsigned4 id"),
    renamed("unsigned4 id; string who");
// The two key formats differ only in the last field. A keyed join that also names a file is
// refused with byBuyer and accepted with placed, because the position in the file has to come
// last.
const RowFormat byBuyer("string20 buyer; payload: unsigned4 id"),
    placed("string20 buyer; payload: unsigned4 id; bigunsigned8 place @fileposition");

// The lambda captures nothing, so the arguments have to be constants or objects of static
// lifetime, such as the formats above; a local variable of a test would not compile here. A call
// creates a new helper. A bare type name works too, as in MAKES(Lookup), and uses the default
// arguments.
#define MAKES(...) []() -> IHVundArg * { return rtlShowClass(new __VA_ARGS__); }
using Helpers = std::vector<std::pair<unsigned, HelperFactory>>;

// A join of left rows with the index "orders" by a fixed buyer. Its constructors let a case vary
// either the format of the left rows or the key format, one at a time.
struct Lookup : KeyedJoin
{
    // The default fits the rows that the people lambda supplies. Lookup(order) claims another
    // format for the same input, which is the slip.
    explicit Lookup(const RowFormat &left = person) : KeyedJoin(left, "orders", placed, kid) {}
    // Left rows stay person here, so a complaint can only come from the key format or the file.
    explicit Lookup(const RowFormat &key, const char *file) : KeyedJoin(person, "orders", key, file, kid, kid) {}
    void choose(Conditions &conditions, const void *) override { conditions.equals("buyer", "Ada"); }
};

// Reads an index inside a child query with a condition taken from the parent's row. The format
// used to read that row and the name of the index field are both arguments, so that either can be
// wrong alone.
struct OfParent : IndexRead
{
    explicit OfParent(const RowFormat &parent, const char *field = "buyer")
        : IndexRead("orders", byBuyer, kid), parent(parent), field(field)
    {
    }
    // Field 0 is the name if the parent is read as person, but the id if it is read as kid. The
    // check has to know the real format of the parent's row to notice the second case, as the
    // types in C++ are the same.
    void choose(Conditions &conditions) override { conditions.equals(field, parent.read(parentExtract).getText(0)); }
    // Only a reference is kept, so the format has to outlive the helper. The formats at the top of
    // the file do.
    const RowFormat &parent;
    const char *const field;
};

/// Has a condition that depends on the request.
struct OptionalId : IndexRead
{
    // The bases and members are constructed before the body runs, so id already exists when it is
    // tied to the request.
    explicit OptionalId(const char *field) : IndexRead("orders", placed, kid), field(field) { fromRequest("id", id); }
    void choose(Conditions &conditions) override
    {
        conditions.equals("buyer", "Ada");
        // With an empty id, the field name is never looked up. The wrong name 'ident' is therefore
        // found only if the check also tries the helper with a value for the parameter.
        if (!id.empty())
            conditions.equals(field, id);
    }
    const char *const field;
    std::string id;
};

// Turns a person into a kid with the constant id 1: a row "Ada,Ulm" becomes "1,Ada". It is valid
// after people and refused after rows, where the input has the format order.
struct Greet : CVundArgOf<IHVundProjectArg>, Reads
{
    Greet() : CVundArgOf(kid), Reads(person) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        return kid.write(out).put(1).put(person.read(row).getText(0)).finish();
    }
};

/// Takes the rows of its child query by code of its own.
struct Collect : CVundArgOf<IHVundProjectArg>, Reads
{
    explicit Collect(const RowFormat &output) : CVundArgOf(output), Reads(person), output(output) {}
    void onCreate(ICodeContext *, IHVundArg *, MemoryBuffer *) override
    {
        // The number has to equal the id of the ChildQuery element in the graph, and this has to
        // run before transform uses children.
        children.take(ctx->resolveChildQuery(20, this));
    }
    size32_t transform(ARowBuilder &out, const void *) override
    {
        // Runs the child query for the current row. Result 0 is the one that GraphOutput(kid, 0)
        // fills in activity 22. The owner stays alive until the function returns, so the rows can
        // be copied from it below.
        const Owned<IOxtGraphResults> results(children->evaluate(0, nullptr));
        unsigned count;
        const byte **rows;
        results->getLinkedResult(count, rows, 0);
        // The two skips pass over name and town of family, so the rows land in its third field,
        // the dataset orders. That dataset expects rows of kid; with turned children the same
        // bytes would be read in the wrong order, and the check has to tell so.
        return output.write(out).skip().skip().putRows(count, rows).finish();
    }
    const RowFormat &output;
    Owned<IVundChildGraph> children;
};

/// Knows that its child query has one row.
struct OnlyKid : Collect
{
    OnlyKid() : Collect(kid) {}
    size32_t transform(ARowBuilder &out, const void *) override
    {
        const Owned<IOxtGraphResults> results(children->evaluate(0, nullptr));
        unsigned count;
        const byte **rows;
        results->getLinkedResult(count, rows, 0);
        // The first row is used without a look at count, which holds only as long as the child
        // query gives a row. A valid case uses this helper, so the trial has to supply one.
        // copySame finds the fields by name.
        return kid.write(out).copySame(kid.read(rows[0])).finish();
    }
};

/// Reads a field whose name another step has found in a file. Here, nobody has.
struct OfEarlierStep : CVundArgOf<IHVundFilterArg>
{
    OfEarlierStep() : CVundArgOf(person) {}
    // The field is looked up by a name known only at run time. During the check it is still empty,
    // and the case expects no complaint about it.
    bool accepts(const void *row) override { return !person.read(row).getText(person.field(name.c_str())).empty(); }
    // One text shared by all instances, so that a different step could set it before this filter
    // runs.
    static inline std::string name;
};

/// An earlier filter has left only rows whose data is a person.
const RowFormat varied("data content");
struct Varied : CVundArgOf<IHVundFilterArg>
{
    Varied() : CVundArgOf(varied) {}
    // The row is declared as varied but read as person. The check cannot know what the data holds,
    // so the case expects a note.
    bool accepts(const void *row) override { return !person.read(row).getText(1).empty(); }
};

/// Asks itself until the stack is full.
struct Endless : Page
{
    Endless() : Page(person, 10) {}
    // The unqualified call is virtual and finds this same function again, so it never reaches
    // std::min. The expected note names a segmentation fault, which means that trying a helper
    // must not take the test's own process down with it.
    uint64_t getLimit() override { return std::min<uint64_t>(getLimit(), 100); }
};

/// Divides by a parameter, if it has rows to do so.
struct Share : CTakesValues<IHVundProjectArg>
{
    Share() : CTakesValues(kid) { fromRequest("parts", parts); }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        // Zero is the value of parts until a request sets it. The trap turns that case into an
        // illegal instruction, which the expected note names, without executing an undefined
        // division.
        if (!parts)
            __builtin_trap(); // sanitizers would notice a division
        return kid.write(out).put(kid.read(row).getInt(0) / parts).put("").finish();
    }
    int64_t parts = 0;
};

struct Shortened : CVundArgOf<IHVundProjectArg>
{
    Shortened() : CVundArgOf(person) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        // Just one of the two fields gets a value before finish: the town is written as the name,
        // and the last field is left open. The message has to name that field.
        return person.write(out).put(person.read(row).getText(1)).finish();
    }
};

// Keeps rows from a minimum id that is derived from a parameter too early, in the constructor.
struct Early : CTakesValues<IHVundFilterArg>
{
    Early() : CTakesValues(kid)
    {
        fromRequest("dozens", dozens);
        // This is calculated once and never again. With dozens at its initial 0, least is 0 * 12 =
        // 0; if the request later sets dozens to 5, least stays 0, and rows with an id below 60
        // pass as well.
        least = dozens * 12;
    }
    bool accepts(const void *row) override { return kid.read(row).getInt(0) >= least; }
    int64_t dozens = 0, least = 0;
};

// Sorts by one of two orders, chosen by the request. Both orders are members, so each has its own
// format and the one not chosen can be wrong unnoticed.
struct ByChoice : CTakesValues<IHVundSortArg>
{
    explicit ByChoice(const RowFormat &other) : CTakesValues(kid), byOther(other, "buyer") { fromRequest("by", by); }
    // Only the value "other" leads to byOther. For the case with turned to be refused, the check
    // has to look beyond the order that an unset parameter selects.
    ICompare *queryRowCompare() override { return (by == "other" ? byOther : byId).queryRowCompare(); }
    std::string by;
    Sort byOther, byId{kid, "id"};
};

/// Needs a text that has the form of a date, and then reads its row as another one.
struct Month : CVundArgOf<IHVundFilterArg>
{
    Month() : CVundArgOf(person) {}
    bool accepts(const void *row) override
    {
        // For a text like "2024-01-15", the two characters from position 5 are "01", and only then
        // does the second half read the row as kid. A text shorter than five characters makes
        // substr throw. The trial therefore needs a text in the form of a date to reach the wrong
        // read.
        return person.read(row).getText(0).substr(5, 2) == "01" && kid.read(row).getInt(0);
    }
};

/// Writes the row for its next call first.
struct Carry : CVundArgOf<IHVundProcessArg>, Reads
{
    Carry() : CVundArgOf(kid), Reads(person) {}
    // The row carried from call to call has another format than the output, so the check has to
    // try transform with a right row of turned, not of kid.
    IOutputMetaData *queryRightMeta() override { return turned; }
    size32_t transform(ARowBuilder &out, ARowBuilder &next, const void *row, const void *right, unsigned) override
    {
        // If the carried row holds 4, sum is 5: the next call gets 5 as its right row, and this
        // one returns 5 with the person's name. The row for the next call is finished before the
        // output is begun, so the two builders have to be followed separately. No complaint is
        // expected.
        const int64_t sum = turned.read(right).getInt(1) + 1;
        turned.write(next).put("").put(sum).finish();
        return kid.write(out).put(sum).put(person.read(row).getText(0)).finish();
    }
};

/// Chooses a field by its row.
struct ByRow : Lookup
{
    void choose(Conditions &conditions, const void *row) override
    {
        // The text of the row itself is the field name, so it is known only with real data and the
        // case expects no complaint about it. The copy gives c_str its closing zero and lives
        // until equals has returned.
        conditions.equals(std::string(person.read(row).getText(0)).c_str(), "Ada");
    }
};

/// Returns the mistake that quirncheck and ./run tell, or else their notes.
std::string check(const std::string &query, const Helpers &helpers)
{
    // Each call builds a library from its own query and helpers, so cases do not share helpers.
    TestLibrary library("libslips.so", query);
    for (const auto &[id, make] : helpers)
        library.helper(id, make);
    // The process runs graph1 and no other. That is why inGraph uses this name, and why the case
    // with an additional graph "late" is told that it does not run.
    library.process([]() -> IOxtProcess * { return new CVundProcess({"graph1"}); });
    std::string said;
    // An exception becomes the returned text, while notes are collected in said. The result is
    // empty only if there was neither, which is what the valid cases demand.
    const std::string error = errorOf([&] {
        for (const std::string &note : checkQuery(*Owned<IQueryDll>(library.load())))
            said += "Note: " + note + "\n";
    });
    return error + said;
}

} // namespace

// Has to stay directly above the query, since it counts one line on from itself. The expectations
// add offsets to it: 2 for the option and 3 for the steps.
constexpr unsigned lineOfQuery = __LINE__ + 1;
// A query compiled into the test program itself, with a misspelt option. A line added inside it
// shifts the offsets that the next test uses.
QUIRN_QUERY
{
    query.option("timeLimt", "5000");
    STEPS(RequestRows(order, "orders"), QueryResult("Orders"));
};

TEST(Slips, AreToldWithTheirLine)
{
    const auto inQuery = [](unsigned line) { return " (line " + std::to_string(lineOfQuery + line) + ")"; };
    // On Linux, this path is the running program, so the lookup finds the query above. A step that
    // does not exist and a file that cannot be read both give an empty text, not an error.
    EXPECT_EQ(findLineOfOption("/proc/self/exe", "timeLimt"), inQuery(2));
    EXPECT_EQ(findLineOfStep("/proc/self/exe", 3), inQuery(3));
    EXPECT_EQ(findLineOfStep("/proc/self/exe", 30), "");
    EXPECT_EQ(findLineOfStep("/nowhere", 3), "");

    // The format has to be constructed on the very next line, as the message must end with the
    // place where the author wrote the wrong type.
    const unsigned line = __LINE__ + 1;
    const std::string mistake = errorOf([] { RowFormat format("strng name"); });
    EXPECT_TRUE(mistake.ends_with(" (line " + std::to_string(line) + ")")) << mistake;
}

TEST(Slips, AreToldBeforeAQueryIsPublished)
{
    // The percent sign stands for the kind of activity 3, the one under test. In chain it has one
    // input; in two it reads from 2 and 5. The graph nested gives it child query 20, in which 22
    // stores the rows of 21, and lookedUp is the same with an index read as 21.
    const std::string chain = "<Activity id='2' kind='workunitread'/><Activity id='3' kind='%' in='2'/>"
                              "<Activity id='4' kind='workunitwrite' in='3'/>",
                      two = "<Activity id='2' kind='workunitread'/><Activity id='5' kind='workunitread'/>"
                            "<Activity id='3' kind='%' in='2,5'/><Activity id='4' kind='workunitwrite' in='3'/>",
                      nested = chain + "<ChildQuery id='20' of='3'><Activity id='21' kind='workunitread'/>"
                                       "<Activity id='22' kind='localresultwrite' in='21'/></ChildQuery>",
                      lookedUp =
                          std::regex_replace(nested, std::regex("'21' kind='workunitread"), "'21' kind='indexread");
    // Takes its own copy of the text because it changes it. Only the first percent sign is
    // replaced, and a graph without one stays as it is, whatever kind is passed.
    const auto inGraph = [](std::string activities, const std::string &kind) {
        if (const size_t at = activities.find('%'); at != activities.npos)
            activities.replace(at, 1, kind);
        return "<Graph name='graph1'><Subgraph id='1'>" + activities + "</Subgraph></Graph>";
    };
    // Supplies rows of order to activity 3, while people does the same with rows of person.
    // Choosing the other of the two is enough to make a mismatch of input formats.
    const auto rows = [](HelperFactory step, HelperFactory result) {
        return Helpers{{2, MAKES(RequestRows(order, "orders"))}, {3, step}, {4, result}};
    };
    const auto people = [](HelperFactory step, HelperFactory result) {
        return Helpers{{2, MAKES(RequestRows(person, "people"))}, {3, step}, {4, result}};
    };
    // Adds helpers for further activities, such as the second input 5 or the children 21 and 22.
    // The numbers should not occur in the first list already.
    const auto with = [](Helpers helpers, const Helpers &more) {
        helpers.insert(helpers.end(), more.begin(), more.end());
        return helpers;
    };
    const HelperFactory kids = MAKES(QueryResult(kid, 0, "Kids")), families = MAKES(QueryResult(family, 0, "Families"));
    // These sets serve activities 21 and 22. The first and the last two request their rows and
    // differ in format only; the three with OfParent need the graph lookedUp, where 21 is an index
    // read.
    const Helpers children{{21, MAKES(RequestRows(kid, "kids"))}, {22, MAKES(GraphOutput(kid, 0))}},
        sameRow{{21, MAKES(OfParent(person))}, {22, MAKES(GraphOutput(kid, 0))}},
        otherField{{21, MAKES(OfParent(person, "name"))}, {22, MAKES(GraphOutput(kid, 0))}},
        otherRow{{21, MAKES(OfParent(kid))}, {22, MAKES(GraphOutput(kid, 0))}},
        turnedChildren{{21, MAKES(RequestRows(turned, "kids"))}, {22, MAKES(GraphOutput(turned, 0))}},
        renamedChildren{{21, MAKES(RequestRows(renamed, "kids"))}, {22, MAKES(GraphOutput(renamed, 0))}};
    // A slip usually stands next to a case that is right, to show that the complaint comes from
    // the one difference. For example, TotalsBy passes with order and is refused with bought,
    // because activity 2 supplies no town.
    const struct
    {
        std::string query;
        Helpers helpers;
        const char *words; // empty: there is no slip
    } cases[] = {
        {inGraph(chain, "hashaggregate"),
         rows(MAKES(TotalsBy(order, "buyer", spent)), MAKES(QueryResult(spent, 0, "Spent"))), ""},
        {inGraph(chain, "hashaggregate"),
         rows(MAKES(TotalsBy(bought, "buyer", spent)), MAKES(QueryResult(spent, 0, "Spent"))),
         "Activity 3(hashaggregate) has rows of \"unsigned4 id; string buyer; string town; decimal9_2 price\", but "
         "gets "
         "\"unsigned4 id; string buyer; decimal9_2 price\" from 2(workunitread)"},
        {inGraph(two, "lookupjoin"),
         with(rows(MAKES(JoinRows(order, person, "buyer = name", bought)), MAKES(QueryResult(bought, 0, "Bought"))),
              {{5, MAKES(RequestRows(person, "people"))}}),
         ""},
        {inGraph(two, "lookupjoin"),
         with(people(MAKES(JoinRows(order, person, "buyer = name", bought)), MAKES(QueryResult(bought, 0, "Bought"))),
              {{5, MAKES(RequestRows(order, "orders"))}}),
         "Activity 3(lookupjoin) has rows of \"unsigned4 id; string buyer; decimal9_2 price\", but gets \"string name; "
         "string town\""},
        {inGraph(chain, "keyedjoin"), people(MAKES(Lookup), kids), ""},
        {inGraph(chain, "keyedjoin"), people(MAKES(Lookup(order)), kids), "Activity 3(keyedjoin) has rows of"},
        {inGraph(chain, "keyedjoin"), people(MAKES(Lookup(placed, "file")), kids), ""},
        {inGraph(chain, "keyedjoin"), people(MAKES(Lookup(byBuyer, "file")), kids),
         "Its last field has to be \"bigunsigned8 place @fileposition\""},
        {inGraph("<Activity id='3' kind='indexread'/><Activity id='4' kind='workunitwrite' in='3'/>", ""),
         {{3, MAKES(OptionalId("id"))}, {4, kids}},
         ""},
        {inGraph("<Activity id='3' kind='indexread'/><Activity id='4' kind='workunitwrite' in='3'/>", ""),
         {{3, MAKES(OptionalId("ident"))}, {4, kids}},
         "there is no field 'ident'"},
        {inGraph(chain, "project"), people(MAKES(Greet), kids), ""},
        {inGraph("<Activity id='3' kind='null'/><Activity id='4' kind='workunitwrite' in='3'/>", ""),
         {{3, MAKES(RequestRows(kid, "kids"))}, {4, kids}},
         "Activity 3: its kind is null, which does not use the helper. The helper is for workunitread"},
        {inGraph("<Activity id='3' kind='workunitread'/><Activity id='4' kind='workunitwrite' in='3'/>", ""),
         {{3, MAKES(RequestRows(kid, "kids "))}, {4, kids}},
         "Leave out the blank at the beginning or end of the name \"kids \""},
        {inGraph(chain, "firstn"), people(MAKES(FirstRows(person, 3)), MAKES(QueryResult(person, 0, "People"))), ""},
        {inGraph(chain, "firstn"), people(MAKES(FirstRows(person, -3)), MAKES(QueryResult(person, 0, "People"))),
         "The number of rows or lines cannot be -3"},
        {inGraph(chain, "firstn"), people(MAKES(Page(person, -1)), MAKES(QueryResult(person, 0, "People"))),
         "The number of rows or lines cannot be -1"},
        {inGraph(chain, "project"), rows(MAKES(Greet), kids), "Activity 3(project) has rows of \"string name;"},
        {inGraph(nested, "project"), with(people(MAKES(WithChildren(person, 20, family)), families), children), ""},
        {inGraph(lookedUp, "project"), with(people(MAKES(WithChildren(person, 20, family)), families), sameRow), ""},
        {inGraph(lookedUp, "project"), with(people(MAKES(WithChildren(person, 20, family)), families), otherField),
         "there is no field 'name'"},
        {inGraph(lookedUp, "project"), with(people(MAKES(WithChildren(person, 20, family)), families), otherRow),
         "Activity 21: The code of the helper reads a row of \"string name; string town\" as one of \"unsigned4 id; "
         "string buyer\""},
        {inGraph(nested, "project"), with(people(MAKES(WithChildren(person, 0, family)), families), children),
         "WithChildren has no child query. Give its step one"},
        {inGraph(nested, "project"),
         with(people(MAKES(WithChildren(person, 20, person)), MAKES(QueryResult(person, 0, "People"))), children),
         "\"string name; string town\" has no field for the rows of the child query"},
        {inGraph(nested, "firstn"),
         with(people(MAKES(FirstRows(person, 3)), MAKES(QueryResult(person, 0, "People"))), children),
         "Activity 3: It has a child query, but does not run it"},
        {inGraph(nested, "project"), with(rows(MAKES(WithChildren(person, 20, family)), families), children),
         "Activity 3(project) has rows of \"string name;"},
        {inGraph(nested, "project"), with(people(MAKES(WithChildren(person, 20, family)), families), turnedChildren),
         "has rows of \"unsigned4 id; string buyer\", but gets \"string buyer; unsigned4 id\" from 22"},
        {inGraph(nested, "project"), with(people(MAKES(WithChildren(person, 20, family)), families), renamedChildren),
         "has rows of \"unsigned4 id; string buyer\", but gets \"unsigned4 id; string who\" from 22"},
        {inGraph(nested, "project"), with(people(MAKES(Collect(family)), families), children), ""},
        {inGraph(nested, "project"), with(people(MAKES(Collect(family)), families), turnedChildren),
         "The code of the helper reads a row of \"string buyer; unsigned4 id\" as one of \"unsigned4 id; string "
         "buyer\""},
        {inGraph(chain, "firstn"), people(MAKES(Endless), MAKES(QueryResult(person, 0, "People"))),
         "Note: Activity 3: The code of the helper fails when it is tried: Segmentation fault"},
        {inGraph(chain, "project"),
         {{2, MAKES(RequestRows(kid, "kids"))}, {3, MAKES(Share)}, {4, kids}},
         "Note: Activity 3: The code of the helper fails when it is tried: Illegal instruction"},
        {inGraph(chain, "filter"),
         {{2, MAKES(RequestRows(varied, "rows"))}, {3, MAKES(Varied)}, {4, MAKES(QueryResult(varied, 0, "Rows"))}},
         "Note: Activity 3: The code of the helper reads a row of \"data content\" as one of"},
        {inGraph(chain, "filter"), people(MAKES(OfEarlierStep), MAKES(QueryResult(person, 0, "People"))), ""},
        {inGraph(nested, "project"), with(people(MAKES(OnlyKid), kids), children), ""},
        {inGraph(chain, "project"), people(MAKES(Shortened), MAKES(QueryResult(person, 0, "People"))),
         "The code of the helper writes no value for the last field, town"},
        {inGraph(chain, "filter"),
         {{2, MAKES(RequestRows(kid, "kids"))}, {3, MAKES(Early)}, {4, kids}},
         "The constructor of the helper calculates with a parameter"},
        {inGraph(chain, "sort"), {{2, MAKES(RequestRows(kid, "kids"))}, {3, MAKES(ByChoice(kid))}, {4, kids}}, ""},
        {inGraph(chain, "sort"),
         {{2, MAKES(RequestRows(kid, "kids"))}, {3, MAKES(ByChoice(turned))}, {4, kids}},
         "has an order for rows of \"string buyer; unsigned4 id\""},
        {inGraph(chain, "filter"), people(MAKES(Month), MAKES(QueryResult(person, 0, "People"))),
         "The code of the helper reads a row of \"string name; string town\" as one of"},
        {inGraph(chain, "process"), people(MAKES(Carry), kids), ""},
        {inGraph(chain, "keyedjoin"), people(MAKES(ByRow), kids), ""},
        {inGraph("<Activity id='2' kind='workunitread'/><Activity id='4' kind='csvwrite' in='2'/>", ""),
         {{2, MAKES(RequestRows(person, "people"))}, {4, MAKES(CsvWrite("a.csv", ",", "Name,Ort", person))}},
         ""},
        {inGraph("<Activity id='2' kind='workunitread'/><Activity id='4' kind='csvwrite' in='2'/>", ""),
         {{2, MAKES(RequestRows(person, "people"))}, {4, MAKES(CsvWrite("a.csv", ",", "town,name", person))}},
         "The headings \"town,name\" do not fit the columns \"string name; string town\""},
        {inGraph("<Activity id='2' kind='workunitread'/><Activity id='4' kind='csvwrite' in='2'/>", ""),
         {{2, MAKES(RequestRows(person, "people"))}, {4, MAKES(CsvWrite("a.csv", ",", "name", person))}},
         "do not fit the columns"},
        {inGraph(two, "funnel"),
         {{2, MAKES(RequestRows(order, "new"))},
          {3, MAKES(Concatenate(order))},
          {4, MAKES(QueryResult(order, 0, "Orders"))},
          {5, MAKES(RequestRows(order, "old"))},
          {7, MAKES(Sort(order, "id"))}},
         "These helpers are never used, because there are no activities with their numbers: 7"},
        {inGraph("<Activity id='5' kind='workunitread'/>" + chain, "funnel"),
         {{2, MAKES(RequestRows(order, "new"))},
          {3, MAKES(Concatenate(order))},
          {4, MAKES(QueryResult(order, 0, "Orders"))},
          {5, MAKES(RequestRows(order, "old"))}},
         "Activity 5(workunitread) never runs, because nothing reads its rows"},
        {inGraph(chain, "funnel") + "<Graph name='late'><Subgraph id='8'><Activity id='9' kind='null'/><Activity "
                                    "id='10' kind='workunitwrite' in='9'/></Subgraph></Graph>",
         {{2, MAKES(RequestRows(order, "new"))},
          {3, MAKES(Concatenate(order))},
          {4, MAKES(QueryResult(order, 0, "Orders"))},
          {9, MAKES(CVundArgOf<IHVundArg>(order))},
          {10, MAKES(QueryResult(order, 1, "Late"))}},
         "QUIRN_PROCESS does not run the graph late"},
    };
    for (const auto &one : cases) {
        const std::string said = check(one.query, one.helpers);
        // A slip needs its words somewhere in the answer, so line or step details around them may
        // vary. A valid case is stricter: a single note makes it fail.
        EXPECT_TRUE(*one.words ? said.find(one.words) != said.npos : said.empty()) << one.query << "\n"
                                                                                   << one.words << "\n"
                                                                                   << said;
    }
}

TEST(Slips, OfOwnCodeAreToldWhenItRuns)
{
    // Static, because a local struct and lambdas without captures may use it only then.
    static const RowFormat cents("string name; unsigned4 cents");
    // Passes transform on to a function, so that one type serves all cases. It declares cents as
    // its output whatever the function really writes, which the last case exploits by writing a
    // person.
    struct Own : CVundArgOf<IHVundProjectArg>
    {
        explicit Own(std::function<size32_t(ARowBuilder &, const void *)> write)
            : CVundArgOf(cents), write(std::move(write))
        {
        }
        size32_t transform(ARowBuilder &out, const void *row) override { return write(out, row); }
        const std::function<size32_t(ARowBuilder &, const void *)> write;
    };
    // A number may go into an integer field if nothing is lost: 2.0 becomes 2, but 2.75 and 4.99
    // are refused. copySame needs a source for the fields still open, so it fails for cents, yet
    // has nothing left to do after skip, which leaves 0.
    const struct
    {
        std::function<size32_t(ARowBuilder &, const void *)> write;
        const char *result;
    } cases[] = {
        {[](auto &out, auto *row) { return cents.write(out).put("Tea").put(2.0).finish(); }, "Tea,2; Tea,2"},
        {[](auto &out, auto *row) { return cents.write(out).put("Tea").put(2.75).finish(); },
         "Field 'cents' of type unsigned4 cannot hold 2.75"},
        {[](auto &out, auto *row) { return cents.write(out).put("Tea").put(order.read(row).getDecimal(2)).finish(); },
         "Field 'cents' of type unsigned4 cannot hold 4.99"},
        {[](auto &out, auto *row) { return cents.write(out).put("Tea").copySame(order.read(row)).finish(); },
         "copySame: there is no field cents in \"unsigned4 id; string buyer; decimal9_2 price\""},
        {[](auto &out, auto *row) { return cents.write(out).put("Tea").skip().copySame(order.read(row)).finish(); },
         "Tea,0; Tea,0"},
        {[](auto &out, auto *) { return person.write(out).put("Tea").put("Ulm").finish(); },
         "The rows have to be \"string name; unsigned4 cents\", but the code of the helper writes \"string name; "
         "string "
         "town\""},
    };
    for (const auto &one : cases) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='project' in='1'/>"
                        "<Activity id='3' kind='workunitwrite' in='2'/>");
        // Two input rows give two output rows, hence results like "Tea,2; Tea,2". Both have the
        // price 4.99, the number quoted in the message about getDecimal.
        graph.rows(1, "unsigned4 id; string buyer; decimal9_2 price", "1,Ada,4.99; 2,Tim,4.99");
        const std::string result = graph.helper(2, [&] { return new Own(one.write); }).run();
        EXPECT_NE(result.find(one.result), result.npos) << one.result << "\n" << result;
    }
}

/// Code that gets rows is tried before it is published, so the table of operations has to be complete.
TEST(Slips, AreLookedForInAllOperationsWithRows)
{
    // They get the texts of a file, or write a row of unknown size.
    const std::set<std::string> others{"IHVundCsvReadArg::transform", "IHVundCsvFetchArg::transform",
                                       "IHVundXmlFetchArg::transform", "IHVundXmlParseArg::transform",
                                       "IHVundIndexReadArg::mapOutputToInput"};
    // Compares the declarations in the runtime's source with its table, as text, so a new
    // operation is noticed without a list to maintain here.
    const std::filesystem::path runtime = projectRoot() / "platform/runtime";
    const std::string table = readFile(runtime / "operations.h");
    unsigned numFound = 0;
    for (const auto &file : std::filesystem::directory_iterator(runtime / "activities")) {
        // Removes line comments first, so that a declaration mentioned in one does not count. The
        // dot does not match a line end, so the code on the next line survives.
        const std::string code = std::regex_replace(readFile(file.path()), std::regex("//.*"), "");
        // Matches either the head of a struct with a body, or a virtual function with its name and
        // parameters. A forward declaration is no match, because a semicolon may not come before
        // the brace.
        const std::regex part(R"(struct (\w+)[^;{]*\{|virtual [^(){;]*\b(\w+)\(([^)]*)\))");
        std::string owner;
        for (std::sregex_iterator at(code.begin(), code.end(), part), end; at != end; ++at) {
            if ((*at)[1].matched) {
                // Matches arrive in the order of the text, so a function belongs to the struct
                // opened last. After IHVundProjectArg, for instance, a match of transform becomes
                // "IHVundProjectArg::transform".
                owner = (*at)[1];
                continue;
            }
            const std::string name = owner + "::" + (*at)[2].str();
            // Keeps only functions of helper interfaces that get a row or a builder for one,
            // recognised by their parameter types. Callbacks and the exceptions listed above are
            // left out.
            if (!owner.starts_with("IHVund") || owner.ends_with("Callback") || others.count(name) ||
                !std::regex_search((*at)[3].str(), std::regex(R"(const (void|byte) \*|ARowBuilder)")))
                continue;
            ++numFound;
            EXPECT_NE(table.find("&" + name), table.npos) << name << " is missing in platform/runtime/operations.h";
        }
    }
    // Without this, the test would pass if the pattern or the layout of the source changed and
    // nothing matched any more.
    EXPECT_GT(numFound, 80u);
}

/// What the C++ library says of a mistake reaches the client, with the step.
TEST(Slips, OfCppAreToldWithTheirStep)
{
    // Throws an ordinary C++ exception at one of two moments, either when the step starts or when
    // it builds its row.
    struct Fails : CVundArgOf<IHVundInlineTableArg>
    {
        explicit Fails(bool atStart) : CVundArgOf(person), atStart(atStart) {}
        void onStart(const byte *, MemoryBuffer *) override
        {
            if (atStart)
                throw std::runtime_error("No file in onStart");
        }
        // Has to be at least 1, or buildRow would not be needed and the second mistake would never
        // occur.
        uint64_t getRowCount() override { return 1; }
        size32_t buildRow(ARowBuilder &, uint64_t) override { throw std::runtime_error("No file in buildRow"); }
        const bool atStart;
    };
    // Both moments have to give the same ending, with kind and number of the step, so the client
    // learns where it happened.
    for (const bool atStart : {false, true}) {
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='3' kind='workunitwrite' in='1'/>");
        const std::string result = graph.helper(1, [&] { return new Fails(atStart); }).run();
        EXPECT_NE(
            result.find(atStart ? "No file in onStart (in inlinetable 1)" : "No file in buildRow (in inlinetable 1)"),
            result.npos)
            << result;
    }
}

TEST(Slips, AreRangesOfNumbersInTexts)
{
    // One field for each situation: a text of any length, a text of four characters and a real
    // number.
    static const RowFormat sale("string pieces; string4 year; unsigned4 cents");
    IOutputMetaData *const meta = sale;
    // Accepts whole numbers and fractions alike, and returns the message of the refusal or an
    // empty text.
    const auto between = [meta](const char *field, auto from, auto to) {
        return errorOf([&] { Conditions(*meta->queryTypeInfo()).between(field, from, to); });
    };
    // Texts are compared character by character, so "5" comes after "20" and such a range would
    // not mean what the numbers say.
    EXPECT_NE(between("pieces", 5, 20).find("Field pieces is a text, so it has no range of numbers from 5 to 20"),
              std::string::npos);
    EXPECT_NE(between("pieces", 0.5, 20), "");
    // The bounds have different numbers of digits, so the order of texts differs from that of
    // numbers even in a field of fixed length.
    EXPECT_NE(between("year", 5, 2020), "");
    // With four digits in both bounds and in the field, the order of the texts equals that of the
    // numbers.
    EXPECT_EQ(between("year", 1990, 2020), "");
    // Equal bounds ask for a single value, so no order is involved.
    EXPECT_EQ(between("pieces", 5, 5), "");
    EXPECT_EQ(between("cents", 5, 20), "");
}
