/*
 * Finds the mode for a name, ignoring case; an unknown name gives a warning and the automatic mode
 * instead of an error.
 */
#include "kzn/kzn/sinkmode.h"
#include "platform/core/text.h"
#include "platform/observe/log.h"

SinkMode getSinkMode(const char *text)
{
    // A mode that has no entry here cannot be chosen by name, because its text ends at the warning
    // below.
    static constexpr struct
    {
        const char *name;
        SinkMode mode;
    } modes[] = {{"parallelpersistent", SinkMode::ParallelPersistent},
                 {"sequential", SinkMode::Sequential},
                 {"parallel", SinkMode::Parallel},
                 {"automatic-parallel", SinkMode::AutomaticParallel},
                 {"automatic-persistent", SinkMode::AutomaticPersistent},
                 {"automatic", SinkMode::Automatic}};
    for (const auto &entry : modes) {
        if (equalNoCase(text, entry.name))
            return entry.mode;
    }
    logUserWarning("Unsupported sinkmode %s - assuming automatic", text);
    return SinkMode::Automatic;
}
