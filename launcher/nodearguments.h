#pragma once

// The options of a node as its command line has them, and as the engine reads them.

#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

/// Without "--config=FILE" a node is configured by etc/quirn.yaml, looked for in the directories above this program:
/// beside its bin directory once installed, at the project's root when run from a build folder.
inline std::string findDefaultConfiguration()
{
    namespace fs = std::filesystem;
    std::error_code none;
    for (fs::path at = fs::read_symlink("/proc/self/exe", none); at.has_relative_path(); at = at.parent_path())
        if (fs::path file = at.parent_path() / "etc" / "quirn.yaml"; fs::exists(file, none))
            return file;
    return "etc/quirn.yaml"; // the engine then says that it is missing
}

inline bool namesConfiguration(const std::vector<std::string> &arguments)
{
    for (const std::string &argument : arguments)
        if (argument.starts_with("--config="))
            return true;
    return std::filesystem::exists("QuirnTopology.xml"); // the older form, which the engine finds itself
}

/// "--port=N" is the port of the first listener, where clients connect.
inline std::vector<std::string> readNodeArguments(std::vector<std::string> arguments)
{
    constexpr std::string_view port = "--port=";
    for (std::string &argument : arguments)
        if (argument.starts_with(port))
            argument = "--QuirnFarmProcess.port=" + argument.substr(port.size());
        else if (argument == "--daemon") // else a single query that gets the same options would go to the background
            argument = "--daemon=true";
    if (!namesConfiguration(arguments))
        arguments.push_back("--config=" + findDefaultConfiguration());
    return arguments;
}

/// As main has them; valid as long as the arguments.
inline std::vector<char *> pointersTo(std::vector<std::string> &arguments)
{
    std::vector<char *> pointers;
    for (std::string &argument : arguments)
        pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    return pointers;
}
