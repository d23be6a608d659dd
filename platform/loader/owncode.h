#pragma once

// The code of a query's author, as the compiler has read it: the query itself and the author's headers, without
// comments, and without the code of the engine and of the system.

#include <string>
#include <vector>

class OwnCode
{
public:
    /// `preprocessed` is what the compiler writes with -E. `engine` is the folder with the engine's sources.
    OwnCode(const std::string &preprocessed, const std::string &engine);

    /// Data is made again when this text changes.
    const std::string &getText() const { return text; }
    /// Returns a warning, a line of its own, for each class of `file` that nothing uses, and for each function that
    /// nothing calls, if its name is almost that of one that helpers may override. The compiler makes nothing of them,
    /// so they are not in `symbols`, the names in the object file. Those in headers may be for other queries.
    std::string findUnused(const std::string &file, const std::string &symbols) const;

private:
    unsigned countNames(const std::string &name, size_t begin, size_t end) const;
    size_t findEndOfClass(size_t begin) const;
    std::string warn(const std::string &file, size_t at, const std::string &message) const;

    struct Line
    {
        std::string file;
        unsigned number = 0;
    };
    std::string text;
    std::vector<Line> lines; // of the text
};
