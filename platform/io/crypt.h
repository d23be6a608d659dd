// Authenticated encryption (AES-256-GCM) with shared keys.
#pragma once
#include "platform/core/buffer.h"

constexpr size_t aesOverhead = 44; // how much longer the encrypted data is than the plain data

// Both functions append to `out`, which must not contain the input. `bound` is authenticated but not part of the
// output. A key that does not have 32 bytes is hashed first. If the input was altered, cut off or encrypted with
// another key, aesDecrypt throws error 3022 and appends nothing.
void aesEncrypt(const void *key, size_t keyLen, const void *in, size_t len, MemoryBuffer &out,
                const void *bound = nullptr, size_t boundLen = 0);
void aesDecrypt(const void *key, size_t keyLen, const void *in, size_t len, MemoryBuffer &out,
                const void *bound = nullptr, size_t boundLen = 0);

// Only logs a warning if `on` is set, because there is no older form of encryption.
void setLegacyAES(bool on);
