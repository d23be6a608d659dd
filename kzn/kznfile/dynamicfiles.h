#pragma once

#include "platform/core/refcount.h"

#include <functional>

class CDateTime;
class IQuirnContextLogger;
class IResolvedFile;
class MemoryBuffer;
class QuirnPacketHeader;

/// Files whose names become known while a query runs. An agent asks the server that sent the packet for them.
class IAgentDynamicFileCache : public IInterface
{
public:
    /// Told when somebody begins to wait for a server's answer (true), and when he ends.
    using WaitNote = std::function<void(bool begins)>;
    /// New reference. One question to the server is for all requests of a run to a channel, also those that come while
    /// it is asked. Other runs use a file that is kept when date and checksum are as expected; never with a null date.
    virtual const IResolvedFile *lookupDynamicFile(const IQuirnContextLogger &logctx, const char *lfn,
                                                   const CDateTime &cacheDate, unsigned checksum,
                                                   const QuirnPacketHeader &header, bool isOpt, bool isLocal,
                                                   const WaitNote &noteWait) = 0;
    virtual void releaseAll() = 0;
};
IAgentDynamicFileCache *queryAgentDynamicFileCache(); // borrowed; made on first use
