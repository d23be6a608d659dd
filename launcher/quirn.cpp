// Runs a node. Without "--config=FILE" it is configured by etc/quirn.yaml, looked for in the directories above this
// program: beside its bin directory once installed, at the project's root when run from a build folder. "--port=N" is
// the port of the first farm, where clients connect.
#include "kzn/kznmain/entry.h"
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

namespace fs = std::filesystem;

static bool namesConfiguration(const std::vector<const char *> &arguments)
{
    for (const char *argument : arguments)
        if (!strncmp(argument, "--config=", 9))
            return true;
    return fs::exists("QuirnTopology.xml"); // the older form, which the engine finds itself
}

static std::string findDefaultConfiguration()
{
    std::error_code none;
    for (fs::path at = fs::read_symlink("/proc/self/exe", none); at.has_relative_path(); at = at.parent_path())
        if (fs::path file = at.parent_path() / "etc" / "quirn.yaml"; fs::exists(file, none))
            return file;
    return "etc/quirn.yaml"; // the engine then says that it is missing
}

int main(int argc, const char **argv)
{
    std::vector<const char *> arguments(argv, argv + argc);
    std::string port, configuration;
    for (const char *&argument : arguments)
        if (!strncmp(argument, "--port=", 7)) {
            port = std::string("--QuirnFarmProcess.port=") + (argument + 7);
            argument = port.c_str();
        }
    if (!namesConfiguration(arguments)) {
        configuration = "--config=" + findDefaultConfiguration();
        arguments.push_back(configuration.c_str());
    }
    arguments.push_back(nullptr);
    int result = quirn_main(int(arguments.size()) - 1, arguments.data(), nullptr);
    return result ? result : quirn_exit_status();
}
