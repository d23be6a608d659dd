// Writes a random query for the comparison of layouts: randomquery SEED NAME makes NAME.cpp and NAME.xml from the
// helpers in made.h. The same seed always gives the same query.
//
// A query has several results. Each is a chain of steps after a source. A step may have other sources, or a graph of
// its own that runs for each row, on the agents, or repeatedly. Rows without a defined order are sorted before a step
// depends on their order, so every layout has to return the same bytes.
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <string>
#include <vector>

namespace {

// Builds a query as two growing texts: `activities` holds the XML of the graph, `helpers` the C++
// lines that go with it. A method that adds a step returns a Rows, which the next step takes as
// its input, so an activity is appended after those it reads. write() only puts the two texts
// between fixed first and last lines, so make() has to run before it.
class Query
{
public:
    // Gives distinct odd states to distinct seeds below 2^63; seed 3 starts at 7.
    explicit Query(uint64_t seed) : state(seed * 2 + 1) {}

    void make()
    {
        // Makes 4 to 7 results, each from a source and 2 to 5 steps.
        const unsigned numResults = 4 + below(4);
        for (unsigned i = 0; i < numResults; ++i) {
            const Rows rows = inOrder(chain(Place::query, 2 + below(4)));
            // The empty helper keeps add() from writing a QUIRN_HELPER line, because QUIRN_RESULT
            // below names the activity instead.
            const unsigned result = add("workunitwrite", {rows}, "");
            helpers += "QUIRN_RESULT(" + std::to_string(result) + ", " + std::to_string(i) + ", \"R" +
                       std::to_string(i) + "\", row)\n";
        }
    }
    void write(const std::string &name) const
    {
        std::ofstream(name + ".cpp") << "#include \"tests/endtoend/layouts/made.h\"\n\n"
                                     << helpers << "QUIRN_PROCESS(\"graph1\")\n";
        std::ofstream(name + ".xml") << "<Query>\n <Graph name=\"graph1\">\n  <Subgraph id=\"1\">\n"
                                     << activities << "  </Subgraph>\n </Graph>\n</Query>\n";
    }

private:
    // The place of a chain limits which sources, steps and origins of a wanted value it can draw.
    // Only `query` can draw those with a graph of their own, which ends the recursion: a graph
    // within the query never opens another.
    enum class Place
    {
        query,
        child, // it runs for each row of its parent
        agents,
        // Passed for the second inputs of joins and funnels, to keep them to sources and steps
        // without a graph of their own. repeated() builds its body without it.
        loop
    };
    struct Rows
    {
        std::string from; // the value of `in` that reads them
        // False when the rows may arrive in a different order in another layout. A step that
        // depends on the order then has to go through inOrder().
        bool areOrdered = true;
    };

    unsigned below(unsigned limit)
    {
        // The low bits of such a generator repeat after short periods, so the lowest 33 are
        // dropped. The other 31 always fit an unsigned. `limit` must not be 0.
        state = state * 6364136223846793005 + 1442695040888963407;
        return unsigned((state >> 33) % limit);
    }
    std::string number(unsigned limit) { return std::to_string(below(limit)); }
    template <class T> T oneOf(std::initializer_list<T> values)
    {
        // Returns a copy, because the array behind the list ends with the caller's expression. A
        // value that is listed twice is twice as likely.
        return values.begin()[below(unsigned(values.size()))];
    }

