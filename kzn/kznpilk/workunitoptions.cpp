#include "kzn/kznpilk/workunitoptions.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "platform/core/containers.h"
#include "platform/core/error.h"
#include "platform/observe/log.h"
#include "platform/workunit/workunit.h"

#include <cstring>

/// Only the user who starts the process may choose what is opened as code, not the store.
static bool choosesCode(const char *option)
{
    return equalNoCase(option, "loadWorkunit") || equalNoCase(option, "workunit");
}

void applyWorkunitOptions(const char *wuid, IPropertyTree *config)
{
    constexpr unsigned waitToConnect = 30000;
    static const char prefix[] = "quirn:";
    Owned<IQuirnPilkHelper> pilk(connectToPilk(waitToConnect));
    if (!pilk->connected())
        throwErrorf(MSGAUD_operator, errorPilk, "Failed to connect to pilk for workunit %s", wuid);
    Owned<IConstWorkUnit> workunit(pilk->attachWorkunit(wuid));
    if (!workunit)
        throwErrorf(MSGAUD_operator, errorPilk, "Failed to open workunit %s", wuid);
    StringArray names, values;
    workunit->getOptions(names, values);
    for (unsigned i = 0; i < names.length(); ++i) {
        if (!beginsWithNoCase(names.item(i), prefix))
            continue;
        const char *name = names.item(i) + strlen(prefix);
        if (choosesCode(name)) {
            logOperatorWarning("Workunit %s may not set the option %s", wuid, name);
            continue;
        }
        StringBuffer attribute("@");
        config->setAttribute(attribute.append(name).text(), values.item(i));
    }
}
