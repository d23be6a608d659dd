// Authenticated encryption (AES-256-GCM) under shared keys.
#pragma once
#include "platform/core/buffer.h"

constexpr size_t aesOverhead = 44; // ciphertext = plain length + this

// Both append to `out`, which must not hold the input. `bound` is authenticated but not sent. A key of another length
// than 32 is hashed first. Input that was altered, cut or made under another key: 3022, and nothing is appended.
void aesEncrypt(const void *key, size_t keyLen, const void *in, size_t len, MemoryBuffer &out,
                const void *bound = nullptr, size_t boundLen = 0);
void aesDecrypt(const void *key, size_t keyLen, const void *in, size_t len, MemoryBuffer &out,
                const void *bound = nullptr, size_t boundLen = 0);

// There is no older form: true only warns.
void setLegacyAES(bool on);