    unsigned add(const char *kind, const std::vector<Rows> &inputs, const std::string &helper,
                 const std::string &attributes = "")
    {
        // Activities and nested graphs take their ids from this one counter, so an id is unique in
        // the whole query, not just within its graph.
        const unsigned id = ++lastId;
        std::string in;
        // The first input opens the attribute and later ones add a comma: inputs 4 and 7 give
        // in="4,7". Without inputs the attribute is left out.
        for (const Rows &rows : inputs)
            in += (in.empty() ? " in=\"" : ",") + rows.from;
        activities += "   <Activity id=\"" + std::to_string(id) + "\" kind=\"" + kind + "\"" +
                      (in.empty() ? in : in + "\"") + attributes + "/>\n";
        if (!helper.empty())
            helpers += "QUIRN_HELPER(" + std::to_string(id) + ", " + helper + ")\n";
        return id;
    }
    Rows step(const char *kind, const std::vector<Rows> &inputs, const std::string &helper, bool areOrdered)
    {
        return {std::to_string(add(kind, inputs, helper)), areOrdered};
    }
    // For steps that keep the order of their single input. Steps that create or destroy an order
    // state it through the other overload.
    Rows step(const char *kind, const Rows &input, const std::string &helper)
    {
        return step(kind, {input}, helper, input.areOrdered);
    }
    Rows inOrder(const Rows &rows) { return rows.areOrdered ? rows : sorted(rows); }
    Rows sorted(const Rows &rows) { return step("sort", {rows}, "Sort(row, \"" + order() + "\")", true); }
    // Whatever comes first, the list ends with all four fields of `row`, so rows that still tie
    // are identical and their order cannot show. The id alone would not do, since FromTotals and
    // lookups can repeat it.
    std::string order()
    {
        return oneOf({"", "number, ", "-amount, ", "word, -number, "}) + std::string("id, number, word, amount");
    }

    /// Adds the graph that activity `of` runs. Its result 0 has the rows that `make` returns.
    template <class F> void addGraph(unsigned id, unsigned of, F make)
    {
        const std::string number = std::to_string(id);
        activities += "   <ChildQuery id=\"" + number + "\" of=\"" + std::to_string(of) + "\">\n";
        // `make` appends to `activities` through add(), so it has to run between the two tags for
        // its steps to land inside this graph.
        const Rows rows = make();
        add("localresultwrite", {rows}, "GraphOutput(row, 0)");
        activities += "   </ChildQuery>\n";
    }

    std::string wanted(Place place)
    {
        // Parent is offered only to a child graph, because ReadOf then reads the parent's row from
        // parentExtract. It is listed twice, so half of these reads depend on the parent.
        const char *from = place == Place::child    ? oneOf({"Query", "Request", "Parent", "Parent"})
                           : place == Place::agents ? "Query"
                                                    : oneOf({"Query", "Request"});
        return "{" + number(7) + ", " + number(1000) + ", Wanted::" + from + "}";
    }

    Rows source(Place place)
    {
        // Agents draw from the first four cases only, the plain reads that can be marked local.
        switch (below(place == Place::agents ? 4 : 9)) {
        case 0:
            return read(place, "diskread", "FileRows");
        case 1:
            return read(place, "indexread", "IdRows");
        case 2:
            return read(place, "indexread", "NumberRows");
        case 3:
            return read(place, "indexread", "WordRows");
        case 4:
            // Makes 0 to 59 rows, so empty inputs occur too.
            return step("inlinetable", {}, "Made(" + number(60) + ", " + number(1000) + ")", true);
        case 5:
            return step("workunitread", {}, "RequestRows(row, \"rows\")", true);
        case 6: {
            // The totals have a format of their own; FromTotals turns them back into `row` so that
            // any step can follow.
            const Rows totals = step("indexgroupaggregate", {}, "NumberTotals(" + wanted(place) + ")", false);
            return step("project", totals, "FromTotals");
        }
        case 7: {
            // The second tag is 1 to 4 higher and tagOf() wraps at 6, so the two always differ: 5
            // and 6 become t5 and t0.
            const unsigned tag = below(6);
            const Rows one = step("indexread", {}, "Tagged(" + std::to_string(tag) + ")", true);
            const Rows other = step("indexread", {}, "Tagged(" + std::to_string(tag + 1 + below(4)) + ")", true);
            const Rows inputs = step("nwayinput", {one, other}, "AllInputs", true);
            const Rows both = step("nwaymergejoin", {inputs}, "MatchAll(byTag, \"id\")", true);
            return step("keyedjoin", {both}, "ByTag", true);
        }
        default:
            return place == Place::query ? remote() : step("indexread", {}, "IdRows(" + wanted(place) + ")", true);
        }
    }
    /// Within a remote graph, each agent reads only the parts of its channel.
    Rows read(Place place, const char *kind, const char *helper)
    {
        const bool isLocal = place == Place::agents;
        const unsigned id = add(kind, {}, helper + ("(" + wanted(place) + ")"), isLocal ? " local=\"true\"" : "");
        return {std::to_string(id), !isLocal};
    }
    Rows remote()
    {
        const unsigned graph = ++lastId;
        const std::string number = std::to_string(graph);
        const unsigned id =
            add("remotegraph", {}, "OnAgents", " _remoteSubGraph=\"" + number + "\" _graphId=\"" + number + "\"");
        // The graph is not sorted inside. Its optional step looks at one row at a time, and the
        // result is reported as unordered, so the query sorts it where needed.
        addGraph(graph, id, [&] { return chain(Place::agents, below(2)); });
        return {std::to_string(id), false};
    }

