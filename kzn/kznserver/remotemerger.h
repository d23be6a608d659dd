#pragma once

#include "kzn/kznserver/querypacket.h"
#include "platform/streams/stepping.h"

#include <memory>
#include <vector>

class CRemoteResultAdaptor;
class IQuirnServerActivity;

/// Tells where a reader wants to continue. `rawSeek` has the same fields as `seek`, in the form of the agents' index.
struct RemoteSeek
{
    const void *seek;
    const void *rawSeek;
    unsigned numFields, seekLen;
    const SmartStepExtra &stepExtra;

    bool isPlain() const { return !seek || !numFields; } // asks only for the next row
};

/// Merges the rows of several agents. Each agent returns its rows in order.
///
/// Merging begins when every first request has its reply. From then on, each entry either has a row or is about to get
/// its continuation. The heap has the smallest row on top. When an entry has used up its reply, it asks for the next
/// one only when its rows are needed. It sends the position that is sought, so that the agent can skip rows that would
/// be dropped here.
///
/// The last row of a reply may be only a position: the agent has read up to it and found no match.
class CRemoteResultMerger
{
public:
    explicit CRemoteResultMerger(CRemoteResultAdaptor &adaptor) : adaptor(adaptor) {}

    void init(ISteppingMeta &order);
    void reset() { heap.clear(); }
    void add(CQuirnServerQueryPacket *first); // has to have its result
    /// Returns a new reference, or null at the end. Sets wasCompleteMatch to false if the row is only a position.
    const void *next(const RemoteSeek &seek, bool &wasCompleteMatch);
    bool isNextHere() const; // whether `next` needs no other reply, and asks for none

private:
    struct HeapEntry
    {
        Owned<IMessageUnpackCursor> cursor;
        quirnmem::OwnedRow current;
        Linked<CQuirnServerQueryPacket> packet; // its reply is being read, or is awaited
        bool isOpen = false;                    // whether the reply is being read
        bool isLast = false;                    // whether `current` is the last row of the reply
        bool lastIsComplete = true;             // whether the last row is a match, not only a position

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
    bool anyEmpty = false; // an entry has no row
    bool remake = false;   // the heap has to be sorted again
    IRangeCompare *compare = nullptr;
    unsigned numFields = 0;
};
