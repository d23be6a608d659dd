#include "kzn/kznserver/remotemerger.h"

#include "kzn/kznserver/remoteadaptor.h"

#include <algorithm>

void CRemoteResultMerger::init(ISteppingMeta &order)
{
    compare = order.queryRangeCompare();
    numFields = order.countFields();
}

void CRemoteResultMerger::add(CQuirnServerQueryPacket *first)
{
    auto entry = std::make_unique<HeapEntry>();
    entry->packet.set(first);
    heap.push_back(std::move(entry));
    anyEmpty = remake = true;
}

// ---- One agent's rows --------------------------------------------------------------------------------------------

void CRemoteResultMerger::open(HeapEntry &entry)
{
    const IMessageResult &result = *entry.packet->result;
    entry.isOpen = true;
    adaptor.removePending(*entry.packet);
    entry.cursor.take(result.getCursor(&adaptor.ctx->queryRowManager()));
    unsigned length;
    const void *continuation = result.getMessageMetadata(length);
    // The length is followed by a byte that is not needed here, and by whether the last row is a match
    constexpr unsigned place = sizeof(unsigned) + 1;
    entry.lastIsComplete = length <= place || static_cast<const byte *>(continuation)[place];
    advance(entry);
}

void CRemoteResultMerger::advance(HeapEntry &entry)
{
    entry.current.clear();
    if (!entry.cursor)
        return;
    entry.current.take(adaptor.getRow(*entry.cursor));
    entry.isLast = entry.cursor->atEOF();
    if (!entry.current)
        entry.cursor.clear();
}

bool CRemoteResultMerger::isWanted(const HeapEntry &entry, const RemoteSeek &seek) const
{
    if (seek.isPlain())
        return entry.isComplete();
    const int order = compare->docompare(entry.current.get(), seek.seek, seek.numFields);
    return order >= 0 && (entry.isComplete() || (order > 0 && seek.stepExtra.returnMismatches()));
}

// ---- All of them -------------------------------------------------------------------------------------------------

/// Moves on after a reply whose rows are used up. Returns false if it was the agent's last reply.
bool CRemoteResultMerger::goToContinuation(HeapEntry &entry, const RemoteSeek &seek)
{
    const Linked<CQuirnServerQueryPacket> next = entry.packet->continuation;
    if (!next)
        return false;
    entry.packet = next;
    entry.isOpen = false;
    adaptor.requestContinuation(*next, seek);
    return true;
}

/// Moves the entry to the next row that is wanted. Returns false if there is none.
bool CRemoteResultMerger::refill(HeapEntry &entry, const RemoteSeek &seek)
{
    do {
        if (!entry.isOpen) {
            if (!entry.packet->result)
                return true; // the reply is on its way
            open(entry);
        }
        while (entry.current && !isWanted(entry, seek)) {
            advance(entry);
            remake = true;
        }
    } while (!entry.current && goToContinuation(entry, seek));
    return bool(entry.current);
}

/// Fills all entries that have no row. It asks for all continuations before it waits for one.
void CRemoteResultMerger::fill(const RemoteSeek &seek)
{
    for (;;) {
        std::erase_if(heap, [&](auto &entry) {
            const bool isFinished = !refill(*entry, seek);
            remake |= isFinished;
            return isFinished;
        });
        if (std::all_of(heap.begin(), heap.end(), [](auto &entry) { return entry->isOpen; }))
            break;
        remake = true;
        adaptor.getNextUnpacker();
    }
    anyEmpty = false;
    if (remake)
        for (size_t pos = heap.size() / 2; pos--;)
            siftDown(pos);
    remake = false;
}

bool CRemoteResultMerger::isNextHere() const
{
    return std::all_of(heap.begin(), heap.end(), [](auto &entry) {
        return entry->isOpen && ((entry->current && !entry->isLast) || !entry->packet->continuation);
    });
}

bool CRemoteResultMerger::isBefore(const HeapEntry &left, const HeapEntry &right) const
{
    const int order = compare->docompare(left.current.get(), right.current.get(), numFields);
    return order ? order < 0 : left.packet->seq < right.packet->seq;
}

void CRemoteResultMerger::siftDown(size_t pos)
{
    for (size_t child; (child = 2 * pos + 1) < heap.size(); pos = child) {
        if (child + 1 < heap.size() && isBefore(*heap[child + 1], *heap[child]))
            child++;
        if (!isBefore(*heap[child], *heap[pos]))
            return;
        std::swap(heap[child], heap[pos]);
    }
}

const void *CRemoteResultMerger::next(const RemoteSeek &seek, bool &wasCompleteMatch)
{
    for (;;) {
        if (anyEmpty || !seek.isPlain())
            fill(seek);
        if (heap.empty())
            return nullptr;
        HeapEntry &top = *heap.front();
        quirnmem::OwnedRow row = std::move(top.current);
        wasCompleteMatch = top.isComplete();
        advance(top);
        if (top.current)
            siftDown(0);
        else
            anyEmpty = remake = true;
        // If the reader accepts positions, it may continue far ahead. Its next seek then tells the agent where to
        // continue.
        if (!top.current && !seek.stepExtra.returnMismatches())
            goToContinuation(top, seek);
        // If the row is only a position, an earlier seek asked for it.
        if (wasCompleteMatch || !seek.isPlain())
            return row.detach();
    }
}
