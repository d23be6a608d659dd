// Reads the CSV file, sorts its rows by author, and writes them into an index.
#include "books.h"

QUIRN_HELPER(2, CsvRead("queries/books/books.csv", ",", 1, book))
QUIRN_HELPER(3, Sort(book, "author"))
QUIRN_HELPER(4, IndexWrite("books::by_author", byAuthor, book))
QUIRN_PROCESS("graph1")
