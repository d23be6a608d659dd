/*
 * Reads secrets from a directory tree, keeps them in memory, and uses some of them as keys for
 * packets. A secret is the directory category/name, and its files are the keys. getSecret asks the
 * SecretStore, which reads the files at the first request and again when they are due, either on
 * demand or by the SecretUpdater thread. A finished Secret is shared as const and replaced as a
 * whole, so readers need no lock while they use it. The packet functions build on this:
 * initSecretUdpKey has to run before getSecretUdpKey. encryptText and decryptText do not use the
 * store, but a random key of this process.
 */
#include "platform/io/secret.h"
#include "platform/core/clock.h"
#include "platform/core/containers.h"
#include "platform/core/descriptor.h"
#include "platform/core/hash.h"
#include "platform/io/crypt.h"
#include "platform/io/file.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/threads/lock.h"
#include "platform/threads/semaphore.h"
#include "platform/threads/thread.h"
#include <fcntl.h>
#include <map>
#include <memory>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <optional>
#include <string>
#include <sys/stat.h>

namespace {

constexpr int errorSecret = 3021;
// decryptText() uses the same limit for its input.
constexpr size_t maxSecretSize = 0x100000;
// Serves both as the age at which get() reads a secret again without the thread, and as the
// interval of the thread if none is given.
constexpr unsigned defaultRefreshSeconds = 600;

std::string storeDirectory()
{
    const char *given = getenv("QUIRN_SECRETS");
    // An empty variable counts as not set.
    return given && *given ? given : "/run/secrets/quirn";
}

// Bytes that are overwritten before their memory is freed.
class SecretValue
{
public:
    explicit SecretValue(size_t room) : bytes(new byte[room]), room(room) {}
    // Leaves `bytes` of the source null, which is why the destructor checks it.
    SecretValue(SecretValue &&) = default;
    // Swaps, so that the old bytes are wiped by the destructor of `other`. A default assignment
    // would free them without overwriting them.
    SecretValue &operator=(SecretValue &&other)
    {
        std::swap(bytes, other.bytes);
        std::swap(room, other.room);
        std::swap(length, other.length);
        return *this;
    }
    ~SecretValue()
    {
        if (bytes)
            OPENSSL_cleanse(bytes.get(), room);
    }
    std::unique_ptr<byte[]> bytes;
    // `length` counts the bytes that were filled, `room` those that were allocated. The whole room
    // is wiped.
    size_t room, length = 0;
};

SecretValue readSecretFile(const std::string &path)
{
    // O_NONBLOCK keeps the call from waiting for a writer if the path is a pipe. The checks below
    // use the open descriptor, so they concern the same file that is read.
    Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat info;
    if (file.query() < 0 || fstat(file.query(), &info) != 0)
        throwSystemError(errno, "Could not read secret", path.c_str());
    if (!S_ISREG(info.st_mode) || size_t(info.st_size) > maxSecretSize)
        throwErrorf(MSGAUD_operator, errorSecret, "Secret has to be a file of at most 1 MiB: %s", path.c_str());
    // Access by the group is allowed.
    if (info.st_mode & (S_IROTH | S_IWOTH))
        throwErrorf(MSGAUD_operator, errorSecret, "Secret can be read or written by others: %s", path.c_str());
    SecretValue value(size_t(info.st_size) + 1); // the additional byte reveals a file that grows while it is read
    // A file of 32 bytes gets room for 33. Normally 32 are read, and the next read returns 0 and
    // ends the loop. If the file has grown, byte 33 fills the room, the loop ends, and the error
    // below is thrown. An empty file gives a value of length 0.
    while (value.length < value.room) {
        ssize_t got = ::read(file.query(), value.bytes.get() + value.length, value.room - value.length);
        if (got == 0)
            return value;
        if (got > 0)
            value.length += size_t(got);
        else if (errno != EINTR)
            throwSystemError(errno, "Could not read secret", path.c_str());
    }
    throwErrorf(MSGAUD_operator, errorSecret, "Secret changed while it was read: %s", path.c_str());
}

// One directory of the store. A file that was refused has no value, but only the reason.
struct Secret
{
    // After reading, either `value` or `refused` is set. getSecret() relies on this when it uses
    // the value without a check.
    struct Entry
    {
        std::optional<SecretValue> value;
        Owned<IException> refused;
    };
    std::map<std::string, Entry> entries;
    // Derived from the content; 0 is reserved for a secret that does not exist.
    unsigned version = 1;
    bool hasRefused = false; // such a secret is read again soon, because somebody may be repairing it
    // Mutable, because it is the one member that still changes when the secret is shared as const.
    mutable std::atomic<uint64_t> readAt{nsTick()};
};

// Reads the files of one secret. A file that is refused does not prevent the others from being
// used. Returns null if there are no entries, which includes a missing directory.
std::shared_ptr<Secret> readSecret(const std::string &directory)
{
    auto secret = std::make_shared<Secret>();
    Owned<IFile> folder(createFileObject(directory.c_str()));
    StringArray files;
    folder->getEntries(files);
    hash64_t content = 0;
    for (unsigned i = 0; i < files.length(); i++) {
        std::string name = strrchr(files.item(i), '/') + 1;
        struct stat info;
        const bool isThere = stat(files.item(i), &info) == 0; // any other failure is that of the secret
        // Skips names that begin with a dot, directories, and files that have vanished or links
        // without a target. If stat fails for another reason, the file gets an entry, so that the
        // failure is reported for its key.
        if (name[0] == '.' || (isThere ? S_ISDIR(info.st_mode) : isMissingFile(errno)))
            continue;
        Secret::Entry &entry = secret->entries[name];
        try {
            entry.value.emplace(readSecretFile(files.item(i)));
            // The terminating zero is hashed with the name, so that the name "ab" with the value
            // "c" differs from "a" with "bc". The order of the files matters, too, and
            // getEntries() sorts local ones.
            content = hashBytes64(name.size() + 1, name.c_str(), content);
            content = hashBytes64(entry.value->length, entry.value->bytes.get(), content);
        } catch (IException *e) {
            entry.refused.take(e);
            secret->hasRefused = true;
        }
    }
    // Folds the 64 bits into 32. A result of 0 becomes 1 in the next line, because 0 means that
    // there is no secret.
    secret->version = unsigned(content ^ content >> 32);
    secret->version += secret->version == 0;
    return secret->entries.empty() ? nullptr : secret;
}

// The secrets that were requested so far. Files are read without holding the lock. Readers keep the values that they
// got.
class SecretStore
{
public:
    std::shared_ptr<const Secret> get(const char *category, const char *name)
    {
        // The parts become directories of a path. Refusing slashes and a leading dot keeps a
        // request such as ".." from leaving the store.
        for (const char *part : {category, name})
            checkName(part);
        const std::string key = std::string(category) + '/' + name;
        const std::shared_ptr<const Secret> known = find(key);
        // Several threads may find the same secret due and read it at the same time. That costs
        // some work, but the last one to finish just replaces an equal or similar result.
        return known && isFresh(*known) ? known : refresh(key, known);
    }
    void refreshNow(const char *category, const char *name)
    {
        const std::string key = std::string(category) + '/' + name;
        refresh(key, find(key));
    }
    void refreshAll()
    {
        std::map<std::string, std::shared_ptr<const Secret>> present;
        {
            LockScope block(crit);
            // Works on a copy, because refresh() takes the same lock, and because requests should
            // not wait while files are read. The copied pointers also keep the old secrets alive.
            present = secrets;
        }
        for (auto &[key, known] : present)
            refresh(key, known);
    }
    static void checkName(const char *name)
    {
        if (!name || !*name || *name == '.' || strchr(name, '/'))
            throwError(MSGAUD_operator, errorSecret, "Invalid name of a secret");
    }

