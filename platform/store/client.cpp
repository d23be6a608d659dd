/*
 * Holds this process's session with the cluster store. initClientProcess() picks a backend from
 * the configuration, opens a session and publishes the client under clientLock. Callers take a
 * counted link to it, so closedownClientProcess() can end the session while some of them still
 * hold the object. Locks that cannot be released at once go to a thread that tries again. The rest
 * builds on this session: the place of the store, session lookups and the entries that servers
 * keep about themselves.
 */
#include "platform/store/client.h"
#include "platform/core/clock.h"
#include "platform/core/descriptor.h"
#include "platform/core/errorof.h"
#include "platform/core/process.h"
#include "platform/io/secret.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/store/planes.h"
#include "platform/store/storepath.h"
#include "platform/store/storeplace.h"
#include "platform/tree/config.h"
#include <cstdlib>
#include <filesystem>
#include <unistd.h>

namespace {

Mutex clientLock;
Owned<StoreClient> presentClient GUARDED_BY(clientLock);
Mutex connectingLock;                           // only one thread connects or closes at a time
Owned<IGroup> coven GUARDED_BY(clientLock);     // kept until the next connection, because callers borrow it
std::string lastFailure GUARDED_BY(clientLock); // why the last try to connect failed
std::atomic<bool> isStoreUsed{false};

// An empty group counts as local, because no server contradicts it.
bool isAllOnThisMachine(const IGroup &servers)
{
    for (unsigned i = 0; i < servers.ordinality(); ++i)
        if (!servers.queryEndpoint(i).address.isOnThisMachine())
            return false;
    return true;
}

// The database is tested first, so the check of the name below has to let only "embedded" and a
// missing or empty setting pass. The servers must then be on this machine.
IStoreBackend *createBackend(const IGroup &servers, bool mustExist)
{
    Owned<IPropertyTree> config(getComponentConfig());
    const char *kind = config->queryText("expert/@storeBackend");
    if (isStoreInDatabase()) {
        std::string hosts;
        for (unsigned i = 0; i < servers.ordinality(); ++i) {
            StringBuffer host;
            // Two servers give "first,second", without a comma at the front.
            hosts.append(i ? "," : "").append(servers.queryEndpoint(i).address.getText(host).text());
        }
        const char *settings = config->queryAttribute("@storeDatabase");
        return createPostgresStore(settings ? settings : "", hosts.c_str(), mustExist);
    }
    if (kind && *kind && strcmp(kind, "embedded") != 0) {
        StringBuffer text;
        throwStoreError(
            text.append("unknown storeBackend \"").append(kind).append("\": use \"embedded\" or \"postgres\"").text());
    }
    if (!isAllOnThisMachine(servers)) {
        StringBuffer text("the embedded store works on one machine only, but these servers are on several: ");
        throwStoreError(servers.getText(text).text());
    }
    const std::string directory = getStoreDirectory();
    // createSqliteStore() is not told about mustExist, so the file is looked for here.
    if (mustExist && access((directory + "/store.db").c_str(), F_OK) != 0) {
        // Only a missing file or folder means that there is no store. Other errors, such as a lack
        // of permission, are reported as what they are.
        if (errno != ENOENT && errno != ENOTDIR)
            throwSystemError(errno, "Cannot look into", directory.c_str());
        throwStoreError((directory + " contains no store").c_str());
    }
    return createSqliteStore(directory.c_str());
}

} // namespace

void throwStoreError(const char *text)
{
    StringBuffer message("Cluster store: ");
    throw static_cast<IPilkClient_Exception *>(
        new ErrorOf<IPilkClient_Exception>(MSGAUD_operator, errorStore, message.append(text).text()));
}

// The type matters more than the text: initClientProcess() tries again on it, and
// StoreConnection::tryLock() treats it like a blocked lock.
void throwStoreBusy()
{
    throw static_cast<IStoreBusy *>(
        new ErrorOf<IStoreBusy>(MSGAUD_operator, errorStore, "Cluster store: it is locked by another process"));
}

