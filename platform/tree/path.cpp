/*
 * Parses paths such as "a/b[@id='1']//c/@x" into steps, predicates and a final attribute, and
 * writes values as literals for them. A PathParser moves `at` forward through the text and appends
 * to the ParsedPath it was given. Names and literals of one piece are views into the path, so its
 * text has to outlive the ParsedPath. Errors are thrown with the whole path.
 */
#include "platform/tree/path.h"

#include "platform/core/error.h"
#include "platform/tree/tree.h"

#include <algorithm>
#include <array>

namespace {

constexpr int errorInvalidPath = 3012;

// Blanks are legal, and so are bytes from 0x80, which lets UTF-8 names pass. The zero byte is not,
// so loops over name characters stop at the end of the text.
constexpr std::array<bool, 256> makeNameCharacters()
{
    std::array<bool, 256> legal{};
    for (unsigned c = 0x20; c < 256; ++c)
        legal[c] = c != 0x7F && std::string_view("/[]@='\"<>&*").find(char(c)) == std::string_view::npos;
    return legal;
}
constexpr std::array<bool, 256> nameCharacters = makeNameCharacters();

// Without the cast, bytes from 0x80 would become negative indexes where char is signed.
bool isNameCharacter(char c) { return nameCharacters[uint8_t(c)]; }

} // namespace

// The name must not be empty, because its first character is read; both callers test this before.
static bool isDots(std::string_view name) { return name[0] == '.' && (name == "." || name == ".."); }

bool isPathName(std::string_view name)
{
    return !name.empty() && !isDots(name) && std::all_of(name.begin(), name.end(), isNameCharacter);
}

// Returns an empty text unless the path is a single name without steps, predicates or an
// attribute.
std::string_view wholePathName(const char *path)
{
    const char *end = path;
    while (isNameCharacter(*end))
        ++end;
    std::string_view name(path, size_t(end - path));
    return *end || name.empty() || isDots(name) ? std::string_view() : name;
}

void throwInvalidPath(const char *path) { throwErrorf(errorInvalidPath, "Invalid tree path: %.80s", path); }

class PathParser
{
public:
    PathParser(ParsedPath &out, const char *path) : out(out), path(path), at(path) {}

    void parse()
    {
        // The element itself: the result has no steps.
        if (path == std::string_view("."))
            return;
        if (*at == '@') {
            attribute();
            return;
        }
        // "./a" means the same as "a" and "/a". In ".//a", the remaining "//" makes the first step
        // search at any depth.
        if (*at == '.' && at[1] == '/')
            ++at;
        bool anyDepth = false;
        if (*at == '/')
            anyDepth = separator();
        for (;;) {
            step(anyDepth);
            if (*at == 0)
                return;
            if (*at != '/')
                fail();
            anyDepth = separator();
            // After "//", the '@' is left to step, which refuses it as the start of a name.
            if (*at == '@' && !anyDepth) {
                attribute();
                return;
            }
        }
    }

private:
    [[noreturn]] void fail() const { throwInvalidPath(path); }

    bool separator() // returns true for "//"
    {
        ++at;
        if (*at != '/')
            return false;
        ++at;
        return true;
    }

    std::string_view name()
    {
        const char *start = at;
        while (isNameCharacter(*at))
            ++at;
        return {start, size_t(at - start)};
    }

    void attribute()
    {
        const char *start = at++;
        // An attribute has to be the end of the path. The stored text includes the '@'.
        if (name().empty() || *at)
            fail();
        out.attribute = {start, size_t(at - start)};
    }

    void step(bool anyDepth)
    {
        // The steps share one list of predicates, and each notes its range there, with the end
        // excluded. For '*', the name stays empty.
        PathStep step{anyDepth, {}, unsigned(out.predicates.size()), 0};
        if (*at == '*') {
            ++at;
        } else {
            step.name = name();
            if (!isPathName(step.name))
                fail();
        }
        while (*at == '[')
            predicate();
        step.endPredicate = unsigned(out.predicates.size());
        out.steps.push_back(step);
    }

    void blanks()
    {
        while (*at == ' ' || *at == '\t' || *at == '\n' || *at == '\r')
            ++at;
    }
    void expect(char c)
    {
        blanks();
        if (*at != c)
            fail();
        ++at;
        blanks();
    }

