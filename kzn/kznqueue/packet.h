#pragma once

// Requests to agents. Behind the header stand, in this order:
//
//   trace          flags byte; level byte with LOGGING_TRACELEVELSET; u16 length and the debugger's context with
//                  LOGGING_DEBUGGERACTIVE; the log prefix with its zero byte
//   continuation   u32 length and data, when the low bits of continueSequence are not 0
//   smart step     the same, with CONTINUE_SEQUENCE_SKIPTO
//   values         the same, when LEVEL_WITHVALUES is in the level byte. First the values that all runs of the query
//                  share, as far as they are known, in requests of the run that computes them; else a null tree. Then,
//                  for activities that run child queries: the values of the request, and the conditions that the server
//                  has found with these child queries. Agents of earlier builds read only the first.
//   context        what is left
//
// Callbacks and aborts have the context alone. Between nodes all but header and trace may be encrypted.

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

/// Never changes but for its header, which senders fill in before it is sent: from then on other threads read it, and
/// so may agents of this process. Any thread. Sections that it does not have are null and 0.
class IQuirnQueryPacket : public IInterface
{
public:
    virtual QuirnPacketHeader &queryHeader() const = 0;
    virtual const void *queryContinuationData() const = 0;
    virtual unsigned getContinuationLength() const = 0;
    virtual const byte *querySmartStepInfoData() const = 0;
    virtual unsigned getSmartStepInfoLength() const = 0;
    virtual const byte *queryTraceInfo() const = 0;
    virtual unsigned getTraceLength() const = 0;      // with the zero byte
    virtual const void *queryContextData() const = 0; // with the values
    virtual unsigned getContextLength() const = 0;
    [[nodiscard]] virtual IQuirnQueryPacket *
    clonePacket(unsigned channel) const = 0; // new: one of the copies for all channels. It is sent when this one is
    [[nodiscard]] virtual IQuirnQueryPacket *repeat(uint16_t retries) const = 0; // new: to be sent once more
    [[nodiscard]] virtual IQuirnQueryPacket *insertSkipData(unsigned length, const void *skipData) const = 0; // new
    [[nodiscard]] virtual ISerializedQuirnQueryPacket *serialize() const = 0; // new reference: as it is sent and queued
    // The server sends again what nobody acknowledges
    virtual void noteTimeSent() = 0;
    virtual void setAcknowledged() = 0;
    virtual void clearAcknowledged() = 0;
    virtual bool isAcknowledged() const = 0;
    virtual bool resendNeeded(unsigned now) = 0; // counts the resend; asked by one thread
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
    /// The port from which its server sent it, when a short reply may go there; else 0, as once it has come again: the
    /// server was then told that it is here, and waits.
    virtual uint16_t queryReplyPort() const = 0;
    virtual void noteReplyPort(uint16_t port) = 0;
    void noteRepeated(const QuirnPacketHeader &again)
    {
        queryHeader().noteFailures(again);
        noteReplyPort(0);
    }
    virtual bool IsShared() const = 0; // somebody beside the asker holds it
};

// New references. The buffer is taken over and left empty. A section that runs past the end is an assertion failure, a
// packet that is too long to be sent encrypted 1446.
IQuirnQueryPacket *createQuirnPacket(MemoryBuffer &buffer);
ISerializedQuirnQueryPacket *createSerializedQuirnPacket(MemoryBuffer &received);
/// A server's answer to an agent's callback. The buffer keeps its bytes.
IQuirnQueryPacket *deserializeCallbackPacket(MemoryBuffer &received);
[[noreturn]] void throwPacketTooLarge(const IQuirnQueryPacket &packet, unsigned maxPacketSize);

struct PacketSection
{
    const void *data;
    unsigned length;
};
/// `values` has no data when there are none. Both are within queryContextData.
struct PacketContext
{
    PacketSection values, context;
};
PacketContext splitContext(const IQuirnQueryPacket &packet);

/// What of a trace section stands behind flags, level and debugger's context: the prefix and its zero byte.
struct TracePrefix
{
    const char *text;
    unsigned length; // without the zero byte
};
TracePrefix findTracePrefix(const byte *traceInfo, unsigned traceLength);
