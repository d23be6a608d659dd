#pragma once

// Loads new versions of queries as a node would, with the data that is published, before they are published themselves.
// A version that fails must not replace one that works: nodes would go on with that one only until they restart, and
// without new data.

#include "kzn/kzn/process.h"
#include "kzn/kznmain/options.h"
#include "kzn/kznmain/topology.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznpilk/statecache.h"
#include "kzn/kznstate/packagesetwatcher.h"
#include "launcher/askapart.h"
#include "launcher/checklibrary.h"
#include "launcher/checkpackages.h"
#include "launcher/ownnode.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/publish.h"

#include <map>
#include <sstream>
#include <string>
#include <vector>

class Trial
{
public:
    using Texts = std::map<std::string, std::string>; // by the name of a query

    /// Returns the queries whose new version has to wait, with the reasons. Call this before the process connects to
    /// the store.
    static Texts findRefused(const IPropertyTree &options, const char *querySet, const Texts &libraries)
    {
        std::istringstream lines(askApart([&] {
            try {
                return Trial(options, querySet).run(libraries);
            } catch (...) { // without an answer, the nodes will tell
                dropCaught();
                return std::string();
            }
        }));
        Texts refused;
        for (std::string id, reason; std::getline(lines, id, '\0') && std::getline(lines, reason, '\0');)
            refused[id] = reason;
        return refused;
    }

private:
    Trial(const IPropertyTree &options, const char *querySet) : querySet(querySet)
    {
        constexpr unsigned patienceMs = 30000;
        topology.take(copyPTree(&options));
        // The running node may have been started with other options.
        if (const Owned<IPropertyTree> node{OwnNode(options).ask("topology", patienceMs)})
            if (const IPropertyTree *used = node->queryChild("Endpoint/quirn"))
                for (const char *option : {"@resolveLocally", "@fieldTranslationEnabled"})
                    topology->setAttribute(option, used->queryAttribute(option));
        topology->setAttribute("@logfile", nullptr);
        topology->setAttribute("@querySets", querySet);
        readStoreOptions();
        readModeOptions();
        readLoggingOptions();
        readOptions();
        readStaticTopology();
        store.take(connectToPilk(patienceMs));
    }

    std::string run(Texts libraries)
    {
        const Owned<IPropertyTree> published(store->getQuerySet(querySet));
        std::string refused;
        std::erase_if(libraries, [&](const auto &one) {
            const auto &[id, library] = one;
            const IPropertyTree *query = published->findChild("Query", "@id", id.c_str());
            if (query && getInstalledName(library) == query->queryAttribute("@dll"))
                return true; // it has not changed
            const std::string mistake = findFailureApart(library.c_str(), [&] { checkQuery(library.c_str()); });
            if (!mistake.empty())
                refused += id + '\0' + mistake + '\0';
            return !mistake.empty();
        });
        if (libraries.empty() || !store->connected())
            return refused;
        const Owned<const CQuirnPackageSetWatcher> before(loadPackageSets(*store, nullptr, Retry::none));
        StringArray waiting;
        splitList(topology->queryAttribute("@trial"), ',', waiting, true);
        for (unsigned i = 0; i < waiting.length(); ++i)
            if (const char *id = waiting.item(i); before->findWorking(querySet, id) && libraries.erase(id))
                refused +=
                    std::string(id) + '\0' + "its data was written by an earlier version of the data program" + '\0';
        store->useSavedState(true); // from now on, the query set is what `load` says
        for (Texts found; !(found = findFailures(*before, *load(*published, libraries), libraries)).empty();)
            for (const auto &[id, reason] : found) {
                refused += id + '\0' + reason + '\0';
                libraries.erase(id);
            }
        store->disconnect();
        return refused;
    }
    Owned<const CQuirnPackageSetWatcher> load(const IPropertyTree &published, const Texts &libraries) const
    {
        Owned<IPropertyTree> next(copyPTree(&published));
        for (const auto &[id, library] : libraries) {
            IPropertyTree *query = next->findChild("Query", "@id", id.c_str());
            if (!query) {
                query = next->addChild("Query", createPTree("Query"));
                query->setAttribute("@id", id.c_str());
            }
            query->setAttribute("@dll", library.c_str());
            allowDllPath(library.c_str());
        }
        setStateCacheEntry(StateSection::QuerySets, querySet, next.detach());
        return Owned<const CQuirnPackageSetWatcher>(loadPackageSets(*store, nullptr, Retry::none));
    }
    /// If a query fails whose version is the published one, a library that it calls is to blame.
    Texts findFailures(const CQuirnPackageSetWatcher &before, const CQuirnPackageSetWatcher &after,
                       const Texts &libraries) const
    {
        Texts found;
        std::vector<std::string> changed;
        for (const auto &[id, _] : libraries)
            changed.push_back(id);
        for (const CQuirnPackageSetWatcher::Binding &binding : before.queryBindings())
            binding.queries->server->forEachQuery([&](const char *id, const IQueryFactory *query) {
                const std::string reason = query->loadFailed() ? "" : findFailure(after, id);
                if (reason.empty())
                    return;
                if (libraries.count(id))
                    found[id] = reason;
                else if (const std::string *called = findCalled(*query->queryWorkUnit(), changed))
                    found[*called] = std::string(id) + " calls it, and would fail: " + reason;
            });
        return found;
    }
    std::string findFailure(const CQuirnPackageSetWatcher &loaded, const char *id) const
    {
        const SharedQuery *query = loaded.find(querySet, id);
        return query && query->query->loadFailed() ? query->query->queryErrorMessage() : "";
    }

    const char *const querySet;
    Owned<IQuirnPilkHelper> store;
};
