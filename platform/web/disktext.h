#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/io/file.h"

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

    /// Reserves space for so much in all. Returns false if there is not enough.
    bool reserve(uint64_t bytes);
    // These wait for the disk, and throw if it fails.
    void append(size_t length, const void *bytes);
    void read(uint64_t from, uint64_t length, StringBuffer &out) const;
    void cut(uint64_t length) { size = length; }
    uint64_t length() const { return size; }

private:
    const uint64_t client;
    Owned<IFileIO> file;
    uint64_t size = 0, reserved = 0;
};
