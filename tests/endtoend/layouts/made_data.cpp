// Writes the files that the random queries read.
#include "made.h"

struct Tags : CVundArgOf<IHVundNormalizeArg> // each row has two or three
{
    Tags() : CVundArgOf(byTag) {}
    unsigned getRowCount(const void *given) override { return 2 + row.read(given).getUInt(0) % 2; }
    size32_t transform(ARowBuilder &out, const void *given, unsigned counter) override
    {
        const uint64_t id = row.read(given).getUInt(0);
        return byTag.write(out).put(tagOf(unsigned(mix(id) + counter))).put(id).finish();
    }
};

static const RowFormat
    placed("unsigned4 id; unsigned4 number; string word; int8 amount; unsigned8 place @fileposition");

QUIRN_HELPER(2, Made(numRows, 0))
QUIRN_HELPER(3, DiskWrite("made::rows", row))

QUIRN_HELPER(5, DiskRead("made::rows", row, placed))
QUIRN_HELPER(6, Split(placed, 3))
QUIRN_HELPER(7, Sort(placed, "id"))
QUIRN_HELPER(8, IndexWrite("made::by_id", byId, placed))
QUIRN_HELPER(9, Sort(placed, "number, id"))
QUIRN_HELPER(10, IndexWrite("made::by_number", byNumber, placed))
QUIRN_HELPER(11, Sort(placed, "word, id"))
QUIRN_HELPER(12, IndexWrite("made::by_word", byWord, placed))
QUIRN_HELPER(13, Made(numRows, 0))
QUIRN_HELPER(14, Tags)
QUIRN_HELPER(15, Sort(byTag, "tag, id"))
QUIRN_HELPER(16, IndexWrite("made::by_tag", byTag, byTag))
QUIRN_PROCESS("file", "indexes")
