#include <querylib.h>

static const RowFormat note("string author; string day; dataset{string word} tags");
static const RowFormat tag("string word");
static const RowFormat line("string author; string text");

struct SameAuthor : CVundArgOf<IHVundGroupArg>
{
    SameAuthor() : CVundArgOf(note) {}
    bool sameGroup(const void *left, const void *right) override
    {
        return note.read(left).getText(0) == note.read(right).getText(0);
    }
};

struct Line : CVundArgOf<IHVundProjectArg>
{
    Line() : CVundArgOf(line) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const RtlDynRow given = note.read(row);
        std::string text(given.getText(1));
        unsigned count;
        const byte **tags = given.queryRows(2, count);
        for (unsigned i = 0; i < count; ++i)
            text += " " + std::string(tag.read(tags[i]).getText(0));
        return line.write(out).put(given.getText(0)).put(text).finish();
    }
};

QUIRN_HELPER(2, RequestRows(note, "notes"))
QUIRN_HELPER(3, Sort(note, "author, -day"))
QUIRN_HELPER(4, SameAuthor)
QUIRN_HELPER(5, FirstRows(note, 2))
QUIRN_HELPER(6, CVundArgOf<IHVundArg>(note))
QUIRN_HELPER(7, Line)
QUIRN_RESULT(8, 0, "Newest", line)
QUIRN_PROCESS("graph1")
