/*
 * Computes hashes, checksums and random numbers with xxHash, OpenSSL and libdeflate. An MD5Digest
 * owns one OpenSSL context, which is started in the constructor and again after each finish, so it
 * is ready for `add` in between. Quick random numbers come from a state of each thread, while
 * `secureRandom` asks OpenSSL and throws if that fails.
 */
#include "platform/core/hash.h"

#include "platform/core/error.h"
#include "platform/core/text.h"

#define XXH_INLINE_ALL
#include <libdeflate.h>
#include <openssl/evp.h>
#include <openssl/rand.h>
#include <xxhash.h>

#include <climits>
#include <cstring>
#include <unistd.h>

unsigned hashc(const uint8_t *bytes, unsigned length, unsigned seed)
{
    return unsigned(XXH3_64bits_withSeed(bytes, length, seed));
}

unsigned hashcz(const uint8_t *text, unsigned seed)
{
    return hashc(text, unsigned(strlen(reinterpret_cast<const char *>(text))), seed);
}

hash64_t hashBytes64(size_t length, const void *bytes, hash64_t seed) { return XXH64(bytes, length, seed); }

static const EVP_MD *queryMD5()
{
    // Looked up only once, because each look-up is slow.
    static const EVP_MD *const md5 = EVP_MD_fetch(nullptr, "MD5", nullptr);
    return md5;
}

static void startMD5(EVP_MD_CTX *context)
{
    // A context that could not be allocated is null and is refused here too, so the constructor
    // need not check it.
    if (!context || !queryMD5() || !EVP_DigestInit_ex2(context, queryMD5(), nullptr))
        throwUnexpected("MD5 is not available");
}

MD5Digest::MD5Digest() : context(EVP_MD_CTX_new())
{
    try {
        startMD5(context);
    } catch (...) {
        // The destructor does not run for an object whose constructor throws. Freeing null does
        // nothing.
        EVP_MD_CTX_free(context);
        throw;
    }
}

MD5Digest::~MD5Digest() { EVP_MD_CTX_free(context); }

void MD5Digest::add(size_t length, const void *bytes)
{
    if (!EVP_DigestUpdate(context, bytes, length))
        throwUnexpected("MD5 failed");
}

void MD5Digest::finish(uint8_t digest[16])
{
    if (!EVP_DigestFinal_ex(context, digest, nullptr))
        throwUnexpected("MD5 failed");
    // OpenSSL takes no more data after the final call until the context is initialised again.
    startMD5(context);
}

StringBuffer &MD5Digest::finishHex(StringBuffer &out)
{
    uint8_t digest[16];
    finish(digest);
    return out.appendHex(sizeof(digest), digest);
}

uint64_t randomNumber()
{
    thread_local uint64_t state = [] {
        uint64_t seed = 0;
        // Without system entropy, the process id and an address on this thread's stack make the
        // seed.
        if (getentropy(&seed, sizeof(seed)) != 0)
            seed = uint64_t(getpid()) ^ uintptr_t(&seed);
        return seed;
    }();
    // The step is odd, so the state takes all 2^64 values before one comes again. The hash then
    // hides the regular steps.
    state += 0x9E3779B97F4A7C15;
    return XXH3_64bits(&state, sizeof(state));
}

// Scales the upper 32 bits instead of taking a remainder: with limit 10, 0x80000000 gives 5. The
// product always fits into 64 bits.
unsigned randomBelow(unsigned limit) { return unsigned((randomNumber() >> 32) * limit >> 32); }

void secureRandom(size_t length, void *out)
{
    uint8_t *at = static_cast<uint8_t *>(out);
    while (length) {
        // RAND_bytes takes its length as an int, so longer requests are filled in several steps.
        int step = int(length < INT_MAX ? length : INT_MAX);
        if (RAND_bytes(at, step) != 1)
            throwUnexpected("no secure random numbers are available");
        at += step;
        length -= size_t(step);
    }
}

void Crc32::add(size_t length, const void *bytes)
{
    if (length) // for null it would return 0
        crc = libdeflate_crc32(crc, bytes, length);
}
