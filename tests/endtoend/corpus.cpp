#include "tests/endtoend/corpus.h"
#include "platform/io/file.h"
#include "platform/runtime/record.h"
#include "platform/runtime/rowwriter.h"
#include "tests/endtoend/node.h"
#include "tests/kit/indexes.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

/// A top-level key follows the parts, if there are several.
static unsigned countFiles(unsigned numParts) { return numParts > 1 ? numParts + 1 : 1; }

struct Record
{
    uint32_t id, version;
};

/// Part 2 of the index NAME is the file NAME.2.
static void writeIndex(const std::string &folder, const std::string &name, unsigned version, unsigned numParts,
                       unsigned count, unsigned first, unsigned step, unsigned textSize)
{
    const char *layout = "bigunsigned4 id; payload: unsigned4 version; string text; bigunsigned8 place @fileposition";
    static const Owned<IOutputMetaData> meta(createRecordMeta(layout));
    std::vector<std::string> rows;
    for (unsigned id = first; rows.size() < count; id += step) {
        std::string text = std::to_string(id * 2654435761u);
        while (text.size() < textSize)
            text += text;
        MemoryBuffer row;
        RtlBufferRowBuilder builder(row);
        const uint64_t place = (id - 1) * sizeof(Record); // in the flat file
        builder.finish(
            RtlRowWriter(builder, *meta->queryTypeInfo()).put(id).put(version).put(text).put(place).finish());
        rows.emplace_back(reinterpret_cast<const char *>(row.toByteArray()), row.length());
    }
    const std::string written = TestIndex(layout, std::move(rows)).write(folder, numParts)->queryFileName();
    for (unsigned part = 1; part <= countFiles(numParts); ++part)
        fs::rename(folder + "/" + written + "." + std::to_string(part),
                   folder + "/" + name + "." + std::to_string(part));
}

/// With its size and time, a part that is missing is lost. Otherwise a file that is optional may lack it.
static std::string describePart(const std::string &path, unsigned part)
{
    CDateTime time;
    StringBuffer text;
    Owned<IFile>(createFileObject(path.c_str()))->getModified(time);
    time.dropFraction();
    return "<Part num='" + std::to_string(part) + "' size='" + std::to_string(fs::file_size(path)) + "' modified='" +
           time.getText(text).text() + "'/>";
}

std::string writeCorpusData(const std::string &folder, const std::string &path, unsigned version, unsigned numParts)
{
    fs::create_directories(folder);
    std::string elements;
    auto write = [&](const char *name, unsigned count, unsigned first, unsigned step, unsigned textSize) {
        writeIndex(folder, name, version, numParts, count, first, step, textSize);
        elements += "<File id='corpus::" + std::string(name) + "' kind='key' directory='" + path + "' partmask='" +
                    name + ".%p' numparts='" + std::to_string(countFiles(numParts)) + "'>";
        for (unsigned part = 1; part <= countFiles(numParts); ++part)
            elements += describePart(folder + "/" + name + "." + std::to_string(part), part);
        elements += "</File>";
    };
    write("stock", 3000, 1, 1, 200);
    std::ofstream flat(folder + "/flat.1");
    for (uint32_t id = 1; id <= 3000; ++id) {
        const Record record{id, version};
        flat.write(reinterpret_cast<const char *>(&record), sizeof(record));
    }
    elements += "<File id='corpus::flat' directory='" + path + "' partmask='flat.%p' numparts='1'/>";
    write("odd", 1500, 1, 2, 60);
    write("even", 1500, 2, 2, 60);
    write("big", 8000, 1, 1, 300);
    elements += "<SuperFile id='corpus::all'><SubFile value='corpus::odd'/><SubFile value='corpus::even'/></SuperFile>";
    write("small", 100, 1, 1, 60);
    return elements;
}

std::vector<std::string> listCorpusLibraries()
{
    std::vector<std::string> libraries;
    for (const auto &file : fs::directory_iterator(builtFile("lib/corpus")))
        libraries.push_back(file.path());
    std::sort(libraries.begin(), libraries.end());
    return libraries;
}

std::string difference(const std::string &wanted, const std::string &found)
{
    const auto same =
        size_t(std::mismatch(wanted.begin(), wanted.end(), found.begin(), found.end()).first - wanted.begin());
    const size_t from = same < 100 ? 0 : same - 100;
    return "wanted: ..." + wanted.substr(from, 300) + "\nfound:  ..." + found.substr(from, 300);
}
