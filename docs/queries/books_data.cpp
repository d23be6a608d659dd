// Reads the CSV file, sorts its rows by author, and writes them into an index.
#include "books.h"

QUIRN_QUERY
{
    STEPS(CsvRead("queries/books/books.csv", ",", 1, book), Sort("author"), IndexWrite("books::by_author", byAuthor));
};
