// Five programs that make data from each other's files, each named before the one whose files it reads. A line of text
// grows by the word that each has for it.
#include <querylib.h>

static const RowFormat word("unsigned4 id; string word");
static const RowFormat line("unsigned4 id; string text");
static const RowFormat both("unsigned4 id; string text; string word");
static const RowFormat placed("unsigned4 id; string text; unsigned8 place @fileposition");
static const RowFormat places("bigunsigned4 id; bigunsigned8 place @fileposition");
static const RowFormat byId("bigunsigned4 id; payload: string text");

struct Append : CVundArgOf<IHVundProjectArg>
{
    Append() : CVundArgOf(line) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const RtlDynRow from = both.read(row);
        return line.write(out)
            .put(from.getInt(0))
            .put(std::string(from.getText(1)) + std::string(from.getText(2)))
            .finish();
    }
};

/// The line that an index of places leads to.
struct FindLine : KeyedJoin
{
    FindLine(const RowFormat &left, const RowFormat &output)
        : KeyedJoin(left, "chain::places", places, "chain::lines", line, output), left(left)
    {
    }
    void choose(Conditions &conditions, const void *row) override { conditions.equals("id", left.read(row).getInt(0)); }
    const RowFormat &left;
};
