// What the readers of `book` borrowed, too: the ten books with most of these readers. If the indexes have several
// parts, a reader counts twice where a part begins between two equal loans.
#include "catalogue.h"

static const RowFormat counted("bigunsigned4 book; unsigned4 readers"),
    found("bigunsigned4 book; unsigned4 readers; string title; string author");

/// The eight bytes of a row of either index
static uint64_t bytesOf(const void *row)
{
    uint64_t bytes;
    memcpy(&bytes, row, sizeof(bytes));
    return bytes;
}

struct Readers : IndexRead
{
    Readers() : IndexRead("library::loans_by_book", loansByBook, loansByBook) { fromRequest("book", book); }
    void choose(Conditions &conditions) override { conditions.equals("book", book); }
    bool canMatch(const void *row) override { return bytesOf(row) != std::exchange(last, bytesOf(row)); }
    int64_t book = 0;
    uint64_t last = 0; // who borrowed the book again counts once
};

/// Counted in the read. It chooses those readers whom the child query finds.
struct TheirLoans : IndexTotals
{
    TheirLoans() : IndexTotals("library::loans_by_reader", loansByReader, "book", counted, "readers = rows")
    {
        fromRequest("book", book);
    }
    void onCreate(ICodeContext *context, IHVundArg *parent, MemoryBuffer *extra) override
    {
        IndexTotals::onCreate(context, parent, extra);
        readers.take(ctx->resolveChildQuery(20, this));
    }
    void choose(Conditions &conditions) override
    {
        Owned<IOxtGraphResults> results(readers->evaluate(0, nullptr));
        unsigned count;
        const byte **rows;
        results->getLinkedResult(count, rows, 0);
        std::string numbers;
        for (unsigned i = 0; i < count; ++i)
            numbers.append(i ? "," : "").append(std::to_string(loansByBook.read(rows[i]).getUInt(1)));
        rtlReleaseRowset(count, rows);
        conditions.where("reader", numbers);
    }
    void processRow(const void *row, IHVundGroupAggregateCallback *groups) override
    {
        const uint64_t loan = bytesOf(row);
        if (std::exchange(last, loan) != loan && uint32_t(loan >> 32) != __builtin_bswap32(uint32_t(book)))
            groups->processRow(row);
    }
    Owned<IVundChildGraph> readers;
    int64_t book = 0;
    uint64_t last = 0;
};

struct Titles : KeyedJoin
{
    Titles() : KeyedJoin(counted, "library::by_id", byId, found) {}
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("id", counted.read(row).getUInt(0));
    }
};

QUIRN_HELPER(21, Readers)
QUIRN_HELPER(22, GraphOutput(loansByBook, 0))
QUIRN_HELPER(2, TheirLoans)
QUIRN_HELPER(3, TopRows(counted, "-readers, book", 10))
QUIRN_HELPER(4, Titles)
QUIRN_RESULT(5, 0, "Books", found)
QUIRN_PROCESS("graph1")
