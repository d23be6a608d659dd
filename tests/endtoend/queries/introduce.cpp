// Has the query hello of the node at `url` greet `count` guests.
#include <querylib.h>

static const RowFormat guest("string name"), greeting("string text");

struct Guests : CVundArgOf<IHVundInlineTableArg>
{
    Guests() : CVundArgOf(guest) {}
    uint64_t getRowCount() override { return uint64_t(requestInt(ctx, "count")); }
    size32_t buildRow(ARowBuilder &out, uint64_t i) override
    {
        return guest.write(out).put(GUEST + std::to_string(i + 1)).finish();
    }
};

struct Greetings : CVundArgOf<IHVundSoapCallArg>
{
    Greetings() : CVundArgOf(greeting) {}
    char *getHosts() override { return rtlCopyText(requestText(ctx, "url").c_str()); }
    const char *queryService() override { return "helloRequest"; }
    unsigned getParallelCalls() override { return 3; }
    void writeRequest(const byte *row, IXmlWriter &out) override
    {
        std::string name(guest.read(row).getText(0));
        out.outputString(unsigned(name.size()), name.c_str(), "name");
    }
    char *getResponsePath() override { return rtlCopyText("helloResponse/Results/Result/Dataset/Row"); }
};

QUIRN_HELPER(2, Guests)
QUIRN_HELPER(3, Greetings)
QUIRN_RESULT(4, 0, "Greetings", greeting)
QUIRN_PROCESS("graph1")
