#include "kzn/kzn/settings.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzncontrol/command.h"
#include "kzn/kzncontrol/handlers.h"
#include "kzn/kznmain/optiontable.h"
#include "kzn/kznplan/optionchanges.h"
#include "kzn/kznprotocol/listener.h"
#include "platform/core/error.h"
#include "platform/tree/tree.h"

const Option &findOption(const char *name)
{
    for (const OptionGroup &group : optionTable)
        for (const Option &option : group.options)
            if (strcmp(option.name, name) == 0)
                return option;
    throwUnexpected(name, "findOption");
}

static void refuseElement(const IPropertyTree &request, const char *argument)
{
    if (const char *name = argument + 1; request.queryChildNamed(name))
        throwErrorf(errorArgumentMissing, "%s is an attribute, not an element: in a URL, write %s=", name, argument);
}

static int64_t readArgument(const IPropertyTree &request, const SettingChange &change, OptionType type)
{
    refuseElement(request, change.argument);
    OptionValue value;
    return readPresent(change.argument, type, request, value) ? value.number : change.missing;
}

bool isCopiedByQueries(const char *option)
{
    return !strncmp(option, "@default", strlen("@default")) || !strcmp(option, "@checkingHeap") ||
           !strcmp(option, "@timeActivities") || !strcmp(option, "@fieldTranslationEnabled");
}

void changeSetting(const SettingChange &change, const IPropertyTree &request)
{
    const Option &option = findOption(change.option);
    OptionValue value;
    value.number = readArgument(request, change, option.type);
    value = setOption(option, value);
    if (isCopiedByQueries(option.name))
        noteOptionChanged();
    if (change.shown == ShownAs::nothing)
        return;
    LockScope block(topologyCrit);
    if (option.type == OptionType::Bool && change.shown == ShownAs::itself)
        topology->writeBool(option.name, value.number != 0);
    else
        topology->writeInt64(option.name, value.number);
}

void setAffinity(const ControlCall &call)
{
    int64_t cores = readArgument(call.request, {"@val"}, OptionType::Int64);
    updateAffinity(uint64_t(cores));
    LockScope block(topologyCrit);
    topology->writeInt64("@affinity", cores);
}

void setFieldTranslation(const ControlCall &call)
{
    refuseElement(call.request, "@val");
    const char *text = call.request.queryAttribute("@val");
    RecordTranslationMode mode = getTranslationMode(text ? text : "", false);
    fieldTranslationEnabled = mode;
    noteOptionChanged();
    LockScope block(topologyCrit);
    topology->setAttribute("@fieldTranslationEnabled", getTranslationModeText(mode));
}

void setMemTraceSizeLimit(const ControlCall &call)
{
    const bool isOlderForm = call.request.queryAttribute("@value") && !call.request.queryAttribute("@val");
    changeSetting({isOlderForm ? "@value" : "@val", 0, "@memTraceSizeLimit"}, call.request);
}

void setStepping(const ControlCall &call)
{
    steppingEnabled = readArgument(call.request, {"@val", true}, OptionType::Bool) != 0;
}
