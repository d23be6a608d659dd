#pragma once

#include "kzn/kznserver/remoteadaptor.h"
#include "platform/core/buffer.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/rowbuilder.h"

/// What agents need to know about a row of an activity's input. It is made for each row, and sent as its bytes.
class SentRow
{
public:
    /// Null means that nothing is sent.
    explicit SentRow(IOutputMetaData *meta) : meta(meta) {}
    SentRow(const SentRow &) = delete;
    SentRow &operator=(const SentRow &) = delete;

    /// `extract` builds the row and returns its size.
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

    /// Adds an entry to a request: `head`, the length of the row, and the row. If isLengthKnown is set, the length is
    /// left out.
    template <class Head>
    void writeEntry(CRemoteResultAdaptor &requests, unsigned partNo, unsigned subFile, const Head &head,
                    bool isLengthKnown = false) const
    {
        REQUIRE(!isLengthKnown || size == meta.getFixedSize());
        const SentBytes row(meta, bytes.toByteArray(), size);
        isLengthKnown ? requests.ask(partNo, subFile, {head, row}) : requests.ask(partNo, subFile, {head, size, row});
    }
    bool isFixedSize() const { return meta.isFixedSize(); }

private:
    const SentFormat meta;
    MemoryBuffer bytes; // as long as the longest row so far
    RtlBufferRowBuilder builder{bytes};
    uint32_t size = 0; // size of the row in `bytes`
};
