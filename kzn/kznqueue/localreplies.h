#pragma once

#include "kzn/kzn/packetheader.h"
#include "platform/core/buffer.h"
#include "platform/udp/messages.h"

class QuirnLocalReceiveManager;

/// A reply that did not leave the process. Its collator chains the waiting ones.
class LocalMessageResult : public CInterfaceOf<IMessageResult>
{
public:
    explicit LocalMessageResult(const QuirnPacketHeader &header) : header(header) {}

    const void *getMessageHeader(unsigned &length) const override
    {
        length = sizeof(header);
        return &header;
    }
    const void *getMessageMetadata(unsigned &length) const override
    {
        length = meta.length();
        return meta.toByteArray();
    }
    void discard() const override {}

    virtual unsigned rowBytes() const = 0;
    virtual bool attachTo(quirnmem::IRowManager *) { return true; } // false: over the memory limit

    const QuirnPacketHeader header;
    MemoryBuffer meta;
    LocalMessageResult *next = nullptr;
};

/// Returns a new packer. With `blocked`, the rows are in data blocks: they are read there without a copy, and count
/// against the memory of the query that waits for them.
IMessagePacker *createLocalMessagePacker(QuirnLocalReceiveManager &receivers, const QuirnPacketHeader &header,
                                         bool outOfBand, bool blocked);

/// Only gathers rows in `data`, in the form of a reply: rows of variable size follow their u32 length.
class CDummyMessagePacker final : public CInterfaceOf<IMessagePacker>
{
public:
    void *getBuffer(unsigned len, bool variable) override;
    void putBuffer(const void *buf, unsigned len, bool variable) override;
    void flush() override {}
    void flushBehind(const MemoryBuffer &first, unsigned headerLength) override; // throws 1413
    void sendMetaInfo(const void *buf, unsigned len) override;                   // throws 1413
    unsigned size() const override { return data.length(); }

    MemoryBuffer data;
};
