// quirncheck libNAME.so ...
// Loads finished query libraries and checks whether they keep the contract with the engine.
//
// quirncheck --steps libNAME.so
// Shows where the source of the query makes each step.
#include "launcher/askapart.h"
#include "launcher/checklibrary.h"
#include "platform/loader/elffile.h"
#include "platform/loader/embed.h"
#include "platform/loader/steptable.h"
#include "platform/observe/log.h"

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
    const bool showsSteps = !strcmp(argv[1], "--steps");
    for (int i = 1 + showsSteps; i < argc; i++) {
        const std::string mistake = findFailureApart(argv[i], [&] {
            if (!showsSteps)
                return void(checkLibrary(argv[i]));
            showSteps(argv[i]);
            fflush(stdout); // this process ends without it
        });
        if (!mistake.empty())
            fprintf(stderr, "%s\n", mistake.c_str());
        failures += !mistake.empty();
    }
    return failures ? 1 : 0;
}
