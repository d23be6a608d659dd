#include "kzn/kzn/packetheader.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "platform/core/error.h"
#include "platform/core/hash.h"

#include <algorithm>

QuirnPacketHeader::QuirnPacketHeader(const RemoteActivityId &id, unsigned uid, unsigned channel,
                                     unsigned overflowSequence)
{
    init(id, uid, channel, overflowSequence);
}

QuirnPacketHeader::QuirnPacketHeader(const QuirnPacketHeader &request, unsigned activityId, unsigned subChannel)
    : QuirnPacketHeader(request)
{
    packetlength = sizeof(QuirnPacketHeader);
    this->activityId = activityId;
    if (activityId >= firstSpecialId && activityId <= QUIRN_EXCEPTION)
        overflowSequence |= OUTOFBAND_SEQUENCE;
    retries = uint16_t(getSubChannelMask(subChannel) | (request.retries & ~allAgents));
}

void QuirnPacketHeader::init(const RemoteActivityId &id, unsigned newUid, unsigned newChannel,
                             unsigned newOverflowSequence)
{
    retries = 0;
    activityId = id.activityId;
    queryHash = id.queryHash;
    storeUid(newUid);
    serverId = myNode;
    channel = uint16_t(newChannel);
    overflowSequence = uint16_t(newOverflowSequence);
    continueSequence = 0;
    clearSubChannels();
    layout = getClusterLayout();
}

void QuirnPacketHeader::copy(const QuirnPacketHeader &request)
{
    overflowSequence = request.overflowSequence;
    continueSequence = request.continueSequence;
    serverId = request.serverId;
    channel = request.channel;
    storeUid(request.uid);
}

bool QuirnPacketHeader::matchPacket(const QuirnPacketHeader &other) const
{
    return loadUid() == other.loadUid() &&
           ((overflowSequence ^ other.overflowSequence) & uint16_t(~OUTOFBAND_SEQUENCE)) == 0 &&
           continueSequence == other.continueSequence && serverId == other.serverId && channel == other.channel;
}

size_t QuirnPacketHeader::identityHash() const
{
    const uint64_t sequences =
        uint64_t(overflowSequence & uint16_t(~OUTOFBAND_SEQUENCE)) << 32 | uint64_t(continueSequence) << 16 | channel;
    const uint64_t request = uint64_t(serverId.netAddress) << 32 | loadUid();
    return size_t((request ^ sequences * 0x9e3779b97f4a7c15) * 0xff51afd7ed558ccd >> 16);
}

unsigned QuirnPacketHeader::priorityHash() const
{
    auto hash = [](const uint32_t &value, unsigned seed) {
        return hashc(reinterpret_cast<const uint8_t *>(&value), sizeof(value), seed);
    };
    return hash(uid, hash(serverId.netAddress, 0)) + overflowSequence;
}

void QuirnPacketHeader::clearSubChannels() { std::fill_n(subChannels, maxAgentsPerChannel, ServerIdentifier()); }

bool QuirnPacketHeader::keepHere()
{
    if (Owned<const ITopologyServer>(getTopology())->getChannelInfo(channel).mySubChannel == NotFound)
        return false;
    subChannels[0] = myNode;
    return true;
}

void QuirnPacketHeader::putFirst(ServerIdentifier agent)
{
    const auto end = std::find(std::begin(subChannels), std::end(subChannels), ServerIdentifier());
    auto place = std::find(std::begin(subChannels), end, agent);
    if (place == end) // there are more agents than places
        *--place = agent;
    std::rotate(std::begin(subChannels), place, std::next(place));
}

uint16_t QuirnPacketHeader::retry()
{
    const unsigned agents = getNumAgents(channel);
    bool anySilent = false, anyAnswers = false;
    for (unsigned agent = 0; agent < agents; ++agent) {
        anySilent |= thisChannelRetries(agent) == 2;
        anyAnswers |= thisChannelRetries(agent) == 0;
    }
    const bool leavesOut = anySilent && anyAnswers;
    uint16_t toSend = retries;
    auto set = [](uint16_t &word, unsigned agent, unsigned attempts) {
        word = uint16_t((word & ~getSubChannelMask(agent)) | attempts << (2 * agent));
    };
    for (unsigned agent = 0; agent < agents; ++agent) {
        const unsigned attempts = thisChannelRetries(agent);
        if (attempts == 3)
            continue;
        const bool isLeftOut = leavesOut && attempts;
        if (isLeftOut)
            noteNodeSilent(subChannels[agent]);
        const unsigned now = isLeftOut ? 0 : std::min(attempts + 1, 2u);
        set(retries, agent, now);
        set(toSend, agent, isLeftOut ? 3 : now);
    }
    return toSend;
}

bool QuirnPacketHeader::allChannelsFailed() const
{
    if (staysInProcess())
        return hasFailed(0);
    const unsigned all = (1u << (2 * getNumAgents(channel))) - 1;
    return (retries & all) == all;
}

