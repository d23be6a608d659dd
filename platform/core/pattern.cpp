#include "platform/core/pattern.h"

#include <re2/re2.h>

#include <algorithm>
#include <cstring>
#include <string_view>
#include <vector>

static re2::StringPiece pieceOf(size_t length, const char *text)
{
    return re2::StringPiece(length ? text : "", length);
}

TextPattern::TextPattern(const char *expression, bool ignoreCase, bool passLineEnds)
    : expression(expression ? expression : "")
{
    re2::RE2::Options options(re2::RE2::Quiet);
    options.set_case_sensitive(!ignoreCase);
    options.set_dot_nl(passLineEnds);
    engine = std::make_unique<re2::RE2>(pieceOf(this->expression.length(), this->expression.get()), options);
    if (!engine->ok())
        throwErrorf(errorBadPattern, "Invalid pattern \"%s\": %s", source(), engine->error().c_str());
    findFirstBytes();
    findPlainPart();
}

TextPattern::~TextPattern() = default;

bool TextPattern::found(size_t length, const char *text) const
{
    // This check is quick, and the access rules for commands are evaluated for every query.
    if ((length && !mayFindBehind(*text)) || (plainPart[0] && !mayBeIn(length, text)))
        return false;
    return engine->Match(pieceOf(length, text), 0, length, re2::RE2::UNANCHORED, nullptr, 0);
}

bool TextPattern::find(size_t length, const char *text, unsigned from, TextSpan *groups, unsigned maxGroups) const
{
    if (from > length)
        return false;
    re2::StringPiece whole = pieceOf(length, text);
    std::vector<re2::StringPiece> parts(maxGroups);
    if (!engine->Match(whole, from, length, re2::RE2::UNANCHORED, parts.data(), int(maxGroups)))
        return false;
    for (unsigned i = 0; i < maxGroups; ++i) {
        if (parts[i].data())
            groups[i] = {unsigned(parts[i].data() - whole.data()), unsigned(parts[i].length())};
        else
            groups[i] = {NotFound, 0};
    }
    return true;
}

/// Returns whether every match must begin at the start of the text. Returns false if this is not easy to see.
static bool isAnchored(const char *expression)
{
    if (*expression != '^' || strchr("*?+{", expression[1]) || strstr(expression, "(?"))
        return false;
    int depth = 0;
    for (const char *c = expression; *c; c++) {
        if (*c == '\\' || *c == '[' || (*c == '|' && depth == 0))
            return false;
        depth += (*c == '(') - (*c == ')');
    }
    return true;
}

void TextPattern::findFirstBytes()
{
    std::string lowest, highest; // of all matches, cut to one byte
    if (!isAnchored(source()) || !engine->PossibleMatchRange(&lowest, &highest, 1) || lowest.empty())
        return;
    lowestFirst = byte(lowest[0]);
    highestFirst = byte(highest[0]);
}

/// In lower case, and with other characters that then are the same. That only costs time.
static byte foldCase(char c) { return byte(c) | 0x20; }

void TextPattern::findPlainPart()
{
    const std::string_view all(source());
    // S and K are also the lower or upper case of characters that are not in ASCII.
    const auto isUnique = [](char c, int) { return c > 0 && !strchr("sSkK", c); };
    const auto found = std::search_n(all.begin(), all.end(), sizeof(plainPart), 0, isUnique);
    if (found != all.end() && all.find_first_of("\\^$.|?*+()[]{}") == all.npos)
        std::transform(found, found + sizeof(plainPart), plainPart, foldCase);
}

bool TextPattern::mayBeIn(size_t length, const char *text) const
{
    constexpr size_t size = sizeof(plainPart), atOnce = 64; // which the compiler turns into a few instructions
    const byte first = plainPart[0], second = plainPart[1], third = plainPart[2], fourth = plainPart[3];
    const auto isAt = [=](const char *c) {
        return byte((foldCase(c[0]) == first) & (foldCase(c[1]) == second) & (foldCase(c[2]) == third) &
                    (foldCase(c[3]) == fourth));
    };
    byte any = 0;
    size_t i = 0;
    for (; !any && i + atOnce + size <= length; i += atOnce)
        for (size_t j = 0; j < atOnce; ++j)
            any |= isAt(text + i + j);
    for (; !any && i + size <= length; ++i)
        any = isAt(text + i);
    return any;
}

/// Returns whether the expression has no loop, and no condition on the text around a match. Returns false if this is
/// not easy to see.
static bool isLoose(const char *expression)
{
    for (const char *c = expression; *c; c++) {
        if (*c == '[' && c[1] == '^')
            c++; // in a class, it is no condition
        else if (*c == '\\' ? !ispunct(byte(*++c)) : strchr("*+{^$", *c) != nullptr)
            return false;
    }
    return true;
}

size_t TextPattern::longestMatch() const
{
    // Without a loop, each byte of a match takes an instruction of its own.
    return isLoose(source()) ? size_t(engine->ProgramSize()) : SIZE_MAX;
}

int TextPattern::groupNumber(const char *name) const
{
    const auto &groups = engine->NamedCapturingGroups();
    auto found = groups.find(name ? name : "");
    return found == groups.end() ? -1 : found->second;
}
