/*
 * Shares open index files: requests with equal name, crc, top-level flag and file version get the
 * same `OpenKey` while the store keeps it. `createKeyIndex` asks the store first, builds a missing
 * key without holding the store's lock, and then adds it, which may push out others. A delayed
 * file is opened at first use, a plain one before its key is added. Separately, `living` lists
 * keys without owning them, so `forEachOpenKey` also reaches those that the store has dropped.
 */
#include "platform/index/keycache.h"
#include "platform/index/openkey.h"
#include "platform/index/settings.h"
#include "platform/observe/eventrecorder.h"
#include <algorithm>
#include <map>
#include <unordered_set>

using namespace keyfile;

// ---- One index file ------------------------------------------------------------------------------------------------

namespace {
Mutex livingLock;
std::unordered_set<OpenKey *> &living()
{
    // Never deleted, so that a key released while the program exits can still take itself out.
    static auto *keys = new std::unordered_set<OpenKey *>;
    return *keys;
}
} // namespace

namespace keyfile {

OpenKey::OpenKey(const char *name, unsigned crc, IDelayedFile *delayed, IFileIO *file, unsigned fileIdx,
                 bool isTopLevelKey, size32_t blockedReadSize)
    : name(name ? name : ""), crc(crc), fileIdx(fileIdx), isTop(isTopLevelKey), blockedReadSize(blockedReadSize),
      delayed(delayed), plain(file)
{
    LockScope hold(livingLock);
    living().insert(this);
}

OpenKey::~OpenKey()
{
    // The ranges were built from the open file, so they go before it.
    delete ranges.detach();
    delete opened.detach();
}

void OpenKey::beforeDispose()
{
    // Until this lock is taken, the set may still hold a key whose last reference is gone.
    // `forEachOpenKey` therefore has to ask before it links one.
    LockScope hold(livingLock);
    living().erase(this);
}

KeyFile &OpenKey::file() const
{
    return *opened.query([this] { return open(); });
}

KeyFile *OpenKey::open() const
{
    if (plain)
        return new KeyFile(name.c_str(), fileIdx, nullptr, plain.get(), blockedReadSize, nullptr);
    // Without a mapping, control falls through to ordinary reads below.
    if (useMemoryMappedIndexes)
        if (Owned<IMappedFile> mapping{delayed->getMappedFile()})
            return new KeyFile(name.c_str(), fileIdx, mapping.get(), nullptr, 0, delayed.get());
    Owned<IFileIO> file(delayed->getFileIO());
    if (!file)
        throwErrorf(errorNoIndex, "Index %s is not a valid index file (%s)", name.c_str(), "it cannot be opened");
    return new KeyFile(name.c_str(), fileIdx, nullptr, file.get(), blockedReadSize, delayed.get());
}

const TopLevelRanges &OpenKey::topLevelRanges() const
{
    return *ranges.query([this] { return new TopLevelRanges(file()); });
}

bool OpenKey::preloadNode(offset_t pos, NodeType type)
{
    // A failure to open the file also ends up here as false, not only a failed read of the node.
    try {
        return file().preload(pos, type);
    } catch (IException *e) {
        e->Release();
        return false;
    }
}

void forEachOpenKey(const std::function<void(OpenKey &)> &visit)
{
    std::vector<Owned<OpenKey>> keys; // declared before the lock, so that they are released after it
    {
        LockScope hold(livingLock);
        // The links keep the keys alive once the lock is free, so `visit` runs without it and may
        // itself create or release keys.
        for (OpenKey *key : living())
            if (key->isAliveAndLink())
                keys.emplace_back(key);
    }
    for (const Owned<OpenKey> &key : keys)
        visit(*key);
}

} // namespace keyfile

// ---- The store -----------------------------------------------------------------------------------------------------

namespace {

struct KeyVersion
{
    std::string name;
    unsigned crc;
    bool isTopLevelKey;
    uint64_t file; // IDelayedFile::getVersion
    auto operator<=>(const KeyVersion &) const = default;
};

// Keeps keys for later users. `Dropped` releases keys after the lock is free, because that may close files.
class KeyStore
{
public:
    using Dropped = std::vector<Owned<OpenKey>>;

