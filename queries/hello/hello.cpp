// Greets the person whose name is in the parameter `name`.
#include <querylib.h>

static const RowFormat greeting("string text");

struct Greeting : CTakesValues<IHVundInlineTableArg>
{
    Greeting() : CTakesValues(greeting) { fromRequest("name", name); }
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override
    {
        return greeting.write(out).put("Hello, " + name + "!").finish();
    }
    std::string name;
};

QUIRN_QUERY { STEPS(Greeting, QueryResult("Greeting")); };
