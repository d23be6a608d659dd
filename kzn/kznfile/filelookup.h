// Logical files outside of packages: in the cluster store, as last known from it, or on this machine.
#pragma once

#include "kzn/kznfile/resolvedfile.h"

enum class AccessMode : unsigned;

struct FileLookup
{
    bool useCache;         // else the file is dynamic: every lookup asks anew
    bool cacheResult;      // also that there is none, until the next full reload
    bool isPrivilegedUser; // may read restricted files
};

/// New, or null. `alwaysCreate`: a file to write, which need not exist. `resolveLocal`: a name without "::" is a path
/// of this machine.
const IResolvedFile *resolveLFNusingPilkOrLocal(const char *fileName, const FileLookup &how, AccessMode accessMode,
                                                bool alwaysCreate, bool resolveLocal);

/// Names that were not found are looked for again, also by the queries that did without them, and so are files that
/// other processes have replaced or removed.
void refreshResolvedFiles();
/// The latter alone; true when there were any.
bool dropReplacedFiles();

/// The next lookup finds what has the name now. Queries that have the file keep it as they found it.
void forgetResolvedFile(const char *fileName);

/// A file that queries have resolved is another one now: it has left its cache. Has all queries looked through.
void noteResolvedFileChanged();
unsigned countResolvedFileChanges(); ///< whoever remembers the number sees whether there were more
