#include "platform/loader/steplist.h"
#include "platform/core/error.h"
#include "platform/loader/elffile.h"
#include "platform/loader/steptable.h"
#include "platform/runtime/kinds.h"
#include "platform/tree/xml.h"

#include <cstring>
#include <vector>

namespace {
class StepReader
{
public:
    explicit StepReader(const std::string &section) : section(section) {}

    ListedSteps read()
    {
        const auto table = take<StepTable>(0);
        size_t at = sizeof(StepTable);
        texts = at + table.numEntries * sizeof(StepEntry);
        out.query.take(createPTree("Query"));
        groups = {out.query.get()};
        for (unsigned i = 0; i < table.numEntries; ++i, at += sizeof(StepEntry))
            readEntry(take<StepEntry>(at));
        if (isModule)
            for (IPropertyTree &graph : eachMatch(*out.query, "Graph"))
                graph.setAttribute("@library", "true");
        return std::move(out);
    }

private:
    [[noreturn]] static void failDamaged()
    {
        throwError(MSGAUD_user, errorBadData, "The list of the query's steps is damaged");
    }
    template <class T> T take(size_t at) const
    {
        T value;
        if (at + sizeof(T) > section.size())
            failDamaged();
        memcpy(&value, section.data() + at, sizeof(T));
        return value;
    }
    const char *textAt(unsigned place) const
    {
        return texts + place < section.size() ? section.c_str() + texts + place : "";
    }

    void readEntry(const StepEntry &entry)
    {
        const char *name = textAt(entry.name), *value = textAt(entry.value);
        line = entry.line ? entry.line : line;
        switch (entry.type) {
        case StepEntry::graph:
            groups.resize(1);
            groups.push_back(&add("Graph"));
            groups.back()->setAttribute("@name", name);
            groups.push_back(&add("Subgraph", entry.id));
            break;
        case StepEntry::childQuery:
            groups.push_back(&add("ChildQuery", entry.id));
            groups.back()->writeInt("@of", int(entry.other));
            break;
        case StepEntry::end:
            groups.pop_back();
            break;
        case StepEntry::step:
            steps[entry.id] = &add("Activity", entry.id);
            break;
        case StepEntry::kind:
            if (entry.number != VAKnone)
                stepAt(entry.id).setAttribute("@kind", getActivityText(VundActivityKind(entry.number)));
            break;
        case StepEntry::input:
            addInput(entry);
            break;
        case StepEntry::after:
            addItem(stepAt(entry.id), "@after", entry.other, *name ? ":" + std::string(name) : "");
            break;
        case StepEntry::attribute:
            stepAt(entry.id).setAttribute(("@" + std::string(name)).c_str(), value);
            break;
        case StepEntry::option:
            addNamed("Option", name).setAttribute("@value", value);
            break;
        case StepEntry::library:
            if (!out.query->findChild("Library", "@name", name))
                addNamed("Library", name);
            break;
        case StepEntry::module:
            isModule = true;
            addNamed("Application", "LibraryModule").setAttribute("@interfaceHash", value);
            break;
        case StepEntry::element:
            noteAll(*out.query->addChild(nullptr, createPTreeFromXMLString(value)));
            break;
        }
    }
    void addInput(const StepEntry &entry)
    {
        unsigned output = entry.number;
        if (output == StepEntry::anyOutput) { // all steps that read a Split get an output of their own
            const char *kind = stepAt(entry.other).queryAttribute("@kind");
            output = kind && findActivityKind(kind) == VAKsplit ? numReaders[entry.other]++ : 0;
        }
        addItem(stepAt(entry.id), "@in", entry.other, output ? ":" + std::to_string(output) : "");
    }

    IPropertyTree &stepAt(unsigned id) const
    {
        const auto found = steps.find(id);
        if (found == steps.end())
            failDamaged();
        return *found->second;
    }
    IPropertyTree &note(IPropertyTree &element)
    {
        out.lines[&element] = line;
        return element;
    }
    void noteAll(IPropertyTree &element)
    {
        for (IPropertyTree &child : eachMatch(note(element), "*"))
            noteAll(child);
    }
    IPropertyTree &add(const char *type, unsigned id = 0)
    {
        IPropertyTree &element = note(*groups.back()->addChild(nullptr, createPTree(type)));
        if (id)
            element.writeInt("@id", int(id));
        return element;
    }
    IPropertyTree &addNamed(const char *type, const char *name)
    {
        IPropertyTree &element = note(*out.query->addChild(nullptr, createPTree(type)));
        element.setAttribute("@name", name);
        return element;
    }
    static void addItem(IPropertyTree &step, const char *list, unsigned id, const std::string &end)
    {
        const char *before = step.queryAttribute(list);
        step.setAttribute(list, ((before ? std::string(before) + "," : "") + std::to_string(id) + end).c_str());
    }

    const std::string &section;
    size_t texts = 0;
    ListedSteps out;
    unsigned line = 1;
    bool isModule = false;
    std::vector<IPropertyTree *> groups; // that the next step is in, the innermost last
    std::map<unsigned, IPropertyTree *> steps;
    std::map<unsigned, unsigned> numReaders;
};
} // namespace

ListedSteps readListedSteps(const std::string &section)
{
    return section.empty() ? ListedSteps{} : StepReader(section).read();
}

std::map<unsigned, StepPlace> findSteps(const char *library)
{
    const ListedSteps listed = readListedSteps(readObjectSection(library, stepSection));
    std::map<unsigned, StepPlace> steps;
    for (const auto &[element, line] : listed.lines)
        if (const char *kind = element->queryAttribute("@kind"))
            steps[unsigned(element->readInt("@id"))] = {kind, line};
    return steps;
}
