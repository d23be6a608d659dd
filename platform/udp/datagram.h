// The format of datagrams between the sender and the receiver of replies: a head, and then rows or a permit. Numbers
// are little-endian.
//
// A reply is one sequence of bytes: its header, its rows and its metadata. It is cut into parts of equal length, of
// which the last may be shorter. Each part is a datagram, and has a number (`seq`) in the link between the two nodes.
#pragma once
#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/udp/topology.h"
#include <atomic>

/// These compare counters that may wrap around.
inline int32_t distance(uint32_t from, uint32_t to) { return int32_t(to - from); }
inline uint32_t later(uint32_t a, uint32_t b) { return distance(a, b) > 0 ? b : a; }

constexpr unsigned linkWindow = 1024;   // parts that may be in transit on one link
constexpr uint32_t maxParts = 1u << 20; // for one reply

enum class DatagramKind : uint8_t
{
    part = 1,
    question = 2, // asks what has arrived, and whether more may be sent
    permit = 3,   // the answer to a question
    replies = 4   // whole replies, which do not belong to the link
};

enum DatagramFlags : uint16_t
{
    senderBlocked = 1, // the sender has more parts, but may not send them
    lateQuestion = 2,  // asked after a silence: all that was sent before has arrived or is lost
    outOfBand = 4,
    sentAgain = 8,
    unheard = 16 // asked by a sender that has asked several times: the receiver may know something wrong about it
};

struct DatagramHead
{
    uint8_t version = 1;
    DatagramKind kind = DatagramKind::part;
    uint16_t flags = 0;
    ServerIdentifier node;     // the sender
    uint64_t session = 0;      // identifies the life of the sender's manager; later lives have higher numbers
    ServerIdentifier receiver; // others ignore the datagram, in case somebody has recorded it and sends it to them
    uint32_t sendNo = 0;       // counts transmissions of parts, including repeated ones
    uint32_t waiting = 0;      // how many parts wait to be sent
    uint32_t seq = 0;          // in a question: the seq of the next new part
    uint32_t oldest = 0;       // the sender will not send anything below this seq
    uint32_t ruid = 0;         // the request that is answered
    uint32_t message = 0;      // counts the replies of a session
    uint32_t part = 0, parts = 1;
    uint16_t headerLength = 0; // for the whole reply, as is metaLength
    uint16_t padding = 0;      // bytes after the content
    uint32_t metaLength = 0;
    uint32_t unused = 0;
};
static_assert(sizeof(DatagramHead) == 64);

struct Permit
{
    uint64_t session = 0; // the session of the sender that gets the answer
    uint32_t number = 0;  // counts permits; a permit that arrives after a later one is ignored
    uint32_t base = 0;    // all parts below this seq have arrived
    uint32_t limit = 0;   // the first sendNo that may not be used yet
    uint32_t seen = 0;    // the highest sendNo that has arrived
    uint32_t settled = 0; // all transmissions below this sendNo have arrived or are lost
    uint32_t unused = 0;
    uint64_t arrived[linkWindow / 64]{}; // a bit for each seq, beginning with `base`

    bool hasArrived(uint32_t seq) const
    {
        uint32_t place = seq - base;
        return place >= 0x80000000 || (place < linkWindow && (arrived[place / 64] >> place % 64 & 1));
    }
};
static_assert(sizeof(Permit) == 32 + linkWindow / 8);

/// A datagram that was checked and decrypted.
struct Datagram
{
    DatagramHead head;
    const byte *content = nullptr; // points into the received data, or into the buffer for decrypted content
    uint32_t length = 0;

    Permit getPermit() const
    {
        Permit permit;
        memcpy(&permit, content, sizeof(permit));
        return permit;
    }
};

/// True if another node has sent something with the same key as this node, since this was last set to false.
extern std::atomic<bool> hasUnderstoodOther;

/// Returns false if this is not a valid datagram. Without a key, datagrams are not encrypted. Decrypted content is
/// stored in `opened`.
bool readDatagram(const void *data, size_t length, const MemoryBuffer *key, MemoryBuffer &opened, Datagram &out);

constexpr size_t sealOverhead = 44; // bytes that encryption adds
/// Appends head and content in the form in which they are sent.
void sealDatagram(const DatagramHead &head, const void *content, size_t length, const MemoryBuffer *key,
                  MemoryBuffer &out);

/// A transmission is lost if its sendNo is this far, or further, below the highest one that has arrived. Datagrams
/// overtake each other by less.
inline uint32_t provenBehind() { return udpAssumeSequential ? 0 : 3; }

/// Returns the number for a manager that starts now.
uint64_t createSession();

/// Tells which life of a peer is the current one.
class PeerSession
{
public:
    enum Judgement
    {
        present,
        begins, // a new life, which is the current one from now on
        over
    };
    /// A life with a lower number can only be new if the clock of the peer was set back. So it is accepted after the
    /// other one has been silent for some time.
    Judgement judge(uint64_t named, unsigned now)
    {
        constexpr unsigned silence = 2000;
        if (named == session) {
            heard = now;
            return present;
        }
        if (session && named < session && now - heard < silence)
            return over;
        session = named;
        heard = now;
        return begins;
    }
    uint64_t get() const { return session; }
    unsigned lastHeard() const { return heard; }

private:
    uint64_t session = 0;
    unsigned heard = 0; // msTick of the last datagram
};
