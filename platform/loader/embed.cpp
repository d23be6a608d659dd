#include "platform/loader/embed.h"
#include "platform/core/error.h"
#include "platform/core/hash.h"
#include "platform/core/text.h"
#include "platform/io/file.h"
#include "platform/loader/dllentry.h"
#include "platform/loader/dllserver.h"
#include "platform/loader/elffile.h"
#include "platform/loader/owncode.h"
#include "platform/loader/steptable.h"
#include "platform/runtime/kinds.h"
#include "platform/tree/xml.h"

#include <cerrno>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace {
std::string readFile(const std::string &path)
{
    StringBuffer bytes;
    if (!readWholeFile(path.c_str(), bytes))
        throwErrorf(MSGAUD_user, errno, "%s: cannot be read", path.c_str());
    return {bytes.text(), bytes.length()};
}

/// Does not touch a file whose contents would stay the same, so that nothing that depends on it is built again.
void writeFile(const fs::path &path, const std::string &text)
{
    if (!fs::exists(path) || readFile(path) != text)
        atomicWriteFile(path.c_str(), text.size(), text.data());
}

std::string inQuotes(const std::string &text)
{
    std::string out = "\"";
    for (char c : text) {
        if (uint8_t(c) < ' ')
            throwError(MSGAUD_user, errorBadData, "Names of files cannot contain control characters");
        if (c == '"' || c == '\\')
            out += '\\';
        out += c;
    }
    return out + "\"";
}

/// Returns false for most other XML files, which are data, and if there is none.
bool isDescription(const std::string &file)
{
    char head[1000] = "";
    std::ifstream(file).read(head, sizeof(head) - 1);
    return strstr(head, "<Query");
}

std::string toText(hash64_t hash)
{
    StringBuffer text;
    return text.appendFormat("%016llx", static_cast<unsigned long long>(hash)).text();
}

/// Writes the source code of the resource table. The assembler includes the bytes, so they need no parsing, no copy and
/// no limit.
class ResourceTable
{
public:
    void add(unsigned id, const std::string &type, const std::string &name, const std::string &file)
    {
        std::string label = "quirnResource" + std::to_string(count++);
        std::string bytes = readFile(file);
        const std::string hash = toText(hashBytes64(bytes.size(), bytes.data(), 0));
        hashOfAll = hashBytes64(hash.size(), hash.data(), hashOfAll);
        // The hash makes the source change with the bytes, as the compiler would not notice otherwise.
        contents += "    .balign 16\n" + label + ":\n    .incbin " + inQuotes(fs::absolute(file)) + " /* " + hash +
                    " */\n" + label + "End:\n    .byte 0\n";
        labels +=
            "extern \"C\" __attribute__((visibility(\"hidden\"))) const byte " + label + "[], " + label + "End[];\n";
        entries += "    {" + std::to_string(id) + ", " + inQuotes(type) + ", " +
                   (name.empty() ? "nullptr" : inQuotes(name)) + ", " + label + ", " + label + "End},\n";
    }
    std::string getText() const
    {
        return "#include \"platform/loader/resources.h\"\n\nQUIRN_LIBRARY(" + inQuotes(ownInterface()) +
               ")\n\nasm(R\"resources(\n    .pushsection .rodata\n" + contents + "    .popsection\n)resources\");\n" +
               labels + "\nextern \"C\" const QueryResource quirnQueryResources[] = {\n" + entries +
               "    {0, nullptr, nullptr, nullptr, nullptr}};\n";
    }

    /// Returns a hash that changes if any of the resources changes.
    std::string getHash() const { return toText(hashOfAll); }

private:
    unsigned count = 0;
    hash64_t hashOfAll = 0;
    std::string contents, labels, entries;
};

