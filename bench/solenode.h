#pragma once

#include "kzn/kzn/process.h"
#include "platform/tree/config.h"
#include "platform/udp/topology.h"

/// Makes this process the one node of a cluster, as far as graphs need it.
inline void becomeSoleNode()
{
    const char *arguments[] = {"bench", nullptr};
    topology.take(loadConfiguration("version: \"1.0\"\nquirn:\n  name: bench\n", arguments, "quirn", "QUIRN_BENCH",
                                    "/nonexistent.xml"));
    SocketEndpoint self;
    self.set("127.0.0.1:9876");
    myNode.setIp(self.address);
    createStaticTopology({{QuirnEndpointInfo::QuirnServer, 0, self, 0}, {QuirnEndpointInfo::QuirnAgent, 1, self, 0}},
                         0);
}
