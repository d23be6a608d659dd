#include "platform/loader/owncode.h"
#include "platform/core/misspelt.h"
#include "platform/core/pattern.h"

#include <algorithm>
#include <cctype>
#include <sstream>

static std::string partOf(const std::string &text, const TextSpan &span)
{
    return text.substr(span.start, span.length);
}

OwnCode::OwnCode(const std::string &preprocessed, const std::string &engine)
{
    // The compiler says where the next lines are from. A 3 at the end means a header of the system.
    static const TextPattern place(R"re(^# (\d+) "(.*)"([ 1-4]*)$)re", false);
    static const TextPattern longString(R"re(.*R"([^ ()\\]*)\()re", false);
    std::istringstream all(preprocessed);
    Line at;
    bool isOwn = true;
    std::string endOfString; // if the line begins within a string of several lines
    TextSpan found[4];
    for (std::string line; std::getline(all, line); ++at.number) {
        if (endOfString.empty() && place.find(line.size(), line.data(), 0, found, 4)) {
            at = {partOf(line, found[2]), unsigned(std::stoul(partOf(line, found[1]))) - 1};
            isOwn = !at.file.starts_with('<') && partOf(line, found[3]).find('3') == std::string::npos &&
                    !at.file.starts_with(engine + "/platform/") && !at.file.starts_with(engine + "/kzn/");
            continue;
        }
        if (!isOwn || (endOfString.empty() && line.find_first_not_of(' ') == std::string::npos)) // without its comment
            continue;
        text += line + "\n";
        lines.push_back(endOfString.empty() ? at : Line()); // what looks like code in a string is none
        size_t inString = 0;
        if (endOfString.empty() && longString.find(line.size(), line.data(), 0, found, 2)) {
            endOfString = ")" + partOf(line, found[1]) + "\"";
            inString = found[0].length;
        }
        if (!endOfString.empty() && line.find(endOfString, inString) != std::string::npos)
            endOfString.clear();
    }
}

unsigned OwnCode::countNames(const std::string &name, size_t begin, size_t end) const
{
    const auto isPart = [this](size_t at) { return at < text.size() && (isalnum(byte(text[at])) || text[at] == '_'); };
    unsigned count = 0;
    for (size_t at = text.find(name, begin); at < end; at = text.find(name, at + 1))
        count += !isPart(at - 1) && !isPart(at + name.size());
    return count;
}

/// Returns the place behind the last brace. If the class is at once the type of a variable, this is where it begins.
size_t OwnCode::findEndOfClass(size_t begin) const
{
    int depth = 0;
    for (size_t at = text.find('{', begin); at < text.size(); ++at) {
        depth += text[at] == '{' ? 1 : text[at] == '}' ? -1 : 0;
        if (!depth)
            return at + 1;
    }
    return text.size();
}

/// Returns the function of helpers that has almost this name, or nothing.
static std::string findMeantFunction(const std::string &name, const std::string &symbols)
{
    static const TextPattern ofHelper(R"re(ArgE?(\d+))re", false); // the length of the name that follows
    MeantName similar(name);
    TextSpan length[2];
    for (unsigned at = 0; ofHelper.find(symbols.size(), symbols.data(), at, length, 2);) {
        at = length[0].start + length[0].length;
        const std::string_view known = std::string_view(symbols).substr(at, std::stoul(partOf(symbols, length[1])));
        similar.compare(known);
        if (similar.exists()) // perhaps with other capitals
            return known == name ? "" : std::string(known);
    }
    return std::string(similar.queryMeant());
}

std::string OwnCode::findUnused(const std::string &file, const std::string &symbols) const
{
    static const TextPattern definition(
        R"re((?m:^)[ \t]*(?:template\b.*)?(?:struct|class)\s+(\w+)(?:\s+final)?\s*:[^:]|)re"
        R"re(\b(\w+)\s*\([^;{}]*\)\s*(?:const\s*)?\{)re",
        false);
    std::string warnings;
    TextSpan found[3]; // the whole, and the name of a class or of a function
    for (unsigned at = 0; definition.find(text.size(), text.data(), at, found, 3);) {
        at = found[0].start + found[0].length;
        const bool isClass = found[1].length;
        const TextSpan &place = found[isClass ? 1 : 2];
        const std::string name = partOf(text, place);
        const size_t end = isClass ? findEndOfClass(at) : at; // a class names itself
        if (symbols.find(std::to_string(name.size()) + name) != symbols.npos ||
            countNames(name, 0, place.start) + countNames(name, end, text.size()))
            continue;
        if (isClass)
            warnings += warn(file, place.start, "no step uses " + name + ". Write it into STEPS, or remove it");
        else if (const std::string meant = findMeantFunction(name, symbols); !meant.empty())
            warnings += warn(file, place.start, "nothing calls " + name + "; did you mean " + meant + "?");
    }
    return warnings;
}

std::string OwnCode::warn(const std::string &file, size_t at, const std::string &message) const
{
    const Line &line = lines.at(size_t(std::count(text.begin(), text.begin() + ptrdiff_t(at), '\n')));
    return line.file == file ? file + ":" + std::to_string(line.number) + ": warning: " + message + "\n" : "";
}
