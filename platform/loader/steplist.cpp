#include "platform/loader/steplist.h"
#include "platform/core/error.h"
#include "platform/loader/steptable.h"
#include "platform/runtime/kinds.h"
#include "platform/tree/xml.h"

#include <cstring>
#include <strings.h>

namespace {
/// Returns the kind that the interface of a helper is for. If there are several, it is the one with the name of the
/// interface, or else VAKnone.
VundActivityKind findKindFor(const std::string &interface)
{
#define KIND_HELPER(name, inputs, rows, groups, Interface, ...) #Interface,
    static const char *const interfaces[] = {ACTIVITY_KINDS(KIND_HELPER)};
    unsigned count = 0, last = VAKnone;
    for (unsigned kind = 0; kind < VAKlast && interface != "IHVundArg"; ++kind) {
        if (interface != interfaces[kind])
            continue;
        if (!strcasecmp(("IHVund" + std::string(getActivityText(VundActivityKind(kind))) + "Arg").c_str(),
                        interfaces[kind]))
            return VundActivityKind(kind);
        last = kind;
        ++count;
    }
    return count == 1 ? VundActivityKind(last) : VAKnone;
}

class SectionReader
{
public:
    explicit SectionReader(const std::string &section) : section(section)
    {
        const auto table = take<StepTable>(0);
        const size_t entries = sizeof table + table.numHelpers * sizeof(StepHelper);
        texts = entries + table.numEntries * sizeof(StepEntry);
        out.query.take(createPTree("Query"));
        latest = elements[0] = out.query.get();
        for (unsigned i = 0; i < table.numEntries; ++i)
            readEntry(take<StepEntry>(entries + i * sizeof(StepEntry)));
    }
    ListedSteps out;

private:
    template <class T> T take(size_t at) const
    {
        T value;
        if (at + sizeof(T) > section.size())
            throwError(MSGAUD_user, errorBadData, "The list of the query's steps is damaged");
        memcpy(&value, section.data() + at, sizeof(T));
        return value;
    }
    void readEntry(const StepEntry &entry)
    {
        const std::string name = section.c_str() + std::min(texts + entry.name, section.size());
        const char *value = section.c_str() + std::min(texts + entry.value, section.size());
        IPropertyTree &element = entry.id && elements.count(entry.id) ? *elements[entry.id] : *latest;
        VundActivityKind kind;
        switch (entry.type) {
        case StepEntry::element:
            // One with an id and without a parent is in the latest element.
            latest = (entry.id && !entry.other ? latest : elements[entry.other])
                         ->addChild(nullptr, createPTree(name.c_str()));
            line = entry.line ? entry.line : line;
            out.lines[latest] = line;
            if (entry.id)
                (elements[entry.id] = latest)->writeInt("@id", int(entry.id));
            if (entry.number)
                latest->writeInt("@of", int(entry.number));
            break;
        case StepEntry::attribute:
            element.setAttribute(("@" + name).c_str(), value);
            break;
        case StepEntry::kind:
            kind = entry.number ? VundActivityKind(entry.number) : findKindFor(name);
            element.setAttribute("@kind", kind ? getActivityText(kind) : nullptr);
            break;
        case StepEntry::input:
            addItem(element, "@in", entry.other, nameOutput(entry));
            break;
        case StepEntry::after:
            addItem(element, "@after", entry.other, name);
            break;
        case StepEntry::xml:
            noteLines(*out.query->addChild(nullptr, createPTreeFromXMLString(name.c_str())), entry.line);
            break;
        }
    }
    /// All steps that read a Split get an output of their own. Other steps have only one.
    std::string nameOutput(const StepEntry &entry)
    {
        unsigned output = entry.number;
        if (output == StepEntry::anyOutput) {
            const char *kind = elements[entry.other]->queryAttribute("@kind");
            output = kind && !strcmp(kind, "split") ? numReaders[entry.other]++ : 0;
        }
        return output ? std::to_string(output) : "";
    }
    static void addItem(IPropertyTree &step, const char *list, unsigned id, const std::string &end)
    {
        const char *before = step.queryAttribute(list);
        const std::string item = std::to_string(id) + (end.empty() ? "" : ":") + end;
        step.setAttribute(list, ((before ? std::string(before) + "," : "") + item).c_str());
    }
    void noteLines(const IPropertyTree &element, unsigned from)
    {
        out.lines[&element] = from;
        for (const IPropertyTree &child : eachMatch(element, "*"))
            noteLines(child, from);
    }

    const std::string &section;
    size_t texts;
    unsigned line = 1;
    IPropertyTree *latest;
    std::map<unsigned, IPropertyTree *> elements; // by their ids; 0 is the whole
    std::map<unsigned, unsigned> numReaders;
};
} // namespace

ListedSteps readListedSteps(const std::string &section)
{
    return section.empty() ? ListedSteps{} : std::move(SectionReader(section).out);
}