    std::atomic<bool> refreshed{false}; // whether a thread reads the secrets again regularly

private:
    std::shared_ptr<const Secret> find(const std::string &key)
    {
        LockScope block(crit);
        const auto found = secrets.find(key);
        return found != secrets.end() ? found->second : nullptr;
    }
    bool isFresh(const Secret &known) const
    {
        // A secret with a refused file is due after 1 second, even if the thread is running. One
        // without is due after 600 seconds, or is left to the thread.
        const uint64_t seconds = known.hasRefused ? 1 : defaultRefreshSeconds;
        return (refreshed && !known.hasRefused) || nsTick() - known.readAt < seconds * 1000000000;
    }
    // Reads a secret again. If it cannot be read any more, its last values stay in use.
    std::shared_ptr<const Secret> refresh(const std::string &key, const std::shared_ptr<const Secret> &known)
    {
        std::string directory = storeDirectory() + '/' + key;
        std::shared_ptr<Secret> present;
        try {
            present = readSecret(directory);
            // Nothing was found, or a value would be lost. The old secret then stays as a whole,
            // including keys whose files could be read.
            if (known && (!present || isWorse(*present, *known))) {
                logOperatorWarning("Secret %s cannot be read any more: its previous values stay in use", key.c_str());
                present.reset();
            }
        } catch (IException *e) {
            Owned<IException> owner(e);
            // There are no previous values to fall back on, so the caller gets the error.
            if (!known)
                throw owner.detach();
            logException(MCoperatorWarning, e, "Secret %s cannot be read: its previous values stay in use",
                         key.c_str());
        }
        // A missing secret is not remembered, so the next request looks for it again.
        if (!present && !known)
            return nullptr;
        if (!present) { // it is not read again until the next time is due
            known->readAt = nsTick();
            return known;
        }
        // Locked only for the exchange, after the files were read.
        LockScope block(crit);
        secrets[key] = present;
        return present;
    }
    static bool isWorse(const Secret &present, const Secret &known)
    {
        for (auto &[name, entry] : present.entries) {
            auto before = known.entries.find(name);
            // Only a file that had a value before and is refused now counts. A file that was
            // deleted is not among the present entries, so its key disappears at the next reading.
            if (entry.refused && before != known.entries.end() && before->second.value)
                return true;
        }
        return false;
    }

