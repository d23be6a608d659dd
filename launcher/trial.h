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
#include <unistd.h>
#include <vector>

class Trial
{
public:
    using Texts = std::map<std::string, std::string>; // by the name of a query

    /// What is known about new versions. Both are empty for those that have not changed, or could not be tried.
    struct Result
    {
        Texts refused;   // the reasons why they have to wait
        Texts workunits; // of the sound ones, serialized
    };

    /// Tries the libraries. Each is loaded once, because that may take long. Its code may end the process, or never
    /// return. Then the others are tried again without it. Call this before the process connects to the store.
    static Result run(const IPropertyTree &options, const char *querySet, Texts libraries)
    {
        for (Result result;;) {
            std::istringstream said(askApart([&](const auto &say) {
                try {
                    Trial(options, querySet).tryAll(libraries, say);
                } catch (...) { // without an answer, the nodes will tell
                    dropCaught();
                }
            }));
            bool isWhole = true;
            for (std::string id, reason, workunit; isWhole && read(said, id);) {
                isWhole = read(said, reason) && read(said, workunit);
                if (!isWhole)
                    reason = describeLostProcess(libraries[id].c_str());
                if (reason.empty()) {
                    result.workunits[id] = workunit;
                    continue;
                }
                result.refused[id] = reason;
                result.workunits.erase(id);
                libraries.erase(id);
            }
            if (isWhole)
                return result;
        }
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

    static std::string toRecord(const std::string &text) { return std::to_string(text.size()) + " " + text; }
    static bool read(std::istream &records, std::string &text)
    {
        size_t size = 0;
        if (!(records >> size) || records.get() != ' ')
            return false;
        text.resize(size);
        return bool(records.read(text.data(), std::streamsize(size)));
    }

    /// Says the name of each query, the reason why it is refused, and its workunit. Whoever ends the process is named
    /// last.
    template <class Say> void tryAll(Texts libraries, const Say &say)
    {
        const Owned<IPropertyTree> published(store->getQuerySet(querySet));
        std::vector<Owned<IQueryDll>> sound; // they stay loaded
        const auto refuse = [&](const std::string &id, const std::string &reason) {
            say(toRecord(id) + toRecord(libraries[id] + ": " + reason) + toRecord(""));
            libraries.erase(id);
        };
        std::erase_if(libraries, [&](const auto &one) {
            const auto &[id, library] = one;
            const IPropertyTree *query = published->findChild("Query", "@id", id.c_str());
            if (query && getInstalledName(library) == query->queryAttribute("@dll"))
                return true; // it has not changed
            say(toRecord(id));
            constexpr unsigned patienceSeconds = 60;
            const std::string mistake =
                getFailure(patienceSeconds, [&] { sound.push_back(checkLibrary(library.c_str())); });
            say(toRecord(mistake) +
                toRecord(mistake.empty()
                             ? serializePTree(Owned<IPropertyTree>(sound.back()->queryWorkUnit()->getTree()).get())
                             : ""));
            return !mistake.empty();
        });
        if (libraries.empty() || !store->connected())
            return;
        const Owned<const CQuirnPackageSetWatcher> before(loadPackageSets(*store, nullptr, Retry::none));
        StringArray waiting;
        splitList(topology->queryAttribute("@trial"), ',', waiting, true);
        for (unsigned i = 0; i < waiting.length(); ++i)
            if (const char *id = waiting.item(i); libraries.count(id) && before->findWorking(querySet, id))
                refuse(id, "its data was written by an earlier version of the data program");
        store->useSavedState(true); // from now on, the query set is what `load` says
        for (Texts found; !(found = findFailures(*before, *load(*published, libraries), libraries)).empty();)
            for (const auto &[id, reason] : found)
                refuse(id, reason);
        store->disconnect();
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
            query->setAttribute("@dll", std::filesystem::absolute(library).c_str());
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
