// The row with the number `n` in indexes that package maps describe, with and without their times, and in one that lies
// beside the node.
#include "editions.h"

struct Read : IndexRead
{
    explicit Read(const char *name) : IndexRead(name, byNumber, issue) { fromRequest("n", n); }
    void choose(Conditions &conditions) override { conditions.equals("n", n); }
    int64_t n = 0;
};

struct ReadIfThere : Read
{
    using Read::Read;
    unsigned getFlags() override { return Read::getFlags() | VIRoptional; }
};

QUIRN_HELPER(2, Read("replaced::timed"))
QUIRN_RESULT(3, 0, "Timed", issue)
QUIRN_HELPER(4, ReadIfThere("replaced::untimed"))
QUIRN_RESULT(5, 1, "Untimed", issue)
QUIRN_HELPER(6, Read("./local.key"))
QUIRN_RESULT(7, 2, "Local", issue)
QUIRN_PROCESS("graph1")
