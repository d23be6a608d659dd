// Says that it runs, and never ends by itself. With "crash" in the request it crashes: at its start (1) or at its first
// row (2). With STOP_AT_LOAD in the environment, the process is asked to stop while it loads the library.
#include <csignal>
#include <cstdio>
#include <querylib.h>
#include <unistd.h>

static const RowFormat number("unsigned4 n");
static const int atLoad = getenv("STOP_AT_LOAD") ? raise(SIGTERM) : 0;

struct Numbers : CVundArgOf<IHVundInlineTableArg>
{
    Numbers() : CVundArgOf(number) {}
    uint64_t getRowCount() override
    {
        fputs("The query runs\n", stderr);
        crashAt(1);
        return 1;
    }
    size32_t buildRow(ARowBuilder &, uint64_t) override
    {
        crashAt(2);
        for (;;)
            pause();
    }
    void crashAt(int step)
    {
        if (requestInt(ctx, "crash") == step)
            raise(SIGSEGV);
    }
};

QUIRN_HELPER(2, Numbers)
QUIRN_RESULT(3, 0, "Numbers", number)
QUIRN_PROCESS("graph1")
