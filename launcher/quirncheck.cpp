// quirncheck libNAME.so ...
// Loads finished query libraries and checks whether they keep the contract with the engine.
//
// quirncheck --steps libNAME.so
// Shows where the source of the query makes each step.
#include "launcher/checklibrary.h"

#include "platform/core/caught.h"
#include "platform/loader/elffile.h"
#include "platform/loader/embed.h"
#include "platform/loader/steptable.h"
#include "platform/observe/log.h"
#include "platform/runtime/steperror.h"

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>

static void showSteps(const char *library)
{
    QueryDescription listed = readListedSteps(readObjectSection(library, QUIRN_STEP_SECTION));
    if (!listed.query)
        throwErrorf(MSGAUD_user, errorBadData,
                    "%s does not list its steps. If its source has a QUIRN_QUERY, build the query again", library);
    for (const IPropertyTree &step : eachMatch(*listed.query, "//Activity"))
        printf("%3s  %s, line %u\n", step.queryAttribute("@id"), step.queryAttribute("@kind"), listed.lines[&step]);
}

static const char *library;
static std::atomic<unsigned> step;

/// The code of a library can also end the process that loads it.
static void nameFaults()
{
    static byte ownStack[1 << 16]; // the other one may be full
    const stack_t stack{ownStack, 0, sizeof(ownStack)};
    struct sigaction action
    {
    };
    action.sa_flags = SA_ONSTACK | SA_RESETHAND;
    action.sa_handler = [](int signal) {
        fprintf(stderr, "%s: Activity %u: its code ends the process that loads it: %s\n", library, step.load(),
                strsignal(signal));
        _exit(1);
    };
    sigaltstack(&stack, nullptr);
    for (int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL})
        sigaction(signal, &action, nullptr);
    stepBeingLoaded = &step;
}

int main(int argc, char **argv)
{
    const bool asksForHelp = argc == 2 && (!strcmp(argv[1], "--help") || !strcmp(argv[1], "-h"));
    int failures = argc < 2;
    if (failures || asksForHelp) {
        fputs("Usage: quirncheck [--steps] LIBRARY...\nFinds mistakes in query libraries before a node loads them. "
              "With --steps, shows the steps and their lines.\n",
              asksForHelp ? stdout : stderr);
        return failures;
    }
    removeLog(); // the program only writes to standard error what is wrong
    nameFaults();
    const bool showsSteps = !strcmp(argv[1], "--steps");
    for (int i = 1 + showsSteps; i < argc; i++) {
        try {
            library = argv[i];
            showsSteps ? showSteps(argv[i]) : void(checkLibrary(argv[i]));
        } catch (...) {
            const Owned<IException> failure(takeCaught());
            fprintf(stderr, "%s\n", messageOf(*failure).c_str());
            failures++;
        }
    }
    return failures ? 1 : 0;
}
