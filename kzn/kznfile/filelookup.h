// Finds logical files outside of packages: in the cluster store, in its last known state, or on this machine.
#pragma once

#include "kzn/kznfile/resolvedfile.h"

#include <string>
#include <vector>

enum class AccessMode : unsigned;

struct FileLookup
{
    bool useCache;         // if not set, the file is dynamic, and each lookup asks again
    bool cacheResult;      // also remembers missing files, until the next full reload
    bool isPrivilegedUser; // whether the query may read restricted files
    const KnownVersions *known = nullptr;
};

/// Returns a new reference, or null if there is no such file. Throws if that cannot be found out. `alwaysCreate` is for
/// a file to write, which need not exist. If `resolveLocal` is set, a name without "::" is a path on this machine.
const IResolvedFile *resolveLFNusingPilkOrLocal(const char *fileName, const FileLookup &how, AccessMode accessMode,
                                                bool alwaysCreate, bool resolveLocal);

/// Forgets names that were not found, and files that other processes have replaced or removed. They are looked up
/// again, also for queries that were loaded without them.
void refreshResolvedFiles();
/// Does only the second part of refreshResolvedFiles.
void dropReplacedFiles();

/// Returns the logical names of all files that queries use, and of the members of superfiles.
std::vector<std::string> listResolvedFiles();

/// Makes the next lookup find the file that has the name now. Queries that use the earlier file keep it.
void forgetResolvedFile(const char *fileName);

/// Call it when a file that queries have resolved has changed, and has left its cache. It has all queries checked.
void noteResolvedFileChanged();
/// Has the files looked at again after a while, because a copy on this machine is faulty.
void lookAgainLater();
unsigned countResolvedFileChanges(); ///< compare it with an earlier result to see whether there were more changes
