// A connection has a private copy of a part of the tree, and a lock of its own.
//
// If the part is inside an entry, it is merged into this entry when it is written. The entry's version is checked, so
// that changes of other parts are not lost. A path above entries (such as the collection "PackageMaps") is put together
// from them, and divided again when it is written. Then only entries that this connection has changed are written.

#include "platform/core/clock.h"
#include "platform/core/onfailure.h"
#include "platform/observe/log.h"
#include "platform/store/client.h"
#include "platform/store/storepath.h"
#include <map>

namespace {

// The part of a mode that changeLock() may change. Creating and keeping a path are separate from
// it.
constexpr unsigned lockBits = StoreModeRead | StoreModeWrite;

// True for an element without text, binary data, children and attributes. cut() and writePieces()
// use it to avoid entries for elements that merely hold other entries.
bool isBlank(const IPropertyTree &element)
{
    const char *text = element.queryText(nullptr);
    return (!text || !*text) && !element.isBinary(nullptr) && !element.countMatches("*") &&
           !Owned<IPTreeAttributeIterator>(element.getAttributes())->first();
}

// Replaces the attributes, the content and the children of the target, but keeps the element
// itself, and so its name and its place in the parent.
void overwrite(IPropertyTree &target, const IPropertyTree &source)
{
    // The names are collected first, because removing attributes would disturb the iterator that
    // walks over them.
    StringArray names;
    Owned<IPTreeAttributeIterator> old(target.getAttributes());
    for (bool more = old->first(); more; more = old->next())
        names.append(old->queryName());
    for (unsigned i = 0; i < names.length(); ++i)
        target.setAttribute(names.item(i), nullptr);
    for (IPropertyTree &child : eachMatch(target, "*"))
        target.removeChild(&child);

    Owned<IPTreeAttributeIterator> attributes(source.getAttributes());
    for (bool more = attributes->first(); more; more = attributes->next())
        target.setAttribute(attributes->queryName(), attributes->queryValue());
    // The bytes are read in the same way for text and binary data. The test below then keeps the
    // kind, and the length is passed along because the buffer need not end with a zero.
    MemoryBuffer content;
    source.readBinary(nullptr, content);
    if (source.isBinary(nullptr))
        target.writeBinary(nullptr, content.length(), content.toByteArray());
    else
        target.writeText(nullptr, content.length(), reinterpret_cast<const char *>(content.toByteArray()));
    // The children are copied, because the source is the connection's own tree, which stays in use
    // after a commit.
    for (IPropertyTree &child : eachMatch(source, "*"))
        target.addChild(nullptr, copyPTree(&child));
}

// open() settles which entry the path belongs to, takes the lock and loads the copy. Three cases
// run through the methods: a path inside an entry goes through mergeBranch(), while a whole entry
// and a path above entries go through writePieces(). Only the last case fills `loaded`.
class StoreConnection final : public CInterfaceOf<IRemoteConnection>
{
public:
    StoreConnection(StoreClient *client, const char *xpath) : client(client), path(xpath), id(client->nextConnection())
    {
    }
    // Changes that were not committed are lost here.
    ~StoreConnection() override { giveUpLock(); }

    // A timeout of 0 means a single try. lookAround is called whenever another sliceMs of waiting
    // have passed; it may throw to end the wait.
    struct Patience
    {
        unsigned timeoutMs;
        unsigned sliceMs = WAIT_FOREVER;
        std::function<void()> lookAround = {};
    };
    /// Returns false if the path does not exist.
    bool open(unsigned wanted, const Patience &patience);

    IPropertyTree *queryTree() override { return tree.get(); }
    void changeLock(unsigned mode, unsigned timeoutMs) override;
    void reload() override;
    void commit() override;
    void close(bool deletePath) override;
    bool writeAndClose(std::vector<StoreWrite> &writes, bool durable);

private:
    using Pieces = std::map<std::string, std::string>; // entries and their bytes

    // Access to the store goes through this check, so a connection that outlives the session
    // throws instead of using the backend.
    IStoreBackend &backend() const
    {
        client->checkLive();
        return client->queryBackend();
    }
    void findEntry();
    void acquire(unsigned wanted, const Patience &patience);
    bool tryLock(unsigned mode, StoreTry kind);
    void giveUpLock() noexcept;
    bool load();
    bool loadEntry();
    bool assemble();
    IPropertyTree *findInside(IPropertyTree *root) const;
    void createPath();
    void mergeBranch(const IPropertyTree *branch); // null removes the branch
    void writePieces();
    void cut(IPropertyTree &element, const std::string &at, const std::string &form, Pieces &out) const;
    bool isKnownAtOrBelow(const std::string &at) const;

