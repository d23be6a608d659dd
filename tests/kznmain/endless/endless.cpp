// Says that it runs, and never ends by itself; with "crash" in the request it crashes. With STOP_AT_LOAD in the
// environment, the process is asked to stop while it loads the library.
#include <csignal>
#include <cstdio>
#include <querylib.h>
#include <unistd.h>

static const RowFormat number("unsigned4 n");
static const int atLoad = getenv("STOP_AT_LOAD") ? raise(SIGTERM) : 0;

struct Numbers : CVundArgOf<IHVundInlineTableArg>
{
    Numbers() : CVundArgOf(number) {}
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &, uint64_t) override
    {
        fputs("The query runs\n", stderr);
        if (requestInt(ctx, "crash"))
            raise(SIGSEGV);
        for (;;)
            pause();
    }
};

QUIRN_HELPER(2, Numbers)
QUIRN_RESULT(3, 0, "Numbers", number)
QUIRN_PROCESS("graph1")
