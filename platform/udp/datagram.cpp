#include "platform/udp/datagram.h"
#include "platform/io/crypt.h"
#include "platform/io/secret.h"
#include "platform/udp/settings.h"
#include <algorithm>
#include <atomic>
#include <ctime>

static_assert(sealOverhead == aesOverhead);

namespace {

bool isSound(const Datagram &datagram)
{
    constexpr uint32_t mostContent = longestDatagram - sizeof(DatagramHead);
    const DatagramHead &head = datagram.head;
    switch (head.kind) {
    case DatagramKind::part:
        return head.part < head.parts && head.parts <= maxParts && datagram.length > head.padding &&
               datagram.length <= mostContent && head.seq - head.oldest < linkWindow;
    case DatagramKind::question:
        return datagram.length == 0;
    case DatagramKind::replies:
        return datagram.length <= mostContent;
    case DatagramKind::permit:
        return datagram.length == sizeof(Permit);
    }
    return false;
}

} // namespace

std::atomic<bool> hasUnderstoodOther{false};

bool readDatagram(const void *data, size_t length, const MemoryBuffer *key, MemoryBuffer &opened, Datagram &out)
{
    if (length < sizeof(DatagramHead) || length > 0xffff)
        return false;
    memcpy(&out.head, data, sizeof(DatagramHead));
    if (out.head.version != 1)
        return false;
    out.content = static_cast<const byte *>(data) + sizeof(DatagramHead);
    out.length = uint32_t(length - sizeof(DatagramHead));
    if (key) {
        opened.clear();
        if (!openSealed(*key, out.content, out.length, opened, data, sizeof(DatagramHead)))
            return false;
        if (!hasUnderstoodOther.load(std::memory_order_relaxed) && !out.head.node.isMe())
            hasUnderstoodOther = true;
        out.content = opened.toByteArray();
        out.length = opened.length();
    }
    if (!isSound(out))
        return false;
    if (out.head.kind == DatagramKind::part)
        out.length -= out.head.padding;
    return true;
}

void sealDatagram(const DatagramHead &head, const void *content, size_t length, const MemoryBuffer *key,
                  MemoryBuffer &out)
{
    out.ensureCapacity(sizeof(head) + length + (key ? sealOverhead : 0));
    out.append(sizeof(head), &head);
    if (key)
        aesEncrypt(key->toByteArray(), key->length(), content, length, out, &head, sizeof(head));
    else
        out.append(length, content);
}

uint64_t createSession()
{
    static std::atomic<uint64_t> last{0};
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    const uint64_t ms = uint64_t(now.tv_sec) * 1000 + uint64_t(now.tv_nsec) / 1000000;
    uint64_t before = last, next;
    do
        next = std::max(ms, before + 1);
    while (!last.compare_exchange_weak(before, next));
    return next;
}
