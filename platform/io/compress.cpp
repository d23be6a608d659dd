/*
 * Packs bytes with LZ4, either plainly, as self-describing blocks, or followed by encryption. All
 * ways go through one pair of functions, which keeps the rule that packed data is always shorter
 * than the original. Equal lengths therefore mean unpacked bytes, and no flag is needed. Whoever
 * unpacks must know both lengths: a block carries them in its head, and other callers have to keep
 * them.
 */
#include "platform/io/compress.h"
#include "platform/io/crypt.h"
#include "platform/io/packing.h"
#include <lz4.h>
#include <openssl/crypto.h>
#include <string>

namespace {

[[noreturn]] void failDamaged() { throwError(errorBadData, "Compressed data is damaged"); }

class AESBase
{
public:
    AESBase(size32_t keyLen, const void *key) : key(static_cast<const char *>(key), keyLen) {}
    // A compiler may drop a plain memset of memory that is about to be freed, but not this call.
    ~AESBase() { OPENSSL_cleanse(key.data(), key.size()); }

protected:
    std::string key;
};

class AESCompressor final : public CInterfaceOf<ICompressor>, private AESBase
{
public:
    using AESBase::AESBase;
    void compress(MemoryBuffer &out, size32_t len, const void *data, size32_t boundLen,
                  const void *bound) const override
    {
        // Packing has to come first, because encrypted bytes have no repetitions left to pack.
        MemoryBuffer packed;
        packBytes(packed, len, data);
        aesEncrypt(key.data(), key.size(), packed.toByteArray(), packed.length(), out, bound, boundLen);
    }
};

class AESExpander final : public CInterfaceOf<IExpander>, private AESBase
{
public:
    using AESBase::AESBase;
    void expand(MemoryBuffer &out, size32_t plainLen, size32_t len, const void *data, size32_t boundLen,
                const void *bound) const override
    {
        MemoryBuffer packed;
        aesDecrypt(key.data(), key.size(), data, len, packed, bound, boundLen);
        // The decrypted length, not `len`, tells whether the bytes were packed.
        unpackBytes(out, plainLen, packed.length(), packed.toByteArray());
    }
};

} // namespace

// One LZ4 byte stands for at most 255 bytes, so 100 stored bytes allow up to 25564. Checking this
// first keeps a damaged length from reserving huge memory.
bool isPlausibleLength(uint64_t plainLen, uint64_t len) { return plainLen <= 255 * len + 64; }

void packBytes(MemoryBuffer &out, size32_t len, const void *data)
{
    const unsigned before = out.length();
    if (len > 1 && len <= LZ4_MAX_INPUT_SIZE) {
        // There is room for one byte less than the data has. So packing fails if it does not make the data smaller, and
        // the data is stored unpacked.
        auto *to = static_cast<char *>(out.reserve(len - 1));
        int packed = LZ4_compress_default(static_cast<const char *>(data), to, int(len), int(len - 1));
        // A result of 0 gives back the reserved room, so that the unpacked bytes start at
        // `before`.
        out.setLength(before + unsigned(packed));
        if (packed)
            return;
    }
    out.append(len, data);
}

void unpackBytes(MemoryBuffer &out, size32_t plainLen, size32_t len, const void *data)
{
    if (len == plainLen) {
        out.append(len, data);
        return;
    }
    if (len > plainLen || plainLen > LZ4_MAX_INPUT_SIZE || !isPlausibleLength(plainLen, len))
        failDamaged();
    const unsigned before = out.length();
    auto *to = static_cast<char *>(out.reserve(plainLen));
    // Fewer bytes than promised are damage too, not just a negative result. The buffer is cut back
    // before the throw, so no partial data remains.
    if (LZ4_decompress_safe(static_cast<const char *>(data), to, int(len), int(plainLen)) != int(plainLen)) {
        out.setLength(before);
        failDamaged();
    }
}

// The format of a block: the method (1 byte; none: not packed), the unpacked length and the stored length (4 bytes
// each), and the bytes.
void compressToBuffer(MemoryBuffer &out, unsigned length, const void *data, unsigned method)
{
    REQUIRE(method == COMPRESS_METHOD_NONE || method == COMPRESS_METHOD_LZ4 ||
            method == COMPRESS_METHOD_LZW_LITTLE_ENDIAN);
    const unsigned start = out.length(), headSize = 9;
    // The head is filled in last, because the stored length is known only after packing.
    out.reserve(headSize);
    if (method == COMPRESS_METHOD_NONE)
        out.append(length, data);
    else
        packBytes(out, length, data);
    const unsigned stored = out.length() - start - headSize;
    // 100 bytes that do not shrink get method 0 and twice the length 100.
    out.writeAt(start, byte(stored == length ? COMPRESS_METHOD_NONE : method));
    out.writeAt(start + 1, length);
    out.writeAt(start + 5, stored);
}

void decompressToBuffer(MemoryBuffer &out, MemoryBuffer &in)
{
    byte method;
    unsigned length, stored;
    in.read(method).read(length).read(stored);
    const void *data = in.take(stored);
    // unpackBytes() goes by the lengths alone, so they must agree with the method here.
    switch (method) {
    case COMPRESS_METHOD_NONE:
        if (stored != length)
            failDamaged();
        break;
    case COMPRESS_METHOD_LZ4:
    case COMPRESS_METHOD_LZW_LITTLE_ENDIAN:
        if (stored >= length)
            failDamaged();
        break;
    default:
        failDamaged();
    }
    unpackBytes(out, length, stored, data);
}

ICompressor *createAESCompressor256(size32_t keyLen, const void *key) { return new AESCompressor(keyLen, key); }

IExpander *createAESExpander256(size32_t keyLen, const void *key) { return new AESExpander(keyLen, key); }
