#pragma once

#include "platform/core/buffer.h"

class QuirnPacketHeader;

// With encryption, each packet between nodes is sealed: its header can be read, but not altered, and everything after
// the header is encrypted. So notices and aborts cannot be forged either.

/// Appends the packet in the form that is sent. The packet may be a piece of a longer one.
void sealRequest(const void *packet, unsigned length, const MemoryBuffer &key, MemoryBuffer &out);
void sealRequest(const QuirnPacketHeader &packet, const MemoryBuffer &key, MemoryBuffer &out);
/// Appends the original packet. Returns false if the packet was altered, or sealed with another key.
bool openRequest(const byte *data, unsigned length, const MemoryBuffer &key, MemoryBuffer &out);
