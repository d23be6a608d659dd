// What the readers of `book` borrowed, too: the ten books with most of these readers.
#include "catalogue.h"

static const RowFormat counted("bigunsigned4 book; unsigned4 readers"),
    found("bigunsigned4 book; unsigned4 readers; string title; string author");

struct Readers : IndexRead
{
    Readers() : IndexRead("library::loans_by_book", loansByBook, loansByReader) { fromRequest("book", book); }
    void choose(Conditions &conditions) override { conditions.equals("book", book); }
    int64_t book = 0;
};
struct Same : CVundArgOf<IHVundDedupArg>
{
    Same() : CVundArgOf(loansByReader) {}
    bool matches(const void *left, const void *right) override { return memcmp(left, right, 8) == 0; }
};
struct TheirLoans : KeyedJoin // as the index has them, so that nothing is converted
{
    TheirLoans() : KeyedJoin(loansByReader, "library::loans_by_reader", loansByReader, loansByReader) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("reader", loansByReader.read(row).getUInt(0));
    }
    bool indexMatches(const void *left, const void *key, IVundIndexCallback *) override
    {
        return memcmp(static_cast<const byte *>(left) + 4, static_cast<const byte *>(key) + 4, 4) != 0; // the books
    }
    size32_t transform(ARowBuilder &out, const void *, const void *right, uint64_t, unsigned) override
    {
        return rtlConvertRow(out, loansByReader, loansByReader, right);
    }
};
struct Titles : KeyedJoin
{
    Titles() : KeyedJoin(counted, "library::by_id", byId, found) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("id", counted.read(row).getUInt(0));
    }
};

QUIRN_HELPER(2, Readers)
QUIRN_HELPER(3, Same)
QUIRN_HELPER(4, TheirLoans)
QUIRN_HELPER(5, Same)
QUIRN_HELPER(6, TotalsBy(loansByReader, "book", counted))
QUIRN_HELPER(7, TopRows(counted, "-readers, book", 10))
QUIRN_HELPER(8, Titles)
QUIRN_RESULT(9, 0, "Books", found)
QUIRN_PROCESS("graph1")
