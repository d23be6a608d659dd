#include "platform/core/error.h"
#include "platform/core/misspelt.h"
#include "platform/core/pattern.h"
#include "platform/loader/embed.h"
#include "platform/loader/steptable.h"
#include "platform/runtime/kinds.h"
#include "platform/tree/xml.h"

#include <algorithm>
#include <sstream>

/// Returns the name of a kind of steps. `text` is its number, or what the interface of the helper is for: "Sort" in
/// IHVundSortArg. Returns nothing if this is for several kinds.
static const char *nameKind(const std::string &text)
{
    static const std::map<std::string, VundActivityKind> others{
        {"Action", VAKsimpleaction}, {"Remote", VAKremotegraph}, {"HashJoin", VAKlast}};
    VundActivityKind kind = findActivityKind(text.c_str());
    if (const auto found = others.find(text); found != others.end())
        kind = found->second;
    else if (isdigit(byte(text[0])))
        kind = VundActivityKind(std::stoul(text));
    return kind == VAKlast ? "" : getActivityText(kind);
}

static IPropertyTree *readElement(const std::string &xml, const std::string &line)
try {
    return createPTreeFromXMLString(xml.c_str());
} catch (IException *e) {
    Owned<IException> failure(e);
    StringBuffer reason;
    throwErrorf(MSGAUD_user, errorBadData, "The element in line %s: %s", line.c_str(), e->errorMessage(reason).text());
}

QueryDescription readListedSteps(const std::string &section)
try {
    QueryDescription out;
    if (section.empty())
        return out;
    out.query.take(createPTree("Query"));
    std::map<std::string, IPropertyTree *> elements{{"Query", out.query.get()}}; // "0" is the latest one without an id
    std::istringstream texts(section);
    texts.ignore(sizeof(StepTable));
    for (std::string line, id, name, value; std::getline(texts, line, '\0') && !line.empty();) {
        for (std::string *text : {&id, &name, &value})
            std::getline(texts, *text, '\0');
        if (line != "0") { // XML in the element with the id `name`
            IPropertyTree *element = elements.at(name)->addChild(nullptr, readElement(value, line));
            elements[id] = element;
            out.lines[element] = unsigned(std::stoul(line));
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
} catch (const std::logic_error &) { // a number or an element that is none
    throwError(MSGAUD_user, errorBadData, "The list of the query's steps is damaged");
}

/// Returns nothing if `source` does not have the expression, because a header may have code for other queries, too.
static std::string makeWarning(const char *file, const std::string &source, const std::string &expression,
                               const std::string &text)
{
    TextSpan place;
    if (!TextPattern(expression.c_str(), false).find(source.size(), source.data(), 0, &place, 1))
        return "";
    const auto line = 1 + std::count(source.begin(), source.begin() + place.start, '\n');
    return std::string(file) + ":" + std::to_string(line) + ": warning: " + text + "\n";
}

std::string findUnusedHelpers(const char *file, const std::string &source, const std::string &code,
                              const std::string &symbols)
{
    static const TextPattern definition(
        R"re((?m:^)[ \t]*(?:template\b.*)?(?:struct|class)\s+(\w+)(?:\s+final)?\s*:[^:])re", false);
    std::string warnings;
    TextSpan found[2]; // the whole, and the name
    for (unsigned at = 0; definition.find(code.size(), code.data(), at, found, 2);) {
        at = found[0].start + found[0].length;
        const std::string name = code.substr(found[1].start, found[1].length);
        const bool isHelper = code.find("override", at) < std::min(code.find("struct ", at), code.find("class ", at));
        const bool isUsed = symbols.find(std::to_string(name.size()) + name) != symbols.npos;
        if (isHelper && !isUsed)
            warnings += makeWarning(file, source, "\\b(?:struct|class)\\s+" + name + "\\b",
                                    "no step uses " + name + ". Write it into STEPS, or remove it");
    }
    return warnings;
}

std::string findMisspeltFunctions(const char *file, const std::string &source, const std::string &code,
                                  const std::string &symbols)
{
    static const TextPattern definition(R"re(\b(\w+)\s*\([^;{}]*\)\s*(?:const\s*)?\{)re", false);
    static const TextPattern ofHelper(R"re(Arg(\d+))re", false); // the length of the name that follows
    std::string warnings;
    TextSpan found[2], length[2];
    for (unsigned at = 0; definition.find(code.size(), code.data(), at, found, 2);) {
        at = found[0].start + found[0].length;
        const std::string name = code.substr(found[1].start, found[1].length);
        const bool isCalled = code.find(name) != code.rfind(name);
        const bool overrides = symbols.find(std::to_string(name.size()) + name) != symbols.npos;
        if (isCalled || overrides)
            continue;
        MeantName similar(name);
        std::string_view meant;
        for (unsigned next = 0; !similar.exists() && ofHelper.find(symbols.size(), symbols.data(), next, length, 2);) {
            next = length[0].start + length[0].length;
            const auto size = std::stoul(symbols.substr(length[1].start, length[1].length));
            const std::string_view known = std::string_view(symbols).substr(next, size);
            similar.compare(known);
            meant = similar.exists() ? known : similar.queryMeant(); // letter case may still differ
        }
        if (!meant.empty() && meant != name)
            warnings += makeWarning(file, source, "\\b" + name + "\\s*\\(",
                                    "nothing calls " + name + "; did you mean " + std::string(meant) + "?");
    }
    return warnings;
}
