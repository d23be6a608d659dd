#include "platform/udp/collator.h"
#include "platform/udp/replysocket.h"
#include <algorithm>
#include <tuple>

namespace {

/// Reads the bytes of a reply across its parts.
class MessageReader
{
public:
    MessageReader(const Message &message, uint64_t start, uint64_t length) : parts(message.parts), left(length)
    {
        skip(start);
    }

    uint64_t remaining() const { return left; }
    /// Returns null, and does not move, if the bytes are not all in one part.
    const byte *takeInPlace(uint64_t length)
    {
        REQUIRE(length <= left);
        settle();
        if (length > parts[part].length - position)
            return nullptr;
        const byte *place = parts[part].data + position;
        position += uint32_t(length);
        left -= length;
        return place;
    }
    void read(uint64_t length, void *out)
    {
        REQUIRE(length <= left);
        left -= length;
        for (auto *to = static_cast<byte *>(out); length;) {
            settle();
            const auto piece = uint32_t(std::min<uint64_t>(length, parts[part].length - position));
            memcpy(to, parts[part].data + position, piece);
            to += piece;
            position += piece;
            length -= piece;
        }
    }

private:
    void skip(uint64_t length)
    {
        for (; part < parts.size() && length >= parts[part].length; part++)
            length -= parts[part].length;
        position = uint32_t(length);
    }
    /// Leaves a part that was read to its end.
    void settle()
    {
        if (position == parts[part].length && part + 1 < parts.size()) {
            part++;
            position = 0;
        }
    }

    const std::vector<Message::Part> &parts;
    size_t part = 0;
    uint32_t position = 0;
    uint64_t left;
};

/// The result is also its cursor, because a reply is only read once.
class MessageResult final : public CInterface, public IMessageResult, public IMessageUnpackCursor
{
public:
    COUNT_THROUGH(CInterface)

    explicit MessageResult(Message &&taken)
        : message(std::move(taken)), rows(message, message.headerLength, rowsLength(message))
    {
        if (message.metaLength) {
            MessageReader reader(message, message.headerLength + rows.remaining(), message.metaLength);
            reader.read(message.metaLength, meta.reserve(message.metaLength));
        }
    }

    IMessageUnpackCursor *getCursor(quirnmem::IRowManager *manager) const override
    {
        rowManager.set(manager);
        return linked(const_cast<MessageResult *>(this));
    }
    const void *getMessageHeader(unsigned &length) const override
    {
        length = message.headerLength;
        return length ? message.parts.front().data : nullptr;
    }
    const void *getMessageMetadata(unsigned &length) const override
    {
        length = meta.length();
        return meta.toByteArray();
    }
    void discard() const override { unwantedDiscarded.fetch_add(1, std::memory_order_relaxed); }

    bool atEOF() const override { return !rows.remaining() && !announced; }
    bool isSerialized() const override { return true; }
    const void *getNext(int length) override
    {
        if (atEOF())
            return nullptr;
        announced = false;
        REQUIRE(length >= 0);
        // An empty row may be at the end of the block. While memory is short, blocks are only for replies that arrive.
        const bool mayStay = length && !(rowManager && quirnmem::isRowMemoryShort());
        const byte *row = mayStay ? rows.takeInPlace(unsigned(length)) : nullptr;
        if (row) {
            quirnmem::linkRow(row); // keeps the block alive
            return row;
        }
        REQUIRE(rowManager);
        quirnmem::OwnedRow copy(rowManager->allocate(unsigned(length), 0));
        rows.read(unsigned(length), const_cast<void *>(copy.get()));
        return copy.detach();
    }
    const RecordLengthType *getNextLength() override
    {
        if (!rows.remaining())
            return nullptr;
        rows.read(sizeof(rowLength), &rowLength);
        announced = true;
        return &rowLength;
    }

private:
    static uint64_t rowsLength(const Message &message)
    {
        uint64_t total = 0;
        for (const Message::Part &part : message.parts)
            total += part.length;
        return total - message.headerLength - message.metaLength;
    }

    const Message message;
    MessageReader rows;
    MemoryBuffer meta;
    mutable Linked<quirnmem::IRowManager> rowManager; // belongs to the reader; for rows that are in several parts
    RecordLengthType rowLength = 0;
    bool announced = false; // the length of the next row was read, so there is a row, even if it is empty
};

IException *createMemLimitException() { return makeError(0, "memory limit exceeded"); }

} // namespace

bool Message::complete()
{
    auto before = [](const Part &a, const Part &b) {
        return std::tie(a.number, a.offset) < std::tie(b.number, b.offset);
    };
    if (!std::is_sorted(parts.begin(), parts.end(), before))
        std::sort(parts.begin(), parts.end(), before);
    uint64_t total = 0;
    uint32_t number = 0;
    for (const Part &part : parts) {
        if (!part.offset && part.number != number++)
            return false;
        total += part.length;
    }
    return headerLength <= parts.front().length && uint64_t(headerLength) + metaLength <= total;
}

