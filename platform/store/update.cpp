/*
 * Collects writes of several entries and hands them to the store as one change. updateStore builds
 * on this: it reads the entries with their versions, lets the caller change the trees, and writes
 * what differs on the condition that the versions are still the same. Otherwise it starts again
 * with a new read.
 */
#include "platform/store/update.h"
#include "platform/core/clock.h"
#include "platform/store/storepath.h"

void StoreWrites::add(const std::string &entry, const IPropertyTree &tree, int64_t expectedVersion, uint64_t *written)
{
    serializePTree(&tree, writes.emplace_back(Write{entry, expectedVersion, written}).tree);
}

void StoreWrites::remove(const std::string &entry, int64_t expectedVersion)
{
    writes.push_back({entry, expectedVersion});
}

bool StoreWrites::run(bool durable, IRemoteConnection *closed)
{
    std::vector<StoreWrite> all;
    // These point into `writes`, which must not change until the call is over.
    for (const Write &write : writes)
        all.push_back(
            {write.entry.c_str(), write.expectedVersion, write.tree.length() ? &write.tree : nullptr, write.written});
    if (all.empty())
        return true;
    auto write = [&](bool lasts) {
        return closed ? writeAndClose(*closed, all, lasts)
                      : getStoreBackend()->write(all.data(), unsigned(all.size()), lasts);
    };
    try {
        return write(durable);
    } catch (IStoreBusy *e) {
        Owned<IStoreBusy> busy(e);
        if (durable)
            throw busy.detach();
    }
    return write(true); // this call waits longer
}

std::vector<uint64_t> updateStore(const std::vector<std::string> &entries,
                                  const std::function<void(StoreTrees &trees, StoreWrites &more)> &change)
{
    constexpr unsigned longestPauseMs = 20;
    std::vector<StoreEntry> known;
    for (const std::string &entry : entries)
        known.push_back({entry});
    // Pauses 1 to 20 ms, but only between tries. At 123456789 ns, 123456 % 20 is 16, so it waits
    // 17 ms. Processes that collided are thus likely to try again at different times.
    for (;; sleepMs(1 + unsigned(nsTick() / 1000 % longestPauseMs))) {
        getStoreBackend()->readEach(known);
        StoreTrees trees;
        std::vector<std::string> before;
        for (StoreEntry &entry : known) {
            trees.emplace_back(treeOfEntry(entry.tree, StorePath(entry.path.c_str()).parsed.steps.back()));
            before.push_back(serializePTree(trees.back().get()));
        }
        std::vector<uint64_t> versions(known.size());
        StoreWrites writes;
        // May run several times, each time with new trees, and must keep their number.
        change(trees, writes);
        // An entry that is left as it was adds no write, so its version is not checked either.
        // Null for an entry that did not exist (version 0) needs no write.
        for (size_t i = 0; i < known.size(); ++i) {
            if (!trees[i] && known[i].version)
                writes.remove(known[i].path, int64_t(known[i].version));
            else if (trees[i] && serializePTree(trees[i].get()) != before[i])
                writes.add(known[i].path, *trees[i], int64_t(known[i].version), &versions[i]);
        }
        if (writes.run())
            return versions;
    }
}
