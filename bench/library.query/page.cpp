// 20 books of a `subject` in the order of their titles, after the first `skip`.
#include "catalogue.h"

// Reads the entries of one subject and passes on one page of them. No sort is needed, because
// title and id follow the subject in the key of the index.
static const RowFormat found("unsigned4 id; string title; string author; unsigned2 year");

struct Subject : IndexRead
{
    Subject() : IndexRead("library::by_subject", bySubject, found) { fromRequest("subject", subject); }
    void choose(Conditions &conditions) override { conditions.equals("subject", subject); }
    std::string subject;
};
struct TwentyBooks : CTakesValues<IHVundFirstNArg>
{
    TwentyBooks() : CTakesValues(found) { fromRequest("skip", skip); }
    uint64_t getLimit() override { return 20; }
    // A skip of 40 gives the books 41 to 60.
    uint64_t getSkip() override { return uint64_t(skip); }
    int64_t skip = 0;
};

QUIRN_HELPER(2, Subject)
QUIRN_HELPER(3, TwentyBooks)
QUIRN_RESULT(4, 0, "Books", found)
QUIRN_PROCESS("graph1")