void throwStoreConflict()
{
    throw static_cast<IStoreConflict *>(new ErrorOf<IStoreConflict>(
        MSGAUD_operator, errorStore, "Cluster store: another process has changed the same entry"));
}

void throwLockTimeout(const char *path)
{
    StringBuffer message("Timeout waiting for lock on ");
    throw static_cast<IStoreLockTimeout *>(
        new ErrorOf<IStoreLockTimeout>(MSGAUD_operator, 1, message.append(path).text()));
}

// ---- The session ----------------------------------------------------------------------------------------------------

StoreClient::StoreClient(IStoreBackend *_backend, IGroup *_servers, const char *info)
    : backend(linked(_backend)), servers(_servers), lateReleases(new LateReleases(_backend))
{
    // The mark is read before the session is opened. A change in between then makes the mark
    // outdated, instead of being missed by the subscriptions.
    const unsigned mark = backend->queryMark();
    StoreMoment now;
    session = backend->openSession(info, now);
    firstChange = now.seq;
    subscriptions.take(new Subscriptions(_backend, mark, now));
}

void StoreClient::checkLive() const
{
    if (hasEnded())
        throwStoreError("the session has ended");
}

void StoreClient::end()
{
    // The flag is set before anything is stopped. From here on release() does nothing,
    // releaseLate() leaves its loop, and a second call of end() returns at once.
    if (ended.exchange(true))
        return;
    // Both stop before the session is closed. Releases that are still waiting are dropped, because
    // closing the session covers them.
    subscriptions->stop();
    lateReleases->stop();
    try {
        backend->closeSession(session);
    } catch (...) { // others notice that this process has ended
        dropCaught();
    }
}

void StoreClient::release(StoreRelease how, const char *path, uint64_t connection) noexcept
{
    if (hasEnded())
        return; // released with the session
    try {
        (*backend.*how)(path, connection);
    } catch (...) {
        logCaught("Could not release a lock of the cluster store, will try again");
        releaseLate(how, path, connection);
    }
}

/// Others wait for this lock, so if there is no memory, this waits until there is some.
void StoreClient::releaseLate(StoreRelease how, const char *path, uint64_t connection) noexcept
{
    constexpr unsigned pauseMs = 100;
    while (!hasEnded()) {
        try {
            // This can fail for lack of memory, when the path is copied or the entry is queued, or
            // because the thread cannot start.
            lateReleases->add({how, path, connection});
            return;
        } catch (...) {
            dropCaught();
            sleepMs(pauseMs);
        }
    }
}

// Queues the entry and starts the thread if it is not running. After stop() the entry is dropped.
// If an exception leaves this method, the queue is as it was before.
void LateReleases::add(Entry &&entry)
{
    LockScope block(lock);
    if (stopping)
        return;
    entries.push_back(std::move(entry));
    // run() clears this flag under the same lock under which it found the queue empty. So while
    // the flag is set, the thread will still see the new entry.
    if (running)
        return;
    // This cannot deadlock although the lock is held: once run() has cleared the flag and let go
    // of the lock, it does not ask for it again.
    join(); // waits for an earlier run, which is about to end
    try {
        start();
        running = true;
    } catch (...) { // does nothing, as if nobody had asked
        // The lock was held all the time, so the last entry is still the one added above. Without
        // this, releaseLate() would queue it twice.
        entries.pop_back();
        throw;
    }
}

// The flag is set under the lock, so run() cannot miss the notification between its test and its
// wait. The lock is left before join(), because run() needs it to finish.
void LateReleases::stop()
{
    {
        LockScope block(lock);
        stopping = true;
    }
    stopped.notify_all();
    join();
}

