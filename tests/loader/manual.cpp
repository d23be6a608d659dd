// The manual for authors of queries shows its examples as they are built, and the kinds as the engine knows them.

#include "tests/kit/page.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <regex>

namespace {

const std::filesystem::path root = projectRoot();

/// A block of code after "<!-- FILE -->" contains the file, which is in docs/queries/ unless a folder is named.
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
        const std::string language = file.extension() == ".h" ? "cpp" : file.extension().string().substr(1);
        const std::filesystem::path folder = file.has_parent_path() ? root : root / "docs/queries";
        const std::string block = fence + language + "\n" + readFile(folder / file);
        text.replace(at, close + 1 - at, block);
        at += block.size();
    }
    return text;
}

/// What the kinds do, as the page says it: that column is written by hand.
std::map<std::string, std::string> readDescriptions(const std::string &page)
{
    std::map<std::string, std::string> descriptions;
    static const std::regex row("\n\\| `(\\w+)` \\| ([^|]*) \\|");
    for (std::sregex_iterator found(page.begin(), page.end(), row), end; found != end; ++found)
        descriptions[(*found)[1]] = (*found)[2];
    return descriptions;
}

std::string listKinds(const std::map<std::string, std::string> &descriptions)
{
    std::map<std::string, std::string> headers{{"IHVundArg", "helperbase.h"}}; // of the helpers' interfaces
    for (const auto &entry : std::filesystem::directory_iterator(root / "platform/runtime/activities")) {
        const std::string text = readFile(entry.path());
        static const std::regex declaration("\nstruct (IHVund\\w+Arg) :");
        for (std::sregex_iterator found(text.begin(), text.end(), declaration), end; found != end; ++found)
            headers[(*found)[1]] = entry.path().filename();
    }
    std::map<std::string, std::string> rows; // by kind
    const std::string text = readFile(root / "platform/runtime/kinds.h");
    const std::string served = readFile(root / "kzn/kznserver/activities.h");
    static const std::regex entry("KIND\\((\\w+),[^I]*(IHVund\\w+)");
    for (std::sregex_iterator found(text.begin(), text.end(), entry), end; found != end; ++found) {
        const std::string kind = (*found)[1], helper = (*found)[2];
        if (helper == "IHVundArg" && !std::regex_search(served, std::regex("VAK" + kind + "\\b")))
            continue;
        const auto described = descriptions.find(kind);
        const std::string description = described == descriptions.end() ? "" : described->second;
        EXPECT_NE(description, "") << "docs/activities.md does not say what " << kind << " does";
        rows[kind] = "| `" + kind + "` | " + description + " | `" + helper + "` | `" + headers[helper] + "` |\n";
    }
    std::string table;
    for (const auto &[kind, row] : rows)
        table += row;
    return table;
}

} // namespace

TEST(Manual, ShowsWhatIsBuilt)
{
    for (const char *page : {"docs/queries.md", "docs/data.md", "docs/recipes.md"})
        expectPage(page, withExamples(readFile(root / page)));
}

TEST(Manual, DescribesAllKindsOfActivities)
{
    std::string page = readFile(root / "docs/activities.md");
    const std::string heading = "|---|---|---|---|\n";
    const size_t begin = page.find(heading) + heading.size();
    page.replace(begin, page.find("\n\n", begin) + 1 - begin, listKinds(readDescriptions(page)));
    expectPage("docs/activities.md", page);
}
