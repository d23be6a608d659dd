#include "platform/web/disktext.h"
#include "platform/core/atend.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/io/socket.h"
#include "platform/threads/semaphore.h"

#include <atomic>
#include <cstring>
#include <string>
#include <sys/resource.h>
#include <unordered_map>

uint64_t keyOfClient(const ISocket &socket)
{
    SocketEndpoint peer;
    socket.getPeer(peer);
    uint64_t halves[2];
    memcpy(halves, peer.address.queryBytes(), sizeof(halves));
    return halves[peer.address.isIPv4()]; // in IPv6, the second half is the client's choice
}

namespace {
struct Space
{
    std::string directory; // only changed while the process starts
    Mutex lock;
    std::unordered_map<uint64_t, uint64_t> ofClients GUARDED_BY(lock);
    uint64_t limit GUARDED_BY(lock) = 0, used GUARDED_BY(lock) = 0;
    std::atomic<unsigned> numFiles{0};
    Semaphore threads{32};
    std::atomic<uint64_t> lateSince{0}, latestWait{0}; // as nsTick
};
constexpr uint64_t longestPauseNs = 200'000'000; // between two waits while the disk is late
Space &space = *new Space;                       // never destroyed, because threads may use it until the process ends

template <class F> bool useDisk(F use)
{
    constexpr unsigned patienceMs = 20;
    if (!space.threads.wait(patienceMs)) {
        const uint64_t now = nsTick();
        if (now - space.latestWait > longestPauseNs)
            space.lateSince = now;
        space.latestWait = now;
        return false;
    }
    const AtEnd leave([] { space.threads.signal(); });
    use();
    return true;
}
} // namespace

void DiskText::setSpace(const char *directory, uint64_t bytes)
{
    LockScope block(space.lock);
    space.directory = directory;
    space.limit = bytes;
}

unsigned DiskText::countFiles() { return space.numFiles; }

bool DiskText::isLate()
{
    constexpr uint64_t momentNs = 3'000'000'000;
    const uint64_t latest = space.latestWait;
    return nsTick() - latest < longestPauseNs && latest - space.lateSince > momentNs;
}

DiskText::~DiskText()
{
    if (file)
        --space.numFiles;
    if (!reserved)
        return;
    LockScope block(space.lock);
    space.used -= reserved;
    const auto ofClient = space.ofClients.find(client);
    if (!(ofClient->second -= reserved))
        space.ofClients.erase(ofClient);
}

/// Connections and other files need most of the descriptors.
bool DiskText::open()
{
    static const rlim_t mostFiles = [] {
        rlimit limit;
        return getrlimit(RLIMIT_NOFILE, &limit) == 0 ? limit.rlim_cur / 4 : 0;
    }();
    if (file)
        return true;
    if (isLate() || space.numFiles >= mostFiles)
        return false;
    try {
        file.take(createUnlinkedFile(space.directory.c_str()));
        ++space.numFiles;
        return true;
    } catch (...) {
        dropCaught();
        return false;
    }
}

bool DiskText::reserve(uint64_t bytes)
{
    if (bytes <= reserved)
        return true;
    if (!open())
        return false;
    const uint64_t more = bytes - reserved, free = freeBytesAt(space.directory.c_str());
    LockScope block(space.lock);
    const uint64_t most = std::min(space.limit, free); // what was written counts twice if there is little space
    uint64_t &ofClient = space.ofClients[client];
    if (ofClient + more + space.used > most) {
        if (!ofClient)
            space.ofClients.erase(client);
        return false;
    }
    ofClient += more;
    space.used += more;
    reserved = bytes;
    return true;
}

bool DiskText::append(size32_t length, const void *bytes)
{
    return useDisk([&] {
        file->write(size, length, bytes);
        size += length;
    });
}

bool DiskText::read(uint64_t from, uint64_t length, StringBuffer &out) const
{
    return useDisk([&] {
        out.ensureCapacity(length);
        for (const uint64_t end = from + length; from < end;) {
            char piece[0x10000];
            const size32_t got = file->read(from, size32_t(std::min<uint64_t>(end - from, sizeof(piece))), piece);
            if (!got)
                throwError(errorBadData, "A part of a long request or reply was lost on the disk");
            out.append(got, piece);
            from += got;
        }
    });
}
