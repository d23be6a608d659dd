/*
 * Loads the queries of a query set, for the server or one agent channel, and finds them by alias
 * or id. Each "Query" element becomes an entry keyed by the hash of its text, and an unchanged
 * entry can take its factory from the previous manager. The remaining entries are loaded in
 * parallel, then entered one after another in a fixed order, so that the combined hash does not
 * depend on thread timing. A query that fails is entered as a suspended one with the reason, while
 * one that needs an unloaded library gets a placeholder, which a new manager replaces later
 * through loadCallers.
 */
#include "kzn/kznstate/queryset.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznpilk/pilklink.h"
#include "kzn/kznplan/querydll.h"
#include "kzn/kznstate/reloadqueue.h"
#include "platform/core/caught.h"
#include "platform/core/errorof.h"
#include "platform/observe/log.h"
#include "platform/observe/repeated.h"
#include "platform/runtime/conversions.h"
#include "platform/threads/parallel.h"
#include "platform/tree/xml.h"
#include "platform/udp/topology.h"

#include <algorithm>

namespace {

// The old hash is the seed for the new one, so the order in which parts are folded matters.
void fold(hash64_t &hash, hash64_t part) { hash = rtlHash64Data(sizeof(part), &part, hash); }

const char *shown(const char *text) { return text ? text : "(null)"; }

// Hashes the whole element as one line of XML, so a changed attribute gives another key, and the
// query is loaded anew.
hash64_t hashElement(const IPropertyTree &element)
{
    StringBuffer text;
    toXML(&element, text, 0, ptw_oneLine);
    return rtlHash64Data(text.length(), text.text(), 0);
}

// A package named by the query must exist, or the throw makes tryLoad suspend the query. Without a
// name, the id is matched against the packages, and the root package is the last resort.
const IQuirnPackage &choosePackage(const IPropertyTree &query, const CQuirnPackageMap &packages)
{
    const char *id = query.queryAttribute("@id");
    const char *named = query.queryAttribute("@package");
    if (named && *named) {
        const IQuirnPackage *package = packages.queryResolvedPackage(named);
        if (!package)
            throwErrorf(MSGAUD_operator, errorQuerySet, "Package %s specified by query %s not found", named, id);
        return *package;
    }
    const IQuirnPackage *package = packages.matchResolvedPackage(id); // a package that matches its own id comes first
    return package ? *package : queryRootQuirnPackage();
}

} // namespace

// Thrown as a pointer that the catcher must release, as tryLoad does.
void throwNotLoaded(const char *library)
{
    StringBuffer text("The library ");
    text.append(library).append(" is not loaded yet");
    throw static_cast<ILibraryNotLoaded *>(
        new ErrorOf<ILibraryNotLoaded>(MSGAUD_operator, errorSuspended, text.text()));
}

// ---- Loading --------------------------------------------------------------------------------------------------------

void CQuirnQuerySetManager::load(const IPropertyTree &tree, const QuerySetSource &source, hash64_t &hash,
                                 const CQuirnQuerySetManager *previous)
{
    std::vector<Entry> entries;
    for (const IPropertyTree &query : eachMatch(tree, "Query")) {
        const hash64_t key = hashElement(query);
        // An entry that gets a factory here is skipped by the parallel load. Without a previous
        // manager, or if the query had failed there, the factory stays null.
        entries.push_back({Linked(&query), key, Linked(previous ? previous->findLoaded(key) : nullptr)});
    }
    loadAll(entries, source, hash);
    // Aliases come after the queries, because addAlias looks up its target among those already
    // entered.
    for (const IPropertyTree &alias : eachMatch(tree, "Alias"))
        fold(hash, addAlias(alias.queryAttribute("@name"), alias.queryAttribute("@id")));
    active = source.packages.isActive();
    // The same queries thus give different hashes in an active and an inactive query set.
    if (active)
        hash = rtlHash64VStr("active", hash);
}

// Tries again only what waits in `before`, and shares the rest with it. `before` itself stays as
// it is, so threads can go on reading it.
void CQuirnQuerySetManager::loadCallers(const CQuirnQuerySetManager &before, const QuerySetSource &source,
                                        hash64_t &hash)
{
    std::vector<Entry> entries;
    for (const auto &[_, query] : before.waiting)
        entries.push_back({query, hashElement(*query)});
    // `waiting` is keyed by address, so its order can differ between runs. Sorting by key keeps
    // the hash reproducible.
    std::sort(entries.begin(), entries.end(), [](const Entry &one, const Entry &other) { return one.key < other.key; });
    loadAll(entries, source, hash);
    // A placeholder is replaced by what was just entered here under its id, which may be another
    // placeholder if the library is still not loaded.
    mix(before, [&](const char *id, const SharedQuery &present) {
        return before.isWaiting(present) ? queries.getValue(id) : &present;
    });
}

