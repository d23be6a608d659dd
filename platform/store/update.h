// Entries of the store that are written as one.
#pragma once
#include "platform/store/backend.h"
#include "platform/tree/tree.h"
#include <deque>
#include <functional>

class StoreWrites
{
public:
    /// `written` takes the new version; 0: it was the same already.
    void add(const std::string &entry, const IPropertyTree &tree, int64_t expectedVersion = -1,
             uint64_t *written = nullptr);
    void remove(const std::string &entry, int64_t expectedVersion = -1);
    void refuseLastIfLocked() { writes.back().unlessLocked = true; }
    void dropLast() { writes.pop_back(); }
    size_t queryLastSize() const { return writes.back().tree.length(); }
    /// False: somebody else has written one of them, and nothing was done. Not durable: it outlives all processes, but
    /// a loss of power may undo it, unless something durable was written after it.
    /// `closed`: gives up its lock with them.
    bool run(bool durable = true, IRemoteConnection *closed = nullptr);

private:
    struct Write
    {
        std::string entry;
        int64_t expectedVersion;
        uint64_t *written = nullptr;
        MemoryBuffer tree = {}; // empty: it goes
        bool unlessLocked = false;
    };
    std::deque<Write> writes;
};

/// Those of the entries, in their order: what is not there is an empty element. Null: the entry goes.
using StoreTrees = std::vector<Owned<IPropertyTree>>;

/// Two ways to the store and back: all entries are read, `change` changes their trees and adds what else is to be
/// written, and that is written as one, as far as it differs. When somebody else has written one of the changed ones
/// meanwhile, or holds its lock, it begins again. So nobody waits for a lock, but all who change such an entry have to
/// do it in this way, or under its lock as programs of earlier builds. Returns the new version of each entry; 0: it was
/// not written.
std::vector<uint64_t> updateStore(const std::vector<std::string> &entries,
                                  const std::function<void(StoreTrees &trees, StoreWrites &more)> &change);
