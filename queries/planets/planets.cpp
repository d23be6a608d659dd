// The planets that have at least `moons` moons.
#include <querylib.h>

static const RowFormat planet("string name; unsigned2 moons");

static const struct
{
    const char *name;
    unsigned moons;
} planets[] = {{"Mercury", 0},  {"Venus", 0},    {"Earth", 1},   {"Mars", 2},
               {"Jupiter", 95}, {"Saturn", 146}, {"Uranus", 28}, {"Neptune", 16}};

struct Planets : CVundArgOf<IHVundInlineTableArg>
{
    Planets() : CVundArgOf(planet) {}
    uint64_t getRowCount() override { return std::size(planets); }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return planet.write(out).put(planets[i].name).put(planets[i].moons).finish();
    }
};

struct HasMoons : CTakesValues<IHVundFilterArg>
{
    HasMoons() : CTakesValues(planet) { fromRequest("moons", moons); }
    bool accepts(const void *row) override { return planet.read(row).getUInt(1) >= moons; }
    uint64_t moons = 0;
};

QUIRN_QUERY { STEPS(Planets, HasMoons, QueryResult("Planets")); };