void CQuirnQuerySetManager::loadAll(std::vector<Entry> &entries, const QuerySetSource &source, hash64_t &hash)
{
    StringArray changedLibraries;
    for (Entry &entry : entries) {
        // Where the server lacked a file or library, the agents' side does not try again, but
        // takes over the server's message.
        if (const IQueryFactory *failed = source.server ? source.server->findLackingSource(entry.key) : nullptr)
            entry.factory.take(createSuspended(failed->queryQueryName(), failed->queryErrorMessage()));
        const char *library = entry.element->queryAttribute("@dll");
        if (!entry.factory && library && *library)
            changedLibraries.append(library);
    }
    // Held until the end of the function, so the opened libraries stay referenced while the
    // threads load from them.
    IArrayOf<const IQueryDll> open = openQueryDlls(changedLibraries);
    // Each call changes only its own entry, so no lock is needed. The maps that all share are
    // filled afterwards, by one thread.
    inParallel(unsigned(entries.size()), parallelQueryLoadThreads, [&](unsigned i) {
        Entry &entry = entries[i];
        if (!entry.factory)
            entry.factory.take(tryLoad(entry, source));
    });

    // Uses the order of the entries, whichever query was loaded first.
    for (const Entry &entry : entries) {
        // Still set only if loading threw after the library was opened, since loadEntry clears it
        // on success.
        if (entry.library)
            failedLibraries.append(entry.library.getLink());
        IQueryFactory *factory = entry.factory.get();
        // An element that yields no factory counts as 0, so its presence still affects the hash.
        fold(hash, factory ? factory->queryVersion() : 0);
        if (!factory)
            continue;
        queries.takeValue(factory->queryQueryName(), new SharedQuery(factory));
        sources[entry.key] = entry.factory;
        // The key is in `sources` by now, which findLackingSource relies on.
        if (entry.lacksSource)
            lackingSources.insert(entry.key);
        // Keyed by the placeholder's address, so isWaiting can tell it from a loaded query with
        // the same id.
        if (entry.waits)
            waiting[factory] = entry.element;
    }
}

// Where `pick` returns null, nothing is entered, and what this manager already has under that id
// stays.
void CQuirnQuerySetManager::mix(const CQuirnQuerySetManager &latest, const Pick &pick)
{
    latest.queries.forEach([&](const char *id, const SharedQuery *query) {
        if (const SharedQuery *picked = pick(id, *query))
            queries.setValue(id, picked);
    });
    // Aliases are resolved again by id, not copied, since `pick` may have chosen another object.
    // If it took a new "q1", an alias of "q1" leads to the new one; an alias whose query is absent
    // here is dropped.
    latest.aliases.forEach([&](const char *alias, const SharedQuery *query) {
        if (const SharedQuery *picked = queries.getValue(query->query->queryQueryName()))
            aliases.setValue(alias, picked);
    });
    active = latest.active;
}

// Failed queries and placeholders do not count as loaded, so the next load tries them again.
IQueryFactory *CQuirnQuerySetManager::findLoaded(hash64_t key) const
{
    auto found = sources.find(key);
    const bool isLoaded = found != sources.end() && !found->second->loadFailed() && !waiting.count(found->second.get());
    return isLoaded ? found->second.get() : nullptr;
}

const IQueryFactory *CQuirnQuerySetManager::findLackingSource(hash64_t key) const
{
    // `at` finds the key, because loadAll enters it in `sources` before it adds it to
    // `lackingSources`.
    return lackingSources.count(key) ? sources.at(key).get() : nullptr;
}

// Turns a failure to load into a suspended query, and notes in `entry` what loadAll must remember
// about it. If the element has no id, the failure yields null, as there is no name to enter it
// under.
IQueryFactory *CQuirnQuerySetManager::tryLoad(Entry &entry, const QuerySetSource &source) const
{
    const IPropertyTree &query = *entry.element;
    const char *id = query.queryAttribute("@id");
    const char *library = query.queryAttribute("@dll");
    // A withheld query without an id goes on to the check below, and fails there.
    if (source.withheld && id && *id)
        return createSuspended(id, source.withheld);
    // Read before loading, so that a failure is reported for the session in which the load began.
    const SessionId session = querySessionManager().queryOwnSession();
    Owned<IException> failure;
    try {
        if (!id || !*id || !library || !*library)
            throwError(MSGAUD_operator, errorQuerySet, "dll and id must be specified");
        return loadEntry(entry, source);
    } catch (ILibraryNotLoaded *e) {
        // Waiting is no failure: it is neither logged nor does it plan a retry. loadAll puts the
        // element into `waiting` instead.
        e->Release();
        entry.waits = true;
        return createSuspended(id, nullptr);
    } catch (...) { // the library's own code may throw, too
        failure.take(takeCaught());
        if (!session || dynamic_cast<IPilkClient_Exception *>(failure.get())) // the library may only be out of reach
            queryPilkLink().noteUnanswered(session);
    }
    // Only these causes keep the agents from trying the query themselves. After other failures on
    // the server's side they still make their own attempt.
    entry.lacksSource = dynamic_cast<IUnknownFile *>(failure.get()) || failure->errorCode() == errorLibrary;
    // Plans a retry in the reload queue. Several threads may get here in one reload, but a retry
    // that is already planned stays as it is.
    queryReloadQueue().noteFailure();
    const std::string reason = messageOf(*failure);
    const std::string text = std::string("Failed to load query ") + shown(id) + " from " + shown(library);
    // The reason is part of what is checked for repetition, but not of the message, because
    // logException gets the exception itself.
    if (isDueAgain((text + reason).c_str()))
        logException(failure.get(), "%s", text.c_str());
    return id && *id ? createSuspended(id, reason.c_str()) : nullptr;
}