    Mutex crit;
    std::map<std::string, std::shared_ptr<const Secret>> secrets GUARDED_BY(crit);
};

SecretStore &store()
{
    static SecretStore instance;
    return instance;
}

class SecretUpdater final : public Thread
{
public:
    explicit SecretUpdater(unsigned seconds) : Thread("SecretUpdater"), seconds(seconds) {}
    int run() override
    {
        // The wait ends with true when stop() signals, and with false after the interval. The
        // product is formed in 64 bits and kept below WAIT_FOREVER, so that a very long interval
        // neither wraps around nor becomes an endless wait.
        while (!stopping.wait(unsigned(std::min<uint64_t>(uint64_t(seconds) * 1000, WAIT_FOREVER - 1))))
            try {
                store().refreshAll();
            } catch (...) {
                // An exception that left run() would end the regular reading, so it is logged and
                // the next interval starts.
                logCaught("Could not read the secrets again");
            }
        return 0;
    }
    void stop()
    {
        // The signal ends the wait at once, but join() still waits for a round that has already
        // begun.
        stopping.signal();
        join();
    }

private:
    const unsigned seconds;
    Semaphore stopping;
};

Mutex updaterCrit;
Owned<SecretUpdater> updater GUARDED_BY(updaterCrit);

// Reads 64 hexadecimal digits, which may be followed by a line end. Returns false for any other text.
bool readHexKey(const MemoryBuffer &text, byte key[32])
{
    size_t length = text.length();
    while (length && strchr("\r\n", text.toByteArray()[length - 1]))
        length--;
    if (length != 64)
        return false;
    for (size_t i = 0; i < 64; i++) {
        byte c = text.toByteArray()[i];
        if (!isxdigit(c))
            return false;
        // Setting bit 0x20 makes letters lower case, so both 'B' and 'b' give 11.
        byte digit = byte(c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10);
        // Two shifts by 4 push out whatever the byte contained, so `key` need not be initialized:
        // "4f" gives 0x4f. If a later digit is invalid, the first bytes have already been changed.
        key[i / 2] = byte(key[i / 2] << 4 | digit);
    }
    return true;
}

void wipe(MemoryBuffer &buffer)
{
    // Unlike memset, this call is not removed by the compiler when the memory is freed right
    // afterwards.
    if (buffer.length())
        OPENSSL_cleanse(const_cast<uint8_t *>(buffer.toByteArray()), buffer.length());
}

constexpr size_t packetKeySize = 32;

/// Returns false if the key does not exist. Throws an error if the value is not a valid key.
bool readPacketKey(const char *name, byte key[packetKeySize])
{
    MemoryBuffer stored;
    if (!getSecret(stored, "system", "udp", name))
        return false;
    // Exactly 32 bytes are taken as the key itself. Any other length has to be the hexadecimal
    // form.
    bool good = stored.length() == packetKeySize;
    if (good)
        memcpy(key, stored.toByteArray(), packetKeySize);
    else
        good = readHexKey(stored, key);
    // Wiped before the check, so that the text of an invalid key does not remain in memory when
    // the error is thrown.
    wipe(stored);
    if (!good)
        throwError(MSGAUD_operator, errorSecret, "The packet key must be 32 bytes or 64 hexadecimal digits");
    return true;
}

/// Bytes that another node has encrypted.
struct Sealed
{
    // The pointers refer to memory of the caller, which has to outlive this object.
    const void *bytes;
    size_t length;
    const void *bound;
    size_t boundLength;

