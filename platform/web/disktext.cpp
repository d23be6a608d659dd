#include "platform/web/disktext.h"
#include "platform/core/caught.h"
#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/io/file.h"
#include "platform/io/socket.h"
#include "platform/observe/log.h"
#include "platform/observe/repeated.h"

#include <algorithm>
#include <cstring>
#include <string>

uint64_t keyOfClient(const ISocket &socket)
{
    SocketEndpoint peer;
    socket.getPeer(peer);
    uint64_t halves[2];
    memcpy(halves, peer.address.queryBytes(), sizeof(halves));
    return halves[peer.address.isIPv4()]; // in IPv6, the second half is the client's choice
}

DiskPlace enterDisk(std::atomic<unsigned> &numThreads, unsigned ms)
{
    constexpr unsigned most = 12;
    for (;; --ms, sleepMs(1)) {
        const bool isFree = ++numThreads <= most;
        DiskPlace place(&numThreads);
        if (isFree || !ms)
            return isFree ? std::move(place) : nullptr;
    }
}

/// A file that many texts share.
class TextFile : public CInterface
{
public:
    explicit TextFile(const char *directory) : io(createUnlinkedFile(directory)) {}

    const Owned<IFileIO> io;
    std::atomic<uint64_t> end{0};
};

namespace {
struct Space
{
    // These two only change while the process starts.
    std::string directory;
    uint64_t limit = 0;
    SharedRoom room;
    Mutex lock;
    Linked<TextFile> latest GUARDED_BY(lock);
};
Space &space = *new Space; // never destroyed, because threads may use it until the process ends

/// In case the file system cannot give back the space of a part, it comes back with the whole file.
Linked<TextFile> getFile()
{
    constexpr uint64_t longest = 256 << 20;
    LockScope block(space.lock);
    if (!space.latest || space.latest->end > longest)
        space.latest.take(new TextFile(space.directory.c_str()));
    return space.latest;
}

void logWhyNot(IException *taken)
{
    const Owned<IException> failure(taken);
    StringBuffer reason;
    if (isDueAgain(failure->errorMessage(reason).text()))
        logOperatorWarning("Long requests and replies cannot wait on the disk, and need memory: %s", reason.text());
}
} // namespace

void DiskText::setSpace(const char *directory, uint64_t bytes)
{
    space.directory = directory;
    space.limit = bytes;
}

uint64_t DiskText::queryUsed() { return space.room.queryUsed(); }

uint64_t DiskText::findSpace()
{
    if (!space.limit)
        return 0;
    try {
        makeDirectoryPath(space.directory.c_str()); // somebody may have removed it
        return std::min(space.limit, freeBytesAt(space.directory.c_str()));
    } catch (...) {
        logWhyNot(takeCaught());
        return 0;
    }
}

DiskText::DiskText(uint64_t client) : room(space.room, client) {}

DiskText::~DiskText()
{
    for (const Piece &piece : pieces)
        file->io->freePart(piece.offset, piece.length);
}

bool DiskText::reserve(uint64_t bytes)
{
    // What was written counts twice if there is little space.
    if (room.reserve(bytes, 0) || room.reserve(bytes, findSpace()))
        return true;
    if (space.limit)
        logWhyNot(makeErrorf(ENOSPC, "There is no more space for them in %s", space.directory.c_str()));
    return false;
}

bool DiskText::append(size_t length, const void *bytes)
{
    constexpr uint64_t block = 4096; // file systems free only whole ones
    try {
        if (!file)
            file = getFile();
        pieces.push_back({file->end.fetch_add((length + block - 1) / block * block), length});
        file->io->write(pieces.back().offset, size32_t(length), bytes);
        size += length;
        return true;
    } catch (...) {
        logWhyNot(takeCaught());
        return false;
    }
}

void DiskText::read(uint64_t from, uint64_t length, StringBuffer &out) const
{
    out.ensureCapacity(length);
    for (const Piece &piece : pieces) {
        while (length && from < piece.length) {
            char bytes[0x10000];
            const size32_t wanted = size32_t(std::min({length, piece.length - from, sizeof(bytes)}));
            size32_t got = 0;
            try {
                got = file->io->read(piece.offset + from, wanted, bytes);
            } catch (...) {
                logWhyNot(takeCaught());
            }
            if (!got)
                throwError(errorBadData, "A part of a long request or reply was lost on the disk");
            out.append(got, bytes);
            from += got;
            length -= got;
        }
        from -= std::min(from, piece.length);
    }
}

void DiskText::takeLast(StringBuffer &out)
{
    const Piece last = pieces.back();
    read(size - last.length, last.length, out);
    size -= last.length;
    pieces.pop_back();
    file->io->freePart(last.offset, last.length);
}
