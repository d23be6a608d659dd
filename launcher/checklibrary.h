#pragma once

// Checks whether a finished query library keeps the contract with the engine: the version of the helper interface, a
// helper of the right kind for every activity, rows of one format along each edge, and whether a node could load it.
// Throws if something is wrong.

#include "kzn/kznplan/querydll.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznplan/queryoptions.h"
#include "kzn/kznquery/codecheck.h"
#include "kzn/kznquery/graphcheck.h"
#include "kzn/kznstate/package.h"
#include "platform/core/error.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/filenames.h"
#include "platform/loader/steplines.h"
#include "platform/runtime/activities.h"
#include "platform/workunit/workunit.h"

#include <filesystem>
#include <string>
#include <vector>

/// Loads the library as a node does, but without its files, which each run would look for.
inline Owned<IQueryFactory> loadAlone(const IQueryDll &dll)
{
    constexpr bool isDynamic = true, retryFailed = false;
    Owned<IQueryFactory> query(
        createServerQueryFactory("", linked(&dll), queryRootQuirnPackage(), nullptr, isDynamic, retryFailed));
    if (query->loadFailed())
        throwError(MSGAUD_user, errorInternal, query->queryErrorMessage());
    return query;
}

/// Throws what has to be mended, and returns notes about what may be a mistake.
inline std::vector<std::string> checkQuery(const IQueryDll &dll)
{
    const IConstWorkUnit *workunit = dll.queryWorkUnit();
    if (!workunit)
        throwError(MSGAUD_user, errorInternal, "This library has no query");
    std::string option;
    if (const std::string mistake = findWrongOption(*workunit, option); !mistake.empty())
        throwErrorf(MSGAUD_user, errorInternal, "%s%s", mistake.c_str(),
                    findLineOfOption(dll.queryDll()->queryPath(), option.c_str()).c_str());
    const Owned<IQueryFactory> query = loadAlone(dll);
    std::vector<std::string> notes = findIdleParts(*query);
    const std::vector<std::string> ofCode = checkCode(*query);
    notes.insert(notes.end(), ofCode.begin(), ofCode.end());
    return notes;
}

/// Prints the notes, and returns the library, which is only loaded once as long as somebody has it.
inline Owned<IQueryDll> checkLibrary(const char *path)
{
    try {
        const std::string fullPath = std::filesystem::absolute(path);
        allowDllPath(fullPath.c_str());
        Owned<IQueryDll> library(createQueryDll(fullPath.c_str()));
        for (const std::string &note : checkQuery(*library))
            fprintf(stderr, "Note: %s: %s\n", path, note.c_str());
        return library;
    } catch (IException *e) {
        Owned<IException> failure(e);
        throwErrorf(MSGAUD_user, e->errorCode(), "%s: %s", path, messageOf(*e).c_str());
    }
}
