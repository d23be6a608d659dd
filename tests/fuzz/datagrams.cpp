// What comes from other nodes by the ports for replies: parts of replies, whole ones, questions, permits. Each datagram
// of the input has its length in front, as u16.

#include "platform/rowmem/rowmem.h"
#include "platform/udp/collator.h"
#include "platform/udp/receivelink.h"
#include "platform/udp/replysocket.h"
#include "platform/udp/sendlink.h"
#include "tests/fuzz/fuzz.h"

namespace {

constexpr uint64_t session = 1;

void readRows(IMessageResult &result, quirnmem::IRowManager &rows)
{
    unsigned length;
    result.getMessageHeader(length);
    result.getMessageMetadata(length);
    Owned<IMessageUnpackCursor> cursor(result.getCursor(&rows));
    while (const RecordLengthType *next = cursor->getNextLength()) {
        memcpy(&length, next, sizeof(length));
        quirnmem::OwnedRow row(cursor->getNext(int(length)));
    }
}

/// Both ends of a link, without the threads that read the ports.
class Node
{
public:
    Node() : sender(context, peer)
    {
        auto reply = std::make_shared<OutgoingReply>();
        reply->request = 1;
        reply->parts = reply->left = 20;
        std::vector<OutgoingPart> parts;
        for (unsigned i = 0; i < reply->parts; i++)
            parts.push_back({reply, Owned<quirnmem::DataBlock>(bufferManager->allocate()), i, 100});
        sender.send(std::move(parts));
    }
    void receive(const Datagram &datagram)
    {
        if (datagram.head.kind == DatagramKind::replies)
            return deliverWhole(datagram);
        if (datagram.head.kind == DatagramKind::permit) {
            sender.receive(datagram, 0);
        } else if (link.note(datagram.head, 0) && datagram.head.kind == DatagramKind::part) {
            if (link.isNew(datagram.head.seq))
                deliver(datagram);
            link.mark(datagram.head.seq);
            MUST_HOLD(!link.isNew(datagram.head.seq));
        }
        if (link.needsPermitNow(datagram.head))
            link.makePermit(10);
    }
    void readReplies()
    {
        bool more = true;
        while (more)
            reads([&] {
                Owned<IMessageResult> result(collator->getNextResult(0, more));
                more = bool(result);
                if (result)
                    readRows(*result, *rows);
            });
        collator.clear();
        MUST_HOLD(!rows->hasLiveRows());
    }

private:
    void deliver(const Datagram &datagram)
    {
        collator->add(datagram.head, storeInPieces(datagram.content, datagram.length, datagram.head.part));
    }
    void deliverWhole(Datagram datagram)
    {
        const Owned<quirnmem::DataBlock> block = copyContent(datagram);
        datagram.content = block->data();
        collator->add(splitReplies(datagram, block.get()));
    }
    static Owned<quirnmem::DataBlock> copyContent(const Datagram &datagram)
    {
        Owned<quirnmem::DataBlock> block(bufferManager->allocate());
        memcpy(block->data(), datagram.content, datagram.length);
        return block;
    }

    static inline const ServerIdentifier peer{0x7f000001};
    static inline const auto context = std::make_shared<SendContext>(peer, session, 9, 9, 50, nullptr, 0,
                                                                     peer.getIpAddress()); // port 9 discards
    SendLink sender;
    ReceiveLink link{peer};
    Owned<quirnmem::IRowManager> rows{quirnmem::createRowManager(4 << 20)};
    Owned<MessageCollator> collator{new MessageCollator(rows.get(), 5)};
};

} // namespace

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    Node node;
    MemoryBuffer input, opened;
    input.wrap(size, data);
    reads([&] {
        for (;;) {
            uint16_t length;
            input.read(length);
            length = uint16_t(std::min<unsigned>(length, input.remaining()));
            Datagram datagram;
            if (readDatagram(input.take(length), length, nullptr, opened, datagram))
                node.receive(datagram);
        }
    });
    node.readReplies();
    return 0;
}
