// Whatever a page shows is tried. Commands run on a machine of their own (pages/machine), code is part of a file that
// is built, and configurations.cpp starts nodes with the configurations. So a block that is new on a page needs no
// test, or this one fails.

#include "tests/endtoend/pages.h"

#include "kzn/kznmain/options.h"
#include "platform/tree/optionform.h"
#include "tests/endtoend/node.h"
#include "tests/kit/port.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <regex>
#include <set>
#include <sstream>
#include <utility>

namespace fs = std::filesystem;

// ---- Pages ---------------------------------------------------------------------------------------------------------

std::vector<std::string> listPages()
{
    std::vector<std::string> pages{"README.md"};
    for (const auto &file : fs::directory_iterator(projectRoot() / "docs"))
        if (file.path().extension() == ".md")
            pages.push_back("docs/" + file.path().filename().string());
    // A directory is listed in no particular order, so the names are sorted. README.md stays first
    // because the sort begins after it.
    std::sort(pages.begin() + 1, pages.end());
    return pages;
}

/// Takes away what all lines begin with, and empty lines at the end.
static std::string withoutIndent(const std::string &text)
{
    // This is the largest size_t, so the first line with words replaces it. Lines that are empty
    // or only spaces yield the same value and have no say in the indent.
    size_t indent = text.npos;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);)
        indent = std::min(indent, line.find_first_not_of(' '));
    std::string moved;
    lines = std::istringstream(text);
    // A blank line can be shorter than the indent, and substr throws if it begins beyond the end.
    // The smaller of both makes such a line empty.
    for (std::string line; std::getline(lines, line);)
        moved += line.substr(std::min(indent, line.size())) + "\n";
    moved.resize(moved.find_last_not_of('\n') + 1);
    return moved + "\n";
}

// One pass with a little state: a block is opened by a fence or an indent, lines are added to the
// last block, and a name from a comment waits in `file` for the block that follows.
std::vector<Block> readBlocks(const std::string &page)
{
    constexpr std::string_view comment = "<!-- ", end = " -->", test = "test: ", fence = "```", indent = "    ";
    std::vector<Block> blocks;
    std::ifstream lines(projectRoot() / page);
    std::string file;
    bool isFenced = false, isIndented = false, mayBegin = true; // after an empty line or a comment
    unsigned number = 0;
    for (std::string line; std::getline(lines, line);) {
        const std::string place = page + ":" + std::to_string(++number);
        const std::string_view all = line, words = all.substr(std::min(all.find_first_not_of(' '), all.size()));
        if (words.starts_with(fence)) {
            isFenced = !isFenced;
            // A closing fence only ends the block. The exchange hands the name to this block and
            // empties it, so the next one doesn't inherit it.
            if (isFenced)
                blocks.push_back({place, std::string(words.substr(fence.size())), std::exchange(file, ""), "", ""});
        } else if (isFenced || (isIndented && (words.empty() || all.starts_with(indent)))) {
            // Empty lines don't end an indented block. There is a last block here, since both
            // flags are only set together with a push_back.
            blocks.back().text += line + "\n";
        } else if (words.starts_with(comment) && words.ends_with(end)) {
            // For `<!-- books.cpp -->`, 18 characters less 5 and 4 leave the 9 of `books.cpp`.
            const std::string said(words.substr(comment.size(), words.size() - comment.size() - end.size()));
            if (said.starts_with(test))
                blocks.push_back({place, "", "", "", said.substr(test.size())});
            else
                file = said;
            // An indented block may follow a comment directly. The `continue` matters: the end of
            // the loop would clear the name that was just read.
            mayBegin = true;
            isIndented = false;
            continue;
        } else if (mayBegin && all.starts_with(indent)) {
            // After a line of a paragraph, an indented line would only continue that paragraph, as
            // in Markdown, so `mayBegin` is needed.
            isIndented = true;
            blocks.push_back({place, "", std::exchange(file, ""), line + "\n", ""});
        } else {
            isIndented = false;
        }
        mayBegin = words.empty();
        // A name outlasts empty lines, but any text between the comment and the block drops it.
        if (!words.empty())
            file.clear();
    }
    for (Block &block : blocks)
        block.text = withoutIndent(block.text);
    return blocks;
}

