// Greets whoever asks: `name` comes with the request.
#include <querylib.h>

static const RowFormat greeting("string text");

struct Greeting : CVundArgOf<IHVundInlineTableArg>
{
    Greeting() : CVundArgOf(greeting) {}
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override
    {
        return greeting.write(out).put("Hello, " + requestText(ctx, "name") + "!").finish();
    }
};

QUIRN_HELPER(2, Greeting)
QUIRN_RESULT(3, 0, "Greeting", greeting)
QUIRN_PROCESS("graph1")
