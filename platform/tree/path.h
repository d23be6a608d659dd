#pragma once

#include <cstddef>
#include <memory_resource>
#include <string_view>
#include <vector>

// The parsed form of a path, as the tree itself uses it: views into the path's text, and no allocation for usual paths.

struct PathPredicate
{
    enum Kind
    {
        position,
        attribute,
        text
    } kind;
    unsigned number;        // position
    std::string_view name;  // attribute, with its "@"
    std::string_view value; // attribute, text
};

struct PathStep
{
    bool anyDepth;
    std::string_view name; // empty: any
    unsigned firstPredicate;
    unsigned endPredicate;

    bool isPlain() const { return !anyDepth && !name.empty() && firstPredicate == endPredicate; }
};

class ParsedPath
{
public:
    explicit ParsedPath(const char *path); // the text must outlive this; 3012 when it is no path
    ParsedPath(const ParsedPath &) = delete;
    ParsedPath &operator=(const ParsedPath &) = delete;

private:
    std::byte space[768];
    std::pmr::monotonic_buffer_resource arena{space, sizeof(space)};

public:
    std::pmr::vector<PathStep> steps{&arena}; // none: the element itself
    std::pmr::vector<PathPredicate> predicates{&arena};
    std::string_view attribute; // with its "@"; empty when the path ends in an element

private:
    friend class PathParser;
};

bool isPathName(std::string_view name);
std::string_view wholePathName(const char *path); // empty when it is more than one name
[[noreturn]] void throwInvalidPath(const char *path);
