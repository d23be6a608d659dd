// Requests, answers and aborts as agents receive them from other nodes. The length in the header is set right, as other
// packets are dropped before.

#include "kzn/kznqueue/packet.h"
#include "tests/fuzz/fuzz.h"

namespace {

uint64_t touched = 0; // so that every byte is read

void touch(const void *data, unsigned length)
{
    for (auto each = static_cast<const byte *>(data); length--; each++)
        touched += *each;
}

void readPacket(const IQuirnQueryPacket &packet)
{
    touch(packet.queryContinuationData(), packet.getContinuationLength());
    touch(packet.querySmartStepInfoData(), packet.getSmartStepInfoLength());
    touch(packet.queryTraceInfo(), packet.getTraceLength());
    touch(packet.queryContextData(), packet.getContextLength());
    const PacketContext parts = splitContext(packet);
    touch(parts.values.data, parts.values.length);
    touch(parts.context.data, parts.context.length);
    StringBuffer text = packet.queryHeader().toString();
    if (packet.getTraceLength())
        text.append(findTracePrefix(packet.queryTraceInfo(), packet.getTraceLength()).text);
}

} // namespace

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    if (size < sizeof(QuirnPacketHeader))
        return 0;
    MemoryBuffer received(size, data);
    received.writeAt(0, received.length());
    reads([&] { readPacket(*Owned<IQuirnQueryPacket>(deserializeCallbackPacket(received))); });
    reads([&] {
        Owned<ISerializedQuirnQueryPacket> packet(createSerializedQuirnPacket(received));
        Owned<ISerializedQuirnQueryPacket> copy(packet->cloneSerializedPacket(2));
        readPacket(*Owned<IQuirnQueryPacket>(copy->deserialize()));
    });
    return 0;
}
