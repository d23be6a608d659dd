#pragma once

// Finds names that were changed in one place only: files that a program writes and nobody reads, and files that queries
// still read although no program writes them any more.

#include "launcher/dataprogram.h"

#include <map>
#include <string>

/// What data programs read and write.
struct ProgramFiles
{
    std::map<std::string, std::string> writers; // of each file in the catalogue; empty: no program writes it any more
    std::map<std::string, FileNames> read;      // by a program
};

class FileReaders
{
public:
    /// Reads from the store what its queries and package maps name.
    explicit FileReaders(const ProgramFiles &programs) : writers(programs.writers)
    {
        for (const auto &[program, files] : programs.read)
            add("the program " + program, files);
        Owned<IRemoteConnection> maps(querySDS().connect("PackageMaps", 0, StoreModeNone, storeTimeoutMs));
        for (const char *file : {"//SubFile", "//File", "//SuperFile"})
            for (const IPropertyTree &named : eachMatch(maps ? maps->queryTree() : none.get(), file))
                for (const char *attribute : {"@value", "@id"})
                    addFileName(inMaps, named.queryAttribute(attribute));
        forEachPublishedQuery([this](const char *, const char *query, const IConstWorkUnit &workunit) {
            add(std::string("the query ") + query, getFilesRead(&workunit));
            forEachActivity(&workunit, [this](const IPropertyTree &node) {
                for (const char *dynamic : {"att[@name='_file_dynamic']", "att[@name='_indexFile_dynamic']"})
                    choosesNames |= node.exists(dynamic);
            });
        });
    }
    /// Prints a note for each file that is only written and, if the programs are all that there are, only read.
    void printNotes(bool areAll) const
    {
        for (const auto &[file, writer] : writers) {
            const auto reader = readers.find(file);
            if (inMaps.count(file))
                continue;
            if (areAll && writer.empty() && reader != readers.end())
                fprintf(stderr,
                        "Note: no program in queries/ writes %s any more, but %s still reads it, with its old rows. If "
                        "the file has another name now, use this name there, too\n",
                        file.c_str(), reader->second.c_str());
            else if (!writer.empty() && reader == readers.end() && !choosesNames)
                fprintf(stderr, "Note: %s writes %s, but no query reads it, and no package map names it\n",
                        writer.c_str(), file.c_str());
        }
    }

private:
    void add(const std::string &reader, const FileNames &files)
    {
        for (const std::string &file : DataProgram::getMembers(files))
            readers.emplace(file, reader);
    }

    const std::map<std::string, std::string> &writers;
    const Owned<IPropertyTree> none{createPTree("None")};
    FileNames inMaps;
    std::map<std::string, std::string> readers; // by a file
    bool choosesNames = false;                  // whether a query only says in its runs what it reads
};
