#pragma once

#include "platform/core/refcount.h"

class IIndexReadActivityInfo;
class IMessagePacker;
class IQuirnQueryPacket;
class StringBuffer;

/// Serves one request packet on an agent, on the worker's thread. An aborted activity throws 1462 or returns no reply.
class IQuirnAgentActivity : public IInterface
{
public:
    /// Returns the open reply, which the caller has to flush. Null: there is nothing to send.
    virtual IMessagePacker *process() = 0;
    virtual bool check() = 0; // answers with one byte
    /// May be called from any thread while process runs. Returns at once.
    virtual void abort() = 0;
    virtual IQuirnQueryPacket *queryPacket() const = 0;
    virtual StringBuffer &toString(StringBuffer &out) const = 0; // appends
    virtual unsigned queryId() const = 0;
    virtual IIndexReadActivityInfo *queryIndexReadActivity() = 0; // throws 1413 unless it reads an index
};
