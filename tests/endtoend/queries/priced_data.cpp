// Writes the number that its own code reads from a file.
#include <fstream>
#include <querylib.h>

static const RowFormat price("unsigned4 price");

struct Price : CVundArgOf<IHVundInlineTableArg>
{
    Price() : CVundArgOf(price) {}
    uint64_t getRowCount() override { return 1; }
    size32_t buildRow(ARowBuilder &out, uint64_t) override
    {
        unsigned read = 0;
        std::ifstream(inputFile("price.txt")) >> read;
        return price.write(out).put(read).finish();
    }
};

QUIRN_HELPER(2, Price)
QUIRN_HELPER(3, DiskWrite("priced::all", price))
QUIRN_PROCESS("graph1")
