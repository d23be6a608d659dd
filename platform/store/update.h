// Writes several entries of the store in one change.
#pragma once
#include "platform/store/backend.h"
#include "platform/tree/tree.h"
#include <deque>
#include <functional>

class StoreWrites
{
public:
    /// `written` is set to the new version, or to 0 if nothing changed.
    void add(const std::string &entry, const IPropertyTree &tree, int64_t expectedVersion = -1,
             uint64_t *written = nullptr);
    void remove(const std::string &entry, int64_t expectedVersion = -1);
    void dropLast() { writes.pop_back(); }
    size_t queryLastSize() const { return writes.back().tree.length(); }
    /// Returns false, and writes nothing, if another process has changed one of the entries. If `durable` is false, the
    /// write survives the end of all processes, but a power failure may undo it, unless something durable is written
    /// later. `closed` gives up its lock in the same change.
    bool run(bool durable = true, IRemoteConnection *closed = nullptr);

private:
    struct Write
    {
        std::string entry;
        int64_t expectedVersion;
        uint64_t *written = nullptr;
        MemoryBuffer tree = {}; // empty: remove the entry
    };
    std::deque<Write> writes;
};

/// The trees of the entries, in the same order. An entry that does not exist is an empty element. Set a tree to null to
/// remove the entry.
using StoreTrees = std::vector<Owned<IPropertyTree>>;

/// Reads all entries, calls `change`, which changes their trees and can add other writes, and writes what differs in
/// one change. This takes two round trips to the store. If another process has changed one of the entries in the
/// meantime, everything is repeated. So nobody waits for a lock, but all who change such an entry have to do it in this
/// way. Returns the new version of each entry, or 0 if it was not written.
std::vector<uint64_t> updateStore(const std::vector<std::string> &entries,
                                  const std::function<void(StoreTrees &trees, StoreWrites &more)> &change);
