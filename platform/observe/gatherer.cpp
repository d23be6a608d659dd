#include "platform/observe/statistics.h"

#include <map>
#include <string>
#include <tuple>
#include <vector>

namespace {
struct Value
{
    StatisticKind kind;
    uint64_t value;
};

struct Scope
{
    using Key = std::tuple<StatisticScopeType, unsigned, unsigned, std::string>;
    std::vector<Value> values;
    std::map<Key, Scope> inner;

    void update(StatisticKind kind, uint64_t value, StatsMergeAction action)
    {
        if (action != StatsMergeAppend)
            for (Value &old : values)
                if (old.kind == kind) {
                    old.value = mergeStatistic(old.value, value, action);
                    return;
                }
        values.push_back({kind, value});
    }

    void replay(IStatisticGatherer &into, bool mergeValues) const
    {
        for (size_t i = 0; i < values.size(); i++) {
            auto [kind, value] = values[i];
            if (mergeValues)
                into.updateStatistic(kind, value, queryMergeMode(kind));
            else if (isRepeat(i))
                into.updateStatistic(kind, value, StatsMergeAppend);
            else
                into.addStatistic(kind, value);
        }
        for (const auto &[key, scope] : inner) {
            const auto &[type, id, output, name] = key;
            into.beginScope({type, id, output, name.c_str()});
            scope.replay(into, mergeValues);
            into.endScope();
        }
    }

private:
    bool isRepeat(size_t place) const
    {
        for (size_t i = 0; i < place; i++)
            if (values[i].kind == values[place].kind)
                return true;
        return false;
    }
};

class Collection final : public CInterfaceOf<IStatisticCollection>
{
public:
    void replay(IStatisticGatherer &into, bool mergeValues) const override { top.replay(into, mergeValues); }
    Scope top; // contains the root scope, unless that is the global scope, which is `top` itself
};

class Gatherer final : public CInterfaceOf<IStatisticGatherer>
{
public:
    explicit Gatherer(const StatisticScopeId &root) : result(new Collection), open{&result->top}
    {
        if (root.type != ScopeGlobal)
            beginScope(root);
        rootDepth = open.size();
    }

    void beginScope(const StatisticScopeId &scope) override
    {
        Scope::Key key(scope.type, scope.id, scope.output, scope.name ? scope.name : "");
        open.push_back(&open.back()->inner[std::move(key)]);
    }
    void endScope() override
    {
        REQUIRE(open.size() > rootDepth);
        open.pop_back();
    }
    void addStatistic(StatisticKind kind, uint64_t value) override
    {
        open.back()->update(kind, value, StatsMergeReplace);
    }
    void updateStatistic(StatisticKind kind, uint64_t value, StatsMergeAction action) override
    {
        open.back()->update(kind, value, action);
    }
    IStatisticCollection *getResult() override { return result.getLink(); }

private:
    Owned<Collection> result;
    std::vector<Scope *> open; // the open scopes of the result; values are added to the last one
    size_t rootDepth;
};
} // namespace

IStatisticGatherer *createStatisticsGatherer(const StatisticScopeId &root) { return new Gatherer(root); }
