#include "platform/loader/steplist.h"
#include "platform/core/error.h"
#include "platform/core/pattern.h"
#include "platform/runtime/kinds.h"
#include "platform/tree/xml.h"

#include <algorithm>
#include <span>
#include <sstream>
#include <string_view>

/// Returns the name of a kind of steps. `text` is its number, or the interface that its helper has: "IHVundSortArg" is
/// for "sort". Others are for a kind with another name. Returns nothing if they are for several.
static const char *nameKind(const std::string &text)
{
    if (isdigit(byte(text[0])))
        return getActivityText(VundActivityKind(std::stoul(text)));
#define KIND_HELPER(name, inputs, rows, groups, Interface, ...) #Interface,
    static const std::string_view interfaces[] = {ACTIVITY_KINDS(KIND_HELPER)};
    constexpr size_t prefix = 6, suffix = 3;
    const VundActivityKind kind = findActivityKind(text.substr(prefix, text.size() - prefix - suffix).c_str());
    if (kind != VAKlast && interfaces[kind] == text)
        return getActivityText(kind);
    const auto *found = std::find(std::begin(interfaces), std::end(interfaces), text);
    const bool isOnly = std::count(found, std::end(interfaces), text) == 1;
    return isOnly ? getActivityText(VundActivityKind(found - interfaces)) : "";
}

QueryDescription readListedSteps(const std::string &section)
{
    QueryDescription out;
    if (section.empty())
        return out;
    out.query.take(createPTree("Query"));
    std::map<std::string, IPropertyTree *> elements{{"", out.query.get()}}; // "0" is the latest one without an id
    std::istringstream texts(section);
    texts.ignore(sizeof(StepTable));
    for (std::string id, name, value; std::getline(texts, id, '\0') && !id.empty();) {
        std::getline(texts, name, '\0');
        std::getline(texts, value, '\0');
        if (name[0] == '<') { // an element, with its line and the id of the one that it is in
            IPropertyTree &parent = *elements.at(value.substr(value.find(' ') + 1));
            IPropertyTree *element = parent.addChild(nullptr, createPTreeFromXMLString(name.c_str()));
            elements[id] = element;
            if (id != "0")
                element->setAttribute("@id", id.c_str());
            out.lines[element] = unsigned(std::stoul(value));
            for (const IPropertyTree &part : eachMatch(*element, "//*"))
                out.lines[&part] = out.lines[element];
            continue;
        }
        IPropertyTree &element = *elements.at(id);
        const std::string attribute = "@" + name;
        const char *before = name == "in" || name == "after" ? element.queryAttribute(attribute.c_str()) : nullptr;
        if (before)
            value = before + ("," + value);
        element.setAttribute(attribute.c_str(), name == "kind" ? nameKind(value) : value.c_str());
    }
    return out;
}

void checkHelpersAreUsed(const char *file, std::string source)
{
    // Comments and texts may contain the name of a helper, or brackets. A ' is also in numbers such as 10'000.
    static const TextPattern unread(
        R"re(//.*|(?s:/\*.*?\*/|R"\(.*?\)")|"(?:\\.|[^"\\])*"|\b\d(?:'?\w)*|'(?:\\.|[^'\\])*')re", false);
    // At the beginning of a line that is not within a macro.
    static const TextPattern definition(
        R"re((?:\A|[^\\]\n)[ \t]*(?:struct|class)\s+(\w+)(?:\s+final)?\s*:\s*(?:public\s+)?(\w+))re", false);
    TextSpan found[3]; // the whole, the name, the base
    for (unsigned at = 0; unread.find(source.size(), source.data(), at, found, 1); at = found->start + found->length)
        for (char &c : std::span(source).subspan(found->start, found->length))
            c = c == '\n' ? c : ' ';
    for (unsigned at = 0; definition.find(source.size(), source.data(), at, found, 3); at = found[1].start) {
        const std::string name = source.substr(found[1].start, found[1].length);
        const std::string base = source.substr(found[2].start, found[2].length);
        size_t end = std::min(source.find('{', found[1].start), source.size());
        for (unsigned open = 1; open && ++end < source.size();)
            open += source[end] == '{' ? 1 : source[end] == '}' ? -1 : 0;
        const size_t next = source.find_first_not_of(" \n", end + 1); // no ";": it is the type of a variable
        const bool isHelper = base != "std" && next < source.size() && source[next] == ';' &&
                              !TextPattern(("\\b(struct|class)\\s+" + base + "\\s*\\{").c_str(), false)
                                   .found(source.size(), source.data());
        if (isHelper &&
            !TextPattern(("\\b" + name + "\\b").c_str(), false).found(source.size() - end, source.data() + end))
            throwErrorf(MSGAUD_user, errorBadData, "%s:%zu: %s is never used: write it into STEPS, or remove it", file,
                        1 + std::count(source.begin(), source.begin() + found[1].start, '\n'), name.c_str());
    }
}
