// Settings and counters of the transport. The settings are filled in before the transport starts. Only the atomic ones
// may change while it runs.
#pragma once
#include <atomic>
#include <cstdint>

// Ports and sizes
extern int kznMulticastPort;       // port on which agents receive requests
extern int udpMulticastBufferSize; // receive buffer of the socket for requests
extern int multicastTTL;           // time to live of multicast datagrams
extern unsigned mtu_size; // the longest datagram that this node sends, including the head; a data block may hold less
extern unsigned udpFlowSocketsSize; // socket buffers
extern unsigned udpLocalWriteSocketSize;
/// Other nodes may be configured to send datagrams of this length. So each node accepts them, whatever its own
/// `mtu_size` is.
constexpr unsigned longestDatagram = 9000;

// If several agents serve a channel, these say how long to leave a request to the agents earlier in the list, in ms.
extern std::atomic<bool> doIbytiDelay;
extern unsigned minIbytiDelay;
extern unsigned initIbytiDelay;

// Flow control. A slot is room for one datagram in the receiver's socket.
extern unsigned udpMinSlotsPerSender; // slots that a sender may always use without asking
extern unsigned udpMaxClientPercent;  // the largest share of the receiver's slots that one sender gets
// How many senders may have more than the minimum at once; others have to wait for their turn.
extern unsigned udpMaxPendingPermits;
extern unsigned udpPermitTimeout;         // after this time in ms, the slots of a silent sender are given to others
extern unsigned udpMaxPermitDeadTimeouts; // after so many timeouts in a row, the sender is no longer active; 0: never
extern bool udpAllowAsyncPermits;         // permits are renewed before they are used up

// Acknowledgements and resends
extern unsigned udpFlowAckTimeout;     // ms after which an acknowledgement is sent at the latest
extern unsigned udpRequestTimeout;     // ms of silence after which a sender asks; doubles up to 8 times this value
extern unsigned udpRequestDeadTimeout; // ms of silence after which a sender drops what waits for the receiver; 0: never
extern unsigned udpDataSendTimeout;    // ms that a reply may wait for room
extern bool udpResendLostPackets;      // false is only for tests
extern bool udpResendAllMissingPackets; // true: resend all proven losses at once; false: only the oldest
extern bool udpAssumeSequential;        // one later datagram proves a loss; otherwise four are needed

extern int udpOutQsPriority; // how many datagrams are sent from a higher queue before one from the next lower; 0: all
extern bool udpAdjustThreadPriorities; // the transport's threads run at priority 3

// Logging
extern std::atomic<unsigned> udpTraceLevel;
extern std::atomic<bool> udpTraceFlow;
extern std::atomic<bool> udpTraceTimeouts;
extern std::atomic<unsigned> udpStatsReportInterval; // in ms; 0: no reports
extern unsigned udpSendTraceThresholdMs;             // slower sends are logged

// Counters since the start, which are only used for reports. So they are updated with relaxed memory order.
extern std::atomic<unsigned> unwantedDiscarded, packetsResent, flowPermitsSent, flowPermitsReceived, flowRequestsSent,
    flowRequestsReceived, dataPacketsSent, dataPacketsReceived;

// Throws 3040 if the settings cannot work, and logs a warning if they will work badly. The speed is in bits per second.
void sanityCheckUdpSettings(unsigned queueSize, unsigned sendQueueSize, unsigned numChannels, uint64_t networkSpeed);