    Rows chain(Place place, unsigned numSteps)
    {
        Rows rows = source(place);
        // Change replaces ChangeOrFail on agents, so that the steps there take nothing from the
        // request.
        for (unsigned i = 0; i < numSteps; ++i)
            rows = place == Place::agents ? simpleStep(rows, "Change") : anyStep(rows, place);
        return rows;
    }
    Rows simpleStep(const Rows &rows, const std::string &change = "ChangeOrFail")
    {
        return below(2) ? step("filter", rows, "Some(" + number(50) + ")")
                        : step("project", rows, change + "(" + number(50) + ")");
    }
    Rows anyStep(const Rows &rows, Place place)
    {
        // Cases from 12 on add second inputs or nested graphs and are kept to the query's own
        // chains. Simple steps and lookups have several cases each to make them more frequent.
        switch (below(place == Place::query ? 16 : 12)) {
        case 0:
        case 1:
            return simpleStep(rows);
        case 2:
            return sorted(rows);
        case 3:
            // Needs no sorted input, as its own order already decides between any two different
            // rows.
            return step("topn", {rows}, "TopRows(row, \"" + order() + "\", " + std::to_string(1 + below(50)) + ")",
                        true);
        case 4:
            // Which rows are first depends on their order, hence inOrder().
            return step("firstn", inOrder(rows), "FirstRows(row, " + std::to_string(1 + below(80)) + ")");
        case 5:
        case 6:
        case 7:
            return lookedUp(rows);
        case 8:
            return step("hashdedup", {rows},
                        "BestOf(row, \"" + std::string(oneOf({"number", "word", "word, number"})) + "\", \"" + order() +
                            "\")",
                        false);
        case 9:
            return step("project",
                        {step("hashaggregate", {rows}, "TotalsBy(row, \"number\", total, \"largest = highest amount\")",
                              false)},
                        "FromTotals", false);
        case 10: {
            // The number has to lead, because Groups compares the numbers of neighbours. The other
            // fields complete the order, so that firstn picks the same rows of a group in every
            // layout.
            const Rows sortedRows = step("sort", {rows}, "Sort(row, \"number, id, word, amount\")", true);
            const Rows groups = step("group", sortedRows, "Groups");
            const Rows chosen = below(2)
                                    ? step("firstn", groups, "FirstRows(row, " + std::to_string(1 + below(3)) + ")")
                                    : step("topn", groups, "TopRows(row, \"" + order() + "\", 2)");
            return step("degroup", chosen, "Plain(row)");
        }
        case 11:
            return below(2) ? step("skiplimit", rows, "AtMost(" + std::to_string(oneOf({20, 500, 2000})) + ")")
                            : step("limit", rows, "AtMost(2000)");
        case 12:
            return joined(rows);
        case 13:
            return withChildren(rows);
        case 14:
            return repeated(rows);
        default: {
            const Rows caught = step("skipcatch", rows, "NoRows");
            return step("funnel", {caught, chain(Place::loop, 1)}, "Concatenate(row)", rows.areOrdered);
        }
        }
    }
    Rows lookedUp(const Rows &rows)
    {
        const std::string flags = oneOf({"0", "0", "JFleftouter", "JFleftonly"}), most = oneOf({"0", "1", "3"});
        // The empty choice selects the constructor of Lookup without an index, as in Lookup(0, 3);
        // another gives Lookup("made::by_id", byId, 0, 3).
        const std::string index = oneOf({"", "\"made::by_id\", byId, ", "\"made::by_id_twice\", byId, ",
                                         "\"made::by_number\", byNumber, ", "\"made::by_word\", byWord, "});
        // Two of three lookups take at most 40 rows. The flag comes from `rows` even if inOrder()
        // has sorted them, which at worst costs another sort later.
        return step("keyedjoin", {below(3) ? step("firstn", inOrder(rows), "FirstRows(row, 40)") : rows},
                    "Lookup(" + index + flags + ", " + most + ")", rows.areOrdered);
    }
    Rows joined(const Rows &rows)
    {
        const char *kind = oneOf({"lookupjoin", "join", "smartjoin"});
        const Rows few = step("topn", {chain(Place::loop, 1)}, "TopRows(row, \"" + order() + "\", 20)", true);
        return step(kind, {rows, few},
                    "JoinRows(row, row, \"" + std::string(oneOf({"number", "word", "id"})) + "\", row, " +
                        oneOf({"0", "JFleftouter", "JFleftonly"}) + ")",
                    false);
    }
    Rows withChildren(const Rows &rows)
    {
        const Rows few = step("firstn", inOrder(rows), "FirstRows(row, 15)");
        // The graph's id is taken before the activity is added, because the helper's text names
        // it.
        const unsigned graph = ++lastId;
        const unsigned id = add("project", {few}, "WithChildren(row, " + std::to_string(graph) + ", nested)");
        // Children later makes separate rows of the nested ones and its result counts as ordered,
        // so they need a defined order within each parent too.
        addGraph(graph, id, [&] { return inOrder(chain(Place::child, below(3))); });
        return step("normalize", {{std::to_string(id)}}, "Children", true);
    }
    Rows repeated(const Rows &rows)
    {
        const Rows few = step("firstn", inOrder(rows), "FirstRows(row, 60)");
        const unsigned graph = ++lastId;
        const unsigned id = add("loopcount", {few}, "Times(" + std::to_string(1 + below(4)) + ")",
                                " _loopid=\"" + std::to_string(graph) + "\"");
        addGraph(graph, id, [&] {
            // Starts ordered, and both kinds of steps below pass that on, so inOrder() adds no
            // sort to the body.
            Rows body = step("localresultread", {}, "GraphInput(row, LoopInput)", true);
            for (unsigned i = 1 + below(2); i; --i)
                body = below(2) ? lookedUp(body) : simpleStep(body);
            // A lookup can return several rows for one. Without this limit the rows could multiply
            // with each of up to 4 iterations.
            return step("firstn", inOrder(body), "FirstRows(row, 100)");
        });
        return {std::to_string(id), true};
    }

    uint64_t state;
    // The subgraph in write() has the id 1, so the first activity gets 2.
    unsigned lastId = 1;
    std::string activities, helpers;
};

} // namespace

int main(int argc, const char **argv)
{
    if (argc != 3) {
        fputs("Usage: randomquery SEED NAME\n", stderr);
        return 1;
    }
    // Text that does not start with a number is read as seed 0.
    Query query(strtoull(argv[1], nullptr, 10));
    query.make();
    query.write(argv[2]);
    return 0;
}