// Most plain text is valid YAML too, so parsing alone proves nothing: it has to be a map with
// `quirn`, or one whose first key is a known query option. Text that can't be parsed is no error,
// and callers recognize the empty node by its size of 0.
YAML::Node readOptions(const Block &block)
{
    try {
        const YAML::Node options = YAML::Load(block.text);
        if (options.IsMap() && (options["quirn"] || queryOptionForm().find(options.begin()->first.Scalar())))
            return options;
    } catch (const YAML::Exception &) {
    }
    return {};
}

namespace {

/// The headings of a page, as links name them: "the-two-ports".
std::set<std::string> readAnchors(const fs::path &page)
{
    std::set<std::string> anchors;
    std::ifstream lines(page);
    for (std::string line; std::getline(lines, line);) {
        if (!line.starts_with('#'))
            continue;
        std::string anchor;
        // "## The two ports" is read from behind its first space and becomes "the-two-ports".
        // Other characters, such as dots, are dropped.
        for (const char c : line.substr(std::min(line.size(), line.find(' ') + 1)))
            if (isalnum(c) || strchr(" -_", c))
                anchor += c == ' ' ? '-' : char(tolower(c));
        anchors.insert(anchor);
    }
    return anchors;
}

// Indentation goes from each line, but the line breaks stay, so code matches at whatever depth a
// page shows it.
std::string flattened(const std::string &text) { return std::regex_replace(text, std::regex("(^|\n) +"), "$1"); }

} // namespace

TEST(Pages, LinkToWhatIsThere)
{
    std::vector<std::string> pages = listPages();
    pages.push_back("ARCHITECTURE.md");
    // The first group is the file, the second the anchor. The file can't contain a colon, which
    // leaves out links with a scheme such as https. In `](#ports)` the file is empty, which means
    // the page itself.
    const std::regex link(R"(\]\(([^)#:]*)(?:#([^)]*))?\))");
    for (const std::string &name : pages) {
        const fs::path page = projectRoot() / name;
        const std::string text = readFile(page);
        for (std::sregex_iterator found(text.begin(), text.end(), link), end; found != end; ++found) {
            const std::string file = (*found)[1], anchor = (*found)[2];
            const fs::path target = file.empty() ? page : page.parent_path() / file;
            EXPECT_TRUE(fs::exists(target)) << page << ": " << found->str();
            EXPECT_TRUE(anchor.empty() || readAnchors(target).count(anchor)) << page << ": " << found->str();
        }
    }
}

/// Some blocks show a part of a file. Where no example has the code, tests/endtoend/queries/excerpts.cpp has it.
TEST(Pages, ShowCodeThatIsBuilt)
{
    std::string built;
    for (const char *folder : {"docs/queries", "queries", "tests/endtoend/queries"})
        for (const auto &file : fs::recursive_directory_iterator(projectRoot() / folder))
            if (file.is_regular_file())
                built += "\n" + flattened(readFile(file.path()));
    for (const std::string &page : listPages())
        for (const Block &block : readBlocks(page))
            if (block.language == "cpp" || block.language == "csv") {
                // The line break in front and the one that ends each block let only whole,
                // consecutive lines match.
                EXPECT_TRUE(built.find("\n" + flattened(block.text)) != built.npos)
                    << block.place
                    << ": no file that is built has this code. Add it to an example in docs/queries, or to "
                    << "tests/endtoend/queries/excerpts.cpp";
            }
}

// ---- Commands ------------------------------------------------------------------------------------------------------

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // other tests try the programs with them

