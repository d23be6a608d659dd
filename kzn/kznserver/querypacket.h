#pragma once

#include "kzn/kznqueue/packet.h"
#include "platform/rowmem/row.h"
#include "platform/udp/messages.h"

/// One entry of what an adaptor's reader is going to read: a request to the agents of one channel and, once it has
/// come, its reply; or a result that was made in the process. Guarded by its adaptor.
class CQuirnServerQueryPacket : public CInterface
{
public:
    CQuirnServerQueryPacket(Owned<IQuirnQueryPacket> request, unsigned seq)
        : packet(std::move(request)), seq(seq), retries(packet->queryHeader().retries)
    {
    }
    /// Of a result that no agent made.
    CQuirnServerQueryPacket(Owned<IMessageResult> made, unsigned seq) : result(std::move(made)), seq(seq) {}

    bool isContinuation() const { return packet && packet->queryHeader().isContinuation(); }
    bool isUnanswered() const { return packet && !result; }
    /// It was sent, and agents may be lost that had it.
    bool isWaiting() const { return isUnanswered() && !delayed; }
    /// As it would be sent now.
    QuirnPacketHeader currentHeader() const
    {
        QuirnPacketHeader header = packet->queryHeader();
        header.retries = retries;
        return header;
    }

    // An agent that waits at a breakpoint asks again until it has heard the answer. Replies are read latest first. The
    // request may also start over, at another agent: the upper half of a question's number names the attempt
    bool isOldDebugQuestion(unsigned sequence) const
    {
        const bool isSameAttempt = sequence >> 16 == lastDebugSequence >> 16;
        return isSameAttempt && sequence < lastDebugSequence;
    }
    [[nodiscard]] IQuirnQueryPacket *
    getDebugResponse(unsigned sequence); // new reference; null for a question that is new
    void setDebugResponse(unsigned sequence, IQuirnQueryPacket *response);

    Owned<IMessageResult> result;
    Owned<IQuirnQueryPacket> packet;
    Linked<CQuirnServerQueryPacket> continuation; // asks for what did not fit into the reply
    const unsigned seq;   // in the order of sending; a continuation has that of its first packet
    bool delayed = false; // not sent yet
    bool hasSlot = false; // of its channel's flow control

    // Of a packet that was sent
    unsigned lastSign = 0;   // msTick of the last sign of life of an agent that has it
    unsigned patience = 500; // ms from then until the agents are asked whether they still have it
    unsigned resends = 0;    // since then
    uint16_t retries = 0;    // the packet's retry word, with what was heard of its agents since it was sent

private:
    unsigned lastDebugSequence = 0;
    Owned<IQuirnQueryPacket> lastDebugResponse;
};

/// Rows that the activity made itself, in their final form. It is read once.
class CRowArrayMessageResult final : public CInterfaceOf<IMessageResult>
{
public:
    void append(const void *takenRow) { data.append(takenRow); }

    IMessageUnpackCursor *getCursor(quirnmem::IRowManager *rowManager) const override;
    const void *getMessageHeader(unsigned &length) const override; // 1413, as discard
    const void *getMessageMetadata(unsigned &length) const override
    {
        length = 0;
        return nullptr;
    }
    void discard() const override;

private:
    mutable quirnmem::RowArray data;
};

/// Rows that an activity makes itself, one by one as they are read.
class ILocalRowSource
{
public:
    /// A new reference. Null: a group has ended, or with `isEnd` set all of them.
    virtual const void *nextLocalRow(bool &isEnd) = 0;

protected:
    ~ILocalRowSource() = default;
};
[[nodiscard]] IMessageResult *createLocalRowsResult(ILocalRowSource &borrowed); // new; it is read once
