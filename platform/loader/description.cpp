#include "platform/core/containers.h"
#include "platform/io/file.h"
#include "platform/loader/embed.h"
#include "platform/runtime/activities/flags.h"
#include "platform/runtime/helperbase.h"
#include "platform/runtime/kinds.h"
#include "platform/tree/optionform.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workflow.h"

#include <algorithm>
#include <map>
#include <set>
#include <string_view>

namespace {
class ElementStarts final : public CInterfaceOf<IPTreeNotifyEvent>
{
public:
    void beginNode(const char *, offset_t startOffset) override { starts.push_back(startOffset); }
    void newAttribute(const char *, const char *) override {}
    void beginNodeContent(const char *) override {}
    void endNode(const char *, size32_t, const void *, bool, offset_t) override {}
    std::vector<offset_t> starts; // in document order
};

/// A description, and the line numbers of its elements.
class Source
{
public:
    Source(const char *file, const std::string *steps) : isCode(steps), file(file)
    {
        if (!steps)
            readFile();
        else if (given = readListedSteps(*steps); !given.query)
            fail(1, "this file has neither a QUIRN_QUERY nor an XML file beside it. If it is no query, move it to a "
                    "folder below");
    }

    const IPropertyTree &query() const { return *given.query; }
    [[noreturn]] void fail(const IPropertyTree &at, const std::string &what) const { fail(given.lines.at(&at), what); }
    /// Returns the number and the line of a step, for a message about another one.
    std::string nameOf(const IPropertyTree &step) const
    {
        return step.queryAttribute("@id") + (" (line " + std::to_string(given.lines.at(&step)) + ")");
    }
    const bool isCode; // which lists the steps, and not an XML file

private:
    [[noreturn]] void fail(unsigned line, const std::string &what) const
    {
        throwErrorf(MSGAUD_user, errorBadData, "%s:%u: %s", file, line, what.c_str());
    }
    void readFile()
    {
        StringBuffer text;
        if (!readWholeFile(file, text))
            throwErrorf(MSGAUD_user, errno, "%s: cannot be read", file);
        try {
            given.query.take(createPTreeFromXMLString(text.length(), text.text(), ipt_none, ptr_ignoreWhiteSpace));
        } catch (IException *e) {
            Owned<IException> failure(e);
            StringBuffer message;
            auto *misread = dynamic_cast<IPTreeReadException *>(e);
            fail(misread ? misread->queryLine() : 1, e->errorMessage(message).text());
        }
        Owned<ElementStarts> elements(new ElementStarts);
        Owned<IPTreePullReader> reader(
            createXMLPullReader(text.length(), text.text(), *elements, ptr_ignoreWhiteSpace));
        while (reader->next()) {
        }
        const offset_t *next = elements->starts.data();
        noteLines(*given.query, text, next);
    }

    void noteLines(const IPropertyTree &element, const StringBuffer &text, const offset_t *&next)
    {
        given.lines[&element] = unsigned(std::count(text.text(), text.text() + *next++, '\n')) + 1;
        for (const IPropertyTree &child : eachMatch(element, "*"))
            noteLines(child, text, next);
    }

    const char *const file;
    QueryDescription given;
};

std::string quoted(const char *text) { return "\"" + std::string(text ? text : "") + "\""; }

/// Translates the short form of a graph to the form that the engine loads.
class GraphWriter
{
public:
    GraphWriter(const Source &source, const IPropertyTree &graph) : source(source), graph(graph) {}

    IPropertyTree *write()
    {
        Owned<IPropertyTree> out(createPTree("graph"));
        const char *wfid = graph.queryAttribute("@wfid");
        out->setAttribute("@wfid", wfid ? wfid : "1");
        copyFlags(graph, *out);
        for (const IPropertyTree &subgraph : eachMatch(graph, "*")) {
            if (strcmp(subgraph.queryName(), "Subgraph") != 0)
                source.fail(subgraph, "a Graph can only contain Subgraph elements");
            IPropertyTree &node = addNode(*out, takeId(subgraph));
            const bool isLibrary = graph.readBool("@library"); // callers run the subgraph of a library
            writeActivities(subgraph, innerGraph(node), isLibrary ? unsigned(subgraph.readInt("@id")) : 0);
        }
        for (const Dependency &dependency : dependencies)
            writeDependency(*out, dependency);
        for (auto &[id, written] : activities)
            deriveAttributes(*written.source, *written.node);
        checkLoops();
        return out.detach();
    }

private:
    struct Dependency
    {
        const IPropertyTree *activity;
        unsigned target;
        std::string text;
    };
    struct End // "id" or "id:number"
    {
        unsigned id;
        int number;
    };
    struct Written
    {
        const IPropertyTree *source;
        IPropertyTree *node;
        unsigned childQuery = 0;    // the child query or library that contains the activity; 0: none
        unsigned ownChildQuery = 0; // the first child query with this activity as `of`
        unsigned numDependents = 0; // activities that name this one in `after`
        bool runsAnyway = false;    // one of them names this one without a condition
        std::set<int> outputs = {}; // outputs that are read
    };

