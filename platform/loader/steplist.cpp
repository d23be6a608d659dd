#include "platform/core/error.h"
#include "platform/loader/embed.h"
#include "platform/loader/steptable.h"
#include "platform/runtime/kinds.h"
#include "platform/tree/xml.h"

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
