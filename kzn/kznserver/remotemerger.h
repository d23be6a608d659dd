#pragma once

#include "kzn/kznserver/querypacket.h"
#include "platform/streams/stepping.h"

#include <memory>
#include <vector>

class CRemoteResultAdaptor;
class IQuirnServerActivity;

/// Where a reader wants to go on. `rawSeek`: the same fields as the agents' index has them.
struct RemoteSeek
{
    const void *seek;
    const void *rawSeek;
    unsigned numFields, seekLen;
    const SmartStepExtra &stepExtra;

    bool isPlain() const { return !seek || !numFields; } // just the next row
};

/// Merges the rows of agents that each return theirs in order.
///
/// Rows begin when every first request has its reply. From then on each entry has a row, or has none and is about to
/// get its continuation; the heap has the smallest row on top. What has used up its reply asks for the next one only
/// when its rows are needed, with the position that is sought: its agent passes over what would be thrown away here.
///
/// Agents may end a reply with a row that is only a position: they have read up to there and found no match.
class CRemoteResultMerger
{
public:
    explicit CRemoteResultMerger(CRemoteResultAdaptor &adaptor) : adaptor(adaptor) {}

    void init(ISteppingMeta &order);
    void reset() { heap.clear(); }
    void add(CQuirnServerQueryPacket *first); // with its result
    /// New reference; null at the end. For a row that is only a position, wasCompleteMatch is false.
    const void *next(const RemoteSeek &seek, bool &wasCompleteMatch);

private:
    struct HeapEntry
    {
        Owned<IMessageUnpackCursor> cursor;
        quirnmem::OwnedRow current;
        Linked<CQuirnServerQueryPacket> packet; // whose reply it reads, or waits for
        bool isOpen = false;                    // reads it
        bool isLast = false;                    // `current` ends the reply
        bool lastIsComplete = true;             // and is a match then

        bool isComplete() const { return !isLast || lastIsComplete; }
    };

    void open(HeapEntry &entry);
    void advance(HeapEntry &entry);
    bool isWanted(const HeapEntry &entry, const RemoteSeek &seek) const;
    bool goToContinuation(HeapEntry &entry, const RemoteSeek &seek);
    bool refill(HeapEntry &entry, const RemoteSeek &seek);
    void fill(const RemoteSeek &seek);
    bool isBefore(const HeapEntry &left, const HeapEntry &right) const;
    void siftDown(size_t pos);

    CRemoteResultAdaptor &adaptor;
    std::vector<std::unique_ptr<HeapEntry>> heap;
    bool anyEmpty = false; // an entry lacks its row
    bool remake = false;   // the heap's order does not hold
    IRangeCompare *compare = nullptr;
    unsigned numFields = 0;
};
