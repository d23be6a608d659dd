#include "kzn/kznstate/savedversions.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznpilk/statecache.h"
#include "kzn/kznstate/replacedagents.h"
#include "platform/observe/log.h"

#include <algorithm>
#include <cstdlib>
#include <set>

// The tree has a "Queries" element for each query set, with everything that it was loaded from. A "Serves" names a
// query that is not served as in the latest configuration, and the version that is served instead, or 0 for none. A
// "Fallback" names a version to which requests may fall back.

namespace {

void addVersion(IPropertyTree &out, const char *what, const char *querySet, const char *id, hash64_t version)
{
    StringBuffer text;
    IPropertyTree &element = *out.addChild(what, createPTree(what));
    element.setAttribute("@querySet", querySet);
    element.setAttribute("@query", id);
    element.setAttribute("@version", text.appendFormat("%llx", (unsigned long long)version).text());
}

hash64_t readVersion(const IPropertyTree &element) { return strtoull(element.queryAttribute("@version"), nullptr, 16); }

void loadQueries(CQuirnPackageSetWatcher &into, IPropertyTree &origin, bool retryFailed = false)
{
    IPropertyTree *querySet = origin.queryChildNamed("QuerySet"), *map = origin.queryChildNamed("PackageMap");
    const char *name = origin.queryAttribute("@querySet");
    if (!querySet || !name)
        return;
    Owned<CQuirnPackageMap> packages(
        new CQuirnPackageMap(origin.queryAttribute("@packageMap"), name, origin.readBool("@active", true)));
    if (map)
        packages->load(map);
    Owned<CFixedQueryPackageManager> manager(
        new CFixedQueryPackageManager(map ? packages.get() : &queryEmptyQuirnPackageMap(), {map}, name, querySet));
    manager->load(retryFailed);
    into.append(manager.get());
}

/// Adds the latest queries, whose libraries the old ones may call, and loads those that call libraries.
void complete(CQuirnPackageSetWatcher &old, const CQuirnPackageSetWatcher &latest, bool retryFailed)
{
    for (const CQuirnPackageSetWatcher::Binding &binding : latest.queryBindings())
        old.append(binding.manager.get(), binding.queries.get());
    old.loadCallers(retryFailed);
}

Owned<const CQuirnPackageSetWatcher> loadOld(const IPropertyTree &saved, const CQuirnPackageSetWatcher &latest)
{
    Owned<CQuirnPackageSetWatcher> old(new CQuirnPackageSetWatcher);
    for (IPropertyTree &origin : eachMatch(saved, "Queries")) {
        try {
            loadQueries(*old, origin);
        } catch (IException *e) {
            Owned<IException> failure(e);
            logException(e, "Old versions of queries cannot be loaded");
        }
    }
    constexpr bool retryFailed = false;
    complete(*old, latest, retryFailed);
    return Owned<const CQuirnPackageSetWatcher>(old.detach());
}

const SharedQuery *findVersion(const CQuirnPackageSetWatcher &old, const char *querySet, const char *id,
                               hash64_t version)
{
    for (const CQuirnPackageSetWatcher::Binding &binding : old.queryBindings())
        if (const SharedQuery *found = binding.queries->server->findById(id);
            found && found->query->queryVersion() == version && !strcmp(binding.queries->server->queryId(), querySet))
            return found;
    return nullptr;
}

} // namespace

IPropertyTree *describeVersions(const CQuirnPackageSetWatcher &latest, const CQuirnPackageSetWatcher *served,
                                const QueryVersions *needed)
{
    Owned<IPropertyTree> out(createPTree("Versions"));
    QueryVersions present;
    latest.addAgentsVersions(present);
    auto add = [&](const CQuirnAgentQuerySetManagerSet &agents) {
        QueryVersions versions;
        agents.addVersions(versions);
        if (std::any_of(versions.begin(), versions.end(), [&](hash64_t version) {
                return !present.count(version) && (!needed || needed->count(version));
            })) {
            out->addChild(nullptr, linked(agents.queryOrigin()));
            present.insert(versions.begin(), versions.end());
        }
    };
    if (served)
        for (const CQuirnPackageSetWatcher::Binding &binding : served->queryBindings())
            add(*binding.queries->agents);
    for (const ReplacedAgents::Agents &agents : queryReplacedAgents().getAll())
        add(*agents);
    for (const CQuirnPackageSetWatcher::Binding &binding : latest.queryBindings()) {
        const char *querySet = binding.queries->server->queryId();
        if (binding.isActive())
            binding.queries->server->forEachQuery([&](const char *id, const IQueryFactory *newest) {
                const SharedQuery *now = served ? served->findWorking(querySet, id) : nullptr;
                const hash64_t version = now ? now->query->queryVersion() : 0;
                if (version != newest->queryVersion())
                    addVersion(*out, "Serves", querySet, id, version);
            });
    }
    if (served)
        for (const auto &[querySet, query] : served->queryFallbacks())
            addVersion(*out, "Fallback", querySet.c_str(), query->query->queryQueryName(),
                       query->query->queryVersion());
    return out.detach();
}

void loadMissedVersions(const CQuirnPackageSetWatcher &latest)
{
    constexpr bool retryFailed = true;
    std::set<const CQuirnAgentQuerySetManagerSet *> seen;
    const std::vector<ReplacedAgents::Agents> all = queryReplacedAgents().getAll();
    for (const ReplacedAgents::Agents &agents : all) {
        if (!agents->hasFailedQueries() || !seen.insert(agents.get()).second)
            continue;
        queryReplacedAgents().remove({agents});
        try {
            Owned<CQuirnPackageSetWatcher> made(new CQuirnPackageSetWatcher); // its agents stay among the replaced ones
            loadQueries(*made, *agents->queryOrigin(), retryFailed);
            complete(*made, latest, retryFailed);
        } catch (IException *e) {
            Owned<IException> failure(e);
            logException(e, "Versions that other nodes serve cannot be loaded");
        }
    }
}

Owned<const CQuirnPackageSetWatcher> loadSavedVersions(IQuirnPilkHelper &pilk)
{
    Owned<const CQuirnPackageSetWatcher> latest(loadPackageSets(pilk, nullptr, Retry::none));
    Owned<IPropertyTree> saved(getStateCacheEntry(StateSection::Versions, nullptr));
    if (!saved)
        return latest;
    const Owned<const CQuirnPackageSetWatcher> old = loadOld(*saved, *latest);
    std::map<std::pair<std::string, std::string>, hash64_t> served;
    for (const IPropertyTree &serves : eachMatch(*saved, "Serves"))
        served[{serves.queryAttribute("@querySet"), serves.queryAttribute("@query")}] = readVersion(serves);
    std::vector<const SharedQuery *> picked;
    for (const CQuirnPackageSetWatcher::Binding &binding : latest->queryBindings()) {
        const char *querySet = binding.queries->server->queryId();
        binding.queries->server->forEachShared([&](const char *id, const SharedQuery *newest) {
            auto other = served.find({querySet, id});
            picked.push_back(other == served.end() ? newest : findVersion(*old, querySet, id, other->second));
        });
    }
    std::vector<CQuirnPackageSetWatcher::Fallback> fallbacks;
    for (const IPropertyTree &fallback : eachMatch(*saved, "Fallback")) {
        const char *querySet = fallback.queryAttribute("@querySet");
        if (const SharedQuery *query =
                findVersion(*old, querySet, fallback.queryAttribute("@query"), readVersion(fallback)))
            fallbacks.push_back({querySet, Linked(query)});
    }
    return Owned<const CQuirnPackageSetWatcher>(latest->createMixed(picked, {}, fallbacks));
}
