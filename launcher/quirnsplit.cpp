// quirnsplit --parts=N [--as=NAME] [--servers=HOST,...] [--config=FILE] FILE
// Writes a published flat file or index anew in N parts, for a cluster with so many channels.
#include "kzn/kznfile/splitfile.h"
#include "launcher/storeclient.h"
#include "platform/core/error.h"

#include <cstdio>

int main(int argc, char **argv)
{
    return withOptions(argv, [](const IPropertyTree &options, const std::vector<const char *> &files) {
        const char *newName = options.queryAttribute("@as");
        const int numParts = options.readInt("@parts");
        if (files.size() != 1 || numParts < 1) {
            fputs("Usage: quirnsplit --parts=N [--as=NAME] [--servers=HOST,...] [--config=FILE] FILE\n", stderr);
            return false;
        }
        connectToStore(options);
        splitPublishedFile(files[0], newName ? newName : files[0], unsigned(numParts));
        return true;
    });
}
