#pragma once

// Real shared objects, made by the compiler while a test runs.

#include "platform/loader/dllentry.h"
#include "platform/loader/embed.h"
#include "tests/kit/directory.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <string>

inline void writeFile(const std::filesystem::path &path, std::string_view text)
{
    std::ofstream(path, std::ios::binary) << text;
}

/// What makes a source file one of a query library.
inline std::string libraryHead(const std::string &interface = ownInterface())
{
    return "#include \"platform/loader/resources.h\"\nQUIRN_LIBRARY(\"" + interface + "\")\n";
}

inline void compileLibrary(const std::filesystem::path &library, const std::string &code,
                           const std::string &options = "-shared")
{
    std::string source = library.string() + ".cpp";
    writeFile(source, code);
    std::string command = "c++ -std=c++20 -fPIC -I'" + projectRoot().string() + "' '" + source + "' -o '" +
                          library.string() + "' " + options;
    ASSERT_EQ(system(command.c_str()), 0);
}

/// "lib<name>.so" with that description and, when given, further code. Without a description, the code lists the steps.
inline void compileQueryLibrary(const std::filesystem::path &directory, const std::string &name,
                                const char *description, const std::string &code = "")
{
    const std::filesystem::path object = directory / "query.o", library = directory / ("lib" + name + ".so");
    EmbedRequest request;
    request.name = name;
    request.directory = directory / "embedded";
    if (description) {
        request.description = directory / "query.xml";
        writeFile(request.description, description);
    } else {
        request.description = object.string() + ".cpp";
        request.object = object;
        compileLibrary(object, code, "-O2 -g1 -c"); // as ./run does
    }
    embedQuery(request);
    const std::string resources = readFile(request.directory + "/resources.cpp");
    description ? compileLibrary(library, resources + code)
                : compileLibrary(library, resources, "-shared '" + object.string() + "'");
}