    static void copyFlags(const IPropertyTree &from, IPropertyTree &to)
    {
        for (const char *flag : {"@library", "@sequential", "@delayed"})
            to.setAttribute(flag, from.queryAttribute(flag));
    }
    static IPropertyTree &addNode(IPropertyTree &parent, unsigned id)
    {
        IPropertyTree &node = *parent.addChild(nullptr, createPTree("node"));
        node.writeInt("@id", int(id));
        return node;
    }
    static IPropertyTree &innerGraph(IPropertyTree &node)
    {
        return *node.addChild(nullptr, createPTree("att"))->addChild(nullptr, createPTree("graph"));
    }
    static void addAtt(IPropertyTree &element, const char *name, const char *value)
    {
        IPropertyTree &att = *element.addChild(nullptr, createPTree("att"));
        att.setAttribute("@name", name);
        att.setAttribute("@value", value);
    }
    static void addAtt(IPropertyTree &element, const char *name, int value)
    {
        addAtt(element, name, std::to_string(value).c_str());
    }

    unsigned takeId(const IPropertyTree &element)
    {
        const char *text = element.queryAttribute("@id");
        unsigned id = parseNumber(element, text ? text : "");
        if (!id)
            source.fail(element, "an id has to be a number from 1");
        if (!ids.insert(id).second)
            source.fail(element, "id " + std::to_string(id) + " is used twice");
        return id;
    }
    unsigned parseNumber(const IPropertyTree &element, std::string_view text) const
    {
        constexpr size_t mostDigits = 9;
        if (text.empty() || text.size() > mostDigits || text.find_first_not_of("0123456789") != text.npos)
            source.fail(element, "\"" + std::string(text) + "\" is not a number");
        return unsigned(std::stoul(std::string(text)));
    }
    End parseEnd(const IPropertyTree &element, std::string_view text) const
    {
        size_t colon = text.find(':');
        if (colon == text.npos)
            return {parseNumber(element, text), 0};
        return {parseNumber(element, text.substr(0, colon)), int(parseNumber(element, text.substr(colon + 1)))};
    }
    /// Parses "7:success" or "7:-1": after which event of activity 7 another one has to run.
    End parseControl(const IPropertyTree &element, std::string_view text) const
    {
        static const std::map<std::string_view, int> names{{"success", WhenSuccessId},
                                                           {"failure", WhenFailureId},
                                                           {"parallel", WhenParallelId},
                                                           {"before", WhenBeforeId}};
        const size_t colon = text.find(':');
        if (colon != text.npos && text.substr(colon + 1).starts_with('-'))
            return {parseNumber(element, text.substr(0, colon)), -int(parseNumber(element, text.substr(colon + 2)))};
        const auto found = colon == text.npos ? names.end() : names.find(text.substr(colon + 1));
        if (found == names.end())
            return parseEnd(element, text);
        return {parseNumber(element, text.substr(0, colon)), found->second};
    }
    /// Returns whether others can run activities of the kind, without reading rows from them.
    static bool canRunForOthers(VundActivityKind kind)
    {
        switch (kind) {
        case VAKworkunitwrite:
        case VAKdictionaryworkunitwrite:
        case VAKlocalresultwrite:
        case VAKdictionaryresultwrite:
        case VAKgraphloopresultwrite:
        case VAKremoteresult:
        case VAKdatasetresult:
        case VAKdistribution:
        case VAKdiskwrite:
        case VAKcsvwrite:
        case VAKxmlwrite:
        case VAKjsonwrite:
        case VAKindexwrite:
        case VAKpipewrite:
        case VAKspill:
        case VAKspillwrite:
        case VAKmemoryspillwrite:
        case VAKmemoryspillsplit:
        case VAKapply:
        case VAKsideeffect:
        case VAKsimpleaction:
        case VAKsoap_rowaction:
        case VAKsoap_datasetaction:
        case VAKexternalsink:
        case VAKremotegraph:
        case VAKemptyaction:
            return true;
        default:
            return choosesWhatRuns(kind);
        }
    }
    /// Returns whether activities of the kind decide which of those in their `after` run, and when.
    static bool choosesWhatRuns(VundActivityKind kind)
    {
        return kind == VAKwhen_dataset || kind == VAKwhen_action || kind == VAKifaction || kind == VAKcaseaction ||
               kind == VAKsequential || kind == VAKparallel;
    }
    /// Also visits the empty items. A list "2,,3" has a gap.
    template <class F> static void forEachItem(const char *list, F visit)
    {
        for (std::string_view rest = list ? list : ""; !rest.empty();) {
            size_t comma = rest.find(',');
            visit(trimBlanks(rest.substr(0, comma)));
            if (comma == rest.npos)
                return;
            rest.remove_prefix(comma + 1);
            if (rest.empty())
                visit(rest);
        }
    }

