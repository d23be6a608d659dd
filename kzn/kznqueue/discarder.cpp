/*
 * A background thread reads the messages of the collator registered under discardRuid and drops
 * them, except that it answers an agent's question with a refusal. createPacketDiscarder starts
 * the thread, and stop() ends it by setting a flag, interrupting the wait and joining.
 */
#include "kzn/kzn/packetheader.h"
#include "kzn/kznplan/logger.h"
#include "kzn/kznqueue/callback.h"
#include "kzn/kznqueue/queue.h"
#include "platform/core/clock.h"
#include "platform/observe/keepgoing.h"
#include "platform/rowmem/rowmem.h"
#include "platform/threads/thread.h"
#include "platform/udp/messages.h"

namespace {

/// Reads the replies that nobody waits for any more.
class DiscardingThread final : public Thread
{
public:
    DiscardingThread() : Thread("PacketDiscarder") {}
    // Runs before the members are destroyed, so the receive manager gives up the collator while
    // `replies` still holds it.
    ~DiscardingThread() override { QOQ->queryReceiveManager()->detachCollator(replies.get()); }

    int run() override
    {
        constexpr unsigned pauseMs = 100;
        while (!aborted) {
            try {
                bool anyActivity;
                Owned<IMessageResult> unwanted(replies->getNextResult(5000, anyActivity));
                if (unwanted)
                    discard(*unwanted);
            } catch (...) {
                // stop() sets the flag before it interrupts, so its own exception always finds
                // `aborted` set here. Other failures are logged, and the pause keeps a lasting one
                // from flooding the log.
                if (aborted) { // the wait was aborted
                    dropCaught();
                    break;
                }
                logCaught("Discarding an unwanted message");
                sleepMs(pauseMs);
            }
        }
        return 0;
    }
    void stop()
    {
        aborted = true;
        replies->interrupt(nullptr);
        join();
    }

private:
    void discard(const IMessageResult &unwanted) const
    {
        if (doTrace(traceQuirnPackets))
            DBGLOG("Discarding unwanted message");
        unsigned length;
        auto header = static_cast<const QuirnPacketHeader *>(unwanted.getMessageHeader(length));
        if (length < sizeof(*header))
            DBGLOG("Unwanted message had no header?!");
        else if (header->isCallback())
            refuse(*header, unwanted);
    }

    /// Refuses a question, so that the agent need not wait until it gives up by itself.
    void refuse(const QuirnPacketHeader &header, const IMessageResult &question) const
    {
        Owned<IMessageUnpackCursor> cursor(question.getCursor(rowManager.get()));
        RecordLengthType length = 0;
        // Without a length, `length` stays 0, no row is read, and the question is logged as
        // unrecognised.
        if (const RecordLengthType *place = cursor->getNextLength())
            memcpy(&length, place, sizeof(length));
        // getNext takes an int, so a length above INT32_MAX would turn negative.
        quirnmem::OwnedRow row(length && length <= INT32_MAX ? cursor->getNext(int(length)) : nullptr);
        StringBuffer name;
        if (row && getCallbackName(header, row.get(), length, name))
            QOQ->sendAbortCallback(header, name.text(), logctx);
        else
            DBGLOG("Unrecognized format in discarded callback");
    }

    // The order of these members matters: the row manager is built with `logctx`, and destruction
    // runs in reverse, so the collator is released first and the logger last.
    StringContextLogger logctx{"PacketDiscarder"};
    const quirnmem::RunMemory rowManager = quirnmem::createRowManager(0, nullptr, logctx);
    // No query waits for these replies, so no memory limit applies to them.
    const Owned<IMessageCollator> replies{QOQ->queryReceiveManager()->createMessageCollator(nullptr, discardRuid)};
    std::atomic<bool> aborted{false};
};

class PacketDiscarder final : public CInterfaceOf<IPacketDiscarder>
{
public:
    void start() override { thread->start(); }
    void stop() override { thread->stop(); }

private:
    const Owned<DiscardingThread> thread{new DiscardingThread};
};

} // namespace

IPacketDiscarder *createPacketDiscarder()
{
    // If start() throws, the Owned releases the discarder. The caller gets the reference only once
    // the thread has started.
    Owned<PacketDiscarder> discarder(new PacketDiscarder);
    discarder->start();
    return discarder.detach();
}
