#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/web/memorybudget.h"

#include <vector>

class ISocket;
class IFileIO;

/// Returns a number for the client at the other end. It is the same for all addresses that one client may have.
uint64_t keyOfClient(const ISocket &socket);

/// Text of a client on the disk. All texts share a file without a name, so they need no descriptors of their own.
class DiskText
{
public:
    explicit DiskText(uint64_t client);
    ~DiskText();
    DiskText(const DiskText &) = delete;
    DiskText &operator=(const DiskText &) = delete;

    static void setSpace(const char *directory, uint64_t bytes); // the default is none
    static uint64_t queryUsed();
    static uint64_t findSpace(); ///< for all texts

    /// Reserves space for so much in all. Returns false if there is no more for this client.
    bool reserve(uint64_t bytes);
    // These wait for the disk. They return false if it fails. The text is useless then.
    bool append(size_t length, const void *bytes);
    bool read(uint64_t from, uint64_t length, StringBuffer &out) const;
    bool takeLast(uint64_t length, StringBuffer &out);
    uint64_t length() const { return size; }

    static constexpr uint64_t blockSize = 0x4000; // no text is much shorter

private:
    uint64_t placeOf(uint64_t at) const { return blocks[at / blockSize] * blockSize + at % blockSize; }

    TextRoom room;
    Linked<IFileIO> file; // null until something is written
    std::vector<uint32_t> blocks;
    uint64_t size = 0;
};
