// The first 50 books of a `subject`, in the order of their titles, that nobody has borrowed.
#include "catalogue.h"

static const RowFormat found("unsigned4 id; string title");

struct Subject : IndexRead
{
    Subject() : IndexRead("library::by_subject", bySubject, found) { fromRequest("subject", subject); }
    void choose(Conditions &conditions) override { conditions.equals("subject", subject); }
    std::string subject;
};
struct Unread : KeyedJoin
{
    Unread() : KeyedJoin(found, "library::loans_by_book", loansByBook, found) {}
    unsigned getJoinFlags() override { return JFnewfilters | JFleftonly; }
    unsigned getKeepLimit() override { return 1; } // one loan is enough
    void choose(Conditions &conditions, const void *row) override
    {
        conditions.equals("book", found.read(row).getUInt(0));
    }
};

QUIRN_HELPER(2, Subject)
QUIRN_HELPER(3, Unread)
QUIRN_HELPER(4, FirstRows(found, 50))
QUIRN_RESULT(5, 0, "Books", found)
QUIRN_PROCESS("graph1")
