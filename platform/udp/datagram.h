// What travels between the sender and the receiver of replies: a head, then rows or a permit. Little-endian.
//
// A reply is one sequence of bytes (its header, its rows, its meta data), cut into parts of equal length; the last one
// is shorter. Each part is a datagram and has a place (`seq`) in the link between the two nodes.
#pragma once
#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/udp/topology.h"
#include <atomic>

/// Differences of counters that wrap.
inline int32_t distance(uint32_t from, uint32_t to) { return int32_t(to - from); }
inline uint32_t later(uint32_t a, uint32_t b) { return distance(a, b) > 0 ? b : a; }

constexpr unsigned linkWindow = 1024;   // parts that may be under way on one link
constexpr uint32_t maxParts = 1u << 20; // of one reply

enum class DatagramKind : uint8_t
{
    part = 1,
    question = 2, // "what has arrived, and may I send more?"
    permit = 3,   // the answer
    replies = 4   // whole ones, outside of the link
};

enum DatagramFlags : uint16_t
{
    senderBlocked = 1, // it has more, and may not send it
    lateQuestion = 2,  // asked after a silence: whatever was sent before has arrived or is lost
    outOfBand = 4,
    sentAgain = 8,
    unheard = 16,  // a question of a sender who has asked several times: what the receiver knows of him may be wrong
    addressed = 32 // the head says whom it is for
};

struct DatagramHead
{
    uint8_t version = 1;
    DatagramKind kind = DatagramKind::part;
    uint16_t flags = 0;
    ServerIdentifier node; // who sends it
    uint64_t session = 0;  // a life of that node's manager, on this link; later ones are greater
    uint32_t sendNo = 0;   // counts transmissions of parts, also repeated ones
    uint32_t waiting = 0;  // parts that wait to be sent
    uint32_t seq = 0;      // of a question: of the next part that is new
    uint32_t oldest = 0;   // nothing below is sent any more
    uint32_t ruid = 0;     // whose reply it is
    uint32_t message = 0;  // numbers the replies of a session
    uint32_t part = 0, parts = 1;
    uint16_t headerLength = 0; // of the whole reply, as is the next but one
    uint16_t padding = 0;      // bytes behind the content
    uint32_t metaLength = 0;

    /// Begins a datagram of that life of the node, for one other node: recorded and sent to a third, it says nothing.
    /// The receiver's address stands in bits that earlier versions of this system pass over, so that they understand
    /// it: the lowest ones of the session, which only its time puts in order, and the highest ones of the flags.
    void address(uint64_t life, ServerIdentifier to)
    {
        session = (life & ~addressInSession) | (to.netAddress & addressInSession);
        flags = uint16_t(addressed | to.netAddress >> 22 << 6);
    }
    /// Those of earlier versions are for whoever gets them.
    bool isFor(ServerIdentifier receiver) const
    {
        return !(flags & addressed) ||
               (session & addressInSession) + (uint32_t(flags) >> 6 << 22) == receiver.netAddress;
    }

private:
    static constexpr uint64_t addressInSession = (1 << 22) - 1;
};
static_assert(sizeof(DatagramHead) == 56);

struct Permit
{
    uint64_t session = 0; // of the sender that it answers
    uint32_t number = 0;  // counts permits; earlier ones that come later are void
    uint32_t base = 0;    // every seq below has arrived
    uint32_t limit = 0;   // sendNo from which on nothing may be sent
    uint32_t seen = 0;    // highest sendNo that has arrived
    uint32_t settled = 0; // transmissions below have arrived or are lost
    uint32_t unused = 0;
    uint64_t arrived[linkWindow / 64]{}; // a bit for each seq from base on

    bool hasArrived(uint32_t seq) const
    {
        uint32_t place = seq - base;
        return place >= 0x80000000 || (place < linkWindow && (arrived[place / 64] >> place % 64 & 1));
    }
};
static_assert(sizeof(Permit) == 32 + linkWindow / 8);

/// A datagram that has been checked and opened.
struct Datagram
{
    DatagramHead head;
    const byte *content = nullptr; // lies in what it was read from, or in the buffer for opened content
    uint32_t length = 0;

    Permit getPermit() const
    {
        Permit permit;
        memcpy(&permit, content, sizeof(permit));
        return permit;
    }
};

/// Another node has sent something under this one's key, since it was last set to false.
extern std::atomic<bool> hasUnderstoodOther;

/// False: no datagram of ours. `key` null: not encrypted. `opened` holds decrypted content.
bool readDatagram(const void *data, size_t length, const MemoryBuffer *key, MemoryBuffer &opened, Datagram &out);

constexpr size_t sealOverhead = 44; // that encryption adds
/// Appends head and content as they are sent.
void sealDatagram(const DatagramHead &head, const void *content, size_t length, const MemoryBuffer *key,
                  MemoryBuffer &out);

/// A sendNo this far behind the highest one seen, or further, was lost: datagrams overtake each other by less.
inline uint32_t provenBehind() { return udpAssumeSequential ? 0 : 3; }

/// A life of a manager that starts now: the time, above the bits for addresses.
uint64_t createSession();

/// Which life of a peer counts.
class PeerSession
{
public:
    enum Judgement
    {
        present,
        begins, // a life that was not known, from now on the present one
        over
    };
    /// An earlier life can only be the present one when the peer's clock was set back: it counts once the other is
    /// silent.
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
    unsigned heard = 0; // msTick
};
