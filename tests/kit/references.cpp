/*
 * Writes the Markdown tables for options and control commands from the same tables that the
 * program uses. describeOptions() and describeControlCommands() walk these in table order and
 * append to the caller's buffer, so the order of entries there is the order on the page. Empty
 * fields steer the output: an option without help is listed as having no effect, and a command
 * group without a title as always failing.
 */
#include "tests/kit/references.h"
#include "kzn/kzn/traceoptions.h"
#include "kzn/kzncontrol/command.h"
#include "kzn/kznmain/optiontable.h"
#include "kzn/kznplan/queryoptions.h"

// ---- Options ---------------------------------------------------------------------------------------------------

static const char *describeType(OptionType type)
{
    // Both integer widths are shown as "int", since the difference does not matter to users. A
    // type that is not named here is shown as "text".
    switch (type) {
    case OptionType::Bool:
        return "bool";
    case OptionType::Int:
    case OptionType::Int64:
        return "int";
    case OptionType::Real:
        return "real";
    case OptionType::Size:
        return "size";
    default:
        return "text";
    }
}

// The default is either a text that the table supplies or, with `fromSetting`, the initial value
// of the variable that the option sets. The second kind cannot differ from what the program starts
// with.
static void describeDefault(const Option &option, StringBuffer &out)
{
    if (!option.missing.fromSetting)
        out.append(option.missing.says.get());
    else if (option.type == OptionType::Bool)
        out.append(option.target.initial != 0);
    else
        out.append(option.target.initial);
}

/// Returns the name as users write it: "expert.perftrace" for "expert/@perftrace".
static std::string getShownName(const char *option)
{
    std::string name;
    // A slash becomes a dot and an @ vanishes, so a name without a slash, such as "@perftrace", is
    // shown as "perftrace".
    for (const char *letter = option; *letter; ++letter)
        if (*letter != '@')
            name += *letter == '/' ? '.' : *letter;
    return name;
}

// Writes one row with four cells. They must match the table head in describeTable(): option, type,
// default, meaning.
static void describeOption(const Option &option, StringBuffer &out)
{
    out.append("| `").append(getShownName(option.name).c_str()).append("`");
    if (option.legacy)
        out.append(" (or `").append(getShownName(option.legacy).c_str()).append("`)");
    out.append(" | ").append(describeType(option.type)).append(" | ");
    describeDefault(option, out);
    out.append(" | ").append(option.help).append(" |\n");
}

// Visits the options of all groups, including those without help. A visitor that wants only some
// of them has to choose for itself.
template <class F> static void forEachDescribed(F visit)
{
    for (const OptionGroup &group : optionTable)
        for (const Option &option : group.options)
            visit(option);
}

// The short table at the top of the page. An option gets in by having an example, and appears
// again in the full tables if it has help.
static void describeUsualOptions(StringBuffer &out)
{
    out.append("\n| Option | Example | Meaning |\n|---|---|---|\n");
    forEachDescribed([&](const Option &option) {
        if (option.example)
            out.appendFormat("| `%s` | `%s` | %s |\n", getShownName(option.name).c_str(), option.example, option.help);
    });
}

/// Returns the anchor of a heading, as the usual Markdown viewers name it.
static std::string getAnchor(const char *title)
{
    // Lowers the letters and turns spaces into hyphens: "Trace flags" gives "trace-flags". Other
    // characters stay as they are, so titles should consist of words and spaces.
    std::string anchor;
    for (const char *letter = title; *letter; ++letter)
        anchor += *letter == ' ' ? '-' : char(tolower(*letter));
    return anchor;
}

// The list of links. Groups without a title have no heading to link to, and are left out.
static void describeContents(StringBuffer &out)
{
    out.append("\n## All options\n\n");
    auto add = [&](const char *title) { out.appendFormat("- [%s](#%s)\n", title, getAnchor(title).c_str()); };
    for (const OptionGroup &group : optionTable)
        if (group.section.title)
            add(group.section.title);
    // These titles are not in the option table. The first two must be the same as the headings in
    // describeTraceFlags() and describeOptionsWithoutEffect(), or the links lead nowhere.
    for (const char *title : {"Trace flags", "Options without effect", "Environment variables"})
        add(title);
}