// Works through the queue in order. An entry that fails stays at the front and is tried again
// after a second, or given up when stop() is called.
int LateReleases::run()
{
    constexpr unsigned pauseMs = 1000;
    LockScope block(lock);
    while (!stopping && !entries.empty()) {
        // The reference stays valid without the lock, because push_back on a deque does not move
        // the existing elements.
        Entry &entry = entries.front(); // other threads only add entries after this one
        // The store may be slow, and add() must not wait for it.
        block.leave();
        bool done = true;
        try {
            (*backend.*entry.how)(entry.path.c_str(), entry.connection);
        } catch (...) {
            dropCaught();
            done = false;
        }
        block.enter();
        if (done)
            entries.pop_front();
        else
            stopped.wait(lock, pauseMs, [this]() NEEDS_LOCK(lock) { return stopping; });
    }
    running = false;
    return 0;
}

// Returns the first of `num` consecutive ids. If the first call wants 10 and the store answers
// 5000, the block is 5000 to 6023, this call gets 5000 to 5009, and the next one starts at 5010.
uint64_t StoreClient::takeIds(unsigned num)
{
    constexpr unsigned block = 1024;
    LockScope guard(idsLock);
    // What is left of a block that is too small is thrown away, because the ids must be
    // consecutive. A request for more than 1024 gets a block of exactly its size.
    if (endOfIds - nextId < num) {
        unsigned wanted = std::max(num, block);
        nextId = backend->nextIds(wanted);
        endOfIds = nextId + wanted;
    }
    uint64_t first = nextId;
    nextId += num;
    return first;
}

// The link is taken under the lock, so the object outlives a closedownClientProcess() that runs at
// the same time. Its session may still end at any moment.
Owned<StoreClient> getStoreClient()
{
    LockScope block(clientLock);
    return Owned<StoreClient>(presentClient.getLink());
}

Owned<StoreClient> getConnectedClient()
{
    Owned<StoreClient> client = getStoreClient();
    if (!client)
        throwStoreError("not connected");
    return client;
}

// The backend gets a link of its own, because the client that is borrowed here is let go at the
// end of the statement.
Owned<IStoreBackend> getStoreBackend() { return Owned<IStoreBackend>(linked(&getConnectedClient()->queryBackend())); }

StoreMoment getToldChange() { return getConnectedClient()->querySubscriptions().queryTold(); }

IPropertyTree *readStoreEntry(IStoreBackend &backend, const std::string &entry)
{
    MemoryBuffer bytes;
    uint64_t version;
    if (!backend.read(entry.c_str(), bytes, version))
        return nullptr;
    return treeOfEntry(bytes, StorePath(entry.c_str()).parsed.steps.back());
}

// Everything that can fail or take long happens before clientLock is taken. A failed try therefore
// leaves the published client and group as they were.
static void connectClient(IGroup &servers, StoreClientRole role, bool mustExist)
{
    Owned<IStoreBackend> backend(createBackend(servers, mustExist));
    // The buffer starts with zeros and its last byte is held back, so even a name that is cut off
    // ends properly.
    char machine[256] = "";
    gethostname(machine, sizeof(machine) - 1);
    StringBuffer info; // for people
    info.append(role == StoreRoleQuirn ? "the node" : program_invocation_short_name)
        .append(" (process ")
        .append(int(getpid()))
        .append(" on ");
    info.append(machine).append(")");
    Owned<StoreClient> made(new StoreClient(backend.get(), &servers, info.text()));
    // Group and client change under one lock, so queryCoven() cannot see a new client with an old
    // group.
    LockScope block(clientLock);
    coven.link(&servers);
    presentClient = std::move(made);
    lastFailure.clear();
}

// Returns true without looking at the arguments if there is a client already. An empty group gives
// false and leaves the text for getStoreFailure() unchanged.
bool initClientProcess(IGroup *servers, StoreClientRole role, unsigned timeoutMs, bool mustExist)
{
    LockScope connecting(connectingLock);
    if (getStoreClient())
        return true;
    if (!servers || !servers->ordinality())
        return false;
    isStoreUsed = true;
    // The timer runs across all tries. With a timeout of 0 there is still one try, but no second
    // one.
    for (ElapsedTimer timer;;) {
        try {
            connectClient(*servers, role, mustExist);
            return true;
        } catch (IException *e) {
            Owned<IException> failure(e);
            if (dynamic_cast<IStoreBusy *>(e) && timer.elapsedMs() < timeoutMs)
                continue; // each try has its own time limit
            logException(e, "Cannot connect to the cluster store");
            StringBuffer message;
            e->errorMessage(message);
            LockScope block(clientLock);
            lastFailure = message.text();
            return false;
        }
    }
}