    /// Writes the activities first, so that each child query finds the activity that it belongs to.
    void writeActivities(const IPropertyTree &from, IPropertyTree &to, unsigned childQuery = 0)
    {
        std::set<unsigned> members;
        for (const IPropertyTree &element : eachMatch(from, "*")) {
            if (!strcmp(element.queryName(), "Activity"))
                members.insert(writeActivity(element, to, childQuery));
            else if (strcmp(element.queryName(), "ChildQuery") != 0)
                source.fail(element, "only Activity and ChildQuery elements can be here");
        }
        for (const IPropertyTree &activity : eachMatch(from, "Activity"))
            writeInputs(activity, members, to);
        for (const IPropertyTree &childQuery : eachMatch(from, "ChildQuery"))
            writeChildQuery(childQuery, members, to);
    }

    unsigned writeActivity(const IPropertyTree &activity, IPropertyTree &to, unsigned childQuery)
    {
        unsigned id = takeId(activity);
        IPropertyTree &node = addNode(to, id);
        activities[id] = {&activity, &node, childQuery};
        addAtt(node, "_kind", int(parseKind(activity)));
        Owned<IPTreeAttributeIterator> attributes(activity.getAttributes());
        for (bool ok = attributes->first(); ok; ok = attributes->next()) {
            static const std::set<std::string_view> ownMeaning{"@id", "@kind", "@in", "@after", "@label"};
            static const std::set<std::string_view> forEngine{"@embedded", "@graph",   "@grouped",
                                                              "@libname",  "@local",   "@ordered",
                                                              "@parallel", "@preload", "@signedBy"};
            const char *name = attributes->queryName();
            if (ownMeaning.count(name))
                continue;
            if (name[1] != '_' && !forEngine.count(name))
                source.fail(activity, "unknown attribute " + quoted(name + 1));
            static const std::set<std::string_view> flags{"@embedded", "@grouped", "@local", "@ordered"},
                words{"true", "false", "yes", "no", "on", "off", "1", "0"};
            if (flags.count(name) && !words.count(attributes->queryValue()))
                source.fail(activity, std::string(name + 1) + " has to be true or false");
            addAtt(node, name + 1, attributes->queryValue());
        }
        for (const IPropertyTree &child : eachMatch(activity, "*")) {
            if (strcmp(child.queryName(), "att") != 0 && strcmp(child.queryName(), "hint") != 0)
                source.fail(child, "an Activity can only contain att and hint elements");
            node.addChild(nullptr, copyPTree(&child));
        }
        if (const char *after = activity.queryAttribute("@after"))
            dependencies.push_back({&activity, id, after});
        return id;
    }

    VundActivityKind parseKind(const IPropertyTree &activity) const
    {
        const char *text = activity.queryAttribute("@kind");
        VundActivityKind kind = VAKnone;
        if (text && isdigit(uint8_t(*text)))
            kind = VundActivityKind(parseNumber(activity, text));
        else if (text)
            kind = findActivityKind(text);
        if (kind <= VAKsubgraph || kind >= VAKlast)
            source.fail(activity, text && !*text ? "the helper serves several kinds of steps. Choose one, as in "
                                                   "STEPS(...).as(VAKlooprow)"
                                                 : "unknown kind " + quoted(text));
        return kind;
    }