static void describeTable(StringBuffer &out)
{
    for (const OptionGroup &group : optionTable) {
        // A group without a title starts no new table, so its rows continue the table of the group
        // before it.
        if (group.section.title)
            out.appendFormat("\n### %s\n\n%s\n\n| Option | Type | Default | Meaning |\n|---|---|---|---|\n",
                             group.section.title, group.section.text);
        // Help may be empty but not null. Options with empty help are left to
        // describeOptionsWithoutEffect(), so each option is in exactly one of the two places.
        for (const Option &option : group.options)
            if (*option.help)
                describeOption(option, out);
    }
}

static void describeTraceFlags(StringBuffer &out)
{
    // The text speaks of the first four flags, so it depends on the order of quirnTraceOptions.
    out.append("\n### Trace flags\n\n"
               "A trace flag makes the node log more about one subject, for example `traceHttp: true`. The first four "
               "flags set the level of detail for all subjects.\n\n");
    const char *separator = "";
    for (const TraceOption &option : quirnTraceOptions) {
        out.append(separator).append("`").append(option.name).append("`");
        separator = ", ";
    }
    out.append(".\n");
}

static void describeOptionsWithoutEffect(StringBuffer &out)
{
    out.append("\n### Options without effect\n\nThe node accepts these options, but ignores them: ");
    const char *separator = "";
    // The separator changes only after an option was written. Skipped options therefore leave no
    // stray comma.
    forEachDescribed([&](const Option &option) {
        if (*option.help)
            return;
        out.append(separator).append("`").append(getShownName(option.name).c_str()).append("`");
        separator = ", ";
    });
    out.append(".\n");
}

// The order of the calls is the order of the sections. The list of contents comes after the usual
// options and query options, and links only to what follows it.
StringBuffer &describeOptions(StringBuffer &out)
{
    describeUsualOptions(out);
    describeQueryOptions(out);
    describeContents(out);
    out.append("\nThe types are `bool` (`true` or `false`), `int` (a whole number), `real` (a number), `size` (such as "
               "`500M` or `4G`) and `text`.\n");
    describeTable(out);
    describeTraceFlags(out);
    describeOptionsWithoutEffect(out);
    return out;
}

// ---- Control commands ------------------------------------------------------------------------------------------

/// Has three columns: the argument, the option, and whether it needs a reload.
static void describeSetting(const SettingChange &change, StringBuffer &out)
{
    // The command's table names only the option. Its type, and the default of a text, come from
    // the option table.
    const Option &option = findOption(change.option);
    out.appendFormat("`%s` ", change.argument);
    if (option.type == OptionType::Bool)
        out.appendFormat("bool (%s)", change.missing ? "true" : "false");
    else if (option.type == OptionType::Text)
        out.appendFormat("text (%s)", option.missing.says.get());
    else
        out.appendFormat("number (%lld)", (long long)change.missing);
    // If queries copy the option, loaded ones keep the old value until they are reloaded, hence
    // the "yes".
    out.appendFormat(" | `%s` | %s", getShownName(option.name).c_str(), isCopiedByQueries(option.name) ? "yes" : "no");
}

static void describeCommands(const ControlGroup &group, StringBuffer &out)
{
    // The first command decides for the whole group, which picks the table head and the cells of
    // each row. So a group must not be empty, nor mix settings with other commands.
    const bool areSettings = group.commands.front().change.option;
    out.append("\n### ").append(group.title).append("\n\n");
    if (areSettings)
        out.append("Each of these commands sets an [option](options.md) until the node stops. If the last column says "
                   "\"yes\", loaded queries use the new value after `control/reload?@forceRetry=1`.\n\n"
                   "| Command | Argument | Option | Needs a reload |\n|---|---|---|---|\n");
    else
        out.append("| Command | Arguments | Effect |\n|---|---|---|\n");
    for (const ControlCommand &command : group.commands) {
        out.append("| `").append(command.name).append("` | ");
        if (areSettings)
            describeSetting(command.change, out);
        else
            out.append(command.arguments).append(" | ").append(command.help);
        out.append(" |\n");
    }
}

static void describeFailingCommands(const ControlGroup &group, StringBuffer &out)
{
    // The first separator is the start of the sentence itself; later ones are commas.
    const char *separator = "\nThe node accepts these commands, but they always fail: ";
    for (const ControlCommand &command : group.commands) {
        out.append(separator).append("`").append(command.name).append("`");
        separator = ", ";
    }
    out.append(".\n");
}

StringBuffer &describeControlCommands(StringBuffer &out)
{
    for (const ControlGroup &group : controlTable)
        group.title ? describeCommands(group, out) : describeFailingCommands(group, out);
    return out;
}
