#pragma once

#include "kzn/kznserver/remoteadaptor.h"
#include "platform/core/buffer.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/rowbuilder.h"

/// What a row of an activity's input brings for the agents: made anew for each, and sent as its bytes.
class SentRow
{
public:
    /// Null: nothing is sent.
    explicit SentRow(IOutputMetaData *meta) : meta(meta) {}
    SentRow(const SentRow &) = delete;
    SentRow &operator=(const SentRow &) = delete;
    /// Rows that own others cannot be sent.
    static void check(IOutputMetaData *meta)
    {
        if (meta && (meta->getMetaFlags() & MDFneedserializedisk))
            throwUnimplemented("Child datasets in what is sent with a lookup");
    }

    /// `extract` builds the row and answers its size.
    template <class Extract> void make(const Extract &extract)
    {
        clear();
        builder.need(meta.getInitialSize(), nullptr);
        const size32_t made = extract(builder);
        REQUIRE(made <= bytes.length());
        size = made;
    }
    void clear() { size = 0; }
    const void *query() const { return size ? bytes.toByteArray() : nullptr; }

    /// Puts an entry into a request: `head`, and the row behind its length.
    template <class Head>
    void writeEntry(CRemoteResultAdaptor &requests, unsigned partNo, unsigned subFile, const Head &head,
                    bool isLengthKnown = false) const
    {
        REQUIRE(!isLengthKnown || size == meta.getFixedSize());
        const size32_t lengthSize = isLengthKnown ? 0 : sizeof(size);
        auto *entry = static_cast<byte *>(requests.getMem(partNo, subFile, sizeof(head) + lengthSize + size));
        memcpy(entry, &head, sizeof(head));
        memcpy(entry + sizeof(head), &size, lengthSize);
        if (size)
            memcpy(entry + sizeof(head) + lengthSize, bytes.toByteArray(), size);
    }
    bool isFixedSize() const { return meta.isFixedSize(); }

private:
    const CachedOutputMetaData meta;
    MemoryBuffer bytes; // as many as the longest row so far had
    RtlBufferRowBuilder builder{bytes};
    uint32_t size = 0; // of the row in them
};
