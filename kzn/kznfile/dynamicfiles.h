#pragma once

#include "platform/core/refcount.h"

class CDateTime;
class IQuirnContextLogger;
class IResolvedFile;
class MemoryBuffer;
class QuirnPacketHeader;

/// Files whose names become known while a query runs. An agent asks the server that sent the packet for them.
class IAgentDynamicFileCache : public IInterface
{
public:
    /// New reference. A null date always asks the server; else a file that is kept is used when date and checksum are
    /// as expected. The continuation of a request gets what the request got.
    virtual const IResolvedFile *lookupDynamicFile(const IQuirnContextLogger &logctx, const char *lfn,
                                                   const CDateTime &cacheDate, unsigned checksum,
                                                   const QuirnPacketHeader &header, bool isOpt, bool isLocal) = 0;
    virtual void releaseAll() = 0;
};
IAgentDynamicFileCache *queryAgentDynamicFileCache(); // borrowed; made on first use

/// What a server answers has to fit one datagram: that of a file of many parts is packed.
void packFileInformation(MemoryBuffer &information);
