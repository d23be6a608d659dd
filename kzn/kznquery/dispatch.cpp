/*
 * Maps an activity kind to the function that creates it, with one table for the server and one for
 * agents, built from macro lists on first use and constant from then on. A kind that the server
 * table lacks ends in an exception, while the agent lookup returns null and leaves the decision to
 * its caller.
 */
#include "kzn/kznplan/dispatch.h"
#include "kzn/kzn/errors.h"
#include "kzn/kznactivities/activities.h"
#include "kzn/kznserver/activities.h"
#include "platform/runtime/kinds.h"

#include <array>
#include <initializer_list>

namespace {

template <class Creator> struct Row
{
    Creator *create;
    std::initializer_list<VundActivityKind> kinds;
};

template <class Creator> class Table
{
public:
    Table(std::initializer_list<Row<Creator>> rows)
    {
        for (const Row<Creator> &row : rows)
            for (VundActivityKind kind : row.kinds)
                creators[kind] = row.create;
    }
    // Null stands both for a kind that no row names, because the array starts out zeroed, and for
    // a number of VAKlast or more.
    Creator *find(VundActivityKind kind) const { return kind < creators.size() ? creators[kind] : nullptr; }

private:
    std::array<Creator *, VAKlast> creators{};
};

/// Other engines run these kinds. A query for this engine never contains them.
bool isForeign(VundActivityKind kind)
{
    return kind == VAKhashdistribute || kind == VAKthroughaggregate || kind == VAKkeyeddistribute ||
           kind == VAKhashdistributemerge || kind == VAKhashjoin || kind == VAKhashdenormalize;
}

} // namespace

#define ROW(create, ...) {create, {__VA_ARGS__}},

ServerActivityCreator *findServerActivity(VundActivityKind kind)
{
    static const Table<ServerActivityCreator> table{SERVER_ACTIVITIES(ROW)};
    if (ServerActivityCreator *create = table.find(kind))
        return create;
    // Kinds of other engines count as an internal error; the rest get a message that names the
    // kind.
    if (isForeign(kind))
        throwInternalError();
    throwErrorf(errorUnimplemented, "Unimplemented activity %s required", getActivityText(kind));
}

AgentActivityCreator *findAgentActivity(VundActivityKind kind)
{
    static const Table<AgentActivityCreator> table{AGENT_ACTIVITIES(ROW)};
    return table.find(kind);
}
