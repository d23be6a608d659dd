#pragma once

#include "kzn/kznplan/queryfactory.h"
#include "platform/threads/sharedcount.h"

#include <iterator>

/// Keeps a query for the requests that began on one core, so that they count themselves where no other core writes.
class alignas(coreSpacing) QueryUse final : public CInterface
{
public:
    explicit QueryUse(IQueryFactory *query) : query(query) {}

    const Linked<IQueryFactory> query;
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
    QueryUse *getUse() const { return uses[currentCore() % std::size(uses)].getLink(); }

    const Linked<IQueryFactory> query;

private:
    Owned<QueryUse> uses[16];
};