IQueryFactory *CQuirnQuerySetManager::loadEntry(Entry &entry, const QuerySetSource &source) const
{
    const IPropertyTree &query = *entry.element;
    const char *id = query.queryAttribute("@id");
    LibraryFinder findLibrary = source.findLibrary;
    // On the agents' side, libraries are looked up through the server's query of the same id, so
    // both sides use the same ones. If that query still waits, the agents' one must wait, too.
    if (const SharedQuery *server = source.server ? source.server->findById(id) : nullptr) {
        if (source.server->isWaiting(*server))
            throwNotLoaded(id);
        // Captures a borrowed pointer, which is good only as long as the server's manager lives.
        findLibrary = [server](const char *name, unsigned interfaceHash) {
            return server->query->lookupLibrary(name, interfaceHash);
        };
    }
    // Kept in the entry first, so that the library is still referenced if the next call throws,
    // and loadAll can keep it open.
    entry.library.take(createQueryDll(query.queryAttribute("@dll")));
    IQueryFactory *loaded = loadQueryFromDll(id, entry.library.getLink(), choosePackage(query, source.packages), &query,
                                             source.forceRetry, findLibrary);
    entry.library.clear(); // the query keeps it
    return loaded;
}

/// Makes a suspended query, so that clients see why it does not run, and not that it does not exist.
IQueryFactory *CQuirnQuerySetManager::createSuspended(const char *id, const char *reason) const
{
    Owned<IPropertyTree> state(createPTree("Query"));
    state->writeBool("@suspended", true);
    state->setAttribute("@loadFailedReason", reason);
    // Goes through the virtual method, so each side gets its own kind of factory, here without a
    // library and with the root package.
    return loadQueryFromDll(id, nullptr, queryRootQuirnPackage(), state.get(), false, {});
}

// Returns what the alias adds to the hash. A bad alias is logged and counts as 0, so it does not
// stop the rest of the query set from loading.
hash64_t CQuirnQuerySetManager::addAlias(const char *alias, const char *id)
{
    try {
        if (!alias || !*alias || !id || !*id)
            throwError(MSGAUD_operator, errorInternal, "Invalid parameters to addAlias");
        const SharedQuery *query = queries.getValue(id);
        if (!query)
            throwErrorf(MSGAUD_operator, errorUnknownQuery, "Unknown query %s", id);
        aliases.setValue(alias, query);
        // The hash of the alias is the seed for that of the id, so swapping the two gives another
        // result.
        return rtlHash64VStr(id, rtlHash64VStr(alias, 0));
    } catch (IException *e) {
        Owned<IException> failure(e);
        logException(e, "Failed to set alias %s on %s", shown(alias), shown(id));
        return 0;
    }
}

IQueryFactory *CQuirnServerQuerySetManager::loadQueryFromDll(const char *id, const IQueryDll *taken,
                                                             const IQuirnPackage &package,
                                                             const IPropertyTree *stateInfo, bool forceRetry,
                                                             const LibraryFinder &findLibrary) const
{
    return createServerQueryFactory(id, taken, package, stateInfo, false, forceRetry, findLibrary);
}

IQueryFactory *CQuirnAgentQuerySetManager::loadQueryFromDll(const char *id, const IQueryDll *taken,
                                                            const IQuirnPackage &package,
                                                            const IPropertyTree *stateInfo, bool forceRetry,
                                                            const LibraryFinder &findLibrary) const
{
    // The channel goes into the factory, so channels do not share factories.
    return createAgentQueryFactory(id, taken, package, channel, stateInfo, false, forceRetry, findLibrary);
}

// ---- Looking up -----------------------------------------------------------------------------------------------------

