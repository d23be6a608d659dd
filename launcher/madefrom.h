#pragma once

// What data was made from: the program that has written it, and each source in its version. A source is a file that the
// program has read, or one from which that file was made by another program.

#include <map>
#include <set>
#include <sstream>
#include <string>

class MadeFrom
{
public:
    using Names = std::set<std::string>;

    MadeFrom() = default;
    /// Reads the text of another one.
    explicit MadeFrom(const std::string &text)
    {
        std::istringstream lines(text);
        std::getline(lines, program);
        for (std::string line; std::getline(lines, line);)
            if (const size_t space = line.find(' ', 1); space != line.npos)
                sources[line.substr(space + 1)] = {line.substr(1, space - 1), line[0] == read};
    }
    /// Has a line for the program and one for each source.
    std::string getText() const
    {
        std::string text = program;
        for (const auto &[name, source] : sources)
            text += std::string("\n") + (source.isRead ? read : behind) + source.version + " " + name;
        return text;
    }

    void add(const std::string &name, const std::string &version) { sources[name] = {version, true}; }
    /// Adds the sources of a file that the program has read.
    void addSourcesOf(const MadeFrom &file)
    {
        for (const auto &[name, source] : file.sources)
            sources.try_emplace(name, Source{source.version, false});
    }
    /// Returns the files that the program itself has read.
    Names getRead() const
    {
        Names names;
        for (const auto &[name, source] : sources)
            if (source.isRead)
                names.insert(name);
        return names;
    }
    /// Returns the sources that differ, or that only one of the two has.
    Names compare(const MadeFrom &other) const
    {
        Names names;
        for (const auto &[one, two] : {std::pair(this, &other), std::pair(&other, this)})
            for (const auto &[name, source] : one->sources)
                if (const auto found = two->sources.find(name);
                    found == two->sources.end() || found->second.version != source.version)
                    names.insert(name);
        return names;
    }

    std::string program; // a hash
private:
    static constexpr char read = '+', behind = '-';
    struct Source
    {
        std::string version; // empty: there is no such file
        bool isRead;         // not only a file that was made from it
    };
    std::map<std::string, Source> sources;
};