    void predicate()
    {
        expect('[');
        PathPredicate found{};
        if (*at >= '0' && *at <= '9') {
            found.kind = PathPredicate::position;
            found.number = position();
        } else if (*at == '@') {
            found.kind = PathPredicate::attribute;
            const char *start = at++;
            // A blank directly after the '@' is refused, so the name begins with another
            // character, at which the loop below stops.
            if (*at == ' ' || name().empty())
                fail();
            // As blanks are legal in names, name() also takes those before the '='. In "[@id =
            // 'x']" it returns "id ", and this goes back to the 'd'.
            const char *end = at;
            while (end[-1] == ' ')
                --end;
            found.name = {start, size_t(end - start)};
            expect('=');
            found.value = literal();
        } else if (*at == '.') {
            ++at;
            found.kind = PathPredicate::text;
            expect('=');
            found.value = literal();
        } else {
            fail();
        }
        blanks();
        if (*at != ']')
            fail();
        ++at;
        out.predicates.push_back(found);
    }

    unsigned position()
    {
        uint64_t number = 0;
        for (; *at >= '0' && *at <= '9'; ++at) {
            number = number * 10 + unsigned(*at - '0');
            // Tested after each digit, so that the 64-bit number cannot overflow: at most
            // 4294967295 is multiplied by ten. "4294967296" fails here.
            if (number > UINT32_MAX)
                fail();
        }
        // Positions count from 1.
        if (number == 0)
            fail();
        return unsigned(number);
    }

    std::string_view quoted()
    {
        char quote = *at;
        if (quote != '\'' && quote != '"')
            fail();
        const char *start = ++at;
        while (*at && *at != quote)
            ++at;
        if (*at == 0)
            fail();
        // `at` moves behind the closing quote, which is not part of the result.
        return {start, size_t(at++ - start)};
    }

    // Joins pieces that follow each other without a blank, which is how appendPathValue writes a
    // value with both kinds of quotes. The joined text lies in the arena of the ParsedPath and not
    // in the path.
    std::string_view literal()
    {
        std::string_view value = quoted();
        while (*at == '\'' || *at == '"') {
            std::string_view more = quoted();
            char *joined = static_cast<char *>(out.arena.allocate(value.size() + more.size() + 1, 1));
            std::copy(more.begin(), more.end(), std::copy(value.begin(), value.end(), joined));
            value = {joined, value.size() + more.size()};
        }
        return value;
    }

    ParsedPath &out;
    const char *path;
    const char *at;
};

ParsedPath::ParsedPath(const char *path)
{
    steps.reserve(4);
    PathParser(*this, path).parse();
}

// ---- Public forms ------------------------------------------------------------------------------------------------

bool isPTreeName(const char *name) { return name && isPathName(name); }

void parsePTreePath(PTreePath &out, const char *path)
{
    auto set = [](StringAttr &to, std::string_view text) { to.set(text.size(), text.data()); };

    // A null or empty path means the element itself, like ".".
    ParsedPath parsed(path && *path ? path : ".");
    // Filled separately, so that `out` keeps its old value if something throws.
    PTreePath result;
    for (const PathStep &from : parsed.steps) {
        PTreePathStep &step = result.steps.emplace_back();
        step.anyDepth = from.anyDepth;
        set(step.name, from.name.empty() ? "*" : from.name);
        for (unsigned i = from.firstPredicate; i < from.endPredicate; ++i) {
            const PathPredicate &test = parsed.predicates[i];
            PTreePredicate &predicate = step.predicates.emplace_back();
            // The cast relies on both enumerations having the same values for the same kinds.
            predicate.kind = PTreePredicate::Kind(test.kind);
            predicate.number = test.number;
            if (test.kind == PathPredicate::attribute)
                set(predicate.name, test.name);
            if (test.kind != PathPredicate::position)
                set(predicate.value, test.value);
        }
    }
    if (!parsed.attribute.empty())
        set(result.attribute, parsed.attribute);
    out = std::move(result);
}

StringBuffer &appendPathValue(StringBuffer &path, const char *value)
{
    // A literal cannot contain both kinds of quotes. So this writes successive pieces with alternating quotes.
    const char *at = value ? value : "";
    // Runs at least once, so that an empty value becomes ''. For "it's", the first piece is 'it'.
    // The rest starts with a single quote, so the second piece is "'s" in double quotes. Each
    // further piece takes at least one character, so the loop ends.
    do {
        size_t length = strcspn(at, "'");
        char quote = '\'';
        if (length == 0 && *at) {
            quote = '"';
            length = strcspn(at, "\"");
        }
        path.append(quote).append(length, at).append(quote);
        at += length;
    } while (*at);
    return path;
}