    void writeInputs(const IPropertyTree &activity, const std::set<unsigned> &members, IPropertyTree &to)
    {
        unsigned target = unsigned(activity.readInt("@id"));
        int number = 0;
        forEachItem(activity.queryAttribute("@in"), [&](std::string_view item) {
            if (item.empty())
                source.fail(activity, "input " + std::to_string(number) + " is missing");
            End from = parseEnd(activity, item);
            if (!members.count(from.id))
                source.fail(activity,
                            "it reads activity " + std::to_string(from.id) +
                                ", which is not in the same graph or child query. List such a step there, too");
            IPropertyTree &edge = addEdge(to, from);
            edge.writeInt("@source", int(from.id));
            edge.writeInt("@target", int(target));
            addAtt(edge, "_sourceIndex", from.number);
            addAtt(edge, "_targetIndex", number++);
            needs[target].push_back(from.id);
            if (!activities[from.id].outputs.insert(from.number).second)
                failSecondReader(activity, from);
        });
    }
    [[noreturn]] void failSecondReader(const IPropertyTree &activity, const End &from)
    {
        const IPropertyTree &step = *activities[from.id].source;
        std::string advice = "put a Split after it";
        if (parseKind(step) == VAKsplit)
            advice = "the next free output is \"" + std::to_string(from.id) + ":" +
                     std::to_string(*activities[from.id].outputs.rbegin() + 1) + "\"";
        source.fail(activity, "output " + std::to_string(from.number) + " of " + source.nameOf(step) +
                                  " is read twice: " + advice);
    }

    /// Sets attributes that follow from the place of an activity, unless the description has them.
    void deriveAttributes(const IPropertyTree &activity, IPropertyTree &node)
    {
        auto derive = [&](const char *name, unsigned value) {
            if (!node.exists(("att[@name='" + std::string(name) + "']").c_str()))
                addAtt(node, name, int(value));
        };
        auto deriveUsers = [&](unsigned numDependents) {
            if (!numDependents)
                return;
            derive("_internal", 1); // other activities run this one
            derive("_globalUsageCount", numDependents);
        };
        const Written &place = activities[unsigned(activity.readInt("@id"))];
        switch (parseKind(activity)) {
        case VAKlocalresultread:
        case VAKlocalresultwrite:
        case VAKlocalstreamread:
        case VAKdictionaryresultwrite:
        case VAKgraphloopresultread:
        case VAKgraphloopresultwrite:
        case VAKnwaygraphloopresultread:
            if (place.childQuery)
                derive("_graphId", place.childQuery);
            break;
        case VAKloopcount:
        case VAKlooprow:
        case VAKloopdataset:
        case VAKgraphloop:
        case VAKparallelgraphloop:
            if (!place.ownChildQuery)
                source.fail(activity,
                            "a loop needs a body: " +
                                (source.isCode ? "write .runs([&] { STEPS(...); }) after its STEPS(...)"
                                               : "add a ChildQuery of=\"" +
                                                     std::string(activity.queryAttribute("@id")) + "\" next to it"));
            derive("_loopid", place.ownChildQuery);
            break;
        case VAKremotegraph:
            if (place.ownChildQuery) {
                derive("_remoteSubGraph", place.ownChildQuery);
                derive("_graphId", place.ownChildQuery);
            }
            break;
        case VAKlibrarycall:
            if (!node.exists("att[@name='libname']") && !node.exists("att[@name='graph']"))
                source.fail(activity, "name the library, as in STEPS(...).calls(\"titlecase\", \"1\")");
            deriveOutputs(node, place.outputs);
            break;
        case VAKapply:
        case VAKsimpleaction:
        case VAKsideeffect:
        case VAKsoap_rowaction:
        case VAKsoap_datasetaction:
        case VAKifaction:
        case VAKcaseaction:
        case VAKsequential:
        case VAKparallel:
        case VAKwhen_action:
            deriveUsers(place.numDependents);
            break;
        case VAKworkunitwrite:
        case VAKdictionaryworkunitwrite:
        case VAKdiskwrite:
        case VAKcsvwrite:
        case VAKxmlwrite:
        case VAKjsonwrite:
        case VAKindexwrite:
            if (!place.runsAnyway)
                deriveUsers(place.numDependents);
            break;
        default:
            break;
        }
    }
    static void deriveOutputs(IPropertyTree &node, const std::set<int> &outputs)
    {
        if (node.exists("att[@name='_outputUsed']") || outputs.empty())
            return;
        for (int output = 0; output <= *outputs.rbegin(); ++output)
            addAtt(node, "_outputUsed", output);
    }
    static IPropertyTree &addEdge(IPropertyTree &to, const End &from)
    {
        IPropertyTree &edge = *to.addChild(nullptr, createPTree("edge"));
        edge.setAttribute("@id", (std::to_string(from.id) + "_" + std::to_string(from.number)).c_str());
        return edge;
    }

