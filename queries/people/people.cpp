// The smallest complete query: three rows, and where they go.
#include <querylib.h>

static Owned<IOutputMetaData> people(createRecordMeta("unsigned4 id; string name"));

struct Rows : CVundArgOf<IHVundInlineTableArg>
{
    Rows() : CVundArgOf(people.get()) {}
    uint64_t getRowCount() override { return 3; }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return RtlRowWriter(out, *people->queryTypeInfo()).put(i).put("n" + std::to_string(i)).finish();
    }
};

struct Result : CVundArgOf<IHVundWorkUnitWriteArg>
{
    Result() : CVundArgOf(people.get()) {}
    int getSequence() override { return 0; }
    const char *queryName() override { return "People"; }
};

QUIRN_HELPER(2, Rows)
QUIRN_HELPER(3, Result)
QUIRN_PROCESS("graph1")
