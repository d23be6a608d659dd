#pragma once

// Functions for all programs that work on the cluster store.

#include "kzn/kzn/process.h"
#include "kzn/kznmain/options.h"
#include "launcher/nodearguments.h"
#include "platform/core/caught.h"
#include "platform/core/error.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/traceflags.h"
#include "platform/store/nodegroup.h"
#include "platform/store/store.h"
#include "platform/store/storeplace.h"
#include "platform/tree/config.h"
#include "platform/tree/optionform.h"
#include "platform/workunit/workunit.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <grp.h>
#include <pwd.h>
#include <set>
#include <string>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

/// Returns null if the store belongs to the user of this process, or does not exist.
inline const passwd *findOtherOwnerOfStore()
{
    StringBuffer place;
    struct stat store;
    return !stat(getStorePlace(place).text(), &store) && store.st_uid != geteuid() ? getpwuid(store.st_uid) : nullptr;
}

/// `mayCreate` means that an option may allow the creation of a new store.
inline void connectToStore(const IPropertyTree &options, bool mayCreate = false)
{
    constexpr unsigned short storePort = 7070;
    constexpr unsigned connectTimeoutMs = 30000;
    const char *servers = options.queryAttribute("@servers");
    if (!servers)
        servers = options.queryAttribute("@pilkServers");
    Owned<IGroup> group(createIGroup(servers ? servers : ".", storePort));
    // If the store is only away, a new one in its place would remove all other queries from the nodes.
    const bool mustExist = !mayCreate || !options.readBool("@createStore");
    if (initClientProcess(group.get(), StoreRoleTool, connectTimeoutMs, mustExist))
        return;
    StringBuffer place, reason;
    if (const passwd *owner = access(getStorePlace(place).text(), W_OK) ? findOtherOwnerOfStore() : nullptr)
        throwErrorf(MSGAUD_user, EACCES, "The cluster store %s belongs to %s. Start this program as %s", place.text(),
                    owner->pw_name, owner->pw_name);
    const bool isMissing = access(place.append("/store.db").text(), F_OK) != 0 && errno == ENOENT;
    throwErrorf(
        MSGAUD_user, DllErrNotFound, "The cluster store cannot be reached (%s)%s%s", getStoreFailure(reason).text(),
        mustExist && isMissing ? ". Start this program in the same folder and with the same configuration as the node"
                               : "",
        mayCreate && mustExist && isMissing ? ". If there is no store yet, create it with --createStore" : "");
}

/// A node that runs as another user could not read files that root writes. So root continues as the owner of the store.
inline void becomeOwnerOfStore()
{
    const passwd *const owner = geteuid() ? nullptr : findOtherOwnerOfStore();
    if (!owner)
        return;
    StringBuffer place;
    fprintf(stderr, "Continuing as %s, the owner of %s\n", owner->pw_name, getStorePlace(place).text());
    if (initgroups(owner->pw_name, owner->pw_gid) || setgid(owner->pw_gid) || setuid(owner->pw_uid))
        throwErrorf(MSGAUD_user, errno, "Cannot continue as %s: %s", owner->pw_name, strerror(errno));
}

/// Returns whether a node has this option, which may be in one of its sections.
inline bool isNodeOption(std::string_view name)
{
    return name == "config" || name.find('.') != name.npos || queryOptionForm().find(name);
}

/// An option that a program has besides those of a node.
struct OwnOption
{
    enum Kind
    {
        Value,
        Values, // can be given several times
        Flag    // needs no value
    };
    const char *name;
    Kind kind = Value;
};

