// What data.cpp writes and the other queries read. `newest` is the negative year, so that books come in the order in
// which they are shown.
#include <querylib.h>

// Describes the rows of the books, the loans and their indexes, and holds the search by words that
// several queries share. Up to four readers fetch the entries of one word each, ordered by newest
// and id, and a merge keeps the books that all used readers deliver. The index is filled with the
// same wordsOf that splits the request, so both sides agree on what a word is.
static const RowFormat book("unsigned4 id; string title; string author; string subject; unsigned2 year; string words"),
    byId("bigunsigned4 id; payload: string title; string author; unsigned2 year"),
    bySubject("string32 subject; string96 title; bigunsigned4 id; payload: string author; unsigned2 year"),
    byWord("string16 word; bigint2 newest; bigunsigned4 id; payload: unsigned2 year; string16 subject"),
    byAuthor("string40 author; payload: unsigned4 books"), loansByBook("bigunsigned4 book; bigunsigned4 reader"),
    loansByReader("bigunsigned4 reader; bigunsigned4 book"),
    loansByDay("string10 day; payload: unsigned4 reader; decimal7_2 fee"),
    broader("bigunsigned4 id; bigunsigned4 above; payload: string name");

inline std::vector<std::string> wordsOf(const std::string &text)
{
    // Begins with one empty word, so the result is never empty: an empty text gives one empty
    // word, and two spaces in a row give an empty word between them.
    std::vector<std::string> words(1);
    for (char c : text)
        if (c == ' ')
            words.emplace_back();
        else
            words.back() += c;
    return words;
}

// ---- Books that have all words of `q` ------------------------------------------------------------------------------

constexpr unsigned maxWords = 4; // that are looked for

struct WordRead : SteppedRead
{
    WordRead(unsigned number, IOutputMetaData *output)
        : SteppedRead("library::by_word", byWord, "newest, id", output), number(number)
    {
        fromRequest("q", q);
    }
    bool canMatchAny() override { return wordsOf(q).size() > number; }
    // The index into the list is valid only if canMatchAny holds: with two words, for the readers
    // 0 and 1.
    void choose(Conditions &conditions) override { conditions.equals("word", wordsOf(q)[number]); }
    const unsigned number;
    std::string q;
};

struct UsedWords : FirstInputs
{
    explicit UsedWords(IOutputMetaData *format) : FirstInputs(format) { fromRequest("q", q); }
    // A reader without a word must not count as an input, since no book could then be in all of
    // them. Of six words, the first four are used.
    unsigned countInputs() override { return unsigned(std::min<size_t>(wordsOf(q).size(), maxWords)); }
    std::string q;
};

// The readers' order and that of the merge must stay the same, and the format needs both of these
// fields.
#define FIND_ALL_WORDS(format)                                                                                         \
    QUIRN_HELPER(2, WordRead(0, format))                                                                               \
    QUIRN_HELPER(3, WordRead(1, format))                                                                               \
    QUIRN_HELPER(4, WordRead(2, format))                                                                               \
    QUIRN_HELPER(5, WordRead(3, format))                                                                               \
    QUIRN_HELPER(6, UsedWords(format))                                                                                 \
    QUIRN_HELPER(7, MatchAll(format, "newest, id"))
