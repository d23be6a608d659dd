#pragma once

#include <cstddef>
#include <memory_resource>
#include <string_view>
#include <vector>

// The parsed form of a path that the tree itself uses. It consists of views into the path's text, and usual paths need
// no memory.

struct PathPredicate
{
    enum Kind
    {
        position,
        attribute,
        text
    } kind;
    unsigned number;        // for positions
    std::string_view name;  // for attributes, including the "@"
    std::string_view value; // for attributes and texts
};

struct PathStep
{
    bool anyDepth;
    std::string_view name; // empty: any name
    unsigned firstPredicate;
    unsigned endPredicate;

    bool isPlain() const { return !anyDepth && !name.empty() && firstPredicate == endPredicate; }
};

class ParsedPath
{
public:
    // The text has to exist as long as this object; throws error 3012 if it is not a valid path.
    explicit ParsedPath(const char *path);
    ParsedPath(const ParsedPath &) = delete;
    ParsedPath &operator=(const ParsedPath &) = delete;

private:
    std::byte space[768];
    std::pmr::monotonic_buffer_resource arena{space, sizeof(space)};

public:
    std::pmr::vector<PathStep> steps{&arena}; // empty: the element itself
    std::pmr::vector<PathPredicate> predicates{&arena};
    std::string_view attribute; // includes the "@"; empty if the path ends with an element

private:
    friend class PathParser;
};

bool isPathName(std::string_view name);
std::string_view wholePathName(const char *path); // returns an empty text if the path is more than one name
[[noreturn]] void throwInvalidPath(const char *path);
