#include "platform/web/disktext.h"
#include "platform/core/caught.h"
#include "platform/core/error.h"
#include "platform/io/socket.h"
#include "platform/threads/lock.h"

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
    std::atomic<unsigned> numFiles{0};
    Mutex lock;
    std::unordered_map<uint64_t, uint64_t> ofClients GUARDED_BY(lock);
    uint64_t limit GUARDED_BY(lock) = 0, used GUARDED_BY(lock) = 0;
};
Space &space = *new Space; // never destroyed, because threads may use it until the process ends
} // namespace

void DiskText::setSpace(const char *directory, uint64_t bytes)
{
    LockScope block(space.lock);
    space.directory = directory;
    space.limit = bytes;
}

unsigned DiskText::countFiles() { return space.numFiles; }

/// Connections and other files need most of the descriptors.
static IFileIO *openFile()
{
    static const rlim_t most = [] {
        rlimit limit;
        return getrlimit(RLIMIT_NOFILE, &limit) == 0 ? limit.rlim_cur / 4 : 0;
    }();
    try {
        return space.numFiles < most ? createUnlinkedFile(space.directory.c_str()) : nullptr;
    } catch (...) {
        dropCaught();
        return nullptr;
    }
}

bool DiskText::reserve(uint64_t bytes)
{
    if (bytes <= reserved)
        return true;
    if (!file) {
        file.take(openFile());
        if (!file)
            return false;
        ++space.numFiles;
    }
    makeDirectoryPath(space.directory.c_str()); // somebody may have removed it
    const uint64_t more = bytes - reserved, free = freeBytesAt(space.directory.c_str());
    LockScope block(space.lock);
    const uint64_t most = std::min(space.limit, free); // what was written counts twice if there is little space
    uint64_t &ofClient = space.ofClients[client];
    if (ofClient + more + space.used > most)
        return false;
    ofClient += more;
    space.used += more;
    reserved = bytes;
    return true;
}

DiskText::~DiskText()
{
    if (!file)
        return;
    --space.numFiles;
    LockScope block(space.lock);
    space.used -= reserved;
    const auto ofClient = space.ofClients.find(client);
    if (ofClient != space.ofClients.end() && !(ofClient->second -= reserved))
        space.ofClients.erase(ofClient);
}

void DiskText::append(size_t length, const void *bytes)
{
    file->write(size, size32_t(length), bytes);
    size += length;
}

void DiskText::read(uint64_t from, uint64_t length, StringBuffer &out) const
{
    out.ensureCapacity(length);
    for (const uint64_t end = from + length; from < end;) {
        char piece[0x10000];
        const size32_t got = file->read(from, size32_t(std::min<uint64_t>(end - from, sizeof(piece))), piece);
        if (!got)
            throwError(errorBadData, "A part of a long request or reply was lost on the disk");
        out.append(got, piece);
        from += got;
    }
}
