/*
 * Holds each request, abort or callback as one block of bytes, and converts between the form that
 * agents read and the form that is sent. createQuirnPacket finds the sections once and keeps
 * pointers into the block. serialize encrypts what follows header and trace, and deserialize on
 * the received form undoes that. With encryptInTransit off, one object serves as both forms, and
 * both calls just add a reference. Header and trace stay readable in either form, so copies for
 * channels and repeats need only changed header fields.
 */
#include "kzn/kznqueue/packet.h"
#include "kzn/kzn/errors.h"

#include "kzn/kzn/settings.h"
#include "kzn/kznqueue/longrequests.h"
#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/io/crypt.h"
#include "platform/io/secret.h"

#include <memory>
#include <mutex>

namespace {
/// Returns the number of bytes before the log prefix. `available` counts all bytes that follow, including the prefix.
unsigned lengthBeforePrefix(const byte *trace, unsigned available)
{
    REQUIRE(available >= 2);
    if (!(*trace & LOGGING_FLAGSPRESENT))
        return 0;
    // With flags 0x54, both the level and the debugger's context are there. If that context has 5
    // bytes, the prefix starts at 1 + 1 + 2 + 5 = 9.
    unsigned length = 1;
    if (*trace & LOGGING_TRACELEVELSET)
        length++;
    if (*trace & LOGGING_DEBUGGERACTIVE) {
        uint16_t context;
        REQUIRE(available - length >= sizeof(context));
        memcpy(&context, trace + length, sizeof(context));
        length += sizeof(context) + context;
    }
    // The context's own length is checked only here. At least one byte has to remain, because the
    // callers look for the zero byte or subtract it.
    REQUIRE(length < available);
    return length;
}

/// The bytes of a packet, with the sections that can be read while the rest is encrypted.
class CQuirnQueryPacketBase
{
protected:
    explicit CQuirnQueryPacketBase(MemoryBuffer &buffer)
    {
        data.swap(buffer);
        REQUIRE(data.length() >= sizeof(QuirnPacketHeader));
        // Replaces whatever the header said. The plain and the encrypted form of a request thus
        // carry different values, each right for its own bytes.
        header().packetlength = data.length();
        // These have no trace section: traceInfo stays null and traceLength 0, so clearLength is
        // the header alone.
        if (header().isCallback() || header().retries == QUERY_ABORTED)
            return;
        const byte *trace = data.toByteArray() + sizeof(QuirnPacketHeader);
        const unsigned available = data.length() - unsigned(sizeof(QuirnPacketHeader));
        const unsigned before = lengthBeforePrefix(trace, available);
        // The search starts behind level and debugger's context, because these may contain zero
        // bytes themselves.
        auto end = static_cast<const byte *>(memchr(trace + before, 0, available - before));
        REQUIRE(end);
        traceInfo = trace;
        traceLength = unsigned(end + 1 - trace);
    }

    QuirnPacketHeader &header() const
    {
        return *reinterpret_cast<QuirnPacketHeader *>(const_cast<byte *>(data.toByteArray()));
    }
    unsigned clearLength() const { return unsigned(sizeof(QuirnPacketHeader)) + traceLength; }
    /// Returns a copy of the bytes, as one of the copies for all channels.
    MemoryBuffer copyFor(unsigned channel) const
    {
        MemoryBuffer copy(data.length(), data.toByteArray());
        auto &copied = *reinterpret_cast<QuirnPacketHeader *>(const_cast<byte *>(copy.toByteArray()));
        copied.retries |= QUIRN_BROADCAST;
        copied.channel = uint16_t(channel);
        return copy;
    }

