#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"

#include <memory>

namespace re2 {
class RE2;
}

struct TextSpan
{
    unsigned start; // NotFound: this group took no part in the match
    unsigned length;
};

/// A compiled regular expression. Matching takes linear time, and any number of threads may share one object.
class TextPattern : public CInterface
{
public:
    /// Raises errorBadPattern with the reason.
    TextPattern(const char *expression, bool ignoreCase);
    ~TextPattern() override;

    /// Anywhere in the text.
    bool found(size_t length, const char *text) const;
    /// groups[0] is the whole match; positions count from the start of the text.
    bool find(size_t length, const char *text, unsigned from, TextSpan *groups, unsigned maxGroups) const;
    /// False only when it is found in no text that begins with this character.
    bool mayFindBehind(char first) const { return byte(first) >= lowestFirst && byte(first) <= highestFirst; }
    /// -1 when there is none.
    int groupNumber(const char *name) const;
    const char *source() const { return expression.get(); }

private:
    void findFirstBytes();

    byte lowestFirst = 0, highestFirst = UINT8_MAX; // of the texts that it may be found in
    StringAttr expression;
    std::unique_ptr<re2::RE2> engine;
};
