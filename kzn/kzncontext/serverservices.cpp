// What else generated code asks the server for, besides values and files: who runs the query and where, the workflow,
// and where failures go.

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/serverrun.h"
#include "platform/environment/environment.h"
#include "platform/loader/dllserver.h"
#include "platform/runtime/conversions.h"
#include "platform/tree/config.h"
#include "platform/udp/topology.h"
#include "platform/workunit/workunit.h"

// ---- The run and its query -----------------------------------------------------------------------------------------

char *CQuirnServerContext::getWuid() { return rtlCopyText(workUnit ? workUnit->queryId() : ""); }
char *CQuirnServerContext::getJobOwner() { return rtlCopyText(workUnit ? workUnit->queryUser() : ""); }
char *CQuirnServerContext::getJobName()
{
    return rtlCopyText(workUnit ? workUnit->queryJobName() : factory->queryQueryName());
}
char *CQuirnServerContext::getEnv(const char *name, const char *defaultValue)
{
    return factory->getEnv(name, defaultValue);
}

StringBuffer &CQuirnServerContext::getQueryId(StringBuffer &result, bool isShared) const
{
    if (isShared)
        result.append('Q');
    if (workUnit)
        return result.append(workUnit->queryId());
    return isShared ? result.append(factory->queryHash()) : logctx.getLogPrefix(result);
}

void CQuirnServerContext::getManifestFiles(const char *type, StringArray &files) const
{
    const std::string directory = getTempDirectory();
    StringBuffer id;
    factory->queryDll()->getManifestFiles(type, getQueryId(id, true).text(), directory.c_str(), files);
    for (const IQueryFactory *library : loadedLibraries) {
        StringBuffer libraryId("Q");
        libraryId.append(library->queryHash());
        library->queryDll()->getManifestFiles(type, libraryId.text(), directory.c_str(), files);
    }
}

void CQuirnServerContext::onTermination(QueryTermCallback callback, const char *id, bool isShared) const
{
    Owned<TerminationCallbackInfo> info(new TerminationCallbackInfo(callback, id));
    if (isShared) {
        factory->onTermination(info.detach());
    } else {
        LockScope block(callbacksCrit);
        callbacks.append(info.detach());
    }
}

// ---- Clusters ------------------------------------------------------------------------------------------------------

char *CQuirnServerContext::getClusterName()
{
    StringBuffer name;
    if (workUnit)
        workUnit->getClusterName(name);
    else
        name.append(querySetName);
    return rtlCopyText(name.text());
}

void CQuirnServerContext::selectCluster(const char *newCluster)
{
    if (!workUnit)
        return;
    StringBuffer current, kind;
    workUnit->getClusterName(current);
    workUnit->getOption("targetClusterType", kind);
    if (getClusterType(kind.text()) == QuirnCluster && strcmp(current.text(), newCluster) != 0)
        throwError(errorNone, "Error - cannot switch cluster if not targetting vund jobs");
    clusterNames.push_back(current.text());
    clusterWidth = -1;
    Owned<IWorkUnit> wu(workUnit->lock());
    wu->setClusterName(newCluster);
}

void CQuirnServerContext::restoreCluster()
{
    if (clusterNames.empty())
        return;
    if (Owned<IWorkUnit> wu(updateWorkUnit()); wu)
        wu->setClusterName(clusterNames.back().get());
    clusterNames.pop_back();
    clusterWidth = -1;
}

static IClusterInfo *findCluster(const StringAttr &name, const char *failure)
{
    IClusterInfo *cluster = getTargetClusterInfo(name.get());
    if (!cluster)
        throwErrorf(errorNone, "%s '%s'", failure, name.get());
    return cluster;
}

