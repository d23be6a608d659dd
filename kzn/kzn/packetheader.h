#pragma once

#include "kzn/kzn/remoteid.h"
#include "kzn/kzn/requestids.h"
#include "platform/udp/topology.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <string>

/// Activity ids that name no activity; in packets with the priority bits in front.
enum SpecialActivityId : unsigned
{
    QUIRN_IBYTI = 0,            // "I beat you to it": one agent of a channel tells the others
    QUIRN_LACKING = 0x3ffffff5, // an agent has not got that version of the query
    QUIRN_UNLOAD = 0x3ffffff6,
    QUIRN_DEBUGREQUEST = 0x3ffffff7,
    QUIRN_DEBUGCALLBACK = 0x3ffffff8,
    QUIRN_UNREADABLE = 0x3ffffff9,   // a node has another packet key than whoever asked it
    QUIRN_TRACEINFO = 0x3ffffffa,    // log lines and statistics of an agent
    QUIRN_FILECALLBACK = 0x3ffffffb, // an agent asks for a file, and the server answers
    QUIRN_ALIVE = 0x3ffffffc,
    QUIRN_KEYEDLIMIT_EXCEEDED = 0x3ffffffd,
    QUIRN_LIMIT_EXCEEDED = 0x3ffffffe,
    QUIRN_EXCEPTION = 0x3fffffff
};

// The retry word: two bits for each agent of the channel, the first one lowest, and
constexpr uint16_t QUIRN_BROADCAST = 0x4000; // one of the copies that every channel gets
constexpr uint16_t QUIRN_FASTLANE = 0x8000;
constexpr uint16_t QUERY_ABORTED = 0xffff; // the request is to end
constexpr uint16_t allAgents = uint16_t(~(QUIRN_BROADCAST | QUIRN_FASTLANE));

constexpr uint16_t CONTINUE_SEQUENCE_SKIPTO = 0x8000;
constexpr uint16_t OUTOFBAND_SEQUENCE = 0x8000;

/// The first bytes of every message between servers and agents, as they are sent.
class QuirnPacketHeader
{
public:
    QuirnPacketHeader() = default; // of no request
    QuirnPacketHeader(const RemoteActivityId &id, unsigned uid, unsigned channel, unsigned overflowSequence);
    /// Of a reply of that agent.
    QuirnPacketHeader(const QuirnPacketHeader &request, unsigned activityId, unsigned subChannel);
    QuirnPacketHeader(const QuirnPacketHeader &) = default;
    QuirnPacketHeader &operator=(const QuirnPacketHeader &) = default;

    void init(const RemoteActivityId &id, unsigned uid, unsigned channel, unsigned overflowSequence);
    // A worker remembers its request this way, while others compare theirs with it
    void copy(const QuirnPacketHeader &request);
    void clear() { storeUid(2); }                           // of no request
    bool matchPacket(const QuirnPacketHeader &other) const; // the same packet of the same request
    size_t identityHash() const;                            // equal for those that match
    bool isSpecial() const { return (activityId & ~QUIRN_PRIORITY_MASK) >= 0x3ffffff0; } // names no activity
    /// Its server is also the only agent: no other node has to do with the request.
    bool staysInProcess() const;
    bool isCallback() const { return activityId == QUIRN_FILECALLBACK || activityId == QUIRN_DEBUGCALLBACK; }

    unsigned priorityHash() const; // decides which agent of the channel comes first
    static constexpr unsigned getSubChannelMask(unsigned subChannel) { return 3u << (2 * subChannel); }
    void clearSubChannels();
    /// Counts one more asking of every agent, up to 2: 3 is for agents that reported an error. Returns the retry word
    /// to send.
    ///
    /// An agent may have taken the request and be unable to reply. The others then tell the server that they are
    /// alive, and leave the request to that agent. So once an agent was asked twice in vain while another one
    /// answered, all agents that did not answer are left out of this one asking: they are sent as if they had failed.
    uint16_t retry();
    /// Only before the request is sent: its retry word goes by the agents' places.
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
    /// A request that stays in the process has one agent, however many copies of the data there are.
    bool allChannelsFailed() const;
    void setException(unsigned subChannel) { retries |= uint16_t(getSubChannelMask(subChannel)); }
    unsigned thisChannelRetries(unsigned subChannel) const { return retries >> (2 * subChannel) & 3; }
    bool hasFailed(unsigned subChannel) const { return thisChannelRetries(subChannel) == 3; }
    uint16_t triedAgents() const { return retries & allAgents; } // the retry word without its flags
    bool isContinuation() const { return continueSequence & uint16_t(~CONTINUE_SEQUENCE_SKIPTO); }
    /// Takes over which agents have failed since this request was received.
    void noteFailures(const QuirnPacketHeader &repeated);
    /// This agent's place among those of the channel. An error when it is none of them.
    unsigned findMySubChannel() const;
    StringBuffer toString() const;

    unsigned packetlength = sizeof(QuirnPacketHeader); // with this header
    uint16_t retries = 0;
    uint16_t overflowSequence = 0; // of the packets that one request needed on a channel
    uint16_t continueSequence = 0; // 0: the first request; CONTINUE_SEQUENCE_SKIPTO
    uint16_t channel = 0;          // 0: all
    unsigned activityId = 0;
    hash64_t queryHash = 0;
    uint32_t uid = 0;
    ServerIdentifier serverId;                         // who sent the request
    ServerIdentifier subChannels[maxAgentsPerChannel]; // who serves the channel, by preference; ends at the first null
    uint32_t layout = 0;                               // getClusterLayout() of the server; 0: its build does not tell

private:
    void storeUid(uint32_t value) { std::atomic_ref<uint32_t>(uid).store(value); }
    uint32_t loadUid() const { return std::atomic_ref<uint32_t>(const_cast<uint32_t &>(uid)).load(); }
};
static_assert(sizeof(QuirnPacketHeader) == 64);

/// What the nodes of a cluster have to agree on beside the version of a query: how many channels the data is spread
/// over, and what packets look like.
uint32_t getClusterLayout();
/// Throws when the server that has sent the request has another layout: its agents would read other parts of the data
/// than it expects.
void checkLayout(const QuirnPacketHeader &request);
/// Says what differs, and what to do about it.
std::string describeOtherLayout(uint32_t other);

/// For how many ms the agents of a request with these priority bits may say nothing.
unsigned getSilenceLimit(uint32_t activityId);

/// For tables of requests by what names them.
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
