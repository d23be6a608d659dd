#include <querylib.h>

#include <unordered_set>

static const RowFormat play("unsigned4 song; string listener");

struct IsNew : CVundArgOf<IHVundFilterArg>
{
    IsNew() : CVundArgOf(play) {}
    bool accepts(const void *row) override { return seen.insert(play.read(row).getInt(song)).second; }
    const unsigned song = play.field("song");
    std::unordered_set<int64_t> seen;
};

QUIRN_QUERY { STEPS(RequestRows(play, "plays"), IsNew, QueryResult("Plays")); };