// Stays true after a failed try and after closedownClientProcess(): it tells whether a store was
// wanted, not whether there is a connection.
bool usesClusterStore() { return isStoreUsed; }

StringBuffer &getStoreFailure(StringBuffer &out)
{
    LockScope block(clientLock);
    return out.append(lastFailure.c_str());
}

bool isStoreInDatabase()
{
    const Owned<IPropertyTree> config(getComponentConfig());
    const char *kind = config->queryText("expert/@storeBackend");
    return kind && strcmp(kind, "postgres") == 0;
}

StringBuffer &getStorePlace(StringBuffer &out)
{
    return out.append(isStoreInDatabase() ? "the database" : getStoreDirectory().c_str());
}

// Works on the text alone and does not follow symbolic links: "/a/b/../c" becomes "/a/c".
static std::filesystem::path makeAbsolute(const std::filesystem::path &path)
{
    return std::filesystem::absolute(path).lexically_normal();
}

// Expects `path` to be absolute already. For the folder "/a/b", "/a/b/c" gives "c" and is below,
// while "/a/x" gives "../x" and is not. The folder itself gives "." and counts as below.
static bool isBelow(const std::filesystem::path &path, const std::filesystem::path &folder)
{
    const std::filesystem::path below = path.lexically_relative(makeAbsolute(folder));
    return !below.empty() && *below.begin() != "..";
}

/// Returns the folder that has the store, and then also the query libraries. Returns an empty path if the store has a
/// place of its own: neither the working directory nor a folder beside the data.
static std::filesystem::path findProject()
{
    // With the store in "/p/store" and the data in "/p/data", both parents are "/p", and this is
    // the project.
    const auto findParent = [](const std::string &folder) { return makeAbsolute(folder).parent_path(); };
    const std::filesystem::path project = findParent(getStoreDirectory());
    const bool isProject = project == findParent(getDataDirectory(0)) || project == std::filesystem::current_path();
    return isProject ? project : std::filesystem::path();
}

// With the store in the database, every path is accepted. Otherwise the file must be below the
// project, in a storage plane or below a data directory of one of the replication levels.
bool isInOwnFolder(const char *path)
{
    constexpr unsigned replicationLevels = 4;
    if (isStoreInDatabase())
        return true;
    const std::filesystem::path file = makeAbsolute(path), project = findProject();
    // Without a project the path is empty, and must not be tested: makeAbsolute() could turn it
    // into the working directory.
    bool isOwn = (!project.empty() && isBelow(file, project)) || isInStoragePlane(file.c_str());
    for (unsigned level = 0; !isOwn && level < replicationLevels; ++level)
        isOwn = isBelow(file, getDataDirectory(level));
    return isOwn;
}

void closedownClientProcess()
{
    // The client is taken out under the lock but ended outside it. end() waits for threads, and
    // getStoreClient() would block for that time.
    Owned<StoreClient> old;
    {
        LockScope block(clientLock);
        old = std::move(presentClient);
    }
    if (old)
        old->end();
}

namespace {

class StoreSessions final : public IStoreSessions
{
public:
    // Returns 0 if there is no connection, whereas getSession() throws then.
    SessionId queryOwnSession() const override
    {
        Owned<StoreClient> client = getStoreClient();
        return client ? client->querySession() : 0;
    }
    IPropertyTree *getSession(SessionId id) override
    {
        StringBuffer info;
        if (!getConnectedClient()->queryBackend().getSession(id, info))
            return nullptr;
        Owned<IPropertyTree> session(createPTree("Session"));
        session->writeInt64("@id", id);
        session->setAttribute("@client", info.text());
        return session.detach();
    }
};

} // namespace

