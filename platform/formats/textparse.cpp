/*
 * Searches text with a regular expression and collects a row for each match that the action
 * accepts. The expression is prepared once in a pattern that all parsers of an algorithm link,
 * while each parser keeps its own match groups, rows and position. During a search the parser
 * passes itself to the action, which asks it for the groups of the current match. Afterwards the
 * same object serves as the iterator over the rows, until the next search or reset drops them.
 */
#include "platform/formats/textparse.h"
#include "platform/core/pattern.h"
#include "platform/core/runscope.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/rowbuilder.h"

#include <string>
#include <vector>

namespace {

/// Returns the names of the groups of an expression, in order.
std::vector<std::string> groupNames(const char *expression)
{
    std::vector<std::string> names;
    bool inClass = false;
    for (const char *at = expression; *at; ++at) {
        // Skips the escaped character, so that "\[" opens no class and "\(" starts no group. The
        // test of at[1] keeps a final backslash from moving past the terminator.
        if (*at == '\\' && at[1]) {
            ++at;
        } else if (inClass) {
            inClass = *at != ']';
        } else if (*at == '[') {
            inClass = true;
            // In "[^]a]" these two steps move to the first bracket, so the class ends at the
            // second one.
            at += at[1] == '^';
            at += at[1] == ']'; // a bracket at the start belongs to the class and does not end it
        } else if (strncmp(at, "(?P<", 4) == 0) {
            const char *name = at + 4, *end = strchr(name, '>');
            if (end)
                names.emplace_back(name, end);
        }
    }
    return names;
}

struct Pattern : public CInterface
{
    Pattern(const char *expression, bool ignoreCase) : expression(expression, ignoreCase), names(groupNames(expression))
    {
        // Unnamed groups have numbers too, so the highest number counts and not the number of
        // names. In "(a)(?P<x>b)", x is group 2 and numGroups becomes 3. A result of -1 adds
        // nothing.
        for (const std::string &name : names)
            numGroups = std::max(numGroups, unsigned(this->expression.groupNumber(name.c_str()) + 1));
    }
    TextPattern expression;
    const std::vector<std::string> names;
    unsigned numGroups = 1; // how many groups can be requested, including the whole match
};

class Parser : public CInterfaceOf<INlpParser>, public INlpResultIterator, IMatchedResults, IMatchWalker
{
public:
    // Links the pattern but takes over the caller's reference to the allocator.
    Parser(Pattern *pattern, IEngineRowAllocator *taken)
        : pattern(pattern), allocator(taken), groups(pattern->numGroups)
    {
    }

    void reset() override
    {
        rows.clear();
        at = 0;
    }
    bool performMatch(IMatchedAction &action, const void *row, unsigned length, const void *searched) override
    {
        reset();
        text = static_cast<const char *>(searched);
        bool found = false;
        // Position `length` is still searched, because an empty match can occur at the end of the
        // text.
        for (unsigned from = 0;
             from <= length && pattern->expression.find(length, text, from, groups.data(), unsigned(groups.size()));) {
            // Set before the action runs, so the result is true even if the action returns 0 for
            // every match and there are no rows.
            found = true;
            checkStep();
            RtlDynamicRowBuilder builder(allocator.get());
            if (unsigned size = action.onMatch(builder, row, this, this))
                rows.append(builder.finish(size));
            from = groups[0].start + groups[0].length;
            // Without this step, the search would find the same empty match forever. Bytes of the
            // form 10xxxxxx continue a UTF-8 character: from the start of "é" (C3 A9) it moves by
            // two bytes. The length is tested first, so that no byte past the end is read.
            if (!groups[0].length) // moves on by one character
                do
                    ++from;
                while (from < length && (byte(text[from]) & 0xC0) == 0x80);
        }
        return found;
    }
    INlpResultIterator *queryResultIter() override { return this; }

    bool first() override
    {
        at = 0;
        return isValid();
    }
    bool next() override
    {
        ++at;
        return isValid();
    }
    bool isValid() override { return at < rows.length(); }
    const void *getRow() override { return isValid() ? rows.detachItem(at) : nullptr; }

private:
    bool getMatch(const char *name, size32_t &length, const char *&found) override
    {
        // A null or empty name requests group 0, the whole match.
        int number = name && *name ? pattern->expression.groupNumber(name) : 0;
        // A known group may have no part in the match: "(?P<a>x)|(?P<b>y)" on "y" leaves a without
        // a start. The outputs then stay unchanged.
        if (number < 0 || groups[unsigned(number)].start == NotFound)
            return false;
        length = groups[unsigned(number)].length;
        found = text + groups[unsigned(number)].start;
        return true;
    }
    // Counts only the named groups, unlike the field of the same name in the pattern.
    unsigned numGroups() override { return unsigned(pattern->names.size()); }
    const char *queryName(unsigned i) override { return pattern->names.at(i).c_str(); }

    Linked<Pattern> pattern;
    Owned<IEngineRowAllocator> allocator;
    std::vector<TextSpan> groups; // the groups of the current match
    const char *text = nullptr;   // borrowed from the caller during the search
    quirnmem::RowArray rows;
    size_t at = 0;
};

class ParseAlgorithm : public CInterfaceOf<INlpParseAlgorithm>
{
public:
    explicit ParseAlgorithm(IHVundParseArg &arg) : pattern(new Pattern(arg.queryPattern(), arg.ignoreCase())) {}
    INlpParser *createParser(ICodeContext *context, unsigned activityId, IHVundHelper *, IHVundParseArg *arg) override
    {
        return new Parser(pattern.get(), context->getRowAllocator(arg->queryOutputMeta(), activityId));
    }

private:
    Owned<Pattern> pattern;
};

} // namespace

INlpParseAlgorithm *createVundParser(IResourceContext *, IHVundParseArg *arg) { return new ParseAlgorithm(*arg); }
