#pragma once

#include "platform/store/backend.h"

#include <set>
#include <string>

/// Of the files in the cluster store's catalogue, from one look to the next: most of them need not be asked for then.
class CatalogueChanges
{
public:
    void update(); // to those since the last look that was noted
    void noteLook() { seen = latest; }
    /// Else nothing is known of the changes up to now.
    bool isFollowing() const { return seen.session && seen.session == querySessionManager().queryOwnSession(); }
    /// False: the catalogue says of that file what it said at that look.
    bool mayConcern(const char *file) const;

private:
    struct Moment
    {
        SessionId session = 0; // another one may be with another store
        StoreMoment change;
    };
    Moment seen, latest;
    bool areAllKnown = false;
    std::set<std::string> entries; // as the store names them
};
