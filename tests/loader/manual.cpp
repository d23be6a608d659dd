// The manual for authors of queries shows its examples as they are built, and the kinds as the engine knows them.

#include "tests/kit/page.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <regex>

namespace {

const std::filesystem::path root = projectRoot();

/// Behind "<!-- FILE -->" stands the file, in a block of code.
std::string withExamples(std::string text)
{
    const std::string mark = "<!-- ", fence = "```";
    for (size_t at = 0; (at = text.find(mark, at)) != text.npos;) {
        const size_t end = text.find(" -->\n", at);
        const std::filesystem::path file = text.substr(at + mark.size(), end - at - mark.size());
        at = end + 5;
        if (text.compare(at, fence.size(), fence) != 0)
            continue;
        const size_t close = text.find("\n" + fence, at);
        const std::string block =
            fence + file.extension().string().substr(1) + "\n" + readFile(root / "docs/queries" / file);
        text.replace(at, close + 1 - at, block);
        at += block.size();
    }
    return text;
}

std::string listKinds()
{
    std::map<std::string, std::string> headers{{"IHVundArg", "helperbase.h"}}; // of the helpers' interfaces
    for (const auto &entry : std::filesystem::directory_iterator(root / "platform/runtime/activities")) {
        const std::string text = readFile(entry.path());
        static const std::regex declaration("\nstruct (IHVund\\w+Arg) :");
        for (std::sregex_iterator found(text.begin(), text.end(), declaration), end; found != end; ++found)
            headers[(*found)[1]] = entry.path().filename();
    }
    std::map<std::string, std::string> kinds; // by header and interface
    const std::string text = readFile(root / "platform/runtime/kinds.h");
    const std::string served = readFile(root / "kzn/kznserver/activities.h");
    static const std::regex entry("KIND\\((\\w+),[^I]*(IHVund\\w+)");
    for (std::sregex_iterator found(text.begin(), text.end(), entry), end; found != end; ++found) {
        const std::string kind = (*found)[1], helper = (*found)[2];
        if (helper == "IHVundArg" && !std::regex_search(served, std::regex("VAK" + kind + "\\b")))
            continue;
        std::string &list = kinds["| `" + headers[helper] + "` | `" + helper + "` | "];
        list += (list.empty() ? "`" : ", `") + kind + "`";
    }
    std::string table = "| Declared in | Helper | Kinds |\n|---|---|---|\n";
    for (const auto &[start, list] : kinds)
        table += start + list + " |\n";
    return table;
}

std::string withKinds(std::string text)
{
    const size_t begin = text.find("| Declared in |");
    const size_t end = text.find("\n\n", begin) + 1;
    return text.replace(begin, end - begin, listKinds());
}

} // namespace

TEST(Manual, ShowsWhatIsBuilt)
{
    expectPage("docs/queries.md", withKinds(withExamples(readFile(root / "docs/queries.md"))));
}
