#pragma once

// Calls web services, once or for each row, and retries on several hosts.

#include "platform/core/error.h"
#include "platform/web/websettings.h"

class IContextLogger;
struct IEngineRowAllocator;
struct IHVundSoapActionArg;
struct IHVundSoapCallArg;

enum WSCMode
{
    SCrow = 0,    // one call, without a row
    SCdataset = 1 // one call for each row
};

/// Provides the rows and the settings of calls. The threads of the calls use it. Times are in ms.
class IWSCRowProvider : public IInterface
{
public:
    virtual IHVundSoapActionArg *queryActionHelper() = 0;
    virtual IHVundSoapCallArg *queryCallHelper() = 0; // returns null for actions
    virtual const void *getNextRow() = 0;
    virtual void releaseRow(const void *row) = 0;
    virtual bool useBlacklister() = 0;
    virtual unsigned getBLConnectTimeout() = 0;
    virtual unsigned getBLRetries() = 0;
    virtual unsigned getBLDelay() = 0;
    virtual const char *getBLerror() = 0;
    virtual unsigned queryActivityId() const = 0;
    /// Returns whether an on-fail row may stand for this failure of a call, which can also be that of its input.
    virtual bool mayReplace(const IException &failure) = 0;
};

class IQuirnAbortMonitor
{
public:
    virtual void checkForAbort() = 0; // throws if the query was aborted

protected:
    ~IQuirnAbortMonitor() = default;
};

class IWSCHelper : public IInterface
{
public:
    virtual void start() = 0;
    virtual void abort() = 0; // waits until no call uses the provider any more, as the last release does
    virtual void waitUntilDone() = 0;
    [[nodiscard]] virtual IException *getError() = 0; // returns a new reference, or null
    virtual const void *nextRow() = 0; // waits for a row; returns null at the end; throws the error of the calls
};

// Response paths start at the root of the response, which for SOAP is the content of the body. Everything is borrowed.
// The allocator, the token and the certificate may be null.
IWSCHelper *createSoapCallHelper(IWSCRowProvider *provider, IEngineRowAllocator *allocator, const char *authToken,
                                 WSCMode mode, ClientCertificate *certificate, const IContextLogger &logger,
                                 IQuirnAbortMonitor *monitor);
IWSCHelper *createHttpCallHelper(IWSCRowProvider *provider, IEngineRowAllocator *allocator, const char *authToken,
                                 WSCMode mode, ClientCertificate *certificate, const IContextLogger &logger,
                                 IQuirnAbortMonitor *monitor);
