// How many of the books that have all words of `q` are there in each subject and year: the ten largest of both.
#include "catalogue.h"

static const RowFormat subjects("string16 subject; unsigned4 books"), years("unsigned2 year; unsigned4 books");

FIND_ALL_WORDS(byWord)
QUIRN_HELPER(8, Split(byWord, 2))
QUIRN_HELPER(9, TotalsBy(byWord, "subject", subjects, "books = rows"))
QUIRN_HELPER(10, TopRows(subjects, "-books, subject", 10))
QUIRN_RESULT(11, 0, "Subjects", subjects)
QUIRN_HELPER(12, TotalsBy(byWord, "year", years, "books = rows"))
QUIRN_HELPER(13, TopRows(years, "-books, year", 10))
QUIRN_RESULT(14, 1, "Years", years)
QUIRN_PROCESS("graph1")
