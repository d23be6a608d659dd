// Reads of an index whose helpers need more than the index: what child queries find, values and rows of the request,
// the datasets of a parent row, and long texts.
#include <querylib.h>

#include <set>

static const RowFormat indexed("bigunsigned4 key; payload: string name; bigunsigned8 place @fileposition");
static const RowFormat hit("unsigned4 key; string name");
static const RowFormat number("unsigned4 key");
static const RowFormat chosen("string text; dataset{unsigned4 key} keys");
static const RowFormat found("string text; dataset{unsigned4 key} keys; dataset{unsigned4 key; string name} hits");
static const RowFormat document("unsigned4 key; string text");

struct Names : IndexRead
{
    Names() : IndexRead("census::names", indexed, hit) {}
};

/// It can ask a child query for keys.
template <unsigned childQuery> struct Asking : Names
{
    void onCreate(ICodeContext *, IHVundArg *, MemoryBuffer *) override
    {
        graph.take(ctx->resolveChildQuery(childQuery, this));
    }
    std::set<uint64_t> findKeys()
    {
        Owned<IOxtGraphResults> results(graph->evaluate(0, nullptr));
        unsigned count;
        const byte **rows;
        results->getLinkedResult(count, rows, 0);
        std::set<uint64_t> keys;
        for (unsigned i = 0; i < count; ++i)
            keys.insert(number.read(rows[i]).getUInt(0));
        rtlReleaseRowset(count, rows);
        return keys;
    }
    Owned<IVundChildGraph> graph;
};

struct OfRequest : Names
{
    OfRequest() { fromRequest("key", key); }
    void choose(Conditions &conditions) override { conditions.equals("key", key); }
    int64_t key = 0;
};

/// Names have numbers behind their first letter.
struct Numbers : CVundArgOf<IHVundProjectArg>
{
    Numbers() : CVundArgOf(number) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        return number.write(out).put(hit.read(row).getText(1).substr(1)).finish();
    }
};

template <unsigned childQuery> struct ByNumbers : Asking<childQuery>
{
    void choose(Conditions &conditions) override
    {
        std::string keys;
        for (uint64_t key : this->findKeys())
            keys += (keys.empty() ? "" : ",") + std::to_string(key);
        conditions.where("key", keys).beginsWith("name", "n1");
    }
};

struct AmongWanted : Asking<30>
{
    bool canMatch(const void *row) override
    {
        return findKeys().count(indexed.read(row).getUInt(0)) && indexed.read(row).getUInt(2) % 20 == 7;
    }
};

/// Both tests look into the parent row.
struct OfParent : Names
{
    void choose(Conditions &conditions) override { conditions.between("key", keyAt(0), keyAt(1)); }
    bool canMatch(const void *row) override { return indexed.read(row).getUInt(2) % 20 == keyAt(1) % 20; }
    uint64_t keyAt(unsigned i)
    {
        unsigned count;
        const byte **keys = chosen.read(parentExtract).queryRows(1, count);
        return i < count ? number.read(keys[i]).getUInt(0) : 0;
    }
};

struct OnAgents : CVundArgOf<IHVundRemoteArg>
{
    OnAgents() : CVundArgOf(hit) {}
};

struct Missing : Names
{
    unsigned getFlags() override { return Names::getFlags() | VIRdynamicfilename | VIRoptional; }
    char *getFileName() override { return rtlCopyText("census::gone"); }
};

struct Documents : CVundArgOf<IHVundInlineTableArg>
{
    Documents() : CVundArgOf(document) {}
    uint64_t getRowCount() override { return 3; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return document.write(out).put(i * 20).put(std::string(100000 * i, 'x')).finish();
    }
};

struct WithNames : KeyedJoin
{
    WithNames() : KeyedJoin(document, "census::names", indexed, hit) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("key", document.read(row).getUInt(0));
    }
    bool indexMatches(const void *row, const void *entry, IVundIndexCallback *) override
    {
        return document.read(row).getText(1).size() / 100000 == indexed.read(entry).getUInt(2) % 20;
    }
};

/// The index read has more conditions.
struct AmongNumbers : KeyedJoin
{
    AmongNumbers() : KeyedJoin(number, "census::names", indexed, hit) {}
    unsigned getJoinFlags() override { return KeyedJoin::getJoinFlags() | JFindexfromactivity; }
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("key", number.read(row).getUInt(0));
    }
};

QUIRN_HELPER(2, ByNumbers<20>)
QUIRN_HELPER(21, OfRequest)
QUIRN_HELPER(22, Numbers)
QUIRN_HELPER(23, GraphOutput(number, 0))
QUIRN_HELPER(3, Sort(hit, "key, name"))
QUIRN_RESULT(4, 0, "ByNumbers", hit)

QUIRN_HELPER(12, AmongWanted)
QUIRN_HELPER(31, RequestRows(number, "wanted"))
QUIRN_HELPER(32, GraphOutput(number, 0))
QUIRN_HELPER(13, Sort(hit, "key, name"))
QUIRN_RESULT(14, 1, "AmongWanted", hit)

QUIRN_HELPER(42, RequestRows(chosen, "chosen"))
QUIRN_HELPER(43, WithChildren(chosen, 50, found))
QUIRN_HELPER(51, OfParent)
QUIRN_HELPER(52, GraphOutput(hit, 0))
QUIRN_RESULT(44, 2, "OfParent", found)

QUIRN_HELPER(62, OnAgents)
QUIRN_HELPER(66, OfRequest)
QUIRN_HELPER(67, Missing)
QUIRN_HELPER(68, Concatenate(hit))
QUIRN_HELPER(69, GraphOutput(hit, 0))
QUIRN_HELPER(60, BestOf(hit, "key, name", "key")) // each channel gives all rows
QUIRN_HELPER(63, Sort(hit, "key, name"))
QUIRN_RESULT(64, 3, "OnAgents", hit)

QUIRN_HELPER(72, Documents)
QUIRN_HELPER(73, WithNames)
QUIRN_RESULT(74, 4, "WithNames", hit)

QUIRN_HELPER(82, RequestRows(number, "wanted"))
QUIRN_HELPER(83, ByNumbers<90>)
QUIRN_HELPER(91, OfRequest)
QUIRN_HELPER(92, Numbers)
QUIRN_HELPER(93, GraphOutput(number, 0))
QUIRN_HELPER(84, AmongNumbers)
QUIRN_HELPER(85, Sort(hit, "key, name"))
QUIRN_RESULT(86, 5, "AmongNumbers", hit)
QUIRN_PROCESS("graph1")
