/*
 * Makes the rows in memory, writes them as an index of one or more parts into the subdirectory
 * "data", and describes these files in a package map. The package "lookup" has no files of its own
 * but gets them from its base, the package "data".
 */
#pragma once

// The index that the query "lookup" of the benchmarks reads, with its package map.

#include "bench/servers.h"
#include "platform/core/buffer.h"
#include "platform/runtime/record.h"
#include "platform/runtime/rowwriter.h"
#include "tests/kit/indexes.h"

#include <functional>

/// Rows whose ids ascend, by themselves from 0 on. Writes packages.xml into the directory.
template <class NameAt, class IdAt = std::identity>
void writeLookupData(const Directory &directory, unsigned numRows, unsigned numParts, NameAt nameAt, IdAt idAt = {})
{
    const char *layout = "bigunsigned4 id; payload: string name; bigunsigned8 place @fileposition";
    Owned<IOutputMetaData> meta(createRecordMeta(layout));
    std::vector<std::string> rows;
    rows.reserve(numRows);
    MemoryBuffer row;
    for (unsigned i = 0; i < numRows; ++i) {
        // The buffer is used again for each row. Without this, a row would still carry the bytes
        // of those before it.
        row.clear();
        RtlBufferRowBuilder builder(row);
        builder.finish(
            RtlRowWriter(builder, *meta->queryTypeInfo()).put(unsigned(idAt(i))).put(nameAt(i)).put(i).finish());
        rows.emplace_back(reinterpret_cast<const char *>(row.toByteArray()), row.length());
    }
    const std::string data = directory.place / "data";
    std::filesystem::create_directory(data);
    Owned<IResolvedFile> index = TestIndex(layout, std::move(rows)).write(data, numParts);
    // Four parts make five files, one part makes one.
    const unsigned numFiles = numParts > 1 ? numParts + 1 : 1; // a top-level key stands behind several
    std::string packages = "<PackageMap><Package id='data'><File id='bench::rows' kind='key' numparts='" +
                           std::to_string(numFiles) + "' directory='" + data + "' partmask='" + index->queryFileName() +
                           ".%p'>";
    // Part numbers begin with 1, and the names built here must match the partmask above. The sizes
    // are taken from the disk, so the index has to be written before.
    for (unsigned part = 1; part <= numFiles; ++part) {
        const std::string path = data + "/" + index->queryFileName() + "." + std::to_string(part);
        packages += "<Part num='" + std::to_string(part) + "' size='" +
                    std::to_string(std::filesystem::file_size(path)) + "'/>";
    }
    directory.write("packages.xml",
                    packages + "</File></Package><Package id='lookup'><Base id='data'/></Package></PackageMap>");
}