void QuirnPacketHeader::noteFailures(const QuirnPacketHeader &repeated)
{
    for (unsigned agent = 0; agent < maxAgentsPerChannel; ++agent)
        if (repeated.hasFailed(agent))
            setException(agent);
}

bool QuirnPacketHeader::staysInProcess() const
{
    return localAgent || (serverId.isMe() && subChannels[0].isMe() && subChannels[1].isNull());
}

unsigned QuirnPacketHeader::findMySubChannel() const
{
    if (localAgent)
        return 0;
    for (const ServerIdentifier &agent : subChannels) {
        if (agent.isNull())
            break;
        if (agent.isMe())
            return unsigned(&agent - subChannels);
    }
    throwUnexpected("mySubChannel");
}

// ---- The layout -----------------------------------------------------------------------------------------------------

static constexpr uint32_t packetRevision = 1; // increase it if other builds would misread packets
static constexpr unsigned revisionShift = 16;

uint32_t getClusterLayout() { return packetRevision << revisionShift | numChannels; }

static std::string describeChannels(uint32_t layout)
{
    const uint32_t channels = layout & ((1u << revisionShift) - 1);
    return std::to_string(channels) + (channels == 1 ? " channel" : " channels");
}

std::string describeOtherLayout(uint32_t other)
{
    if (other >> revisionShift != packetRevision)
        return "the nodes use different packet formats. Run the same version of Quirn on all nodes";
    return "the data is spread over " + describeChannels(getClusterLayout()) + " here, but over " +
           describeChannels(other) +
           " there. Give all nodes the same QuirnServerProcess, agentConfig and numDataCopies, and restart the "
           "nodes that you have changed";
}

void checkLayout(const QuirnPacketHeader &request)
{
    if (request.layout == getClusterLayout())
        return;
    StringBuffer agent, server;
    throwErrorf(MSGAUD_operator, errorNoReply, "Node %s refuses requests from node %s: %s",
                myNode.getText(agent).text(), request.serverId.getText(server).text(),
                describeOtherLayout(request.layout).c_str());
}

unsigned getSilenceLimit(uint32_t activityId)
{
    switch (activityId & QUIRN_PRIORITY_MASK) {
    case QUIRN_HIGH_PRIORITY:
        return highTimeout;
    case QUIRN_SLA_PRIORITY:
        return slaTimeout;
    }
    return lowTimeout;
}

static const char *specialName(unsigned id)
{
    switch (id) {
    case QUIRN_IBYTI:
        return "IBYTI";
    case QUIRN_LACKING:
        return "QUIRN_LACKING";
    case QUIRN_UNLOAD:
        return "QUIRN_UNLOAD";
    case QUIRN_DEBUGREQUEST:
        return "QUIRN_DEBUGREQUEST";
    case QUIRN_DEBUGCALLBACK:
        return "QUIRN_DEBUGCALLBACK";
    case QUIRN_UNREADABLE:
        return "QUIRN_UNREADABLE";
    case QUIRN_TRACEINFO:
        return "QUIRN_TRACEINFO";
    case QUIRN_FILECALLBACK:
        return "QUIRN_FILECALLBACK";
    case QUIRN_ALIVE:
        return "QUIRN_ALIVE";
    case QUIRN_KEYEDLIMIT_EXCEEDED:
        return "QUIRN_KEYEDLIMIT_EXCEEDED";
    case QUIRN_LIMIT_EXCEEDED:
        return "QUIRN_LIMIT_EXCEEDED";
    case QUIRN_EXCEPTION:
        return "QUIRN_EXCEPTION";
    }
    return nullptr;
}

StringBuffer QuirnPacketHeader::toString() const
{
    StringBuffer out;
    out.append("activityId=");
    if (const char *name = specialName(activityId & ~QUIRN_PRIORITY_MASK)) {
        out.append(name);
    } else {
        out.append(activityId & ~(QUIRN_PRIORITY_MASK | RemoteActivityId::fetchHalf));
        if (activityId & RemoteActivityId::fetchHalf)
            out.append(" (fetch part)");
    }
    static constexpr const char *priorities[] = {"LOW", "SLA", "HIGH", "BG"};
    out.appendFormat(" uid=0x%.8x pri=%s queryHash=%llx ch=%u seq=%u cont=%u server=", uid,
                     priorities[activityId >> 30], (unsigned long long)queryHash, channel, overflowSequence,
                     continueSequence);
    serverId.getText(out);

    if (retries == QUERY_ABORTED) {
        out.append(" retries=QUERY_ABORTED");
    } else {
        if (triedAgents())
            out.appendFormat(" retries=%04x", retries);
        if (retries & QUIRN_FASTLANE)
            out.append(" FASTLANE");
        if (retries & QUIRN_BROADCAST)
            out.append(" BROADCAST");
    }
    out.append(" subchannels=");
    for (const ServerIdentifier &agent : subChannels) {
        if (agent.isNull())
            break;
        if (&agent != subChannels)
            out.append(',');
        agent.getText(out).append(agent.isMe() ? "(me)" : "");
    }
    return out;
}
