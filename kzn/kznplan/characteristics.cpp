#include "kzn/kznplan/characteristics.h"

StringBuffer &getText(QuirnSourceCharacteristics characteristics, StringBuffer &out)
{
    if (characteristics == QuirnSourceCharacteristics::none)
        return out.append("none");

    static constexpr struct
    {
        QuirnSourceCharacteristics bit;
        const char *name;
    } names[] = {{QuirnSourceCharacteristics::urgentStart, "urgentStart"},
                 {QuirnSourceCharacteristics::hasRowLatency, "hasRowLatency"},
                 {QuirnSourceCharacteristics::hasDependencies, "hasDependencies"},
                 {QuirnSourceCharacteristics::slowDependencies, "slowDependencies"},
                 {QuirnSourceCharacteristics::actsAtEnd, "actsAtEnd"},
                 {QuirnSourceCharacteristics::isLongWork, "isLongWork"},
                 {QuirnSourceCharacteristics::asksAgents, "asksAgents"}};
    const char *separator = "";
    for (const auto &entry : names) {
        if (hasAny(characteristics, entry.bit)) {
            out.append(separator).append(entry.name);
            separator = "|";
        }
    }
    return *separator ? out : out.append("????");
}