    void writeChildQuery(const IPropertyTree &childQuery, const std::set<unsigned> &members, IPropertyTree &to)
    {
        unsigned id = takeId(childQuery);
        const char *of = childQuery.queryAttribute("@of");
        unsigned parent = parseNumber(childQuery, of ? of : "");
        if (!members.count(parent))
            source.fail(childQuery, "no activity " + std::to_string(parent) + " next to it");
        if (!activities[parent].ownChildQuery)
            activities[parent].ownChildQuery = id;
        IPropertyTree &node = addNode(to, id);
        addAtt(node, "_kind", VAKsubgraph);
        addAtt(node, "_parentActivity", int(parent));
        IPropertyTree &inner = innerGraph(node);
        inner.writeInt("@id", int(id));
        inner.setAttribute("@wfid", graph.queryAttribute("@wfid"));
        copyFlags(childQuery, inner);
        writeActivities(childQuery, inner, id);
    }

    /// Refuses a dependency that would never run, or fail in each run.
    void checkDependency(const IPropertyTree &activity, std::string_view item, const End &from,
                         const IPropertyTree &first) const
    {
        const VundActivityKind kind = parseKind(activity), kindOfFirst = parseKind(first);
        if (!canRunForOthers(kindOfFirst))
            source.fail(activity, "it cannot run after the " + std::string(getActivityText(kindOfFirst)) + " " +
                                      source.nameOf(first) + ", which returns rows. Name the step that writes them");
        if (from.number < WhenDefaultId && !choosesWhatRuns(kind)) // numbers of branches are not checked
            source.fail(activity, "a " + std::string(getActivityText(kind)) + " cannot wait for \"" +
                                      std::string(item.substr(item.find(':') + 1)) +
                                      "\". Leave this out, or add a when_dataset");
    }
    void writeDependency(IPropertyTree &out, const Dependency &dependency)
    {
        forEachItem(dependency.text.c_str(), [&](std::string_view item) {
            End from = parseControl(*dependency.activity, item);
            if (!ids.count(from.id))
                source.fail(*dependency.activity, "no activity " + std::to_string(from.id));
            if (auto found = activities.find(from.id); found != activities.end()) {
                checkDependency(*dependency.activity, item, from, *found->second.source);
                ++found->second.numDependents;
                found->second.runsAnyway |= from.number == WhenDefaultId;
            }
            IPropertyTree &edge = addEdge(out, {from.id, 0});
            addAtt(edge, "_sourceActivity", int(from.id));
            addAtt(edge, "_targetActivity", int(dependency.target));
            addAtt(edge, "_when", from.number);
            needs[dependency.target].push_back(from.id);
        });
    }

    void checkLoops() const
    {
        std::map<unsigned, bool> isDone;
        auto check = [&](auto &self, unsigned id) -> void {
            auto [at, isNew] = isDone.try_emplace(id, false);
            if (!isNew && !at->second)
                source.fail(graph, "activity " + std::to_string(id) + " depends on itself");
            if (auto found = needs.find(id); isNew && found != needs.end())
                for (unsigned needed : found->second)
                    self(self, needed);
            at->second = true;
        };
        for (const auto &entry : needs)
            check(check, entry.first);
    }

