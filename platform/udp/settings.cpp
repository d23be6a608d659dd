/*
 * Holds the defaults of the transport's settings and the counters for its reports, and checks some
 * settings against the queue sizes and the network speed. Values that cannot work throw; a receive
 * queue that is too large for the network or the system only causes a warning.
 */
#include "platform/udp/settings.h"
#include "platform/core/text.h"
#include "platform/io/file.h"
#include "platform/observe/hint.h"
#include <cstdlib>

int kznMulticastPort = 8887;
int udpMulticastBufferSize = 262142;
int multicastTTL = 1;
unsigned mtu_size = 1400;
unsigned udpFlowSocketsSize = 131072;
unsigned udpLocalWriteSocketSize = 1048576;

std::atomic<bool> doIbytiDelay{true};
unsigned minIbytiDelay = 2;
unsigned initIbytiDelay = 50;

unsigned udpMinSlotsPerSender = 4;
unsigned udpMaxClientPercent = 100;
unsigned udpMaxPendingPermits = 32;
unsigned udpPermitTimeout = 100;
unsigned udpMaxPermitDeadTimeouts = 5;
bool udpAllowAsyncPermits = true;

unsigned udpFlowAckTimeout = 5;
unsigned udpRequestTimeout = 20;
unsigned udpRequestDeadTimeout = 10000;
unsigned udpDataSendTimeout = 10000;
bool udpResendLostPackets = true;
bool udpResendAllMissingPackets = true;
bool udpAssumeSequential = false;

int udpOutQsPriority = 0;
bool udpAdjustThreadPriorities = true;

std::atomic<unsigned> udpTraceLevel{1};
std::atomic<bool> udpTraceFlow{false};
std::atomic<bool> udpTraceTimeouts{false};
std::atomic<unsigned> udpStatsReportInterval{60000};
unsigned udpSendTraceThresholdMs = 50;

std::atomic<unsigned> unwantedDiscarded{0}, packetsResent{0}, flowPermitsSent{0}, flowPermitsReceived{0},
    flowRequestsSent{0}, flowRequestsReceived{0}, dataPacketsSent{0}, dataPacketsReceived{0};

namespace {

void requireSetting(bool good, const char *text)
{
    if (!good)
        throwErrorf(MSGAUD_operator, 3040, "Invalid UDP setting: %s", text);
}

// Returns the limit for the receive buffer of a socket, or 0 if it is not known.
uint64_t systemBufferLimit()
{
    // The result is 0 if the file cannot be read or does not start with a number. The caller then
    // skips its check.
    return getHint<uint64_t>(0, [] {
        StringBuffer text;
        return readWholeFile("/proc/sys/net/core/rmem_max", text, 100) ? strtoull(text.text(), nullptr, 10) : 0;
    });
}

} // namespace

void sanityCheckUdpSettings(unsigned queueSize, unsigned sendQueueSize, unsigned, uint64_t networkSpeed)
{
    requireSetting(queueSize != 0, "udpQueueSize must not be 0");
    requireSetting(sendQueueSize != 0, "udpSendQueueSize must not be 0");
    requireSetting(udpMinSlotsPerSender >= 1 && udpMinSlotsPerSender <= 64,
                   "udpMinSlotsPerSender must be from 1 to 64");

    // Widened before multiplying: 4,000,000 datagrams of 1400 bytes would not fit into 32 bits.
    const uint64_t queueBytes = uint64_t(queueSize) * mtu_size;
    if (networkSpeed) {
        // The factor is 8 bits times 1000 ms. At 1 Gbit/s, 1000 datagrams of 1400 bytes take 11.2
        // ms. A speed of 0 skips this, and with it the division.
        double drainMs = double(queueBytes) * 8000 / double(networkSpeed);
        if (drainMs > udpPermitTimeout)
            logOperatorWarning(
                "A full receive queue of %u datagrams needs %.0f ms to arrive, longer than udpPermitTimeout (%u ms)",
                queueSize, drainMs, udpPermitTimeout);
    }
    // With a limit of 212992 bytes and an mtu_size of 1400, 152 datagrams fit, so a queue of 200
    // causes the warning.
    if (uint64_t limit = systemBufferLimit(); limit && limit < queueBytes)
        logOperatorWarning("The system's limit for receive buffers (net.core.rmem_max, %llu bytes) holds only %llu "
                           "datagrams, less than udpQueueSize (%u)",
                           (unsigned long long)limit, (unsigned long long)(limit / mtu_size), queueSize);
}
