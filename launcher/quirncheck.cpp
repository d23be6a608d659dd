// quirncheck libNAME.so ...
// Loads finished query libraries and checks whether they keep the contract with the engine.
#include "launcher/checklibrary.h"

#include "platform/core/caught.h"
#include "platform/observe/log.h"

#include <cstdio>
#include <cstring>

int main(int argc, char **argv)
{
    const bool asksForHelp = argc == 2 && (!strcmp(argv[1], "--help") || !strcmp(argv[1], "-h"));
    int failures = argc < 2;
    if (failures || asksForHelp) {
        fputs("Usage: quirncheck LIBRARY...\nFinds mistakes in query libraries before a node loads them.\n",
              asksForHelp ? stdout : stderr);
        return failures;
    }
    removeLog(); // the program only writes to standard error what is wrong
    for (int i = 1; i < argc; i++) {
        try {
            checkLibrary(argv[i]);
        } catch (...) {
            const Owned<IException> failure(takeCaught());
            StringBuffer message;
            fprintf(stderr, "%s\n", failure->errorMessage(message).text());
            failures++;
        }
    }
    return failures ? 1 : 0;
}