    // Must not grow or be replaced after construction, as traceInfo and the sections point into
    // it.
    MemoryBuffer data;
    const byte *traceInfo = nullptr;
    unsigned traceLength = 0;
};

/// What an agent notes about a packet: when it was queued, and where it came from.
class QueueNotes
{
protected:
    void note(uint64_t ibytiDelay)
    {
        delay = ibytiDelay;
        enqueued = nsTick();
    }
    uint64_t delay = 0;
    uint64_t enqueued = 0;
    uint16_t replyPort = 0;
};

/// The encrypted content of a long packet. Its copies share it: agents keep the pieces that have arrived until the
/// packet is sent again, and can only put together pieces of the same encryption.
struct SealedContent
{
    std::once_flag made;
    MemoryBuffer bytes;
};

/// Is read in place. Without encryption it is also the form that is sent and queued.
class CQuirnQueryPacket final : public CInterface,
                                public IQuirnQueryPacket,
                                public ISerializedQuirnQueryPacket,
                                private CQuirnQueryPacketBase,
                                private QueueNotes
{
public:
    COUNT_THROUGH(CInterface)

    explicit CQuirnQueryPacket(MemoryBuffer &buffer) : CQuirnQueryPacketBase(buffer)
    {
        // The sections have to be read in the order in which they lie in the packet. What is left
        // after them is the context.
        data.setPosition(clearLength());
        if (traceInfo) {
            if (header().isContinuation())
                continuation = readSection();
            if (header().continueSequence & CONTINUE_SEQUENCE_SKIPTO)
                smartStep = readSection();
        }
        context = {static_cast<const byte *>(data.current()), data.remaining()};
        // Made here, still empty, so that repeat can hand it on even before the first serialize
        // fills it.
        if (encryptInTransit && data.length() + aesOverhead > longestUncut)
            sealed = std::make_shared<SealedContent>();
    }

    QuirnPacketHeader &queryHeader() const override { return header(); }
    const void *queryContinuationData() const override { return continuation.data; }
    unsigned getContinuationLength() const override { return continuation.length; }
    const byte *querySmartStepInfoData() const override { return smartStep.data; }
    unsigned getSmartStepInfoLength() const override { return smartStep.length; }
    const byte *queryTraceInfo() const override { return traceInfo; }
    unsigned getTraceLength() const override { return traceLength; }
    const void *queryContextData() const override { return context.data; }
    unsigned getContextLength() const override { return context.length; }
    IQuirnQueryPacket *clonePacket(unsigned channel) const override
    {
        MemoryBuffer copy = copyFor(channel);
        return new CQuirnQueryPacket(copy);
    }
    IQuirnQueryPacket *repeat(uint16_t retries) const override
    {
        MemoryBuffer copy(data.length(), data.toByteArray());
        reinterpret_cast<QuirnPacketHeader *>(const_cast<byte *>(copy.toByteArray()))->retries = retries;
        auto repeated = new CQuirnQueryPacket(copy);
        // Keeping the count makes the repeat wait longer: with one resend counted, the next is due
        // only after more than two timeouts from its own noteTimeSent.
        repeated->resends = resends.load();
        // The encrypted part does not include the header, so it still fits although `retries`
        // differs. With an encryption of its own, the repeat could not complete the pieces that
        // agents already have.
        repeated->sealed = sealed;
        return repeated;
    }
    IQuirnQueryPacket *insertSkipData(unsigned length, const void *skipData) const override;
    ISerializedQuirnQueryPacket *serialize() const override;

    bool IsShared() const override { return CInterface::IsShared(); }
    void noteTimeSent() override
    {
        unsigned now = msTick();
        // 0 means that the packet was not sent yet, so a clock that shows 0 is stored as 1.
        timeFirstSent = now ? now : 1;
    }
    void setAcknowledged() override
    {
        acknowledged = true;
        resends = 0;
    }
    void clearAcknowledged() override { acknowledged = false; }
    bool isAcknowledged() const override { return acknowledged; }
    // The time is measured from timeFirstSent, not from the last resend. With a timeout of 100 ms,
    // resends fall due after more than 100, 200 and 300 ms.
    bool resendNeeded(unsigned now) override
    {
        const unsigned sent = timeFirstSent;
        const int silentFor = int(now - sent); // it may have been sent just after the caller looked at the clock
        // The product is signed and has 64 bits, so a negative `silentFor` compares as smaller and
        // gives no resend.
        if (!sent || acknowledged || silentFor <= int64_t(packetAcknowledgeTimeout) * (resends + 1))
            return false;
        resends++;
        return true;
    }

    // This class is the serialized form only without encryption, so there is nothing to decrypt.
    // Changes to the header show through both interfaces.
    IQuirnQueryPacket *deserialize() const override { return linked(const_cast<CQuirnQueryPacket *>(this)); }
    ISerializedQuirnQueryPacket *cloneSerializedPacket(unsigned channel) const override
    {
        MemoryBuffer copy = copyFor(channel);
        return createSerializedQuirnPacket(copy);
    }
    uint64_t queryIBYTIDelayTime() const override { return delay; }
    uint64_t queryEnqueuedTimeStamp() const override { return enqueued; }
    void noteQueued(uint64_t ibytiDelay) override { note(ibytiDelay); }
    uint16_t queryReplyPort() const override { return replyPort; }
    void noteReplyPort(uint16_t port) override { replyPort = port; }

private:
    struct Section
    {
        const byte *data = nullptr;
        unsigned length = 0;
    };
    Section readSection()
    {
        // Both checks compare with what remains instead of adding to a position, so a huge length
        // cannot wrap round and pass.
        REQUIRE(data.remaining() >= sizeof(unsigned));
        Section section;
        data.read(section.length);
        REQUIRE(data.remaining() >= section.length);
        section.data = static_cast<const byte *>(data.take(section.length));
        return section;
    }

    Section continuation, smartStep, context;
    std::shared_ptr<SealedContent> sealed;  // null if the packet is short, or is not encrypted
    std::atomic<unsigned> timeFirstSent{0}; // msTick, never 0 once it was sent
    std::atomic<bool> acknowledged{false};
    std::atomic<unsigned> resends{0};
};

/// Everything after the trace section is encrypted.
class CSerializedQuirnQueryPacket final : public CInterfaceOf<ISerializedQuirnQueryPacket>,
                                          private CQuirnQueryPacketBase,
                                          private QueueNotes
{
public:
    explicit CSerializedQuirnQueryPacket(MemoryBuffer &received) : CQuirnQueryPacketBase(received) {}

    QuirnPacketHeader &queryHeader() const override { return header(); }
    const byte *queryTraceInfo() const override { return traceInfo; }
    unsigned getTraceLength() const override { return traceLength; }
    IQuirnQueryPacket *deserialize() const override
    {
        // The header is copied as it is now, so failures noted while the request was queued reach
        // the plain packet. The queue times and the reply port do not.
        MemoryBuffer plain(clearLength(), data.toByteArray());
        if (!openSealed(getSecretUdpKey(), data.toByteArray() + clearLength(), data.length() - clearLength(), plain))
            throwError(3022, "A packet was altered, or encrypted with another key");
        return createQuirnPacket(plain);
    }
    ISerializedQuirnQueryPacket *cloneSerializedPacket(unsigned channel) const override
    {
        MemoryBuffer copy = copyFor(channel);
        return new CSerializedQuirnQueryPacket(copy);
    }
    uint64_t queryIBYTIDelayTime() const override { return delay; }
    uint64_t queryEnqueuedTimeStamp() const override { return enqueued; }
    void noteQueued(uint64_t ibytiDelay) override { note(ibytiDelay); }
    uint16_t queryReplyPort() const override { return replyPort; }
    void noteReplyPort(uint16_t port) override { replyPort = port; }
    bool IsShared() const override { return CInterfaceOf::IsShared(); }
};

IQuirnQueryPacket *CQuirnQueryPacket::insertSkipData(unsigned length, const void *skipData) const
{
    // A packet has at most one smart step section. As there is none yet, the context begins just
    // where the new one belongs.
    REQUIRE(!(header().continueSequence & CONTINUE_SEQUENCE_SKIPTO));
    // Of 200 bytes with 50 of context, 150 go first. With 16 bytes of skip data, the new packet
    // has 150 + 4 + 16 + 50 = 220.
    const unsigned headLength = data.length() - context.length;
    MemoryBuffer changed;
    changed.ensureCapacity(size_t(data.length()) + sizeof(length) + length);
    changed.append(headLength, data.toByteArray()).append(length).append(length, skipData);
    changed.append(context.length, context.data);
    // This comes after the last append, which may move the bytes, and before createQuirnPacket,
    // which reads the new section only if this bit is set.
    reinterpret_cast<QuirnPacketHeader *>(const_cast<byte *>(changed.toByteArray()))->continueSequence |=
        CONTINUE_SEQUENCE_SKIPTO;
    return createQuirnPacket(changed);
}

ISerializedQuirnQueryPacket *CQuirnQueryPacket::serialize() const
{
    if (!encryptInTransit)
        return linked(const_cast<CQuirnQueryPacket *>(this));
    auto seal = [this](MemoryBuffer &out) {
        const MemoryBuffer &key = getSecretUdpKey();
        aesEncrypt(key.toByteArray(), key.length(), data.toByteArray() + clearLength(), data.length() - clearLength(),
                   out);
    };
    // Header and trace are copied at each call, so they are current even if the encrypted part was
    // made earlier.
    MemoryBuffer sent(clearLength(), data.toByteArray());
    if (sealed) {
        // Copies on several threads may get here at once: one encrypts and the others wait. If it
        // throws, the next call tries again.
        std::call_once(sealed->made, [&] { seal(sealed->bytes); });
        sent.append(sealed->bytes.length(), sealed->bytes.toByteArray());
    } else {
        seal(sent);
    }
    return createSerializedQuirnPacket(sent);
}
} // namespace

