// What places_data.cpp writes and the other queries here read: the countries of the world and their regions.
#include <querylib.h>

static const RowFormat country("string alpha_2; string name");
static const RowFormat countryByCode("string2 alpha_2; payload: string name");

static const RowFormat region("string code; string country; string name; string type");
static const RowFormat regionByCode("string6 code; payload: string2 country; string name; string type");

static const RowFormat word("string32 word; string6 code; payload: unsigned4 score"); // a word of a region's name

// The words of a text, each once and without regard to case.
inline std::vector<std::string> wordsOf(std::string_view text)
{
    std::vector<std::string> words(1);
    for (unsigned char c : text)
        if (isalnum(c) || c >= 0x80) // all letters beyond ASCII are bytes of UTF-8 from 0x80 on
            words.back() += char(tolower(c));
        else if (!words.back().empty())
            words.emplace_back();
    std::sort(words.begin(), words.end());
    words.erase(std::unique(words.begin(), words.end()), words.end());
    words.erase(words.begin(), words.begin() + words.front().empty());
    return words;
}
