#pragma once

// Functions for all programs that work on the cluster store.

#include "kzn/kznmain/options.h"
#include "platform/core/caught.h"
#include "platform/core/error.h"
#include "platform/loader/dllserver.h"
#include "platform/observe/traceflags.h"
#include "platform/store/nodegroup.h"
#include "platform/store/store.h"
#include "platform/store/storeplace.h"
#include "platform/tree/config.h"
#include "platform/workunit/workunit.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <string>
#include <unistd.h>
#include <vector>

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
    if (initClientProcess(group.get(), StoreRoleTool, 0, nullptr, nullptr, connectTimeoutMs, mustExist))
        return;
    StringBuffer place, reason;
    const bool isMissing = access(getStorePlace(place).append("/store.db").text(), F_OK) != 0 && errno == ENOENT;
    throwErrorf(
        MSGAUD_user, DllErrNotFound, "The cluster store cannot be reached (%s)%s%s", getStoreFailure(reason).text(),
        mustExist && isMissing ? ". Start this program in the same folder and with the same configuration as the node"
                               : "",
        mayCreate && mustExist && isMissing ? ". If there is no store yet, create it with --createStore" : "");
}

/// Returns the name of an option that belongs neither to the program (`own`) nor to the node, with the one that was
/// probably meant. Empty: the option is known.
inline std::string describeUnknownOption(std::string_view argument, std::initializer_list<std::string_view> own = {})
{
    if (!argument.starts_with("--"))
        return {};
    const std::string name(argument.substr(2, argument.find('=') - 2));
    if (name == "config" || name.find('.') != name.npos || std::find(own.begin(), own.end(), name) != own.end())
        return {};
    Owned<IPropertyTree> option(createPTree("quirn"));
    option->setAttribute(("@" + name).c_str(), "");
    const std::vector<std::string> unknown = findUnknownOptions(*option);
    return unknown.empty() ? "" : unknown.front();
}

/// Ends the program if an option is unknown. If the name is mistyped, the program would do something else than it was
/// asked to.
inline void checkOptions(char **argv, const char *usage, std::initializer_list<std::string_view> own)
{
    for (char **argument = argv + 1; *argument; ++argument) {
        if (!strcmp(*argument, "--help") || !strcmp(*argument, "-h")) {
            fputs(usage, stdout);
            exit(0);
        }
        if (const std::string unknown = describeUnknownOption(*argument, own); !unknown.empty()) {
            fprintf(stderr, "There is no option --%s\n%s", unknown.c_str(), usage);
            exit(1);
        }
    }
}

/// Calls `work` with the options and the other arguments. Returns the program's exit status, which is 1 if `work`
/// throws or returns false.
template <class Work> int withOptions(char **argv, Work work)
{
    int result = 1;
    traceLevel = 0; // a tool needs no log
    try {
        std::vector<const char *> others;
        for (char **argument = argv + 1; *argument; ++argument)
            if (strncmp(*argument, "--", 2) != 0)
                others.push_back(*argument);
        Owned<IPropertyTree> options(loadConfiguration("version: \"1.0\"\nquirn:\n", argv, "quirn", "QUIRN", nullptr));
        settleForms(*options);
        result = work(*options, others) ? 0 : 1;
    } catch (...) { // also exceptions of the standard library, for example for a folder that may not be read
        const Owned<IException> failure(takeCaught());
        StringBuffer message;
        fprintf(stderr, "%s\n", failure->errorMessage(message).text());
    }
    clientShutdownWorkUnit();
    closedownClientProcess();
    return result;
}
