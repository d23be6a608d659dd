/*
 * Changes options while the process is running. For an option of the table, changeSetting finds
 * the entry, reads the argument, applies the value and, unless nothing is to be shown, writes it
 * to the topology under topologyCrit. Affinity, field translation and stepping have handlers of
 * their own. Where queries keep copies of an option, noteOptionChanged has to follow the change.
 */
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

// Tries the argument, then its other name if there is one, and falls back to the default of the
// change.
static int64_t readArgument(const IPropertyTree &request, const SettingChange &change, OptionType type)
{
    OptionValue value;
    const bool isGiven = readPresent(change.argument, type, request, value) ||
                         (change.otherName && readPresent(change.otherName, type, request, value));
    return isGiven ? value.number : change.missing;
}

bool isCopiedByQueries(const char *option)
{
    // The first test compares only the beginning, so it covers each option whose name starts with
    // "@default".
    return !strncmp(option, "@default", strlen("@default")) || !strcmp(option, "@checkingHeap") ||
           !strcmp(option, "@timeActivities") || !strcmp(option, "@fieldTranslationEnabled");
}

void changeSetting(const SettingChange &change, const IPropertyTree &request)
{
    const Option &option = findOption(change.option);
    OptionValue value;
    value.number = readArgument(request, change, option.type);
    // The value that setOption returns replaces the requested one, so the topology shows the
    // former.
    value = setOption(option, value);
    if (isCopiedByQueries(option.name))
        noteOptionChanged();
    if (change.shown == ShownAs::nothing)
        return;
    LockScope block(topologyCrit);
    // A Bool that is not shown as itself is written as a number.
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
    const char *text = call.request.queryAttribute("@val");
    RecordTranslationMode mode = getTranslationMode(text ? text : "", false);
    fieldTranslationEnabled = mode;
    noteOptionChanged();
    LockScope block(topologyCrit);
    topology->setAttribute("@fieldTranslationEnabled", getTranslationModeText(mode));
}

void setStepping(const ControlCall &call)
{
    // Without "@val", stepping is turned on.
    steppingEnabled = readArgument(call.request, {"@val", true}, OptionType::Bool) != 0;
}
