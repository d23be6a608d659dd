// quirnembed --name NAME --query FILE.xml --out DIR [--data FILE...] [--manifest TYPE FILE ...]
// quirnembed --name NAME --query FILE.cpp --object FILE.o --sources FILE --engine DIR --out DIR ...
// Makes the resources of a query library; run by quirn_add_query_library.
#include "platform/core/caught.h"
#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/loader/embed.h"

#include <cstdio>

static bool readArguments(int argc, char **argv, EmbedRequest &request)
{
    std::vector<std::string> manifest;
    std::string option;
    for (int i = 1; i < argc; i++) {
        std::string argument = argv[i];
        if (argument.starts_with("--"))
            option = argument;
        else if (option == "--name")
            request.name = argument;
        else if (option == "--query")
            request.description = argument;
        else if (option == "--object")
            request.object = argument;
        else if (option == "--out")
            request.directory = argument;
        else if (option == "--sources")
            request.sources = argument;
        else if (option == "--engine")
            request.engine = argument;
        else if (option == "--data")
            request.data.push_back(argument);
        else if (option == "--manifest")
            manifest.push_back(argument);
        else
            return false;
    }
    if (manifest.size() % 2)
        return false;
    for (size_t i = 0; i < manifest.size(); i += 2)
        request.manifest.push_back({manifest[i], manifest[i + 1]});
    return !request.name.empty() && !request.description.empty() && !request.directory.empty();
}

int main(int argc, char **argv)
{
    EmbedRequest request;
    if (!readArguments(argc, argv, request)) {
        fputs("Usage: quirnembed --name NAME --query FILE --out DIR [--data FILE...] [--manifest TYPE FILE "
              "...]\n",
              stderr);
        return 2;
    }
    try {
        fputs(embedQuery(request).c_str(), stderr);
        return 0;
    } catch (...) {
        const Owned<IException> failure(takeCaught());
        StringBuffer message;
        fprintf(stderr, "%s\n", failure->errorMessage(message).text());
    }
    return 1;
}