    Linked<StoreClient> client;
    StorePath path;
    uint64_t id;             // identifies the connection in the store
    unsigned held = 0;       // bits of the lock mode, and StoreModeEphemeral
    bool registered = false; // the store knows this connection because it has a lock or keeps the path
    Owned<IPropertyTree> tree;
    Pieces loaded; // entries below the path, as they were read
};

// A plain path may also have been written as part of the element above it.
void StoreConnection::findEntry()
{
    // Nothing to look for if the path already belongs to a single entry, or if there is no step
    // above it.
    if (path.whole || path.entrySteps < 2)
        return;
    StringArray own;
    backend().list(path.entry.c_str(), own);
    if (own.length())
        return;
    // The nearest element comes first: for "A/B/C" this tries "A/B" and then "A".
    for (unsigned steps = path.entrySteps - 1; steps; --steps) {
        StorePath above = path;
        above.enterAt(steps);
        MemoryBuffer bytes;
        uint64_t version;
        if (!backend().read(above.entry.c_str(), bytes, version))
            continue;
        // loadEntry() works on the member, so the candidate is put there for the test. If that
        // entry does not contain the element, the old path comes back and the search goes on.
        std::swap(path, above);
        if (loadEntry())
            return;
        std::swap(path, above);
    }
}

bool StoreConnection::open(unsigned wanted, const Patience &patience)
{
    // A path that is to vanish with its connection must be an entry of its own, so it is not
    // looked for in the elements above, and a place inside an entry is refused.
    if (!(wanted & StoreModeEphemeral))
        findEntry();
    else if (path.isInside())
        throwErrorf(3012, "No lock path: %.80s", path.full.c_str());
    // The lock comes before load(), so that the copy is read under its protection.
    if (wanted & (lockBits | StoreModeEphemeral))
        acquire(wanted, patience);
    if (load())
        return true;
    if (!(wanted & StoreModeCreate))
        return false;
    // Loading again shows what is really in the store, even if another process created the path
    // first.
    createPath();
    return load();
}

/// If the store is busy, this is like a blocked lock: the connection waits.
bool StoreConnection::tryLock(unsigned mode, StoreTry kind)
{
    try {
        return backend().lock(path.full.c_str(), id, client->querySession(), mode, kind);
    } catch (IStoreBusy *e) {
        e->Release();
        return false;
    }
}

// Tries until the lock is granted or the time is over. Members change only on success, so after a
// timeout in changeLock() the old mode is still recorded.
void StoreConnection::acquire(unsigned wanted, const Patience &patience)
{
    const unsigned timeoutMs = patience.timeoutMs;
    unsigned keep = wanted & (lockBits | StoreModeEphemeral);
    unsigned mode = path.isInside() ? keep : wanted; // only an entry can be created together with its lock
    const char *name = path.full.c_str();
    // One timer measures the whole wait, the other the time since lookAround was last called.
    ElapsedTimer timer, slice;
    bool queued = false;
    // Runs if an exception leaves this method, be it the timeout, an error of the store or one
    // from lookAround. Otherwise the abandoned place in the queue would hold up others.
    const OnFailure leave([&] {
        if (queued)
            client->release(&IStoreBackend::leaveQueue, name, id);
    });
    // The pauses are 5, 10, 20, 40 and 80 ms, and then 100 ms each.
    for (unsigned pause = 5;; pause = std::min(pause * 2, 100u)) {
        // The mark must be read before the try. If the lock is released between the failed try and
        // the wait, the mark is already outdated and the wait ends at once.
        unsigned mark = backend().queryMark();
        if (tryLock(mode, !timeoutMs ? StoreTry::Once : queued ? StoreTry::Again : StoreTry::First))
            break;
        // With a timeout of 0 the connection does not queue, so there is no place to give up.
        queued = timeoutMs != 0;
        unsigned elapsed = timer.elapsedMs();
        // Comes after the try, so even a timeout of 0 gets one chance. It also keeps the
        // subtraction below from going under zero.
        if (timeoutMs != WAIT_FOREVER && elapsed >= timeoutMs)
            throwLockTimeout(name);
        if (slice.elapsedMs() >= patience.sliceMs) {
            patience.lookAround();
            slice = ElapsedTimer();
        }
        // Waits are short, because a killed holder of the lock wakes nobody.
        backend().waitForChange(mark, timeoutMs == WAIT_FOREVER ? pause : std::min(pause, timeoutMs - elapsed));
    }
    held = keep;
    registered = true;
}

/// The connection gets a new id, too. A late release must not affect a lock that was taken after it.
void StoreConnection::giveUpLock() noexcept
{
    held = 0;
    // The flag is cleared in the same step, so a second call, for example from the destructor
    // after close(), releases nothing. The store gets the old id, while the member takes the new
    // one.
    if (std::exchange(registered, false))
        client->release(&IStoreBackend::unlock, path.full.c_str(), std::exchange(id, client->nextConnection()));
}

// Keeps the ephemeral bit. If a connection holds a read lock on an ephemeral path and asks for
// mode 0, it still acquires the ephemeral mode alone, and the path stays. The copy is not read
// again here; reload() does that.
void StoreConnection::changeLock(unsigned mode, unsigned timeoutMs)
{
    mode &= lockBits;
    if ((held & lockBits) == mode)
        return;
    unsigned ephemeral = held & StoreModeEphemeral;
    if (mode | ephemeral)
        acquire(mode | ephemeral, {timeoutMs});
    else
        giveUpLock();
}

// The root of an entry stands for step entrySteps - 1, so the walk begins with the step after it.
// If the path ends at the entry, this returns the root itself. Returns null as soon as a step is
// missing.
IPropertyTree *StoreConnection::findInside(IPropertyTree *root) const
{
    for (unsigned i = path.entrySteps; root && i < path.parsed.steps.size(); ++i)
        root = findStep(*root, path.parsed.steps[i]);
    return root;
}

bool StoreConnection::load()
{
    loaded.clear();
    return path.whole ? loadEntry() : assemble();
}

bool StoreConnection::loadEntry()
{
    MemoryBuffer bytes;
    uint64_t version;
    if (!backend().read(path.entry.c_str(), bytes, version))
        return false;
    Owned<IPropertyTree> root(treeOfEntry(bytes, path.parsed.steps[path.entrySteps - 1]));
    IPropertyTree *found = findInside(root.get());
    // The link keeps the found element after the root is let go. If nothing is found, the earlier
    // tree stays.
    if (found)
        tree.link(found);
    return found;
}

bool StoreConnection::assemble()
{
    std::vector<StoreEntry> entries;
    backend().readAll({path.entry.c_str()}, entries);
    if (entries.empty())
        return false;
    // Stands in for the element at the path as long as it has no entry of its own.
    Owned<IPropertyTree> root(createStep(path.parsed.steps.back()));
    for (StoreEntry &entry : entries) {
        StorePath place(entry.path.c_str());
        // Collections below an element of a collection are read separately.
        bool apart = false;
        // The last step is not tested. With the path "A", an entry for "A/B[@n="x"]" is taken, but
        // one for "A/B[@n="x"]/C[@n="y"]" is left out, because B has a predicate and is not the
        // last step.
        for (unsigned i = path.entrySteps; i + 1 < place.entrySteps; ++i)
            apart = apart || !place.parsed.steps[i].predicates.empty();
        if (apart)
            continue;
        Owned<IPropertyTree> piece(treeOfEntry(entry.tree, place.parsed.steps.back()));
        // Serialized again rather than taken from the store, because writePieces() compares these
        // bytes with its own serialization to find changes.
        loaded[entry.path] = serializePTree(piece.get());
        // Replacing the root later would lose the pieces that were already added to it.
        if (place.entrySteps == path.entrySteps) // this entry comes first
            root = std::move(piece);
        else
            ensureSteps(*root, place.parsed, path.entrySteps, place.entrySteps - 1).addChild(nullptr, piece.detach());
    }
    // There may have been entries, but all of them apart. Then the path itself does not exist.
    if (loaded.empty())
        return false;
    tree = std::move(root);
    return true;
}

void StoreConnection::createPath()
{
    if (path.isInside()) {
        Owned<IPropertyTree> made(createStep(path.parsed.steps.back()));
        mergeBranch(made.get());
        return;
    }
    // Version 0 stands for an entry that does not exist yet, as in mergeBranch(). The result is
    // not checked, because open() loads afterwards whatever is there.
    MemoryBuffer nothing;
    StoreWrite write{path.entry.c_str(), 0, &nothing};
    backend().write(&write, 1); // if this is refused, another process was faster
}

void StoreConnection::reload()
{
    // An empty element takes the place of the deleted one, so that the old contents do not live on
    // in the copy.
    if (!load())
        tree.take(createStep(path.parsed.steps.back())); // the element was deleted in the meantime
}

void StoreConnection::commit()
{
    // Comes first, so that an ended session is reported as such.
    client->checkLive();
    REQUIRE(held & StoreModeWrite);
    if (path.isInside())
        mergeBranch(tree.get());
    else
        writePieces();
}

// Reads the entry, changes only the own part and writes it with the version that was read. The
// lock covers just this path, so others may change the rest of the entry meanwhile; the write is
// then refused and the loop starts again from the new contents.
void StoreConnection::mergeBranch(const IPropertyTree *branch)
{
    const std::vector<PTreePathStep> &steps = path.parsed.steps;
    for (;;) {
        MemoryBuffer bytes;
        // Stays 0 if the entry is missing, so the write succeeds only if nobody has created it
        // since.
        uint64_t version = 0;
        bool present = backend().read(path.entry.c_str(), bytes, version);
        if (!present && !branch)
            return;
        Owned<IPropertyTree> root(treeOfEntry(bytes, steps[path.entrySteps - 1]));
        if (branch) {
            // Steps that are missing on the way are created, also if another process has just
            // removed them.
            overwrite(ensureSteps(*root, path.parsed, path.entrySteps, steps.size()), *branch);
        } else {
            IPropertyTree *parent = root.get();
            // Stops one step early, because the element has to be removed from its parent.
            for (unsigned i = path.entrySteps; parent && i + 1 < steps.size(); ++i)
                parent = findStep(*parent, steps[i]);
            IPropertyTree *old = parent ? findStep(*parent, steps.back()) : nullptr;
            // Already gone, so there is nothing to write.
            if (!old || !parent->removeChild(old))
                return;
        }
        bytes.clear();
        serializePTree(root.get(), bytes);
        StoreWrite write{path.entry.c_str(), int64_t(version), &bytes};
        if (backend().write(&write, 1))
            return;
    }
}

bool StoreConnection::isKnownAtOrBelow(const std::string &at) const
{
    if (loaded.count(at))
        return true;
    std::string below = at + "/";
    // The map is sorted, so if any key begins with this prefix, the first key not less than it
    // does. The slash keeps "A/Bc" from counting as below "A/B".
    auto next = loaded.lower_bound(below);
    return next != loaded.end() && next->first.compare(0, below.size(), below) == 0;
}

// Removes from the element what has entries of its own.
void StoreConnection::cut(IPropertyTree &element, const std::string &at, const std::string &form, Pieces &out) const
{
    // `at` is the path with the key values, `form` has the names alone. Each child that is cut out
    // goes into `out` under its own path.
    for (IPropertyTree &child : eachMatch(element, "*")) {
        std::string childForm = form + "/" + child.queryName();
        // There are three cases. An element of a collection with its key value gets an entry. One
        // without the value cannot be addressed, and stays in its parent. Any other child is cut
        // only if collections or known entries can be below it.
        const char *key = queryCollectionKey(childForm);
        const char *value = key ? child.queryAttribute(key) : nullptr;
        std::string childPath = value ? "" : at + "/" + child.queryName();
        if (value) {
            StringBuffer step(child.queryName());
            appendPathValue(step.append('[').append(key).append('='), value).append(']');
            childPath = at + "/" + step.text();
        } else if (key || (!hasCollectionsBelow(childForm) && !isKnownAtOrBelow(childPath))) {
            continue;
        }
        // The levels below go first, so that the child is serialized without the parts that have
        // entries of their own.
        cut(child, childPath, childForm, out);
        // A blank child that merely held a collection gets no entry, unless it had one when it was
        // loaded.
        if (value || loaded.count(childPath) || !isBlank(child))
            out[childPath] = serializePTree(&child);
        element.removeChild(&child);
    }
}

// Divides the tree into entries, compares them with what was loaded, and writes the differences in
// one call.
void StoreConnection::writePieces()
{
    Pieces pieces;
    if (path.whole && !hasCollectionsBelow(path.form)) {
        pieces[path.entry] = serializePTree(tree.get());
    } else {
        // cut() removes elements, and the caller's tree must stay complete.
        Owned<IPropertyTree> rest(copyPTree(tree.get()));
        cut(*rest, path.entry, path.form, pieces);
        // The remainder is left out if it is blank, had no entry before and other pieces exist. If
        // there are no pieces at all, it is written anyway, because otherwise the path would
        // vanish.
        if (path.whole || loaded.count(path.entry) || !isBlank(*rest) || pieces.empty())
            pieces[path.entry] = serializePTree(rest.get());
    }

    std::vector<MemoryBuffer> trees;
    std::vector<StoreWrite> writes;
    // The writes point to these buffers. If the vector had to grow, the pointers would dangle, so
    // there is room for every piece from the start.
    trees.reserve(pieces.size());
    for (auto &[entry, bytes] : pieces) {
        auto before = loaded.find(entry);
        // For a whole entry `loaded` is empty, so it is written even if it has not changed.
        if (before == loaded.end() || before->second != bytes)
            writes.push_back({entry.c_str(), -1, &trees.emplace_back(bytes.size(), bytes.data())});
    }
    // What was loaded but is no longer in the tree has been deleted by the caller.
    for (auto &[entry, bytes] : loaded)
        if (!pieces.count(entry))
            writes.push_back({entry.c_str(), -1, nullptr});
    if (!writes.empty())
        backend().write(writes.data(), unsigned(writes.size()));
    // The next commit compares with what has just been written.
    if (!path.whole)
        loaded.swap(pieces);
}

void StoreConnection::close(bool deletePath)
{
    // After the end of the session the deletion is skipped without an error, and only the local
    // state is cleared.
    if (deletePath && !client->hasEnded()) {
        if (path.isInside()) {
            mergeBranch(nullptr);
        } else {
            // A path above entries has no single thing to delete, so each entry listed for it is
            // removed, together in one write.
            StringArray entries;
            backend().list(path.entry.c_str(), entries);
            std::vector<StoreWrite> writes;
            for (unsigned i = 0; i < entries.length(); ++i)
                writes.push_back({entries.item(i), -1, nullptr});
            if (!writes.empty())
                backend().write(writes.data(), unsigned(writes.size()));
        }
    }
    // The lock is held until the deletion is done.
    giveUpLock();
    tree.clear();
}

// Writes and gives up the lock in one call to the store, so others do not see the one without the
// other. If the write is refused, this returns false and the connection stays open with its lock.
bool StoreConnection::writeAndClose(std::vector<StoreWrite> &writes, bool durable)
{
    if (registered)
        writes.push_back({path.full.c_str(), -1, nullptr, nullptr, id});
    if (!backend().write(writes.data(), unsigned(writes.size()), durable))
        return false;
    // The write has already released the lock, so close() must not do it again.
    registered = false;
    close(false);
    return true;
}

class ClusterStore final : public IClusterStore
{
public:
    IRemoteConnection *connect(const char *xpath, SessionId session, unsigned mode, unsigned timeoutMs) override
    {
        Owned<StoreClient> client = getConnectedClient();
        // Session 0 means the present one.
        if (session && session != client->querySession())
            throwStoreError("the session has ended");
        Owned<StoreConnection> made(new StoreConnection(client.get(), xpath));
        // If the path does not exist, the connection is destroyed here, and its destructor gives
        // up a lock that open() took.
        return made->open(mode, {timeoutMs}) ? made.detach() : nullptr;
    }
    IRemoteConnection *connectPatiently(const char *xpath, unsigned mode, unsigned sliceMs,
                                        const std::function<void()> &lookAround) override
    {
        Owned<StoreConnection> made(new StoreConnection(getConnectedClient().get(), xpath));
        return made->open(mode, {WAIT_FOREVER, sliceMs, lookAround}) ? made.detach() : nullptr;
    }
    SubscriptionId subscribe(const char *xpath, ISDSSubscription *subscriber, bool below, bool) override
    {
        return getConnectedClient()->querySubscriptions().add(xpath, below, subscriber, nullptr);
    }
    SubscriptionId subscribeExact(const char *xpath, ISDSNodeSubscription *subscriber, bool) override
    {
        return getConnectedClient()->querySubscriptions().add(xpath, false, nullptr, subscriber);
    }
    void unsubscribe(SubscriptionId id) override
    {
        // Without a client the subscriptions have already been stopped.
        if (Owned<StoreClient> client = getStoreClient())
            client->querySubscriptions().remove(id);
    }
    void unsubscribeExact(SubscriptionId id) override { unsubscribe(id); }
};

} // namespace

// The connection must come from this store, because the cast is not checked. The list is a copy,
// so the entry for the lock does not get into the caller's list.
bool writeAndClose(IRemoteConnection &connection, std::vector<StoreWrite> writes, bool durable)
{
    return static_cast<StoreConnection &>(connection).writeAndClose(writes, durable);
}

IClusterStore &querySDS()
{
    static ClusterStore store;
    return store;
}

// Letters, digits, '_' and '-' stay, and other bytes become a dot and their decimal number: "a
// b/c" gives "a.32b.47c". So a name cannot add steps or predicates to the path.
StringBuffer &appendLockName(StringBuffer &path, const char *name)
{
    for (; *name; ++name) {
        char c = *name;
        // Setting bit 32 turns 'A' to 'Z' into small letters, so one range covers both.
        if ((c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z') || c == '_' || c == '-')
            path.append(c);
        else
            path.append('.').append(unsigned(uint8_t(c)));
    }
    return path;
}
