#include "kzn/kzncontext/lockwaits.h"

#include <algorithm>
#include <set>
#include <tuple>

static constexpr const char *listPath = "RunWaits";

void WaitNotice::tell(const WaitingRun &run)
{
    if (entry && run == told)
        return;
    if (!entry) {
        StringBuffer path(listPath);
        appendLockName(path.append('/'), run.name.c_str());
        constexpr unsigned timeoutMs = 60000; // no run keeps this lock, but the store may be busy
        entry.take(
            querySDS().connect(path.text(), 0, StoreModeWrite | StoreModeCreate | StoreModeEphemeral, timeoutMs));
        REQUIRE(entry);
    }
    IPropertyTree &tree = *entry->queryTree();
    tree.setAttribute("@name", run.name.c_str());
    tree.setAttribute("@wanted", run.wanted.c_str());
    tree.writeBool("@write", run.wantsToWrite);
    tree.writeBool("@canStartOver", run.canStartOver);
    tree.setAttribute("@stalePersist", run.stalePersist.c_str());
    tree.setAttribute("@staleBuild", run.staleBuild.c_str());
    while (IPropertyTree *old = tree.queryChild("Held"))
        tree.removeChild(old);
    for (const auto &[path, isWriting] : run.held) {
        IPropertyTree &held = *tree.addChild(nullptr, createPTree("Held"));
        held.setAttribute("@path", path.c_str());
        held.writeBool("@write", isWriting);
    }
    entry->commit();
    told = run;
}

std::vector<WaitingRun> listWaitingRuns()
{
    std::vector<WaitingRun> found;
    Owned<IRemoteConnection> list(querySDS().connect(listPath, 0, StoreModeNone, 0));
    if (!list)
        return found;
    auto textOf = [](const IPropertyTree &tree, const char *attribute) {
        const char *text = tree.queryAttribute(attribute);
        return std::string(text ? text : "");
    };
    for (const IPropertyTree &entry : eachMatch(*list->queryTree(), "*")) {
        WaitingRun &run = found.emplace_back();
        run.name = textOf(entry, "@name");
        run.wanted = textOf(entry, "@wanted");
        run.wantsToWrite = entry.readBool("@write");
        run.canStartOver = entry.readBool("@canStartOver");
        run.stalePersist = textOf(entry, "@stalePersist");
        run.staleBuild = textOf(entry, "@staleBuild");
        for (const IPropertyTree &held : eachMatch(entry, "Held"))
            run.held[textOf(held, "@path")] = held.readBool("@write");
    }
    return found;
}

static bool waitsFor(const WaitingRun &run, const WaitingRun &other)
{
    const auto held = other.held.find(run.wanted);
    return run.name != other.name && held != other.held.end() && (run.wantsToWrite || held->second);
}

const WaitingRun *findHolder(const std::vector<WaitingRun> &waiting, const WaitingRun &run)
{
    const auto found = std::find_if(waiting.begin(), waiting.end(), [&](auto &other) { return waitsFor(run, other); });
    return found == waiting.end() ? nullptr : &*found;
}

const WaitingRun *findRunToGiveWay(const std::vector<WaitingRun> &waiting, const std::string &name)
{
    // Finds the runs for which a run waits, directly or indirectly.
    auto follow = [&](const WaitingRun &from) {
        std::set<const WaitingRun *> reached;
        auto visit = [&](auto &self, const WaitingRun &run) -> void {
            for (const WaitingRun &other : waiting)
                if (waitsFor(run, other) && reached.insert(&other).second)
                    self(self, other);
        };
        visit(visit, from);
        return reached;
    };
    const auto own = std::find_if(waiting.begin(), waiting.end(), [&](auto &run) { return run.name == name; });
    if (own == waiting.end())
        return nullptr;
    const WaitingRun *chosen = nullptr;
    for (const WaitingRun *run : follow(*own))
        if (follow(*run).count(&*own) &&
            (!chosen || std::tie(run->canStartOver, run->name) > std::tie(chosen->canStartOver, chosen->name)))
            chosen = run;
    return chosen;
}
