// Loaded query libraries.
#pragma once
#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/runtime/helperbase.h"

class IConstWorkUnit;
class IDllServer;
class ILoadedDllEntry;

/// Each library is loaded once for a process. Any thread.
class IQueryDll : public IInterface
{
public:
    virtual HelperFactory getFactory(const char *helperName) const = 0; ///< null when it exports none of that name
    virtual ProcessFactory getProcessFactory() const = 0;               ///< null when it exports none
    virtual ILoadedDllEntry *queryDll() const = 0;                      ///< never null
    virtual IConstWorkUnit *queryWorkUnit() const = 0;                  ///< null when none is embedded
};

/// The library of that name; throws when it cannot be loaded. New references, as all that follow.
IQueryDll *createQueryDll(const char *name);
/// Opens them one after the other. The system opens one library at a time, so threads that all wait for their turn are
/// slower. As long as they are held, createQueryDll does the rest, or throws why one could not be opened.
IArrayOf<const IQueryDll> openQueryDlls(const StringArray &names);
/// The query compiled into a program.
IQueryDll *createExeQueryDll(const char *exeName);
bool isQueryDllInUse(const char *name); ///< by anybody in this process
/// The library that the workunit names.
IQueryDll *createWuQueryDll(IConstWorkUnit *wu);
/// The query compiled into the program at `path` (its first argument), or null when it carries none.
IQueryDll *getEmbeddedQueryDll(const char *path);

/// The version of the contract with helpers for which it was compiled; 1411 when it is not accepted.
unsigned checkWorkunitVersionConsistency(const IConstWorkUnit *wu);
/// The same of its workunit, which its process object must agree with.
unsigned checkWorkunitVersionConsistency(const IQueryDll *dll);

IDllServer &queryQuirnDllServer(); ///< finds libraries in the query directory, or has them fetched there
