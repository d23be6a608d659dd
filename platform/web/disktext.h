#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/io/file.h"
#include "platform/threads/lock.h"

class ISocket;

/// Returns a number for the client at the other end. It is the same for all addresses that one client may have.
uint64_t keyOfClient(const ISocket &socket);

/// Text of a client in a file without a name. All of them share the space on the disk. A client gets no more than is
/// left for others then, so nobody keeps others out, and nobody has to end for others.
class DiskText : public CInterface
{
public:
    explicit DiskText(uint64_t client) : client(client) {}
    ~DiskText() override;

    static void setSpace(const char *directory, uint64_t bytes); // the default is none
    static unsigned countFiles();
    /// Few threads are at the disk at once. Returns whether others have found no place there for three seconds.
    static bool isLate();

    /// Reserves space for so much in all. Returns false if there is not enough, or the disk is late for a new text.
    bool reserve(uint64_t bytes);
    // These return false if the disk is late, and throw if it fails.
    bool append(size32_t length, const void *bytes);
    bool read(uint64_t from, uint64_t length, StringBuffer &out) const;
    uint64_t length() const { return size; }

private:
    bool open();

    const uint64_t client;
    Owned<IFileIO> file;
    uint64_t size = 0, reserved = 0;
};