const SharedQuery *CQuirnQuerySetManager::findQuery(const char *id, StringBuffer *querySet) const
{
    // An empty buffer accepts this query set whatever its name. A filled one must match exactly,
    // case included, unlike ids and aliases.
    if (querySet && !querySet->isEmpty() && strcmp(querySet->text(), querySetName.get()) != 0)
        return nullptr;
    const SharedQuery *query = aliases.getValue(id);
    if (!query)
        query = queries.getValue(id);
    // The name is written only on success, so after a miss the caller can pass the same empty
    // buffer to the next query set.
    if (query && querySet && querySet->isEmpty())
        querySet->append(querySetName.get());
    return query;
}

bool CQuirnQuerySetManager::hasFailedQueries() const
{
    bool any = false;
    forEachQuery([&](const char *, const IQueryFactory *query) { any |= query->loadFailed(); });
    return any;
}

// ---- The agents' side -----------------------------------------------------------------------------------------------

CQuirnAgentQuerySetManagerSet::CQuirnAgentQuerySetManagerSet(const char *querySetName, IPropertyTree *origin)
    : origin(origin), managers(numChannels)
{
    // Channels that are not listed keep a null manager, which the other methods skip.
    for (unsigned channel : Owned<const ITopologyServer>(getTopology())->queryChannels()) {
        // Must hold before the channel is used as an index: channel 1 is at 0, and channel 0 would
        // wrap around.
        REQUIRE(channel >= 1 && channel <= numChannels);
        Owned<CQuirnAgentQuerySetManager> &manager = managers[channel - 1];
        if (manager)
            throwErrorf(MSGAUD_operator, errorSettings, "Invalid topology file - channel %u repeated for this agent",
                        channel);
        manager.take(new CQuirnAgentQuerySetManager(querySetName, channel));
    }
}

CQuirnAgentQuerySetManagerSet::CQuirnAgentQuerySetManagerSet(const CQuirnAgentQuerySetManagerSet &before,
                                                             const QuerySetSource &source, hash64_t &hash)
    : origin(before.origin), managers(before.managers.size())
{
    for (unsigned i = 0; i < managers.size(); ++i)
        if (const CQuirnAgentQuerySetManager *present = before.managers[i].get()) {
            managers[i].take(new CQuirnAgentQuerySetManager(present->queryId(), i + 1));
            // The hash runs on from one channel to the next, in the order of their numbers.
            managers[i]->loadCallers(*present, source, hash);
        }
}

void CQuirnAgentQuerySetManagerSet::load(const IPropertyTree &tree, const QuerySetSource &source, hash64_t &hash,
                                         const CQuirnAgentQuerySetManagerSet *previous)
{
    for (unsigned i = 0; i < managers.size(); ++i)
        if (managers[i])
            managers[i]->load(tree, source, hash, previous ? previous->queryChannel(i + 1) : nullptr);
}

void CQuirnAgentQuerySetManagerSet::getQueries(const char *id, IArrayOf<IQueryFactory> &out) const
{
    // getQuery returns a new reference, which the array takes over. Channels without the query add
    // nothing.
    for (const auto &manager : managers)
        if (IQueryFactory *query = manager ? manager->getQuery(id) : nullptr)
            out.append(query);
}

void CQuirnAgentQuerySetManagerSet::addVersions(QueryVersions &out) const
{
    std::unordered_map<hash64_t, unsigned> counts;
    unsigned numOwn = 0;
    for (const auto &manager : managers) {
        if (!manager)
            continue;
        ++numOwn;
        // A failed query adds 0, so its version falls short of the number of channels.
        manager->forEachQuery(
            [&](const char *, const IQueryFactory *query) { counts[query->queryHash()] += !query->loadFailed(); });
    }
    // With three channels of its own, a version loaded by two of them has a count of 2 and is left
    // out.
    for (const auto &[version, count] : counts)
        if (count == numOwn)
            out.insert(version);
}

// The first channel that lacks the query in this version decides the reason.
std::string CQuirnAgentQuerySetManagerSet::findFailure(const char *id, hash64_t version) const
{
    for (const auto &manager : managers) {
        const SharedQuery *found = manager ? manager->findById(id) : nullptr;
        if (!manager || (found && !found->query->loadFailed() && found->query->queryHash() == version))
            continue;
        // A missing query, or one loaded in another version without an error, has no message of
        // its own and gets the general one below.
        const char *reason = found ? found->query->queryErrorMessage() : "";
        return *reason ? reason : "its files have changed while it was loaded";
    }
    return {};
}

bool CQuirnAgentQuerySetManagerSet::hasFailedQueries() const
{
    return std::any_of(managers.begin(), managers.end(),
                       [](const auto &manager) { return manager && manager->hasFailedQueries(); });
}
