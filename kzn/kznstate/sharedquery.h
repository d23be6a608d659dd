#pragma once

#include "kzn/kznplan/queryfactory.h"
#include "platform/threads/bycore.h"

/// Keeps a query for the runs that began on one core. Their reference count is here, where no other core writes. As
/// long as the server's side of a query has such users, the agents of all nodes keep its version. Agents themselves are
/// no users: otherwise two that have been replaced could keep each other.
class alignas(coreSpacing) QueryUse final : public CInterface
{
public:
    explicit QueryUse(IQueryFactory *used) : object(used) { object->countUsers(1); }
    ~QueryUse() override { object->countUsers(-1); }
    QueryUse(const QueryUse &) = delete;
    QueryUse &operator=(const QueryUse &) = delete;

    const Linked<IQueryFactory> object;
};

/// A query in a query set. All requests share it.
class SharedQuery final : public CInterface
{
public:
    explicit SharedQuery(IQueryFactory *query) : query(query)
    {
        for (Owned<QueryUse> &use : uses)
            use.take(new QueryUse(query));
    }
    QueryUse *getUse() const { return uses.own().getLink(); }

    const Linked<IQueryFactory> query;

private:
    ByCore<Owned<QueryUse>, 16> uses;
};
