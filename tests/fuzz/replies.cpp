// A reply of another node: one that came in one datagram with others, at once or in parts, is the same reply. The
// input: u16 length of the parts, a byte that mixes their order, a byte each for the lengths of header and meta data,
// then all of its bytes.

#include "platform/core/text.h"
#include "platform/rowmem/rowmem.h"
#include "platform/udp/collator.h"
#include "platform/udp/replysocket.h"
#include "tests/fuzz/fuzz.h"

#include <algorithm>
#include <vector>

namespace {

// Only points into the input, which has to outlive it. The lengths of header and meta data come
// from the input unchecked and may exceed the whole length.
struct Reply
{
    const byte *bytes;
    uint32_t length;
    uint16_t headerLength;
    uint32_t metaLength;
};

// The length must fit into one block; the entry point checks this before any reply is built.
Owned<quirnmem::DataBlock> copyOf(const void *bytes, size_t length)
{
    Owned<quirnmem::DataBlock> block(bufferManager->allocate());
    memcpy(block->data(), bytes, length);
    return block;
}

/// All that a reader gets of the replies that `receive` puts into a collator.
template <class F> std::string contentOf(F receive)
{
    constexpr unsigned mostMemory = 64 << 20;
    const Owned<quirnmem::IRowManager> rows(quirnmem::createRowManager(mostMemory));
    std::string content;
    {
        // The inner scope ends the collator and the results before live rows are looked for, so
        // that what they hold does not count as left over.
        const Owned<MessageCollator> collator(new MessageCollator(rows.get(), 1));
        receive(*collator);
        collator->wakeReader();
        bool more;
        while (const Owned<IMessageResult> result{collator->getNextResult(0, more)}) {
            unsigned length;
            const void *part = result->getMessageHeader(length);
            content.append("header ").append(static_cast<const char *>(part), length);
            part = result->getMessageMetadata(length);
            content.append("meta ").append(static_cast<const char *>(part), length);
            // Rows read before a refusal stay in the content. Both ways of receiving therefore
            // have to fail after the same row, not merely both fail.
            const bool areWhole = reads([&] {
                const Owned<IMessageUnpackCursor> cursor(result->getCursor(rows.get()));
                while (const RecordLengthType *next = cursor->getNextLength()) {
                    // Copied bytewise, as the length may lie at an unaligned address within the
                    // message.
                    memcpy(&length, next, sizeof(length));
                    const quirnmem::OwnedRow row(cursor->getNext(int(length)));
                    content.append("row ").append(static_cast<const char *>(row.get()), length);
                }
            });
            content += areWhole ? "end" : "refused";
        }
    }
    MUST_HOLD(!rows->hasLiveRows());
    return content;
}

// Cuts the reply into parts and adds them in a rotated order. 10 bytes with a part length of 4
// make 3 parts of 4, 4 and 2 bytes; with order 1 they arrive as 1, 2, 0. The part length must not
// be 0.
void receiveParts(MessageCollator &collator, const Reply &reply, uint32_t partLength, unsigned order)
{
    DatagramHead head;
    head.headerLength = reply.headerLength;
    head.metaLength = reply.metaLength;
    head.parts = std::max(1u, (reply.length + partLength - 1) / partLength);
    for (uint32_t i = 0; i < head.parts; i++) {
        head.part = (i + order) % head.parts;
        const uint32_t from = head.part * partLength, length = std::min(partLength, reply.length - from);
        collator.add(head, storeInPieces(reply.bytes + from, length, head.part));
    }
}

// Lays out a datagram with a single short reply: four 32-bit numbers, then the bytes, then the
// size that spaceFor demands. Bytes added by the resize are zero.
void receiveWhole(MessageCollator &collator, const Reply &reply)
{
    const uint32_t head[] = {reply.length, reply.headerLength, reply.metaLength, 0};
    std::string bytes(reinterpret_cast<const char *>(head), sizeof(head));
    bytes.append(reinterpret_cast<const char *>(reply.bytes), reply.length);
    bytes.resize(ShortReplies::spaceFor(reply.length));
    // The datagram points into this block, so the block has to live until the replies have been
    // split off.
    const Owned<quirnmem::DataBlock> block = copyOf(bytes.data(), bytes.size());
    Datagram datagram;
    datagram.content = block->data();
    datagram.length = uint32_t(bytes.size());
    collator.add(splitReplies(datagram, block.get()));
}

} // namespace

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    constexpr size_t before = 5;
    // At least one byte of reply must remain, because its length is a divisor below.
    if (size <= before || ShortReplies::spaceFor(size) > quirnmem::DataBlock::dataSize())
        return 0;
    uint16_t partLength;
    memcpy(&partLength, data, sizeof(partLength));
    const Reply reply{data + before, uint32_t(size - before), data[3], data[4]};
    const uint32_t least = std::max<uint32_t>(reply.headerLength, 1); // the header is in the first part
    const std::string whole = contentOf([&](MessageCollator &to) { receiveWhole(to, reply); });
    // A part as long as the reply makes exactly one part.
    MUST_HOLD(whole == contentOf([&](MessageCollator &to) { receiveParts(to, reply, reply.length, 0); }));
    MUST_HOLD(whole == contentOf([&](MessageCollator &to) {
                  // The part length runs from least to least plus the reply's length minus 1. For
                  // 10 bytes, a header of 4 and an input value of 13 it is 4 + 3 = 7, which makes
                  // parts of 7 and 3 bytes.
                  receiveParts(to, reply, least + partLength % reply.length, data[2]);
              }));
    return 0;
}