    bool open(const void *key, MemoryBuffer &out) const
    {
        try {
            aesDecrypt(key, packetKeySize, bytes, length, out, bound, boundLength);
            return true;
        } catch (IException *e) {
            // A key that does not fit is an expected result here. It becomes false, so that the
            // caller can try the next key.
            e->Release();
            return false;
        }
    }
    bool openWithStored(const char *name, const MemoryBuffer &tried, MemoryBuffer &out) const
    {
        byte key[packetKeySize];
        try {
            // A stored key equal to the one already tried would fail again, so it is skipped.
            // `tried` must have at least 32 bytes for the comparison.
            const bool isOther = readPacketKey(name, key) && memcmp(key, tried.toByteArray(), sizeof(key)) != 0;
            const bool isOpen = isOther && open(key, out);
            OPENSSL_cleanse(key, sizeof(key));
            return isOpen;
        } catch (IException *e) {
            e->Release();
            // A stored key that is invalid or cannot be read counts like a missing one, because
            // the packet may still be opened with another.
            return false;
        }
    }
};

/// Returns whether the store has new packet keys, for packets that no known key can open. It reads the store at most
/// once per second, because a stranger may send any number of such packets.
bool hasNewPacketKeys()
{
    constexpr uint64_t everyNs = 1000000000;
    static std::atomic<uint64_t> last{0};
    uint64_t before = last;
    const uint64_t now = nsTick();
    // If several threads get here at once, the exchange succeeds for one of them, and the others
    // return without reading files.
    if (now - before < everyNs || !last.compare_exchange_strong(before, now))
        return false;
    const unsigned version = getSecretVersion("system", "udp");
    if (!version)
        return false;
    refreshSecret("system", "udp");
    // The version depends on the content, so reading the same keys again gives false and saves the
    // caller another attempt.
    return getSecretVersion("system", "udp") != version;
}

MemoryBuffer &packetKey()
{
    // Filled once by initSecretUdpKey() and read without a lock, so that call has to be finished
    // before other threads use the key.
    static MemoryBuffer key;
    return key;
}

// The key is created at the first use and exists only in this process. Texts from encryptText()
// therefore cannot be decrypted after a restart or by another process.
const byte *processKey()
{
    struct RandomKey
    {
        byte bytes[32];
        RandomKey() { secureRandom(sizeof(bytes), bytes); }
        ~RandomKey() { OPENSSL_cleanse(bytes, sizeof(bytes)); }
    };
    static const RandomKey key;
    return key.bytes;
}

} // namespace

// Appends the value to `out`. Returns false if the secret or the key is missing, but throws if the
// file exists and was refused. The shared pointer keeps the entry valid even if another thread
// replaces the secret meanwhile.
bool getSecret(MemoryBuffer &out, const char *category, const char *name, const char *key)
{
    SecretStore::checkName(key);
    auto secret = store().get(category, name);
    if (!secret)
        return false;
    auto found = secret->entries.find(key);
    if (found == secret->entries.end())
        return false;
    const Secret::Entry &entry = found->second;
    // The store keeps its own reference, so later requests can get the same error.
    if (entry.refused)
        throw entry.refused.getLink();
    out.append(entry.value->length, entry.value->bytes.get());
    return true;
}