IQuirnQueryPacket *createQuirnPacket(MemoryBuffer &buffer)
{
    MemoryBuffer data;
    data.swap(buffer);
    if (encryptInTransit && data.length() > longestRequest)
        throwErrorf(errorPacketTooLarge, "Packet length %u exceeded maximum sending packet %s", data.length(),
                    reinterpret_cast<const QuirnPacketHeader *>(data.toByteArray())->toString().text());
    return new CQuirnQueryPacket(data);
}

ISerializedQuirnQueryPacket *createSerializedQuirnPacket(MemoryBuffer &received)
{
    // With encryption, a section that is cut off is noticed only in deserialize; without it, the
    // constructor below reads the sections at once.
    if (encryptInTransit)
        return new CSerializedQuirnQueryPacket(received);
    return new CQuirnQueryPacket(received);
}

IQuirnQueryPacket *deserializeCallbackPacket(MemoryBuffer &received)
{
    REQUIRE(received.length() >= sizeof(QuirnPacketHeader));
    auto &header = *reinterpret_cast<const QuirnPacketHeader *>(received.toByteArray());
    REQUIRE(header.isCallback());
    // Bytes behind packetlength are ignored: of 120 received bytes with a packetlength of 100, the
    // first 100 are copied.
    REQUIRE(header.packetlength >= sizeof(QuirnPacketHeader) && header.packetlength <= received.length());
    MemoryBuffer copy(header.packetlength, received.toByteArray());
    // Without encryption, deserialize returns this same object with a reference of its own, so it
    // outlives `packet`.
    Owned<ISerializedQuirnQueryPacket> packet(createSerializedQuirnPacket(copy));
    return packet->deserialize();
}

