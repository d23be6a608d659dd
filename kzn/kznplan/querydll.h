// Loaded query libraries.
#pragma once
#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/runtime/helperbase.h"

class IConstWorkUnit;
class IDllServer;
class ILoadedDllEntry;

/// A loaded query library. Each library is loaded once in a process. Any thread.
class IQueryDll : public IInterface
{
public:
    /// /< null if the library exports no helper of that name
    virtual HelperFactory getFactory(const char *helperName) const = 0;
    virtual ProcessFactory getProcessFactory() const = 0; ///< null if the library exports none
    virtual ILoadedDllEntry *queryDll() const = 0;        ///< never null
    virtual IConstWorkUnit *queryWorkUnit() const = 0;    ///< null if the library contains none
};

/// Returns the library of that name. Throws if it cannot be loaded. This function and the following ones return new
/// references.
IQueryDll *createQueryDll(const char *name);
/// Opens the libraries one after another. The system opens only one library at a time, so threads that all wait for
/// their turn are slower. While the caller holds the result, createQueryDll does the rest, or throws the reason why a
/// library could not be opened.
IArrayOf<const IQueryDll> openQueryDlls(const StringArray &names);
/// Returns the query that is compiled into a program.
IQueryDll *createExeQueryDll(const char *exeName);
bool isQueryDllInUse(const char *name); ///< by anybody in this process
/// Returns the library that the workunit names.
IQueryDll *createWuQueryDll(IConstWorkUnit *wu);
/// Returns the query that is compiled into the program at `path` (its first argument). Null if the program contains
/// none.
IQueryDll *getEmbeddedQueryDll(const char *path);

/// Returns the version of the contract with helpers for which the workunit was compiled. Throws 1411 if this version is
/// not accepted.
unsigned checkWorkunitVersionConsistency(const IConstWorkUnit *wu);
/// Returns the version of the library's workunit. The library's process object has to have the same version.
unsigned checkWorkunitVersionConsistency(const IQueryDll *dll);

IDllServer &queryQuirnDllServer(); ///< finds libraries in the query directory, or has them copied there
