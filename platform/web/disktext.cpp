#include "platform/web/disktext.h"
#include "platform/core/caught.h"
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

namespace {
/// All texts share a file without a name. It consists of blocks, which are used again: to give back their space while
/// others write could take seconds.
struct Space
{
    // These two only change while the process starts.
    std::string directory;
    uint64_t limit = 0;
    SharedRoom room;
    Mutex lock;
    Linked<IFileIO> file GUARDED_BY(lock); // null: no text has a block
    uint32_t numBlocks GUARDED_BY(lock) = 0;
    std::vector<uint32_t> freeBlocks GUARDED_BY(lock); // there is room for all, because destructors add to it
};
Space &space = *new Space; // never destroyed, because threads may use it until the process ends

void addBlock(std::vector<uint32_t> &blocks, Linked<IFileIO> &file)
{
    LockScope block(space.lock);
    if (!space.file)
        space.file.take(createUnlinkedFile(space.directory.c_str()));
    if (space.freeBlocks.empty()) {
        if (space.freeBlocks.capacity() == space.numBlocks)
            space.freeBlocks.reserve(2 * space.numBlocks + 1);
        space.freeBlocks.push_back(space.numBlocks++);
    }
    file = space.file;
    blocks.push_back(space.freeBlocks.back());
    space.freeBlocks.pop_back();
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
        const uint64_t unused = freeBytesAt(space.directory.c_str());
        LockScope block(space.lock);
        return std::min(space.limit, unused + space.numBlocks * DiskText::blockSize);
    } catch (...) {
        logWhyNot(takeCaught());
        return 0;
    }
}

DiskText::DiskText(uint64_t client) : room(space.room, client) {}

DiskText::~DiskText()
{
    Linked<IFileIO> unused; // closed without the lock, because this may take long
    LockScope block(space.lock);
    space.freeBlocks.insert(space.freeBlocks.end(), blocks.begin(), blocks.end());
    if (space.freeBlocks.size() < space.numBlocks)
        return;
    unused = std::move(space.file);
    space.freeBlocks.clear();
    space.numBlocks = 0;
}

bool DiskText::reserve(uint64_t bytes)
{
    if (room.reserve(bytes, 0) || room.reserve(bytes, findSpace()))
        return true;
    constexpr unsigned long long bytesPerMb = 1'000'000;
    if (const uint64_t all = findSpace(); all && all < space.limit)
        logWhyNot(
            makeErrorf(ENOSPC, "The disk has only %llu MB for them in %s", all / bytesPerMb, space.directory.c_str()));
    else if (all)
        logWhyNot(
            makeErrorf(ENOSPC,
                       "They may take %llu MB there. To allow more, increase totalMemoryLimit. One client may take "
                       "no more than it leaves to others",
                       all / bytesPerMb));
    return false;
}

bool DiskText::append(size_t length, const void *bytes)
{
    try {
        for (auto from = static_cast<const char *>(bytes); length;) {
            if (size == blocks.size() * blockSize)
                addBlock(blocks, file);
            const size32_t piece = size32_t(std::min<uint64_t>(length, blockSize - size % blockSize));
            file->write(placeOf(size), piece, from);
            from += piece;
            size += piece;
            length -= piece;
        }
        return true;
    } catch (...) {
        logWhyNot(takeCaught());
        return false;
    }
}

bool DiskText::read(uint64_t from, uint64_t length, StringBuffer &out) const
{
    out.ensureCapacity(length);
    while (length) {
        char bytes[blockSize];
        const size32_t wanted = size32_t(std::min(length, blockSize - from % blockSize));
        size32_t got = 0;
        try {
            got = file->read(placeOf(from), wanted, bytes);
        } catch (...) {
            logWhyNot(takeCaught());
        }
        if (!got)
            return false;
        out.append(got, bytes);
        from += got;
        length -= got;
    }
    return true;
}

bool DiskText::takeLast(uint64_t length, StringBuffer &out)
{
    size -= length;
    return read(size, length, out);
}
