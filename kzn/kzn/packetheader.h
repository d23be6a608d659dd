#pragma once

#include "kzn/kzn/remoteid.h"
#include "kzn/kzn/requestids.h"
#include "platform/udp/topology.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <string>

/// Activity ids that do not name an activity. In packets, the priority bits come before them.
enum SpecialActivityId : unsigned
{
    QUIRN_IBYTI = 0,            // "I beat you to it": an agent tells the other agents of its channel that it has
                                // started the request
    QUIRN_LACKING = 0x3ffffff5, // an agent does not have that version of the query
    QUIRN_UNLOAD = 0x3ffffff6,
    QUIRN_DEBUGREQUEST = 0x3ffffff7,
    QUIRN_DEBUGCALLBACK = 0x3ffffff8,
    QUIRN_UNREADABLE = 0x3ffffff9,   // a node has another packet key than the sender of the request
    QUIRN_TRACEINFO = 0x3ffffffa,    // log lines and statistics of an agent
    QUIRN_FILECALLBACK = 0x3ffffffb, // an agent asks for a file, and the server answers
    QUIRN_ALIVE = 0x3ffffffc,
    QUIRN_KEYEDLIMIT_EXCEEDED = 0x3ffffffd,
    QUIRN_LIMIT_EXCEEDED = 0x3ffffffe,
    QUIRN_EXCEPTION = 0x3fffffff
};
constexpr unsigned firstSpecialId = 0x3ffffff0; // all from here on name no activity

// The retry word has two bits for each agent of the channel, with the first agent in the lowest bits, and these flags.
constexpr uint16_t QUIRN_BROADCAST = 0x4000; // one of the copies that every channel gets
constexpr uint16_t QUIRN_FASTLANE = 0x8000;
constexpr uint16_t QUERY_ABORTED = 0xffff; // the request has to end
constexpr uint16_t allAgents = uint16_t(~(QUIRN_BROADCAST | QUIRN_FASTLANE));

constexpr uint16_t CONTINUE_SEQUENCE_SKIPTO = 0x8000;
constexpr uint16_t OUTOFBAND_SEQUENCE = 0x8000;

/// The header of every message between servers and agents, in the form in which it is sent.
class QuirnPacketHeader
{
public:
    QuirnPacketHeader() = default; // belongs to no request
    QuirnPacketHeader(const RemoteActivityId &id, unsigned uid, unsigned channel, unsigned overflowSequence);
    /// Makes the header for a reply of that agent.
    QuirnPacketHeader(const QuirnPacketHeader &request, unsigned activityId, unsigned subChannel);
    QuirnPacketHeader(const QuirnPacketHeader &) = default;
    QuirnPacketHeader &operator=(const QuirnPacketHeader &) = default;

    void init(const RemoteActivityId &id, unsigned uid, unsigned channel, unsigned overflowSequence);
    // A worker uses this to remember its request, while other threads compare their requests with it.
    void copy(const QuirnPacketHeader &request);
    void clear() { storeUid(2); }                           // it then belongs to no request
    bool matchPacket(const QuirnPacketHeader &other) const; // the same packet of the same request
    size_t identityHash() const;                            // equal for headers that match
    bool isSpecial() const { return (activityId & ~QUIRN_PRIORITY_MASK) >= firstSpecialId; }
    /// Returns whether its server is also the only agent. No other node is then involved in the request.
    bool staysInProcess() const;
    bool isCallback() const { return activityId == QUIRN_FILECALLBACK || activityId == QUIRN_DEBUGCALLBACK; }