std::vector<Message::Part> storeInPieces(const byte *content, uint32_t length, uint32_t number)
{
    std::vector<Message::Part> pieces;
    uint32_t offset = 0;
    do { // a part may be empty
        const uint32_t piece = std::min(length - offset, quirnmem::DataBlock::dataSize());
        Owned<quirnmem::DataBlock> block(bufferManager->tryAllocate());
        if (!block)
            return {};
        byte *data = block->data();
        memcpy(data, content + offset, piece);
        pieces.push_back({std::move(block), data, number, piece, offset});
        offset += piece;
    } while (offset < length);
    return pieces;
}

MessageCollator::MessageCollator(quirnmem::IRowManager *rowManager, ruid_t ruid, IReplyListener *listener,
                                 std::shared_ptr<ReplySockets> sockets)
    : rowManager(rowManager), ruid(ruid), listener(listener), sockets(std::move(sockets))
{
}

MessageCollator::~MessageCollator()
{
    if (replySocket)
        sockets->giveBack(std::move(replySocket));
}

void MessageCollator::add(const DatagramHead &head, std::vector<Message::Part> &&pieces)
{
    for (const Message::Part &piece : pieces)
        bytesReceived.fetch_add(piece.length, std::memory_order_relaxed);
    if (head.flags & sentAgain)
        resends.fetch_add(1, std::memory_order_relaxed);
    activity.store(true, std::memory_order_relaxed);
    if (memLimitExceeded)
        return;
    for (const Message::Part &piece : pieces)
        if (!piece.block->attachToRowMgr(rowManager.get()))
            return refuseMore();

    const Key key{head.session, head.node.netAddress, head.message};
    Message single;
    Message &message = head.parts == 1 ? single : incomplete[key];
    if (message.parts.empty()) {
        message.expected = head.parts;
        message.headerLength = head.headerLength;
        message.metaLength = head.metaLength;
        message.parts = std::move(pieces);
    } else {
        message.parts.insert(message.parts.end(), std::make_move_iterator(pieces.begin()),
                             std::make_move_iterator(pieces.end()));
    }
    if (++message.arrived < message.expected)
        return;
    if (message.complete()) {
        try {
            unsignalled += deliver(std::move(message), head.flags & outOfBand);
        } catch (...) { // there is no memory; the sender will repeat the last part
            std::erase_if(message.parts, [&](const Message::Part &part) { return part.number == head.part; });
            message.arrived--;
            throw;
        }
    }
    if (head.parts != 1)
        incomplete.erase(key);
}

/// Returns false if the reply has replaced another one.
bool MessageCollator::deliver(Message &&message, bool outOfBand)
{
    constexpr size_t mostUnwanted = 1000;
    bool replaces = false;
    {
        LockScope block(lock);
        if (ruid == discardRuid && messages.size() == mostUnwanted) {
            messages.pop_front();
            replaces = true;
        }
        if (outOfBand)
            messages.push_front(std::move(message));
        else
            messages.push_back(std::move(message));
    }
    return !replaces;
}

void MessageCollator::wakeReader()
{
    if (!unsignalled)
        return;
    arrived.signal(unsignalled);
    if (listener)
        listener->repliesArrived(unsignalled);
    unsignalled = 0;
}

IUdpSocket *MessageCollator::openReplySocket()
{
    if (!replySocket && sockets)
        replySocket = sockets->take();
    return replySocket ? &replySocket->querySocket() : nullptr;
}

unsigned MessageCollator::receiveReplies(unsigned timeoutMs) { return add(replySocket->receive(ruid, timeoutMs)); }

unsigned MessageCollator::add(std::vector<Message> &&replies)
{
    for (Message &reply : replies) {
        for (const Message::Part &part : reply.parts) {
            bytesReceived.fetch_add(part.length, std::memory_order_relaxed);
            if (!part.block->attachToRowMgr(rowManager.get()))
                memLimitExceeded = true; // the reader checks this next
        }
        deliver(std::move(reply), false);
        arrived.signal();
    }
    return unsigned(replies.size());
}

void MessageCollator::wakeReceiver() { replySocket->wakeReader(); }

void MessageCollator::refuseMore()
{
    memLimitExceeded = true;
    incomplete.clear();
    arrived.interrupt(createMemLimitException());
    if (listener)
        listener->repliesArrived(1);
}

IMessageResult *MessageCollator::getNextResult(unsigned timeoutMs, bool &anyActivity)
{
    anyActivity = false;
    if (memLimitExceeded)
        throw createMemLimitException();
    const bool any = arrived.wait(timeoutMs);
    anyActivity = activity.exchange(false, std::memory_order_relaxed) || any;
    if (!any)
        return nullptr;
    LockScope block(lock);
    Message next = std::move(messages.front());
    messages.pop_front();
    block.leave();
    return new MessageResult(std::move(next));
}
