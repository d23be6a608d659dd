// Declares control commands. A row of the table has everything about one command. The dispatch and the reference are
// made from the table.
#pragma once

#include "platform/core/text.h"

#include <cstdint>
#include <cstring>
#include <vector>

class IPropertyTree;
class IQuirnContextLogger;
struct Option;

struct ControlCall
{
    const IPropertyTree &request;
    StringBuffer &reply; // the answer is appended as XML
    const IQuirnContextLogger &logctx;
};
using ControlHandler = void (*)(const ControlCall &call);

/// The form in which a changed setting appears in the configuration.
enum class ShownAs
{
    itself,
    number, // a bool as 0 or 1
    nothing
};

/// Sets an option of the configuration to the value of an argument, and does everything that the option's own row asks
/// for.
struct SettingChange
{
    const char *argument = nullptr;
    int64_t missing = 0; // value if the argument is left out
    const char *option = nullptr;
    ShownAs shown = ShownAs::itself;
    const char *otherName = nullptr; // another name of the argument
};
void changeSetting(const SettingChange &change, const IPropertyTree &request);
const Option &findOption(const char *name); // the option of a SettingChange
/// Returns whether queries copy the option into their QueryOptions when they are loaded.
bool isCopiedByQueries(const char *option);

struct ControlCommand
{
    ControlCommand(const char *name, const char *arguments, ControlHandler handler, const char *help,
                   const char *changesWith = nullptr)
        : name(name), arguments(arguments), handler(handler), help(help), changesWith(changesWith)
    {
    }
    ControlCommand(const char *name, SettingChange change, ControlHandler handler = nullptr)
        : name(name), handler(handler), change(change)
    {
    }

    /// Returns whether the arguments are elements, which the command checks itself.
    bool takesElements() const { return *arguments && !strchr(arguments, '@'); }

    const char *name;                  // without "control:"; case does not matter
    const char *arguments = "";        // has the name of each argument in backquotes; all others are refused
    ControlHandler handler = nullptr;  // null: `changeSetting` handles the command
    SettingChange change;              // has no option if the command does not set one
    const char *help = "";             // empty for settings
    const char *changesWith = nullptr; // null: the command always changes something; "": it never does; otherwise it
                                       // only does with this argument
};

struct ControlGroup
{
    const char *title; // null: these commands always fail
    std::vector<ControlCommand> commands;
};
extern const std::vector<ControlGroup> controlTable;

/// Throws 1442, for a command that lacks a required part.
[[noreturn]] void badFormat();