    unsigned priorityHash() const; // decides which agent of the channel comes first
    static constexpr unsigned getSubChannelMask(unsigned subChannel) { return 3u << (2 * subChannel); }
    void clearSubChannels();
    /// Leaves the request to this node, if it serves the channel. Returns false if it does not.
    bool keepHere();
    /// Leaves the request to the first agent. Replies name agents by their places, so that one stays the first if the
    /// others are asked later (putFirst).
    void keepFirst() { std::fill(std::next(std::begin(subChannels)), std::end(subChannels), ServerIdentifier()); }
    void putFirst(ServerIdentifier agent);
    /// Counts another request to every agent, up to 2, because 3 means that an agent has reported an error. Returns the
    /// retry word to send.
    ///
    /// An agent may have taken the request and be unable to reply. The other agents then tell the server that they are
    /// alive, and leave the request to that agent. So if an agent was asked twice in vain while another one answered,
    /// this repetition marks all agents that did not answer as failed, and tells the topology that they are silent.
    uint16_t retry();
    /// Moves agents for which isLast(place) is true to the end. Only call this before the request is sent, because its
    /// retry word depends on the agents' places.
    template <class F> void putLast(F isLast) // of a place
    {
        ServerIdentifier sorted[maxAgentsPerChannel];
        unsigned count = 0;
        for (const bool last : {false, true})
            for (unsigned agent = 0; agent < maxAgentsPerChannel && !subChannels[agent].isNull(); ++agent)
                if (isLast(agent) == last)
                    sorted[count++] = subChannels[agent];
        std::copy(std::begin(sorted), std::end(sorted), subChannels);
    }
    /// Returns whether the request has failed on all agents. A request that stays in the process has only one, however
    /// many copies of the data there are.
    bool allChannelsFailed() const;
    void setException(unsigned subChannel) { retries |= uint16_t(getSubChannelMask(subChannel)); }
    unsigned thisChannelRetries(unsigned subChannel) const { return retries >> (2 * subChannel) & 3; }
    bool hasFailed(unsigned subChannel) const { return thisChannelRetries(subChannel) == 3; }
    uint16_t triedAgents() const { return retries & allAgents; } // the retry word without its flags
    bool isContinuation() const { return continueSequence & uint16_t(~CONTINUE_SEQUENCE_SKIPTO); }
    /// Marks agents that have failed since this request was received.
    void noteFailures(const QuirnPacketHeader &repeated);
    /// Returns this agent's place among the agents of the channel. Throws if it is not one of them.
    unsigned findMySubChannel() const;
    StringBuffer toString() const;

    unsigned packetlength = sizeof(QuirnPacketHeader); // includes this header
    uint16_t retries = 0;
    uint16_t overflowSequence = 0; // counts the packets that one request needed on a channel
    uint16_t continueSequence = 0; // 0: the first request; CONTINUE_SEQUENCE_SKIPTO
    uint16_t channel = 0;          // 0: all channels
    unsigned activityId = 0;
    hash64_t queryHash = 0;
    uint32_t uid = 0;
    ServerIdentifier serverId;                         // the server that sent the request
    ServerIdentifier subChannels[maxAgentsPerChannel]; // the agents of the channel, by preference; ends at the first
                                                       // null
    uint32_t layout = 0;                               // getClusterLayout() of the server

private:
    void storeUid(uint32_t value) { std::atomic_ref<uint32_t>(uid).store(value); }
    uint32_t loadUid() const { return std::atomic_ref<uint32_t>(const_cast<uint32_t &>(uid)).load(); }
};
static_assert(sizeof(QuirnPacketHeader) == 64);

/// A hash of what the nodes of a cluster have to agree on, besides the version of a query: the number of channels, and
/// the form of packets.
uint32_t getClusterLayout();

/// Throws if the server that sent the request has another layout. Its agents would otherwise read other parts of the
/// data than it expects.
void checkLayout(const QuirnPacketHeader &request);
/// Returns a text that says what differs, and what to do about it.
std::string describeOtherLayout(uint32_t other);

/// Returns for how many ms the agents of a request with these priority bits may be silent.
unsigned getSilenceLimit(uint32_t activityId);

/// Hashes requests by their identity, for tables.
struct RequestHash
{
    size_t operator()(const QuirnPacketHeader *header) const { return header->identityHash(); }
};
struct SameRequest
{
    bool operator()(const QuirnPacketHeader *one, const QuirnPacketHeader *other) const
    {
        return one->matchPacket(*other);
    }
};
