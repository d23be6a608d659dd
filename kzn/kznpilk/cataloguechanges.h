#pragma once

#include "platform/store/backend.h"

#include <set>
#include <string>

/// Follows the changes of files in the catalogue of the cluster store, from one look to the next. Files that have not
/// changed need not be asked for again.
class CatalogueChanges
{
public:
    void update(); // updates to the changes since the last look that was noted
    void noteLook() { seen = latest; }
    /// Returns false if the changes up to now are not known.
    bool isFollowing() const { return seen.session && seen.session == querySessionManager().queryOwnSession(); }
    /// Returns false if the catalogue's entry for that file has not changed since that look.
    bool mayConcern(const char *file) const;

private:
    struct Moment
    {
        SessionId session = 0; // another session may be with another store
        StoreMoment change;
    };
    Moment seen, latest;
    bool areAllKnown = false;
    std::set<std::string> entries; // in the form in which the store names them
};