unsigned getSecretVersion(const char *category, const char *name)
{
    auto secret = store().get(category, name);
    return secret ? secret->version : 0;
}

void refreshSecret(const char *category, const char *name) { store().refreshNow(category, name); }

void startSecretUpdateThread(unsigned seconds)
{
    LockScope block(updaterCrit);
    // A second call has no effect, even if it gives another interval.
    if (updater)
        return;
    updater.take(new SecretUpdater(seconds ? seconds : defaultRefreshSeconds));
    updater->start();
    // From now on, secrets without refused files count as fresh at any age, because the thread
    // renews them.
    store().refreshed = true;
}

void stopSecretUpdateThread()
{
    Owned<SecretUpdater> stopped;
    {
        LockScope block(updaterCrit);
        // Taken out under the lock but stopped after it is released, because joining may have to
        // wait for files. With the flag reset, get() judges secrets by their age again.
        stopped = std::move(updater);
        store().refreshed = false;
    }
    if (stopped)
        stopped->stop();
}

void initSecretUdpKey()
{
    if (packetKey().length())
        return;
    byte key[packetKeySize];
    if (!readPacketKey("aes", key))
        throwErrorf(MSGAUD_operator, errorSecret, "The packet key is missing: %s/system/udp/aes",
                    storeDirectory().c_str());
    packetKey().append(sizeof(key), static_cast<const void *>(key));
    OPENSSL_cleanse(key, sizeof(key));
}

const MemoryBuffer &getSecretUdpKey()
{
    // Fails if initSecretUdpKey() was not called before.
    REQUIRE(packetKey().length() == packetKeySize);
    return packetKey();
}

bool openSealed(const MemoryBuffer &key, const void *sealed, size_t length, MemoryBuffer &out, const void *bound,
                size_t boundLength)
{
    const Sealed packet{sealed, length, bound, boundLength};
    auto openWithStored = [&] {
        return packet.openWithStored("aes", key, out) || packet.openWithStored("previous", key, out);
    };
    // Goes from cheap to expensive: the given key, then the two stored keys, and finally both
    // again if the store turns out to have new ones. The order matters, because hasNewPacketKeys()
    // may read files and passes at most once per second.
    return packet.open(key.toByteArray(), out) || openWithStored() || (hasNewPacketKeys() && openWithStored());
}

void encryptText(StringBuffer &out, const char *plain)
{
    MemoryBuffer encrypted;
    aesEncrypt(processKey(), 32, plain, strlen(plain), encrypted);
    // Base64 makes 4 characters of 3 bytes, rounded up, and EVP_EncodeBlock adds a terminating
    // zero: 40 bytes need 56 + 1.
    std::string text((encrypted.length() + 2) / 3 * 4 + 1, 0);
    int length =
        EVP_EncodeBlock(reinterpret_cast<byte *>(text.data()), encrypted.toByteArray(), int(encrypted.length()));
    out.append(size_t(length), text.data());
}

bool decryptText(StringBuffer &out, const char *encrypted)
{
    size_t length = strlen(encrypted);
    // Padded Base64 has a length that is a multiple of 4.
    if (length % 4 || length > maxSecretSize)
        return false;
    std::string bytes(length / 4 * 3 + 1, 0);
    int decoded =
        EVP_DecodeBlock(reinterpret_cast<byte *>(bytes.data()), reinterpret_cast<const byte *>(encrypted), int(length));
    if (decoded <= 0)
        return false;
    // For 56 characters EVP_DecodeBlock returns 42. If two of them are "=", the real length is 40,
    // and the extra zeros would make the decryption fail.
    for (size_t end = length; end && encrypted[end - 1] == '=' && decoded; end--)
        decoded--; // the padding is included in the length here
    MemoryBuffer plain;
    try {
        aesDecrypt(processKey(), 32, bytes.data(), size_t(decoded), plain);
    } catch (IException *e) {
        e->Release();
        // Also the result for a text that was changed or that another process has encrypted.
        return false;
    }
    out.append(plain.length(), reinterpret_cast<const char *>(plain.toByteArray()));
    wipe(plain);
    return true;
}
