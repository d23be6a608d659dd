#pragma once

#include "platform/core/buffer.h"

class QuirnPacketHeader;

// With encryption each packet between nodes travels sealed: its header can be read, but not altered, and all behind it
// is encrypted. So notices and aborts cannot be forged either.

/// Appends the packet as it is sent. It may be a piece of a longer one.
void sealRequest(const void *packet, unsigned length, const MemoryBuffer &key, MemoryBuffer &out);
void sealRequest(const QuirnPacketHeader &packet, const MemoryBuffer &key, MemoryBuffer &out);
/// Appends the packet as it was. False when it was altered, or made under another key.
bool openRequest(const byte *data, unsigned length, const MemoryBuffer &key, MemoryBuffer &out);
