// Its runs share a value. Whether there is one is in the file $QUIRN_TEST_THOUGHT: "yes", "no", or nothing yet.
#include <querylib.h>

#include <fstream>
#include <string>
#include <thread>

struct Thinker : CInterfaceOf<IOxtProcess>
{
    void perform(IGlobalCodeContext *ctx, unsigned item) override
    {
        std::string thought;
        while (!(std::ifstream(getenv("QUIRN_TEST_THOUGHT")) >> thought)) {
            ctx->queryCodeContext()->getResultInt("thought", unsigned(ResultSequenceOnce)); // may end the run
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        if (thought == "no")
            throwError(1, "no idea");
    }
};

QUIRN_EXPORT IOxtProcess *createProcess() { return new Thinker; }
