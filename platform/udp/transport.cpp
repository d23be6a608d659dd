#include "platform/udp/transport.h"
#include "platform/udp/messages.h"

IQuirnOutputQueueManager *QOQ = nullptr;

namespace {

/// The blocks are allocated when the first one is needed, after the options have been read.
class PacketMemory final : public quirnmem::IDataBlockSource
{
public:
    quirnmem::DataBlock *allocate() override { return quirnmem::queryDataBlocks()->allocate(); }
    quirnmem::DataBlock *tryAllocate() override { return quirnmem::queryDataBlocks()->tryAllocate(); }
    StringBuffer &getStats(StringBuffer &out) override { return quirnmem::queryDataBlocks()->getStats(out); }
} packetMemory;

} // namespace

quirnmem::IDataBlockSource *const bufferManager = &packetMemory;

StringBuffer &queryMemoryPoolStats(StringBuffer &out)
{
    using namespace quirnmem;
    return out.appendFormat("Heap %u MiB, %u%%; data buffers %u in %u pages", getHeapAllocated(),
                            getHeapPercentAllocated(), getDataBuffersActive(), getDataBufferPages());
}
