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
    /// Rows that own others cannot be sent.
    static void check(IOutputMetaData *meta)
    {
        if (meta && (meta->getMetaFlags() & MDFneedserializedisk))
            throwUnimplemented("Child datasets in what is sent with a lookup");
    }

    /// `extract` builds the row and answers its size.
    template <class Extract> void make(Extract extract)
    {
        bytes.clear();
        RtlBufferRowBuilder builder(bytes);
        builder.ensureCapacity(meta.getInitialSize(), nullptr);
        builder.finish(extract(builder));
    }
    void clear() { bytes.clear(); }
    const void *query() const { return bytes.length() ? bytes.toByteArray() : nullptr; }

    /// Puts an entry into a request: `head`, and the row behind its length.
    template <class Head>
    void writeEntry(CRemoteResultAdaptor &requests, unsigned partNo, unsigned subFile, const Head &head,
                    bool isLengthKnown = false) const
    {
        const uint32_t size = bytes.length();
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
    MemoryBuffer bytes;
};
