// The index of countries by the forms of their names, which similar_data.cpp writes and similar.cpp reads.
#include <querylib.h>

static const RowFormat country("string alpha_2; string name");
static const RowFormat byForm("string60 form; payload: string alpha_2; string name");

/// Returns the letters of a name, and what is left of them without one letter. Two names that differ by one mistake
/// have at least one of these forms in common.
inline std::vector<std::string> formsOf(std::string_view name)
{
    std::string letters;
    for (const char c : name)
        if (isalpha(byte(c)) || byte(c) >= 0x80)
            letters += char(tolower(byte(c)));
    std::vector<std::string> forms{letters};
    for (size_t i = 0, next; i < letters.size(); i = next) {
        for (next = i + 1; next < letters.size() && (byte(letters[next]) & 0xC0) == 0x80;)
            ++next; // a letter such as é has several bytes
        forms.push_back(letters.substr(0, i) + letters.substr(next));
    }
    return forms;
}