    // The caller owns the link that it gets. A hit also counts as a use, which delays the key's
    // removal.
    OpenKey *find(const KeyVersion &version)
    {
        LockScope hold(lock);
        auto found = keys.find(version);
        if (found == keys.end())
            return nullptr;
        found->second.lastUse = ++uses;
        return found->second.key.getLink();
    }
    // Returns the key that is there already if another thread was first.
    OpenKey *add(const KeyVersion &version, OpenKey *key)
    {
        // Locals are destroyed in reverse order, so this has to stand before `hold`.
        Dropped dropped;
        LockScope hold(lock);
        Entry &entry = keys[version];
        if (!entry.key)
            entry.key.link(key);
        entry.lastUse = ++uses;
        // The link is taken before the loop, because the loop may remove this very entry, for
        // example with a limit of 0.
        OpenKey *result = entry.key.getLink();
        while (keys.size() > indexSettings.maxOpenKeys)
            dropOldest(dropped);
        return result;
    }
    template <class F> void drop(F isDropped)
    {
        Dropped dropped;
        LockScope hold(lock);
        // Erasing invalidates the iterator, so `remove` hands back the one after it.
        for (auto at = keys.begin(); at != keys.end();)
            at = isDropped(at->first, *at->second.key) ? remove(at, dropped) : std::next(at);
    }

private:
    struct Entry
    {
        // The store's own reference, so `IsShared` tells whether somebody else has one, too.
        Owned<OpenKey> key;
        uint64_t lastUse = 0;
    };
    using Keys = std::map<KeyVersion, Entry>;

    Keys::iterator remove(Keys::iterator at, Dropped &dropped) NEEDS_LOCK(lock)
    {
        dropped.push_back(std::move(at->second.key));
        return keys.erase(at);
    }
    /// Prefers keys that nobody else uses.
    void dropOldest(Dropped &dropped) NEEDS_LOCK(lock)
    {
        // False sorts before true, so an unshared key last used at 9 goes before a shared one last
        // used at 3. Among equals, the smaller `lastUse` goes first. The map must not be empty
        // here, which holds because `add` calls this only above the limit.
        auto rank = [](const Keys::value_type &entry) {
            return std::make_pair(entry.second.key->IsShared(), entry.second.lastUse);
        };
        remove(std::min_element(keys.begin(), keys.end(),
                                [&](const auto &left, const auto &right) { return rank(left) < rank(right); }),
               dropped);
    }

    Mutex lock;
    Keys keys GUARDED_BY(lock);
    uint64_t uses GUARDED_BY(lock) = 0;
};

KeyStore &keyStore()
{
    static auto *store = new KeyStore;
    return *store;
}

IKeyIndex *createKeyIndex(const char *name, unsigned crc, IDelayedFile *delayed, IFileIO *plain, unsigned fileIdx,
                          bool isTopLevelKey, size32_t blockedReadSize)
{
    // A plain file gets version 0, so its name, crc and flag alone decide whether a stored key
    // fits.
    const KeyVersion version{name ? name : "", crc, isTopLevelKey, delayed ? delayed->getVersion() : 0};
    Owned<OpenKey> key(keyStore().find(version));
    if (!key) {
        key.take(new OpenKey(name, crc, delayed, plain, fileIdx, isTopLevelKey, blockedReadSize));
        // If opening throws, the key has not reached the store yet, and `key` releases it.
        if (plain)
            key->file();
        // Another thread may have added an equal version since `find`. Then its key replaces ours,
        // which is released.
        key.take(keyStore().add(version, key.get()));
    }
    return key.detach();
}

} // namespace

IKeyIndex *createKeyIndex(const char *name, unsigned crc, IDelayedFile *file, unsigned fileIdx, bool isTopLevelKey,
                          size32_t blockedReadSize)
{
    return createKeyIndex(name, crc, file, nullptr, fileIdx, isTopLevelKey, blockedReadSize);
}

IKeyIndex *createKeyIndex(const char *name, unsigned crc, IFileIO *file, unsigned fileIdx, bool isTopLevelKey,
                          size32_t blockedReadSize)
{
    return createKeyIndex(name, crc, nullptr, file, fileIdx, isTopLevelKey, blockedReadSize);
}

void clearKeyStoreCache(bool all)
{
    // With `all`, keys in use leave the store as well, but live on until their users release them.
    keyStore().drop([all](const KeyVersion &, const OpenKey &key) { return all || !key.IsShared(); });
}

void clearKeyStoreCacheEntry(const char *fileName)
{
    keyStore().drop([fileName](const KeyVersion &version, const OpenKey &) { return version.name == fileName; });
}

void recordEventIndexInformation()
{
    forEachOpenKey([](OpenKey &key) {
        // Asks only for a file that is open already, so that recording does not open any.
        if (KeyFile *file = key.queryOpenFile())
            queryEventRecorder().recordFile(key.queryFileIdx(), key.queryFileName(), file->size());
    });
}
