// Reads the CSV files of the folder that it runs in, and writes the indexes.
#include "catalogue.h"
#include "timetable.h"
#include <filesystem>

// Turns each CSV file into one or more indexes: the rows are read, split where several indexes
// need them, sorted by the key fields of the index and written. Books also pass through Words,
// which makes one row for each word, and through totals by author. The paths are fixed when the
// program is loaded, from the working directory of that moment. They are static, so the pointers
// that the CSV readers get from c_str() stay valid.
static const std::filesystem::path folder = std::filesystem::current_path();
static const std::string books = folder / "books.csv", loans = folder / "loans.csv", headings = folder / "broader.csv",
                         stops = folder / "stops.csv", trips = folder / "trips.csv", calls = folder / "calls.csv";
static const RowFormat wordRow("string word; int2 newest; unsigned4 id; unsigned2 year; string subject"),
    authorRow("string author; unsigned4 books"), loan("unsigned4 reader; unsigned4 book; string10 day; decimal7_2 fee"),
    heading("unsigned4 id; unsigned4 above; string name");

struct Words : CVundArgOf<IHVundNormalizeArg>
{
    Words() : CVundArgOf(wordRow) {}
    unsigned getRowCount(const void *row) override
    {
        // The words are kept for the calls of transform that follow for the same book, so the
        // count has to be asked for first. Even a book without words gives one row, with an empty
        // word.
        words = wordsOf(std::string(book.read(row).getText(5)));
        return unsigned(words.size());
    }
    size32_t transform(ARowBuilder &out, const void *row, unsigned counter) override
    {
        RtlDynRow from = book.read(row);
        return wordRow.write(out)
            .put(words[counter - 1])
            .put(-from.getInt(4))
            .put(from.getUInt(0))
            .put(from.getUInt(4))
            .put(from.getText(3))
            .finish();
    }
    std::vector<std::string> words;
};

// The four branches of the books are the indexes by id, subject and word, and the totals by
// author. Each sort names the key fields in the order of the index after it. The indexes whose key
// is an id alone, and that of relations, have no sort before them: their rows come in the order of
// the CSV file, which therefore has to ascend by id.
QUIRN_HELPER(2, CsvRead(books.c_str(), ",", 1, book))
QUIRN_HELPER(3, Split(book, 4))
QUIRN_HELPER(4, IndexWrite("library::by_id", byId, book))
QUIRN_HELPER(5, Sort(book, "subject, title, id"))
QUIRN_HELPER(6, IndexWrite("library::by_subject", bySubject, book))
QUIRN_HELPER(7, Words)
QUIRN_HELPER(8, Sort(wordRow, "word, newest, id"))
QUIRN_HELPER(9, IndexWrite("library::by_word", byWord, wordRow))
QUIRN_HELPER(10, TotalsBy(book, "author", authorRow, "books = rows"))
QUIRN_HELPER(11, Sort(authorRow, "author"))
QUIRN_HELPER(12, IndexWrite("library::by_author", byAuthor, authorRow))

QUIRN_HELPER(20, CsvRead(loans.c_str(), ",", 1, loan))
QUIRN_HELPER(21, Split(loan, 3))
QUIRN_HELPER(22, Sort(loan, "book, reader"))
QUIRN_HELPER(23, IndexWrite("library::loans_by_book", loansByBook, loan))
QUIRN_HELPER(24, Sort(loan, "reader, book"))
QUIRN_HELPER(25, IndexWrite("library::loans_by_reader", loansByReader, loan))
QUIRN_HELPER(26, Sort(loan, "day"))
QUIRN_HELPER(27, IndexWrite("library::loans_by_day", loansByDay, loan))

QUIRN_HELPER(28, CsvRead(headings.c_str(), ",", 1, heading))
QUIRN_HELPER(29, IndexWrite("library::broader", broader, heading))

QUIRN_HELPER(30, CsvRead(stops.c_str(), ",", 1, stop))
QUIRN_HELPER(31, Split(stop, 2))
QUIRN_HELPER(32, IndexWrite("library::stops", stopById, stop))
QUIRN_HELPER(33, Sort(stop, "y, x, id"))
QUIRN_HELPER(34, IndexWrite("library::places", stopByPlace, stop))
QUIRN_HELPER(35, CsvRead(trips.c_str(), ",", 1, trip))
QUIRN_HELPER(36, IndexWrite("library::trips", tripById, trip))
QUIRN_HELPER(40, CsvRead(calls.c_str(), ",", 1, call))
QUIRN_HELPER(41, Split(call, 2))
QUIRN_HELPER(42, Sort(call, "stop, minute, trip"))
QUIRN_HELPER(43, IndexWrite("library::calls_by_minute", callByMinute, call))
QUIRN_HELPER(44, Sort(call, "stop, trip"))
QUIRN_HELPER(45, IndexWrite("library::calls_by_trip", callByTrip, call))
QUIRN_PROCESS("graph1")
