#include "platform/loader/steplines.h"
#include "platform/core/caught.h"
#include "platform/loader/elffile.h"
#include "platform/loader/embed.h"
#include "platform/loader/steptable.h"

#include <algorithm>
#include <cstring>

template <class IsMeant> static std::string findLine(const char *library, IsMeant isMeant)
try {
    const QueryDescription listed = readListedSteps(readObjectSection(library, QUIRN_STEP_SECTION));
    const auto found = std::find_if(listed.lines.begin(), listed.lines.end(),
                                    [&](const auto &element) { return isMeant(*element.first); });
    return found == listed.lines.end() ? "" : " (line " + std::to_string(found->second) + ")";
} catch (...) { // the message that wants the line matters more
    dropCaught();
    return "";
}

std::string findLineOfStep(const char *library, unsigned id)
{
    return findLine(library, [id](const IPropertyTree &element) { return element.readInt("@id") == int(id); });
}

std::string findLineOfOption(const char *library, const char *name)
{
    return findLine(library, [name](const IPropertyTree &element) {
        return !strcmp(element.queryName(), "Option") && !strcmp(element.queryAttribute("@name"), name);
    });
}
