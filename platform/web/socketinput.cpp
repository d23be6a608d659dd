#include "platform/web/socketinput.h"
#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/io/socket.h"
#include "platform/web/unfinishedrequest.h"

#include <cstring>

SocketInput::SocketInput(ISocket &socket, bool readsAhead)
    : socket(socket), buffer(new byte[room]), readsAhead(readsAhead)
{
}

bool SocketInput::waitForMessage(unsigned waitMs, unsigned restMs)
{
    headLength = 0;
    if (used == filled) {
        used = filled = kept = 0;
        try {
            filled = socket.read(1, readsAhead ? room : headSize, buffer.get(), waitMs);
        } catch (ISocketException *e) {
            Owned<ISocketException> caught(e);
            if (e->errorCode() == SocketClosedByPeer)
                return false;
            throw caught.detach();
        }
        bytes += filled;
        reads += 1;
    }
    restNs = restMs * 1000000ull;
    start = kept = used;
    isKept = patienceMs != WAIT_FOREVER;
    patienceEnd = 0;
    const uint64_t begun = std::exchange(begunBytes, 0);
    if (!begun) {
        deadline = firstWait = 0;
    } else {
        ns = nsTick() - firstWait;
        bytes = begun;
        reads = 1;
    }
    return true;
}

bool SocketInput::takeUnfinished(UnfinishedRequest &out) const
{
    if (!isKept || (!headLength && filled == kept))
        return false;
    const char *all = reinterpret_cast<const char *>(buffer.get());
    out.addOthers({all + start, headLength});
    out.addOthers({all + kept, filled - kept});
    out.firstWait = firstWait;
    out.deadline = deadline;
    return true;
}

void SocketInput::goOnWith(UnfinishedRequest &begun)
{
    const StringBuffer others = begun.goOn();
    REQUIRE(others.length() <= room);
    filled = others.length();
    memcpy(buffer.get(), others.text(), filled);
    firstWait = begun.firstWait;
    deadline = begun.deadline;
    begunBytes = begun.firstWait ? filled + begun.length()
                                 : 0; // otherwise these bytes belong to the next message, which nobody waits for yet
}

void SocketInput::fill(uint64_t wanted)
{
    isKept = isKept && headLength + filled - kept < room;
    const size_t from = isKept ? kept : used, to = isKept ? headLength : 0;
    memmove(buffer.get(), buffer.get() + start, to);
    memmove(buffer.get() + to, buffer.get() + from, filled - from);
    used -= from - to;
    filled -= from - to;
    start = 0;
    kept = to;
    uint64_t begun = nsTick();
    if (!deadline) {
        deadline = begun + restNs;
        firstWait = begun;
    }
    unsigned ms = begun < deadline ? unsigned(std::min<uint64_t>((deadline - begun) / 1000000 + 1, UINT32_MAX - 1)) : 0;
    if (isKept) {
        if (!patienceEnd)
            patienceEnd = begun + patienceMs * 1000000ull;
        ms = std::min(ms, begun < patienceEnd ? unsigned((patienceEnd - begun) / 1000000) + 1 : 0);
    }
    const size_t most = readsAhead ? room : size_t(std::min<uint64_t>(wanted, room));
    const size32_t got = socket.read(1, size32_t(most - filled), buffer.get() + filled, ms);
    filled += got;
    uint64_t ended = nsTick();
    deadline = std::min(deadline + got * nsPerByte, ended + restNs);
    if (waitingSince)
        waitingSince = std::min(waitingSince + got * graceNsPerByte, ended);
    ns += ended - begun;
    bytes += got;
    reads += 1;
}

void SocketInput::resetStatistics()
{
    for (OwnCount *count : {&ns, &bytes, &reads})
        *count = 0;
}
