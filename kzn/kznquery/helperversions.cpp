// Checks whether a query was compiled for this engine's contract with helpers.
#include "kzn/kzn/errors.h"
#include "kzn/kznplan/querydll.h"
#include "platform/core/error.h"
#include "platform/loader/dllserver.h"
#include "platform/workunit/workunit.h"

#include <cstdlib>
#include <cstring>

namespace {

// Both ends are accepted: 650 and 655 pass, 649 and 656 do not.
constexpr unsigned oldestVersion = 650, latestVersion = 655;

/// Version 652 of the contract was only settled with release 7.12.19 of the compiler. Texts in brackets are the
/// versions of other tools.
bool isUnsettledBuild(const char *build)
{
    constexpr const char *release = "7.12.";
    constexpr int lastUnsettled = 18;
    const char *found = strstr(build, release);
    const char *bracket = strchr(build, '[');
    // atoi reads up to the first character that is no digit. So 7.12.18-1 gives 18 and is
    // unsettled, and 7.12.19 gives 19 and is not. In 9.0.0[7.12.3] the match comes after the
    // bracket, and does not count.
    return found && (!bracket || found < bracket) && atoi(found + strlen(release)) <= lastUnsettled;
}

} // namespace

// Returns the version if this engine can run the workunit, and throws otherwise. Zero is tested
// first, to tell a workunit that was never compiled from one with an unsuitable version.
unsigned checkWorkunitVersionConsistency(const IConstWorkUnit *wu)
{
    REQUIRE(wu);
    unsigned version = wu->getCodeVersion();
    if (version == 0)
        throwError(errorVersion, "Attempting to execute a workunit that hasn't been compiled");
    if (version < oldestVersion || version > latestVersion)
        throwErrorf(errorVersion,
                    "Workunit was compiled for oxthelper interface version %u, this quirn requires version %u..%u",
                    version, oldestVersion, latestVersion);
    if (version == 652 && isUnsettledBuild(wu->queryBuildVersion()))
        throwErrorf(errorVersion, "Workunit was compiled by oxtcc version %s which is not compatible with this runtime",
                    wu->queryBuildVersion());
    return version;
}

// Compares two statements of the version: the one in the workunit, and the one compiled into the
// process.
unsigned checkWorkunitVersionConsistency(const IQueryDll *dll)
{
    if (!dll->queryWorkUnit())
        throwErrorf(errorVersion, "Query library %s has no workunit", dll->queryDll()->queryName());
    unsigned version = checkWorkunitVersionConsistency(dll->queryWorkUnit());
    ProcessFactory createProcess = dll->getProcessFactory();
    if (!createProcess)
        throwError(errorVersion, "Workunit did not export createProcess function: add QUIRN_PROCESS(\"graph1\")");
    // The library's code is first called here, after the version in its workunit has been
    // accepted.
    Owned<IOxtProcess> process(createProcess());
    unsigned compiled = process->getHelperVersion();
    if (compiled != version)
        throwErrorf(errorVersion,
                    "Inconsistent interface versions.  Workunit was created using oxtcc for version %u, but the c++ "
                    "compiler used version %u",
                    version, compiled);
    return version;
}