/// Returns what is wrong with an argument, or an empty text.
inline std::string findMistake(std::string_view argument, const std::vector<OwnOption> &own,
                               std::set<std::string> &seen)
{
    if (!argument.starts_with("--"))
        return {};
    const size_t end = argument.find('=');
    const std::string name(argument.substr(2, end - 2)), option = "--" + name;
    const auto known = std::find_if(own.begin(), own.end(), [&](const OwnOption &one) { return name == one.name; });
    if (known != own.end()) {
        if (known->kind != OwnOption::Flag && end == argument.npos)
            return option + " has no value. Options have the form --NAME=VALUE";
        return seen.insert(name).second || known->kind == OwnOption::Values ? "" : option + " is given twice";
    }
    if (isNodeOption(name))
        return {};
    MeantName similar = queryOptionForm().compare(name);
    for (const OwnOption &one : own)
        similar.compare(one.name);
    std::string meant(similar.queryMeant());
    for (const OwnOption &one : own) // these need the right case
        if (equalNoCase(one.name, name.c_str()))
            meant = one.name;
    return "There is no option " + option + (meant.empty() ? "" : "; did you mean --" + meant + "?");
}

/// Ends the program if an option is wrong. Otherwise the program might do something else than it was asked to.
inline void checkOptions(char **argv, const char *usage, const std::vector<OwnOption> &own)
{
    std::set<std::string> seen;
    for (char **argument = argv + 1; *argument; ++argument) {
        if (!strcmp(*argument, "--help") || !strcmp(*argument, "-h")) {
            fputs(usage, stdout);
            exit(0);
        }
        if (const std::string mistake = findMistake(*argument, own, seen); !mistake.empty()) {
            fprintf(stderr, "%s\n%s", mistake.c_str(), usage);
            exit(1);
        }
    }
}

/// Returns all values of an option that can be given several times.
inline std::vector<std::string> readValues(char **argv, const char *name)
{
    const std::string start = std::string("--") + name + "=";
    std::vector<std::string> values;
    for (char **argument = argv + 1; *argument; ++argument)
        if (std::string_view(*argument).starts_with(start))
            values.push_back(*argument + start.size());
    return values;
}

/// Reads the configuration of the node. The node refuses one with mistakes, but a program that only needs the store
/// tells them and goes on.
inline IPropertyTree *loadOptions(char **argv, const std::vector<OwnOption> &own) // new reference
{
    OptionForm form = queryOptionForm();
    for (const OwnOption &one : own)
        form.add(one.name, OptionForm::Value);
    std::vector<std::string> arguments;
    for (; *argv; ++argv)
        arguments.push_back(*argv);
    arguments = readNodeArguments(std::move(arguments));
    const auto load = [&](const OptionForm *known) {
        return loadConfiguration(nullptr, pointersTo(arguments).data(), "quirn", "QUIRN", olderConfiguration, known);
    };
    try {
        return load(&form);
    } catch (IException *e) {
        Owned<IException> mistakes(e);
        IPropertyTree *options = load(nullptr); // throws if the file cannot be read at all
        StringBuffer text;
        fprintf(stderr, "%s\n", e->errorMessage(text).text());
        return options;
    }
}

/// Calls `work` with the options and the other arguments. Returns the program's exit status, which is 1 if `work`
/// throws or returns false. `prepare` is called before, while root still has its own rights.
template <class Work>
int withOptions(
    char **argv, const std::vector<OwnOption> &own, Work work,
    const std::function<void(const IPropertyTree &options)> &prepare = [](const IPropertyTree &) {})
{
    int result = 1;
    traceLevel = 0; // a tool needs no log
    try {
        std::vector<const char *> others;
        for (char **argument = argv + 1; *argument; ++argument)
            if (strncmp(*argument, "--", 2) != 0)
                others.push_back(*argument);
        const Owned<IPropertyTree> options(loadOptions(argv, own));
        topology.link(options.get());
        readStoreOptions();
        readPlaces();
        prepare(*options);
        becomeOwnerOfStore();
        result = work(*options, others) ? 0 : 1;
    } catch (...) { // also exceptions of the standard library, for example for a folder that may not be read
        const Owned<IException> failure(takeCaught());
        fprintf(stderr, "%s\n", messageOf(*failure).c_str());
    }
    clientShutdownWorkUnit();
    closedownClientProcess();
    return result;
}
