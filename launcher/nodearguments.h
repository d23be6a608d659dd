#pragma once

// Converts the options of a node's command line into the form that the engine reads.

#include "platform/core/text.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

/// Without "--config=FILE", a node uses etc/quirn.yaml. This file is searched for in the directories above the program:
/// next to the bin directory if the program is installed, or at the project's root if it runs from a build folder.
inline std::string findDefaultConfiguration()
{
    namespace fs = std::filesystem;
    std::error_code none;
    for (fs::path at = fs::read_symlink("/proc/self/exe", none); at.has_relative_path(); at = at.parent_path())
        if (fs::path file = at.parent_path() / "etc" / "quirn.yaml"; fs::exists(file, none))
            return file;
    return "etc/quirn.yaml"; // the engine then reports that the file is missing
}

/// The older form of the configuration. If this file exists, the engine reads it in place of the default.
constexpr char olderConfiguration[] = "QuirnTopology.xml";

inline bool namesConfiguration(const std::vector<std::string> &arguments)
{
    for (const std::string &argument : arguments)
        if (argument.starts_with("--config="))
            return true;
    return std::filesystem::exists(olderConfiguration);
}

/// "--port=N" is the port of the first listener, where clients connect. It says which node is meant. So this function
/// ends the program if N is no number, for example because a variable of the caller is not set.
inline std::vector<std::string> readNodeArguments(std::vector<std::string> arguments)
{
    constexpr std::string_view port = "--port=";
    for (std::string &argument : arguments)
        if (beginsWithNoCase(argument.c_str(), port.data())) {
            const std::string number = argument.substr(port.size());
            if (number.empty() || number.find_first_not_of("0123456789") != number.npos) {
                fprintf(stderr, "The port has to be a number, as in --port=9877. This is none: %s\n", argument.c_str());
                exit(1);
            }
            argument = "--QuirnFarmProcess.port=" + number;
        } else if (argument == "--daemon") // otherwise a single query with the same options would run in the background
            argument = "--daemon=true";
    if (!namesConfiguration(arguments))
        arguments.push_back("--config=" + findDefaultConfiguration());
    return arguments;
}

/// Returns the arguments in the form that `main` gets. They are valid as long as `arguments`.
inline std::vector<char *> pointersTo(std::vector<std::string> &arguments)
{
    std::vector<char *> pointers;
    for (std::string &argument : arguments)
        pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    return pointers;
}