char *CQuirnServerContext::getGroupName()
{
    if (!workUnit || clusterNames.empty())
        return rtlCopyText("");
    Owned<IClusterInfo> cluster(findCluster(clusterNames.back(), "Unknown cluster"));
    const StringArray &processes = cluster->queryBatchProcesses();
    if (!processes.length())
        return rtlCopyText(cluster->queryEngineProcess());

    StringArray names, groups;
    getEnvironmentVundClusterNames(names, groups);
    const char *found = "";
    for (unsigned process = 0; process < processes.length(); ++process)
        for (unsigned i = 0; i < names.length(); ++i) {
            if (!equalNoCase(names.item(i), processes.item(process)))
                continue;
            if (*found && !equalNoCase(found, groups.item(i)))
                throwErrorf(errorNone, "getGroupName(): ambiguous groups %s, %s", found, groups.item(i));
            if (!*found)
                found = groups.item(i);
            break;
        }
    return rtlCopyText(found);
}

char *CQuirnServerContext::getPlatform()
{
    if (clusterNames.empty())
        return rtlCopyText("quirn");
    Owned<IClusterInfo> cluster(findCluster(clusterNames.back(), "Unknown Cluster"));
    return rtlCopyText(clusterTypeString(cluster->getKind()));
}

unsigned CQuirnServerContext::getNodes()
{
    if (clusterNames.empty())
        return numChannels;
    if (clusterWidth == -1) {
        Owned<IClusterInfo> cluster(findCluster(clusterNames.back(), "Unknown cluster"));
        clusterWidth = int(cluster->getKind() == QuirnCluster ? numChannels : cluster->getSize());
    }
    return unsigned(clusterWidth);
}

// ---- The workflow --------------------------------------------------------------------------------------------------

void CQuirnServerContext::getEventName(unsigned &outLen, char *&outStr)
{
    rtlExtractTag(outLen, outStr, workflow ? workflow->queryEventName() : "", nullptr, "Event");
}

void CQuirnServerContext::getEventExtra(unsigned &outLen, char *&outStr, const char *tag)
{
    rtlExtractTag(outLen, outStr, workflow ? workflow->queryEventExtra() : "", tag, "Event");
}

void CQuirnServerContext::getLastFailMessage(unsigned &outLen, char *&outStr, const char *tag)
{
    rtlExceptionExtract(outLen, outStr, workflow ? workflow->queryLastFailMessage() : "", tag);
}

int CQuirnServerContext::queryLastFailCode() { return workflow ? workflow->queryLastFailCode() : 0; }

void CQuirnServerContext::setWorkflowCondition(bool value)
{
    if (workflow)
        workflow->setCondition(value);
}

void CQuirnServerContext::returnPersistVersion(const char *logicalName, unsigned oxtCRC, uint64_t allCRC, bool isFile)
{
    if (workflow)
        workflow->returnPersistVersion(new PersistVersion(logicalName, oxtCRC, allCRC, isFile));
}

unsigned CQuirnServerContext::getWorkflowIdDeprecated() { throwInternalError(); }

// ---- Failures ------------------------------------------------------------------------------------------------------

void CQuirnServerContext::fail(int code, const char *text)
{
    addWuExceptionEx(text, unsigned(code), SeverityError, MSGAUD_user, "user");
}

void CQuirnServerContext::addWuException(const char *text, unsigned code, unsigned severity, const char *source)
{
    addWuExceptionEx(text, code, severity, MSGAUD_operator, source);
}

void CQuirnServerContext::addWuExceptionEx(const char *text, unsigned code, unsigned severity, unsigned audience,
                                           const char *source)
{
    CTXLOG("%s", text);
    if (severity > SeverityInformation)
        logMessage(mapToLogMsgCategory(severity, audience), int(code), "%d - %s", int(code), text);
    if (Owned<IWorkUnit> wu(lockStatsTarget()); wu)
        addExceptionToWorkunit(wu.get(), severity, source, code, text, nullptr, 0, 0, 0);
}

void CQuirnServerContext::addWuAssertFailure(unsigned code, const char *text, const char *filename, unsigned lineno,
                                             unsigned column, bool isAbort)
{
    CTXLOG("%s", text);
    logOperatorError("%d - %s", int(code), text);
    if (Owned<IWorkUnit> wu(lockStatsTarget()); wu)
        addExceptionToWorkunit(wu.get(), SeverityError, "user", code, text, filename, lineno, column, 0);
    if (isAbort)
        throwError(MSGAUD_user, int(code), text);
}
