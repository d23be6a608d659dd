// quirncheck libNAME.so ...
// Loads finished query libraries and looks whether they keep the contract with the engine.
#include "launcher/checklibrary.h"

#include <cstdio>

int main(int argc, char **argv)
{
    int failures = argc < 2;
    if (failures)
        fputs("Usage: quirncheck LIBRARY...\n", stderr);
    for (int i = 1; i < argc; i++) {
        try {
            checkLibrary(argv[i]);
        } catch (IException *e) {
            Owned<IException> failure(e);
            StringBuffer message;
            fprintf(stderr, "%s\n", e->errorMessage(message).text());
            failures++;
        }
    }
    return failures ? 1 : 0;
}
