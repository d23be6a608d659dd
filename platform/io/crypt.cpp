// The format of encrypted data: 16 bytes salt of the process, 12 bytes message counter, the encrypted bytes, and a tag
// of 16 bytes.
//
// Each process encrypts with its own key, which is derived from the shared key and the salt, and counts its messages.
// So a counter is never used twice with the same key. If the cluster used random numbers with a single key instead,
// these would soon repeat, because there are billions of packets.
#include "platform/io/crypt.h"
#include "platform/core/hash.h"
#include "platform/core/onfailure.h"
#include "platform/core/threadend.h"
#include "platform/observe/log.h"
#include <algorithm>
#include <atomic>
#include <memory>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

namespace {

constexpr size_t saltSize = 16, counterSize = 12, tagSize = 16, keySize = 32;
static_assert(saltSize + counterSize + tagSize == aesOverhead);

[[noreturn]] void failDecryption()
{
    throwError(3022, "Encrypted data was changed, or was encrypted with another key");
}

void require(int result)
{
    if (result <= 0)
        throwError(errorInternal, "Encryption failed");
}

struct Key
{
    byte bytes[keySize];

    Key() = default;
    Key(const void *given, size_t length)
    {
        if (length == keySize)
            memcpy(bytes, given, keySize);
        else
            require(EVP_Digest(given, length, bytes, nullptr, EVP_sha256(), nullptr));
    }
    ~Key() { OPENSSL_cleanse(bytes, keySize); }
};

// Keeps the salts that this thread has seen recently, with the keys derived from them. A thread gets messages from a
// few dozen processes at most. Deriving a key again costs a microsecond.
class MessageKeys
{
public:
    const byte *find(const Key &shared, const byte *salt)
    {
        for (Entry &entry : entries)
            if (entry.lastUse && memcmp(entry.salt, salt, saltSize) == 0 &&
                CRYPTO_memcmp(entry.shared.bytes, shared.bytes, keySize) == 0) {
                entry.lastUse = ++uses;
                return entry.made.bytes;
            }
        Entry &oldest = *std::min_element(std::begin(entries), std::end(entries),
                                          [](const Entry &a, const Entry &b) { return a.lastUse < b.lastUse; });
        oldest.lastUse = 0;
        unsigned length = keySize;
        require(HMAC(EVP_sha256(), shared.bytes, keySize, salt, saltSize, oldest.made.bytes, &length) != nullptr);
        memcpy(oldest.shared.bytes, shared.bytes, keySize);
        memcpy(oldest.salt, salt, saltSize);
        oldest.lastUse = ++uses;
        return oldest.made.bytes;
    }

private:
    struct Entry
    {
        uint64_t lastUse = 0; // 0: the entry is empty
        byte salt[saltSize];
        Key shared, made;
    };
    Entry entries[64];
    uint64_t uses = 0;
};

class Cipher
{
public:
    // Returns the context of the calling thread, prepared for one message.
    static EVP_CIPHER_CTX *start(bool encrypt, const void *key, size_t keyLen, const byte *salt, const byte *counter,
                                 const void *bound, size_t boundLen)
    {
        Cipher &own = ThreadsOwn<Cipher>::get();
        require(EVP_CipherInit_ex(own.context.get(), nullptr, nullptr, own.keys.find(Key(key, keyLen), salt), counter,
                                  encrypt));
        update(own.context.get(), nullptr, bound, boundLen);
        return own.context.get();
    }
    // Works in pieces, because OpenSSL uses int for lengths.
    static void update(EVP_CIPHER_CTX *context, byte *out, const void *in, size_t len)
    {
        auto *from = static_cast<const byte *>(in);
        while (len) {
            int piece = int(std::min<size_t>(len, 0x40000000)), done;
            require(EVP_CipherUpdate(context, out, &done, from, piece));
            from += piece;
            out += out ? piece : 0;
            len -= size_t(piece);
        }
    }

private:
    friend ThreadsOwn<Cipher>;
    // Selects the cipher only once, because that costs as much as a short message.
    Cipher()
    {
        static const EVP_CIPHER *const aes = EVP_CIPHER_fetch(nullptr, "AES-256-GCM", nullptr);
        require(EVP_CipherInit_ex(context.get(), aes, nullptr, nullptr, nullptr, true));
    }

    struct Free
    {
        void operator()(EVP_CIPHER_CTX *context) const { EVP_CIPHER_CTX_free(context); }
    };
    std::unique_ptr<EVP_CIPHER_CTX, Free> context{EVP_CIPHER_CTX_new()};
    MessageKeys keys;
};

struct ProcessSalt
{
    byte bytes[saltSize];
    ProcessSalt() { secureRandom(saltSize, bytes); }
};

std::atomic<uint64_t> messages{0};

} // namespace

void aesEncrypt(const void *key, size_t keyLen, const void *in, size_t len, MemoryBuffer &out, const void *bound,
                size_t boundLen)
{
    static const ProcessSalt salt;
    byte counter[counterSize]{};
    uint64_t number = messages.fetch_add(1, std::memory_order_relaxed);
    memcpy(counter, &number, sizeof(number));

    EVP_CIPHER_CTX *context = Cipher::start(true, key, keyLen, salt.bytes, counter, bound, boundLen);
    const unsigned before = out.length();
    byte *to = static_cast<byte *>(out.reserve(len + aesOverhead));
    const OnFailure undo([&] { out.setLength(before); });
    memcpy(to, salt.bytes, saltSize);
    memcpy(to + saltSize, counter, counterSize);
    to += saltSize + counterSize;
    Cipher::update(context, to, in, len);
    int rest;
    require(EVP_CipherFinal_ex(context, to + len, &rest));
    require(EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, tagSize, to + len));
}

void aesDecrypt(const void *key, size_t keyLen, const void *in, size_t len, MemoryBuffer &out, const void *bound,
                size_t boundLen)
{
    if (len < aesOverhead)
        failDecryption();
    auto *salt = static_cast<const byte *>(in), *counter = salt + saltSize, *from = counter + counterSize;
    const size_t plainLen = len - aesOverhead;

    EVP_CIPHER_CTX *context = Cipher::start(false, key, keyLen, salt, counter, bound, boundLen);
    require(EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, tagSize, const_cast<byte *>(from + plainLen)));
    const unsigned before = out.length();
    byte *to = static_cast<byte *>(out.reserve(plainLen));
    const OnFailure undo([&] {
        if (plainLen)
            OPENSSL_cleanse(to, plainLen); // nobody must be able to use data that was not authenticated
        out.setLength(before);
    });
    Cipher::update(context, to, from, plainLen);
    byte none[tagSize];
    int rest;
    if (EVP_CipherFinal_ex(context, none, &rest) <= 0)
        failDecryption();
}

void setLegacyAES(bool on)
{
    if (on)
        logOperatorWarning("The option useLegacyAES has no effect: there is only one form of encryption");
}
