#pragma once

// Requests to agents. These sections follow the header, in this order:
//
//   trace          flags byte; level byte with LOGGING_TRACELEVELSET; u16 length and the debugger's context with
//                  LOGGING_DEBUGGERACTIVE; the log prefix with its zero byte
//   continuation   u32 length and data, if the low bits of continueSequence are not 0
//   smart step     u32 length and data, with CONTINUE_SEQUENCE_SKIPTO
//   values         u32 length and data, if LEVEL_WITHVALUES is in the level byte. First come the values that all runs
//                  of the query share, as far as they are known, in requests of the run that computes them; otherwise
//                  a null tree. For activities that run child queries, the values of the request follow, and the
//                  conditions that the server has found with these child queries.
//   context        all remaining bytes
//
// Callbacks and aborts have only the context. Between nodes, everything but header and trace may be encrypted.

#include "kzn/kzn/packetheader.h"
#include "platform/core/buffer.h"

enum LoggingFlags : byte // the first byte of the trace section
{
    LOGGING_INTERCEPTED = 0x01,
    LOGGING_TIMEACTIVITIES = 0x02,
    LOGGING_DEBUGGERACTIVE = 0x04,
    LOGGING_BLIND = 0x08,
    LOGGING_TRACELEVELSET = 0x10,
    LOGGING_CHECKINGHEAP = 0x20,
    LOGGING_FLAGSPRESENT = 0x40, // without it the section is the prefix alone
    LOGGING_WUID = 0x80          // the prefix begins with the workunit's id
};

constexpr byte LEVEL_WITHVALUES = 0x80;

class ISerializedQuirnQueryPacket;

/// Only the header of a packet ever changes: senders fill it in before the packet is sent. From then on other threads
/// read it, and agents of this process may, too. Any thread. Sections that the packet does not have are null and 0.
class IQuirnQueryPacket : public IInterface
{
public:
    virtual QuirnPacketHeader &queryHeader() const = 0;
    virtual const void *queryContinuationData() const = 0;
    virtual unsigned getContinuationLength() const = 0;
    virtual const byte *querySmartStepInfoData() const = 0;
    virtual unsigned getSmartStepInfoLength() const = 0;
    virtual const byte *queryTraceInfo() const = 0;
    virtual unsigned getTraceLength() const = 0;      // includes the zero byte
    virtual const void *queryContextData() const = 0; // includes the values
    virtual unsigned getContextLength() const = 0;
    [[nodiscard]] virtual IQuirnQueryPacket *clonePacket(unsigned channel) const = 0; // new: a copy for one channel
    [[nodiscard]] virtual IQuirnQueryPacket *repeat(uint16_t retries) const = 0;      // new: to be sent again
    [[nodiscard]] virtual IQuirnQueryPacket *insertSkipData(unsigned length, const void *skipData) const = 0; // new
    // new reference to the form that is sent and queued
    [[nodiscard]] virtual ISerializedQuirnQueryPacket *serialize() const = 0;
    // The server sends a request again if no agent acknowledges it.
    /// Call this after the packet was sent, because sending a long one takes time. Agents may have acknowledged it by
    /// then.
    virtual void noteTimeSent() = 0;
    virtual void setAcknowledged() = 0;
    virtual void clearAcknowledged() = 0;
    virtual bool isAcknowledged() const = 0;
    virtual bool resendNeeded(unsigned now) = 0; // counts the resend; only one thread may ask
};

/// A request in a queue of an agent.
class ISerializedQuirnQueryPacket : public IInterface
{
public:
    virtual QuirnPacketHeader &queryHeader() const = 0;
    virtual const byte *queryTraceInfo() const = 0;
    virtual unsigned getTraceLength() const = 0;
    [[nodiscard]] virtual IQuirnQueryPacket *deserialize() const = 0; // new reference
    virtual ISerializedQuirnQueryPacket *cloneSerializedPacket(unsigned channel) const = 0;
    virtual uint64_t queryIBYTIDelayTime() const = 0;
    virtual uint64_t queryEnqueuedTimeStamp() const = 0; // nsTick; 0 until noteQueued
    virtual void noteQueued(uint64_t ibytiDelay) = 0;
    /// Returns the port from which its server sent it, if a short reply may go there, or 0. It is also 0 once the
    /// request has come again: the server was then told that the request is here, and waits.
    virtual uint16_t queryReplyPort() const = 0;
    virtual void noteReplyPort(uint16_t port) = 0;
    void noteRepeated(const QuirnPacketHeader &again)
    {
        queryHeader().noteFailures(again);
        noteReplyPort(0);
    }
    virtual bool IsShared() const = 0; // somebody besides the caller holds it
};

// These return new references. The buffer is taken over and left empty. A section that runs past the end is an
// assertion failure. A packet that is too long to be sent encrypted fails with 1446.
IQuirnQueryPacket *createQuirnPacket(MemoryBuffer &buffer);
ISerializedQuirnQueryPacket *createSerializedQuirnPacket(MemoryBuffer &received);
/// Reads a server's answer to an agent's callback. The buffer keeps its bytes.
IQuirnQueryPacket *deserializeCallbackPacket(MemoryBuffer &received);
[[noreturn]] void throwPacketTooLarge(const IQuirnQueryPacket &packet, unsigned maxPacketSize);

struct PacketSection
{
    const void *data;
    unsigned length;
};
/// `values` has no data if the packet has no values. Both parts are within queryContextData.
struct PacketContext
{
    PacketSection values, context;
};
PacketContext splitContext(const IQuirnQueryPacket &packet);

/// The part of a trace section that follows flags, level and debugger's context: the prefix and its zero byte.
struct TracePrefix
{
    const char *text;
    unsigned length; // without the zero byte
};
TracePrefix findTracePrefix(const byte *traceInfo, unsigned traceLength);
