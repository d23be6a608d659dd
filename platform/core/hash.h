#pragma once

#include "platform/core/types.h"

class StringBuffer;
struct evp_md_ctx_st;

/// Returns a hash that is well mixed in all bits, and the same on every node.
unsigned hashc(const uint8_t *bytes, unsigned length, unsigned seed);
/// Returns the same hash for a text that ends with a zero byte.
unsigned hashcz(const uint8_t *text, unsigned seed);
/// Returns the XXH64 hash. Never change it, because nodes send these values to each other.
hash64_t hashBytes64(size_t length, const void *bytes, hash64_t seed);

class MD5Digest
{
public:
    MD5Digest();
    ~MD5Digest();
    MD5Digest(const MD5Digest &) = delete;
    MD5Digest &operator=(const MD5Digest &) = delete;

    void add(size_t length, const void *bytes);
    /// Finishes this digest. The next call of `add` starts another one.
    void finish(uint8_t digest[16]);
    /// Appends the digest as 32 lower-case digits.
    StringBuffer &finishHex(StringBuffer &out);

private:
    evp_md_ctx_st *context;
};

/// A CRC with the IEEE polynomial. It is 0 if nothing was added.
class Crc32
{
public:
    void add(size_t length, const void *bytes);
    uint32_t value() const { return crc; }

private:
    uint32_t crc = 0;
};

/// Returns a number for ids and waits. It may be easy to guess.
uint64_t randomNumber();
unsigned randomBelow(unsigned limit); // returns a number from 0 to limit - 1, or 0 if the limit is 0
/// Fills `out` for keys, nonces and tokens. Throws an error if it cannot get secure bytes.
void secureRandom(size_t length, void *out);
