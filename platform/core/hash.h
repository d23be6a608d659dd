#pragma once

#include "platform/core/types.h"

class StringBuffer;
struct evp_md_ctx_st;

/// Well mixed in all bits and the same on every node.
unsigned hashc(const uint8_t *bytes, unsigned length, unsigned seed);
/// The same over a zero-terminated text.
unsigned hashcz(const uint8_t *text, unsigned seed);
/// XXH64. Frozen: its values travel between nodes.
hash64_t hashBytes64(size_t length, const void *bytes, hash64_t seed);

class MD5Digest
{
public:
    MD5Digest();
    ~MD5Digest();
    MD5Digest(const MD5Digest &) = delete;
    MD5Digest &operator=(const MD5Digest &) = delete;

    void add(size_t length, const void *bytes);
    /// Ends this digest; the next add starts another.
    void finish(uint8_t digest[16]);
    /// As 32 lower-case digits.
    StringBuffer &finishHex(StringBuffer &out);

private:
    evp_md_ctx_st *context;
};

/// The IEEE polynomial; 0 when nothing was added.
class Crc32
{
public:
    void add(size_t length, const void *bytes);
    uint32_t value() const { return crc; }
    void reset() { crc = 0; }

private:
    uint32_t crc = 0;
};

/// From 0 to limit - 1; 0 for a limit of 0. For waits and back-off only.
unsigned randomBelow(unsigned limit);
/// For keys, nonces, tokens. Raises an error rather than give weak bytes.
void secureRandom(size_t length, void *out);
