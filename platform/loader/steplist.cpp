#include "platform/loader/steplist.h"
#include "platform/core/error.h"
#include "platform/core/pattern.h"
#include "platform/runtime/kinds.h"
#include "platform/tree/xml.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

namespace {
/// Returns the kind that the interface of a helper is for: "IHVundSortArg" is for "sort". Others are for a kind with
/// another name. If they are for several, returns VAKnone.
VundActivityKind findKindFor(const std::string &interface)
{
#define KIND_HELPER(name, inputs, rows, groups, Interface, ...) #Interface,
    static const std::string_view interfaces[] = {ACTIVITY_KINDS(KIND_HELPER)};
    constexpr size_t prefix = 6, suffix = 3;
    const VundActivityKind kind =
        findActivityKind(interface.substr(prefix, interface.size() - prefix - suffix).c_str());
    if (kind != VAKlast && interfaces[kind] == interface)
        return kind;
    const auto *found = std::find(std::begin(interfaces), std::end(interfaces), interface);
    const bool isOnly = std::count(found, std::end(interfaces), interface) == 1;
    return isOnly ? VundActivityKind(found - interfaces) : VAKnone;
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
            addItem(element, "@in", entry.other, entry.number ? std::to_string(entry.number) : "");
            break;
        case StepEntry::after:
            addItem(element, "@after", entry.other, name);
            break;
        case StepEntry::xml:
            noteLines(*out.query->addChild(nullptr, createPTreeFromXMLString(name.c_str())), entry.line);
            break;
        }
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
};
} // namespace

ListedSteps readListedSteps(const std::string &section)
{
    return section.empty() ? ListedSteps{} : std::move(SectionReader(section).out);
}

static void blankOut(std::string &source, const TextPattern &unread)
{
    TextSpan found;
    for (unsigned at = 0; unread.find(source.size(), source.data(), at, &found, 1); at = found.start + found.length)
        for (char &c : std::span(source).subspan(found.start, found.length))
            c = c == '\n' ? c : ' ';
}

void checkHelpersAreUsed(const char *file, std::string source)
{
    // Comments and texts may contain the name of a helper, or brackets. A ' is also in numbers such as 10'000.
    static const TextPattern texts(
        R"re(//.*|(?s:/\*.*?\*/|R"\(.*?\)")|"(?:\\.|[^"\\])*"|\b\d(?:'?\w)*|'(?:\\.|[^'\\])*')re", false);
    static const TextPattern directives(R"re((?m:^)[ \t]*#(?:.*\\\n)*.*)re", false);
    static const TextPattern definition(R"re(\b(enum\s+)?(?:struct|class)\s+(\w+)(?:\s+final)?\s*:[^:])re", false);
    blankOut(source, texts);
    std::string code = source; // a macro can use a helper, but what it defines has another name
    blankOut(code, directives);
    TextSpan found[3]; // the whole, "enum", the name
    for (unsigned at = 0; definition.find(code.size(), code.data(), at, found, 3); at = found[2].start) {
        const std::string name = code.substr(found[2].start, found[2].length);
        size_t end = std::min(code.find('{', found[2].start), code.size());
        for (unsigned open = 1; open && ++end < code.size();)
            open += code[end] == '{' ? 1 : code[end] == '}' ? -1 : 0;
        const size_t next = code.find_first_not_of(" \n", end + 1); // no ";": it is the type of a variable
        if (found[1].start == NotFound && next < code.size() && code[next] == ';' &&
            !TextPattern(("\\b" + name + "\\b").c_str(), false).found(source.size() - end, source.data() + end))
            throwErrorf(MSGAUD_user, errorBadData, "%s:%zu: %s is never used: write it into STEPS, or remove it", file,
                        1 + std::count(code.begin(), code.begin() + found[2].start, '\n'), name.c_str());
    }
}
