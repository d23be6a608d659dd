#pragma once

#include "kzn/kznplan/queryfactory.h"
#include "platform/threads/bycore.h"

using QueryUse = CoreUse<IQueryFactory>;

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
