// The smallest complete query: three rows, and the result that they become.
#include <querylib.h>

static const RowFormat people("unsigned4 id; string name");

struct Rows : CVundArgOf<IHVundInlineTableArg>
{
    Rows() : CVundArgOf(people) {}
    uint64_t getRowCount() override { return 3; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return people.write(out).put(i).put("n" + std::to_string(i)).finish();
    }
};

QUIRN_QUERY { STEPS(Rows, QueryResult("People")); };