IStoreSessions &querySessionManager()
{
    static StoreSessions sessions;
    return sessions;
}

IGroup &queryCoven()
{
    LockScope block(clientLock);
    // The client decides, not the group, because the group is still there after
    // closedownClientProcess().
    if (!presentClient)
        throwStoreError("not connected");
    return *coven;
}

// Compares number by number, so "10.2" is newer than "9.8". Missing parts count as 0: "4" equals
// "4.0". Null is like an empty text.
int CPilkVersion::compare(const char *version) const
{
    const char *left = text.get() ? text.get() : "", *right = version ? version : "";
    while (*left || *right) {
        char *leftEnd, *rightEnd;
        unsigned long l = strtoul(left, &leftEnd, 10), r = strtoul(right, &rightEnd, 10);
        if (l != r)
            return l < r ? -1 : 1;
        // Skips anything between the number and the next dot, so "4.1rc.2" is read as 4, 1, 2.
        // Without another dot the pointer stops at the final zero, where strtoul gives 0 while the
        // other side goes on.
        auto skip = [](const char *end) { return end + strcspn(end, ".") + (strchr(end, '.') ? 1 : 0); };
        left = skip(leftEnd);
        right = skip(rightEnd);
    }
    return 0;
}

const CPilkVersion &queryPilkServerVersion()
{
    static const CPilkVersion version("4.0");
    return version;
}

// ---- Users and servers ----------------------------------------------------------------------------------------------

namespace {

class UserDescriptor final : public CInterfaceOf<IUserDescriptor>
{
public:
    void set(const char *_user, const char *encryptedPassword) override
    {
        user.set(_user);
        password.set(encryptedPassword);
    }
    const char *queryUserName() const override { return user.get() ? user.get() : ""; }
    // Without a password `plain` is left as it is.
    StringBuffer &getPassword(StringBuffer &plain) const override
    {
        if (!password.isEmpty())
            decryptText(plain, password.get());
        return plain;
    }

private:
    StringAttr user;
    StringAttr password; // encrypted
};

} // namespace

IUserDescriptor *createUserDescriptor() { return new UserDescriptor; }

// Writes the entry at once. Throws if the process is not connected.
CSDSServerStatus::CSDSServerStatus(const char *name, const char *cluster)
    : properties(createPTree("Server")), session(getConnectedClient()->querySession())
{
    properties->writeInt64("@session", session);
    properties->setAttribute("@name", name);
    properties->setAttribute("@cluster", cluster);
    commitProperties();
}

CSDSServerStatus::~CSDSServerStatus() { stop(); }

void CSDSServerStatus::commitProperties()
{
    Owned<StoreClient> client = getConnectedClient();
    // The entry is named after the session. After a new connection the process has another
    // session, and writing under the old number would leave an entry that belongs to nobody.
    if (client->querySession() != session)
        throwStoreError("the session of this server entry has ended");
    std::string entry = collectionEntry("Servers/Server", std::to_string(session).c_str());
    MemoryBuffer bytes;
    serializePTree(properties.get(), bytes);
    StoreWrite write{entry.c_str(), -1, &bytes};
    client->queryBackend().write(&write, 1, false);
}

void CSDSServerStatus::stop()
{
    // The number is cleared first, so the call from the destructor does nothing after an explicit
    // stop().
    SessionId ending = std::exchange(session, 0);
    Owned<StoreClient> client = getStoreClient();
    if (!ending || !client || client->querySession() != ending)
        return; // removed with its session
    try {
        std::string entry = collectionEntry("Servers/Server", std::to_string(ending).c_str());
        // A write without a tree removes the entry.
        StoreWrite write{entry.c_str(), -1, nullptr};
        client->queryBackend().write(&write, 1, false);
    } catch (...) { // removed with its session
        dropCaught();
    }
}
