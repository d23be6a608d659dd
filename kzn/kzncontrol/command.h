// How control commands are declared. A row of the table says all there is to know of one; the dispatch and the
// reference are made from it.
#pragma once

#include "platform/core/text.h"

#include <cstdint>
#include <vector>

class IPropertyTree;
class IQuirnContextLogger;

struct ControlCall
{
    const IPropertyTree &request;
    StringBuffer &reply; // XML is appended
    const IQuirnContextLogger &logctx;
};
using ControlHandler = void (*)(const ControlCall &call);

/// How a changed setting shows in the configuration.
enum class ShownAs
{
    itself,
    number, // a bool as 0 or 1
    nothing
};

/// The value of an argument for an option of the configuration, with all that the option's own row does.
struct SettingChange
{
    const char *argument = nullptr;
    int64_t missing = 0; // what it is worth when it is left out
    const char *option = nullptr;
    ShownAs shown = ShownAs::itself;
};
void changeSetting(const SettingChange &change, const IPropertyTree &request);
void describeSetting(const SettingChange &change, StringBuffer &out); // argument | option | needs a reload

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

    const char *name; // without "control:"; in any case
    const char *arguments = "";
    ControlHandler handler = nullptr;  // null: `changeSetting` does it
    SettingChange change;              // has no option if the command does not set one
    const char *help = "";             // empty for settings
    const char *changesWith = nullptr; // the argument without which it only tells something; "": it always does
};

struct ControlGroup
{
    const char *title; // null: these commands always fail
    std::vector<ControlCommand> commands;
};
extern const std::vector<ControlGroup> controlTable;

/// 1442, for what a command cannot do without.
[[noreturn]] void badFormat();