    const Source &source;
    const IPropertyTree &graph;
    std::set<unsigned> ids;
    std::map<unsigned, Written> activities;
    std::vector<Dependency> dependencies;
    std::map<unsigned, std::vector<unsigned>> needs; // for each activity, those that it reads from or waits for
};

void addGraph(const Source &source, const IPropertyTree &graph, IPropertyTree &workunit)
{
    const char *name = graph.queryAttribute("@name");
    IPropertyTree *graphs = workunit.ensureChild("Graphs");
    if (!name || !*name || graphs->findChild("Graph", "@name", name))
        source.fail(graph,
                    name && *name ? "there are two graphs with the name " + quoted(name) : "a Graph needs a name");
    Owned<IPropertyTree> out(createPTree("Graph"));
    out->setAttribute("@name", name);
    out->setAttribute("@type", "activities");
    const IPropertyTree *finalForm = graph.queryChildNamed("graph");
    out->addChild(nullptr, finalForm ? copyPTree(finalForm) : GraphWriter(source, graph).write());
    graphs->addChild(nullptr, out.detach());
}

/// Refuses names that nothing reads, and values that would be read as something else.
void checkNames(const Source &source, const IPropertyTree &element)
{
    static const OptionForm text, flag{OptionForm::Value, OptionType::Bool},
        number{OptionForm::Value, OptionType::Int, {0, INT32_MAX}},
        limit{OptionForm::Value, OptionType::Int, {-1, INT32_MAX}}; // -1: none
    static const std::map<std::string_view,
                          std::pair<std::map<std::string_view, const OptionForm *>, std::set<std::string_view>>>
        known{// the attributes and elements of each one
              {"Option", {{{"@name", &text}, {"@value", &text}}, {}}},
              {"Workflow", {{}, {"Item"}}},
              {"Item",
               {{{"@wfid", &number},
                 {"@mode", &text},
                 {"@state", &number},
                 {"@onSuccess", &number},
                 {"@onFailure", &number},
                 {"@recovery", &number},
                 {"@retries", &number},
                 {"@persistName", &text},
                 {"@persistWfid", &number},
                 {"@persistCopies", &limit},
                 {"@persistRefresh", &flag},
                 {"@critical", &text},
                 {"@event", &text},
                 {"@eventText", &text},
                 {"@eventCount", &limit},
                 {"@condition", &flag}},
                {"Dependency", "Child"}}},
              {"Dependency", {{{"@wfid", &number}}, {}}},
              {"Child", {{{"@wfid", &number}}, {}}}};
    const auto &[attributes, elements] = known.at(element.queryName());
    Owned<IPTreeAttributeIterator> given(element.getAttributes());
    for (bool ok = given->first(); ok; ok = given->next()) {
        const auto attribute = attributes.find(given->queryName());
        if (attribute == attributes.end())
            source.fail(element, "unknown attribute " + quoted(given->queryName() + 1));
        if (const std::string wanted = attribute->second->refuseValue(given->queryValue()); !wanted.empty())
            source.fail(element, std::string(given->queryName() + 1) + " should be " + wanted + ", not " +
                                     quoted(given->queryValue()));
    }
    for (const IPropertyTree &child : eachMatch(element, "*")) {
        if (!elements.count(child.queryName()))
            source.fail(child, "unknown element " + quoted(child.queryName()));
        checkNames(source, child);
    }
}

void addWorkflow(const Source &source, const IPropertyTree &workflow, IPropertyTree &workunit)
{
    checkNames(source, workflow);
    try {
        Owned<CWorkflowItems> items(new CWorkflowItems(&workflow));
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer message;
        source.fail(workflow, e->errorMessage(message).text());
    }
    for (const IPropertyTree &item : eachMatch(workflow, "Item"))
        if (const std::string_view mode(item.queryText("@mode") ? item.queryText("@mode") : "");
            std::any_of(mode.begin(), mode.end(), isupper))
            source.fail(item, "write the mode \"" + std::string(mode) + "\" in small letters");
    workunit.addChild(nullptr, copyPTree(&workflow));
}
} // namespace

IPropertyTree *compileQueryDescription(const char *file, const char *name, const std::string *steps)
{
    Source source(file, steps);
    if (strcmp(source.query().queryName(), "Query") != 0)
        source.fail(source.query(), "the outermost element has to be Query");
    Owned<IPropertyTree> workunit(createPTree("WorkUnit"));
    workunit->setAttribute("@id", name);
    workunit->setAttribute("@library", ("lib" + std::string(name) + ".so").c_str());
    workunit->writeInt("@codeVersion", CurrentHelperVersion);
    workunit->setAttribute("@buildVersion", CurrentHelperBuild);

    static const std::map<std::string_view, const char *> collections{
        {"Option", "Options"}, {"Result", "Results"}, {"Library", "Libraries"}};
    for (const IPropertyTree &element : eachMatch(source.query(), "*")) {
        std::string_view kind = element.queryName();
        if (kind == "Option") {
            checkNames(source, element);
            if (!element.queryAttribute("@name") || !element.queryAttribute("@value"))
                source.fail(element, "an Option needs the attributes name and value");
        }
        if (auto found = collections.find(kind); found != collections.end())
            workunit->ensureChild(found->second)->addChild(nullptr, copyPTree(&element));
        else if (kind == "Application")
            workunit->addChild(nullptr, copyPTree(&element));
        else if (kind == "Workflow")
            addWorkflow(source, element, *workunit);
        else if (kind == "Graph")
            addGraph(source, element, *workunit);
        else
            source.fail(element, "unknown element " + quoted(element.queryName()));
    }
    return workunit.detach();
}
