#pragma once

#include "platform/core/refcount.h"

#include <functional>

class CDateTime;
class IQuirnContextLogger;
class IResolvedFile;
class MemoryBuffer;
class QuirnPacketHeader;

/// Keeps files whose names become known while a query runs. An agent asks the server that has sent the packet for them.
class IAgentDynamicFileCache : public IInterface
{
public:
    /// Called with true before waiting for a server's answer begins, and with false when it has ended.
    using WaitNote = std::function<void(bool begins)>;
    /// Returns a new reference. All requests of a run to a channel share one question to the server, even if they come
    /// while it is being asked. Other runs use a file that is kept if its date and checksum are the expected ones, and
    /// the date is not null.
    virtual const IResolvedFile *lookupDynamicFile(const IQuirnContextLogger &logctx, const char *lfn,
                                                   const CDateTime &cacheDate, unsigned checksum,
                                                   const QuirnPacketHeader &header, bool isOpt, bool isLocal,
                                                   const WaitNote &noteWait) = 0;
    virtual void releaseAll() = 0;
};
IAgentDynamicFileCache *queryAgentDynamicFileCache(); // borrowed; made on first use
