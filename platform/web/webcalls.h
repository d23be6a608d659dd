#pragma once

// Calls of web services, one or one for each row, with retries over several hosts.

#include "platform/core/error.h"
#include "platform/web/websettings.h"

class IContextLogger;
struct IEngineRowAllocator;
struct IHVundSoapActionArg;
struct IHVundSoapCallArg;

enum WSCMode
{
    SCrow = 0,    // one call, without a row
    SCdataset = 1 // one for each row
};

/// Where calls take their rows and settings from; called from the calls' threads. Times are in ms.
class IWSCRowProvider : public IInterface
{
public:
    virtual IHVundSoapActionArg *queryActionHelper() = 0;
    virtual IHVundSoapCallArg *queryCallHelper() = 0; // null for actions
    virtual const void *getNextRow() = 0;
    virtual void releaseRow(const void *row) = 0;
    virtual bool useBlacklister() = 0;
    virtual unsigned getBLConnectTimeout() = 0;
    virtual unsigned getBLRetries() = 0;
    virtual unsigned getBLDelay() = 0;
    virtual const char *getBLerror() = 0;
    virtual unsigned queryActivityId() const = 0;
};

class IQuirnAbortMonitor
{
public:
    virtual void checkForAbort() = 0; // throws when the query was aborted

protected:
    ~IQuirnAbortMonitor() = default;
};

class IWSCHelper : public IInterface
{
public:
    virtual void start() = 0;
    virtual void abort() = 0; // returns when no call uses the provider any more; so does the last release
    virtual void waitUntilDone() = 0;
    [[nodiscard]] virtual IException *getError() = 0; // new reference or null
    virtual const void *nextRow() = 0;                // waits; null at the end; throws the calls' error
};

// Response paths start at the response's own root: of SOAP at what stands in the body. All is borrowed; allocator,
// token and certificate may be null.
IWSCHelper *createSoapCallHelper(IWSCRowProvider *provider, IEngineRowAllocator *allocator, const char *authToken,
                                 WSCMode mode, ClientCertificate *certificate, const IContextLogger &logger,
                                 IQuirnAbortMonitor *monitor);
IWSCHelper *createHttpCallHelper(IWSCRowProvider *provider, IEngineRowAllocator *allocator, const char *authToken,
                                 WSCMode mode, ClientCertificate *certificate, const IContextLogger &logger,
                                 IQuirnAbortMonitor *monitor);