PacketContext splitContext(const IQuirnQueryPacket &packet)
{
    auto *data = static_cast<const byte *>(packet.queryContextData());
    const unsigned length = packet.getContextLength();
    const byte *trace = packet.queryTraceInfo();
    constexpr byte hasLevel = LOGGING_FLAGSPRESENT | LOGGING_TRACELEVELSET;
    // trace[1] is the level only if both flags are set; otherwise it belongs to the debugger's
    // context or the prefix.
    if (!trace || (*trace & hasLevel) != hasLevel || !(trace[1] & LEVEL_WITHVALUES))
        return {{nullptr, 0}, {data, length}};
    unsigned once;
    REQUIRE(length >= sizeof(once));
    memcpy(&once, data, sizeof(once));
    REQUIRE(length - sizeof(once) >= once);
    data += sizeof(once);
    // With 30 bytes of context and `once` at 10, the values are bytes 4 to 13 and the last 16 are
    // the rest. Both parts point into the packet and must not be used after it is released.
    return {{data, once}, {data + once, unsigned(length - sizeof(once) - once)}};
}

TracePrefix findTracePrefix(const byte *traceInfo, unsigned traceLength)
{
    if (!traceLength)
        return {"", 0};
    const unsigned before = lengthBeforePrefix(traceInfo, traceLength);
    // The zero byte stays behind the text but is not counted: a trace of 14 bytes with 2 before
    // the prefix leaves 11 characters.
    return {reinterpret_cast<const char *>(traceInfo) + before, traceLength - before - 1};
}

void throwPacketTooLarge(const IQuirnQueryPacket &packet, unsigned maxPacketSize)
{
    const byte *trace = packet.queryTraceInfo();
    const bool hasFlags = trace && (*trace & LOGGING_FLAGSPRESENT);
    throwErrorf(errorPacketTooLarge,
                "Maximum packet length %u exceeded sending packet %s (context length %u, continuation length %u, smart "
                "step length %u, trace length %u, total length %u",
                maxPacketSize, hasFlags ? findTracePrefix(trace, packet.getTraceLength()).text : "",
                packet.getContextLength(), packet.getContinuationLength(), packet.getSmartStepInfoLength(),
                packet.getTraceLength(), packet.queryHeader().packetlength);
}
