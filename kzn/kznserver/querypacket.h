#pragma once

#include "kzn/kznqueue/packet.h"
#include "platform/rowmem/row.h"
#include "platform/udp/messages.h"

/// One entry in the list of what an adaptor's reader is going to read. It is either a request to the agents of one
/// channel, with its reply after that has arrived, or a result that was made in this process. The adaptor guards it.
class CQuirnServerQueryPacket : public CInterface
{
public:
    CQuirnServerQueryPacket(Owned<IQuirnQueryPacket> request, unsigned seq)
        : packet(std::move(request)), seq(seq), retries(packet->queryHeader().retries)
    {
    }
    /// Creates an entry for a result that was made in this process.
    CQuirnServerQueryPacket(Owned<IMessageResult> made, unsigned seq) : result(std::move(made)), seq(seq) {}

    bool isContinuation() const { return packet && packet->queryHeader().isContinuation(); }
    bool isUnanswered() const { return packet && !result; }
    /// Whether the request was sent and has no reply yet. The agents that received it may be lost.
    bool isWaiting() const { return isUnanswered() && !delayed; }
    /// Returns the header with which the request would be sent now.
    QuirnPacketHeader currentHeader() const
    {
        QuirnPacketHeader header = packet->queryHeader();
        header.retries = retries;
        return header;
    }

    // Whether a newer question was answered already. An agent that waits at a breakpoint repeats its question until it
    // gets the answer, and the latest reply is read first. The request may also start over at another agent: the upper
    // half of a question's number is the number of the attempt.
    bool isOldDebugQuestion(unsigned sequence) const
    {
        const bool isSameAttempt = sequence >> 16 == lastDebugSequence >> 16;
        return isSameAttempt && sequence < lastDebugSequence;
    }
    [[nodiscard]] IQuirnQueryPacket *getDebugResponse(unsigned sequence); // new reference; null if the question is new
    void setDebugResponse(unsigned sequence, IQuirnQueryPacket *response);

    Owned<IMessageResult> result;
    Owned<IQuirnQueryPacket> packet;
    Linked<CQuirnServerQueryPacket> continuation; // asks for the rest, if the reply was too large for one packet
    const unsigned seq;                           // order of sending; a continuation has the number of its first packet
    bool delayed = false;                         // not sent yet
    bool hasSlot = false;                         // holds a slot in the flow control of its channel

    // These are for packets that were sent
    unsigned lastSign = 0;   // msTick of the last sign of life from an agent that has the packet
    unsigned patience = 500; // ms to wait after lastSign before the agents are asked whether they still have it
    unsigned resends = 0;    // since lastSign
    bool wasHeard = false;   // whether an agent has ever acknowledged the packet
    uint16_t retries = 0;    // retry word of the packet, updated with what its agents have reported since it was sent

private:
    unsigned lastDebugSequence = 0;
    Owned<IQuirnQueryPacket> lastDebugResponse;
};

/// Holds rows that the activity made itself, in their final form. They can be read once.
class CRowArrayMessageResult final : public CInterfaceOf<IMessageResult>
{
public:
    void append(const void *takenRow) { data.append(takenRow); }

    IMessageUnpackCursor *getCursor(quirnmem::IRowManager *rowManager) const override;
    const void *getMessageHeader(unsigned &length) const override; // throws error 1413, as discard does
    const void *getMessageMetadata(unsigned &length) const override
    {
        length = 0;
        return nullptr;
    }
    void discard() const override;

private:
    mutable quirnmem::RowArray data;
};

/// Makes rows one by one, while they are read.
class ILocalRowSource
{
public:
    /// Returns a new reference. Null means that a group has ended or, if `isEnd` is set, that there are no more rows.
    virtual const void *nextLocalRow(bool &isEnd) = 0;

protected:
    ~ILocalRowSource() = default;
};
[[nodiscard]] IMessageResult *createLocalRowsResult(ILocalRowSource &borrowed); // new reference; it can be read once
