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
    unsigned start; // NotFound: the group is not part of the match
    unsigned length;
};

/// A compiled regular expression. Matching takes linear time, and any number of threads may share one object.
class TextPattern : public CInterface
{
public:
    /// Throws errorBadPattern with the reason if the expression is not valid. Line ends do not match ".", unless
    /// `passLineEnds`.
    TextPattern(const char *expression, bool ignoreCase, bool passLineEnds = false);
    ~TextPattern() override;

    /// Returns whether the expression matches anywhere in the text.
    bool found(size_t length, const char *text) const;
    /// Finds the first match from position `from` on. groups[0] is the whole match. Positions count from the start of
    /// the text.
    bool find(size_t length, const char *text, unsigned from, TextSpan *groups, unsigned maxGroups) const;
    /// Returns false only if the expression matches no text that begins with this character.
    bool mayFindBehind(char first) const { return byte(first) >= lowestFirst && byte(first) <= highestFirst; }
    /// Returns the most bytes that a match can have, or more, if each match is found without the text around it, too.
    /// Returns SIZE_MAX if this is not easy to see.
    size_t longestMatch() const;
    /// Returns -1 if there is no such group.
    int groupNumber(const char *name) const;
    const char *source() const { return expression.get(); }

private:
    void findFirstBytes();
    void findPlainPart();
    bool mayBeIn(size_t length, const char *text) const;

    /// Four characters that each match has, in lower case. The first one is 0 if none are known. To look for them is
    /// ten times as quick as to match.
    byte plainPart[4] = {};
    byte lowestFirst = 0, highestFirst = UINT8_MAX; // the range of first bytes of the texts that can match
    StringAttr expression;
    std::unique_ptr<re2::RE2> engine;
};