/// Returns the code of what the engine looks for in a library whose source lists the steps.
std::string exportSteps(const IPropertyTree &workunit)
{
    std::string graphs, steps;
    for (const IPropertyTree &graph : eachMatch(workunit, "Graphs/Graph"))
        graphs += (graphs.empty() ? "" : ", ") + inQuotes(graph.queryAttribute("@name"));
    for (const IPropertyTree &node : eachMatch(workunit, "Graphs//node"))
        if (node.readInt("att[@name='_kind']/@value") > int(VAKsubgraph))
            steps += "QUIRN_STEP(" + std::to_string(node.readInt("@id")) + ")\n";
    return "\n#include \"platform/loader/steptable.h\"\n\nQUIRN_GRAPHS(" + graphs + ")\n" + steps;
}

/// Returns a warning for each graph without steps, and one if clients could run what only makes data.
std::string findSlips(const std::string &file, const std::string &name, const QueryDescription &listed)
{
    const auto warn = [&](const IPropertyTree &at, const std::string &message) {
        return file + ":" + std::to_string(listed.lines.at(&at)) + ": warning: " + message + "\n";
    };
    std::string warnings;
    for (const IPropertyTree &graph : eachMatch(*listed.query, "Graph"))
        if (!graph.exists("Subgraph/Activity"))
            warnings += warn(graph, "the graph " + inQuotes(graph.queryText("@name")) +
                                        " has no steps. Write query.beginGraph above its steps");
    const IPropertyTree *const write = listed.query->queryChild("//Activity[@kind='indexwrite']");
    if (write && !listed.query->exists("//Activity[@kind='workunitwrite']") && !name.ends_with("_data"))
        warnings +=
            warn(*write, "any client can write this index, because the name of the query does not end in _data. "
                         "Call it " +
                             name + "_data if only ./run is to write the index");
    return warnings;
}
} // namespace

std::string embedQuery(const EmbedRequest &request)
{
    std::string file = request.description, steps, warnings;
    if (!request.object.empty()) {
        steps = readObjectSection(request.object.c_str(), QUIRN_STEP_SECTION);
        const std::string beside = fs::path(file).replace_extension(".xml");
        if (steps.empty() && fs::exists(beside))
            file = beside;
        else if (isDescription(beside))
            warnings = beside + ":1: warning: the steps here are not used, because " + file +
                       " has a QUIRN_QUERY. Remove one of the two\n";
    }
    const bool listsSteps = !file.ends_with(".xml");
    Owned<IPropertyTree> workunit(
        compileQueryDescription(file.c_str(), request.name.c_str(), listsSteps ? &steps : nullptr));
    const OwnCode code(request.sources.empty() ? "" : readFile(request.sources), request.engine);
    if (listsSteps)
        warnings += findSlips(file, request.name, readListedSteps(steps)) +
                    code.findUnused(file, readObjectSection(request.object.c_str(), ".strtab"));
    StringBuffer xml;
    toXML(workunit.get(), xml);
    fs::path directory = request.directory;
    fs::create_directories(directory);
    fs::path workunitFile = directory / "workunit.xml";
    writeFile(workunitFile, {xml.text(), xml.length()});

    ResourceTable table;
    table.add(1, "WORKUNIT", "", workunitFile);
    for (unsigned i = 0; i < request.data.size(); i++)
        table.add(i + 1, "DATA", "", request.data[i]);
    for (unsigned i = 0; i < request.manifest.size(); i++) {
        const auto &[type, file] = request.manifest[i];
        std::string name = fs::path(file).filename();
        if (!isPlainDllName(name.c_str()))
            throwErrorf(MSGAUD_user, DllErrManifestName, "Invalid name of a manifest file: %s", name.c_str());
        table.add(i + 1, type, name, file);
    }
    if (!request.sources.empty()) {
        const std::string &own = code.getText();
        writeFile(directory / "madefrom", table.getHash() + "\n" + toText(hashBytes64(own.size(), own.data(), 0)));
        table.add(1, "MADEFROM", "", directory / "madefrom");
    }
    writeFile(directory / "resources.cpp", table.getText() + (listsSteps ? exportSteps(*workunit) : ""));
    return warnings;
}