namespace {

/// Makes the script that pages/machine runs: what a page shows, in its order.
class PageScript
{
public:
    explicit PageScript(fs::path folder) : folder(std::move(folder)) {}
    void add(const Block &block)
    {
        if (block.language == "cpp" || block.language == "csv") { // is built (see above)
            text += "# " + block.file + "\n";                     // so that the machine has this example
            return;
        }
        text += "at '" + block.place + "'\n";
        // The order decides. A block with a name is written under that name even if it holds
        // options, and options come before the language, as a block marked `yaml` would otherwise
        // be reported as one that nothing runs.
        if (!block.test.empty())
            text += block.test + "\n";
        else if (!block.file.empty())
            give("write '" + block.file + "'", block.text);
        else if (const YAML::Node options = readOptions(block); options.size())
            give("write FILE", wholeConfiguration(block, options));
        else if (block.language == "python")
            give("python3 -", block.text);
        else if (block.language == "js")
            give("node --input-type=module -", block.text);
        else if (!block.language.empty())
            ADD_FAILURE() << block.place << ": nothing runs blocks of the language " << block.language;
        else if (block.text.starts_with(prompt))
            addSession(block);
        else
            text += block.text;
    }

    std::string text;

private:
    static constexpr std::string_view prompt = "$ ";

    // The quotes around the end mark keep the shell from replacing `$` and backticks in the input.
    // The input has to end with a line break, or the mark wouldn't stand on a line of its own.
    void give(const std::string &command, const std::string &input)
    {
        text += command + " <<'END OF TEXT'\n" + input + "END OF TEXT\n";
    }
    /// Options belong into the reader's copy of the configuration.
    std::string wholeConfiguration(const Block &block, const YAML::Node &options) const
    {
        if (options["quirn"])
            return block.text;
        // The file is read back at once, so one name serves for all blocks.
        const std::string changed = folder / "changed.yaml";
        writeConfiguration(changed, 9876, block.text);
        return readFile(changed) + "\n";
    }
    /// Each command has its output below it.
    void addSession(const Block &block)
    {
        std::istringstream lines(block.text);
        std::string output;
        bool isCommand = false;
        // A command without output on the page is not compared. The exchange empties the output
        // for the next command.
        const auto compare = [&] {
            if (!output.empty())
                give("prints", std::exchange(output, ""));
        };
        for (std::string line; std::getline(lines, line);) {
            if (line.starts_with(prompt)) {
                // Only the next prompt shows that the output before it is complete, so this comes
                // before the new command is added.
                compare();
                text += "at '" + block.place + "' shows\n" + line.substr(prompt.size()) + "\n";
                isCommand = true;
            } else {
                (isCommand ? text : output) += line + "\n";
            }
            // A command goes on after a line that ends with a backslash or a pipe. Once it is
            // over, output that ends with `|`, such as a table, stays output.
            isCommand = isCommand && (line.ends_with("\\") || line.ends_with("|"));
        }
        // No prompt follows the last command, so its output is still waiting.
        compare();
    }

    const fs::path folder;
};

struct PageTest : testing::TestWithParam<std::string>
{
};

} // namespace

TEST_P(PageTest, ShowsCommandsThatWork)
{
    const TestDirectory place;
    PageScript script(place.path);
    for (const Block &block : readBlocks(GetParam()))
        script.add(block);
    if (script.text.empty())
        return; // a page without commands
    // The temporary stream is closed at the end of this statement, so the script is complete on
    // the disk before the machine reads it.
    std::ofstream(place / "script") << script.text;
    const unsigned short port = reservePort(), second = reservePort(), web = reservePort();
    // The address ends with the number given here, 0. Without that digit, what remains is the
    // beginning that the addresses of this cluster share.
    std::string network = ClusterNode(place.path, "any", 0).host;
    network.pop_back();
    std::ostringstream command;
    command << "PORT=" << port << " SECOND_PORT=" << second << " WEB_PORT=" << web << " NETWORK=" << network
            << " PROJECT='" << projectRoot().string() << "' BUILD='" << builtFile("") << "' setsid '"
            << projectRoot().string() << "/tests/endtoend/pages/machine' '" << place.path << "' >'" << place.path
            << "/said' 2>&1";
    // What the machine printed is shown only if it fails, and has to be read before the directory
    // goes.
    EXPECT_EQ(system(command.str().c_str()), 0) << readFile(place / "said");
}

// Each page is a test of its own, named without folder and extension: docs/data.md gives `data`.
INSTANTIATE_TEST_SUITE_P(Pages, PageTest, testing::ValuesIn(listPages()),
                         [](const auto &page) { return fs::path(page.param).stem().string(); });

#endif
