/*
 * Seals packets with AES and opens them again, copying the header in plain form and also passing
 * it to the cipher, which ties it to the encrypted rest.
 */
#include "kzn/kznqueue/requestseal.h"

#include "kzn/kzn/packetheader.h"
#include "platform/io/crypt.h"
#include "platform/io/secret.h"

static constexpr unsigned headerSize = sizeof(QuirnPacketHeader);

void sealRequest(const void *packet, unsigned length, const MemoryBuffer &key, MemoryBuffer &out)
{
    const auto *start = static_cast<const byte *>(packet);
    out.append(headerSize, start);
    aesEncrypt(key.toByteArray(), key.length(), start + headerSize, length - headerSize, out, start, headerSize);
}

void sealRequest(const QuirnPacketHeader &packet, const MemoryBuffer &key, MemoryBuffer &out)
{
    sealRequest(&packet, packet.packetlength, key, out);
}

bool openRequest(const byte *data, unsigned length, const MemoryBuffer &key, MemoryBuffer &out)
{
    // For a shorter packet, the unsigned length - headerSize below would wrap round to a huge
    // value.
    if (length < headerSize)
        return false;
    out.append(headerSize, data);
    return openSealed(key, data + headerSize, length - headerSize, out, data, headerSize);
}
