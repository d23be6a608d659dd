// Runs a node. Without "--config=FILE", its configuration is the file etc/quirn.yaml in a directory above this program.
#include "kzn/kznmain/entry.h"
#include "launcher/nodearguments.h"

int main(int argc, const char **argv)
{
    std::vector<std::string> arguments = readNodeArguments({argv, argv + argc});
    std::vector<char *> pointers = pointersTo(arguments);
    int result = quirn_main(int(arguments.size()), const_cast<const char **>(pointers.data()), nullptr);
    return result ? result : quirn_exit_status();
}
