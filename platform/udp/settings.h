// The transport's tuning and counters. Start-up fills the settings before the transport starts; the atomic ones may
// change while it runs.
#pragma once
#include <atomic>
#include <cstdint>

// Ports and sizes
extern int kznMulticastPort;        // agents receive requests here
extern int udpMulticastBufferSize;  // receive buffer of that socket
extern int multicastTTL;            // time to live of multicast datagrams
extern unsigned mtu_size;           // largest datagram sent here, head included; a data block may hold less
extern unsigned udpFlowSocketsSize; // socket buffers
extern unsigned udpLocalWriteSocketSize;
/// Any node may be told to send datagrams of this length, so each one takes them, whatever its own `mtu_size`.
constexpr unsigned longestDatagram = 9000;

// Redundant agents: how long to leave a request to the agents ahead in the list. Milliseconds.
extern std::atomic<bool> doIbytiDelay;
extern unsigned minIbytiDelay;
extern unsigned initIbytiDelay;

// Flow control: a slot is room for one datagram in the receiver's socket
extern unsigned udpMinSlotsPerSender;     // that a sender may always have under way unasked
extern unsigned udpMaxClientPercent;      // most of the receiver's slots that one sender gets
extern unsigned udpMaxPendingPermits;     // senders that hold more than the minimum at once; others take turns
extern unsigned udpPermitTimeout;         // ms after which the slots of a silent sender go to others
extern unsigned udpMaxPermitDeadTimeouts; // so many in a row, and the sender no longer counts as active; 0 = never
extern bool udpAllowAsyncPermits;         // permits are renewed before they are used up

// Acknowledgements and resends
extern unsigned udpFlowAckTimeout;      // ms, latest acknowledgement
extern unsigned udpRequestTimeout;      // ms of silence after which a sender asks; doubles to 8 times that
extern unsigned udpRequestDeadTimeout;  // ms of silence after which it drops what waits for that receiver; 0 = never
extern unsigned udpDataSendTimeout;     // ms that a reply may wait for room
extern bool udpResendLostPackets;       // false: tests only
extern bool udpResendAllMissingPackets; // all proven losses at once, or the oldest
extern bool udpAssumeSequential;        // one later datagram proves a loss; else it takes four

extern int udpOutQsPriority;           // datagrams of a higher queue before one of the next lower; 0 = all
extern bool udpAdjustThreadPriorities; // own threads run at priority 3

// Always so; kept for the configuration.
extern bool udpRemoveDuplicatePermits;
extern unsigned udpResendDelay; // a question by the flow port is answered when the data port has been read
extern bool udpEncryptOnSendThread;

// Logging
extern std::atomic<unsigned> udpTraceLevel;
extern std::atomic<bool> udpTraceFlow;
extern std::atomic<bool> udpTraceTimeouts;
extern std::atomic<unsigned> udpStatsReportInterval; // ms, 0 = none
extern unsigned udpSendTraceThresholdMs;             // a slower send is logged

// Counters since the start, for reports alone: relaxed.
extern std::atomic<unsigned> unwantedDiscarded, packetsResent, flowPermitsSent, flowPermitsReceived, flowRequestsSent,
    flowRequestsReceived, dataPacketsSent, dataPacketsReceived;

// Refuses settings that cannot work (3040), warns of those that will work badly. Speed in bits a second.
void sanityCheckUdpSettings(unsigned queueSize, unsigned sendQueueSize, unsigned numChannels, uint64_t networkSpeed);
