/*
 * Writes each string to a file of its own on disk and describes these files as the parts of one
 * resolved file, "a::file".
 */
#include "tests/kit/datafile.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "platform/store/filedesc.h"
#include "platform/tree/tree.h"

#include <atomic>
#include <fstream>

Owned<IResolvedFile> writeDataFile(const std::string &directory, const std::vector<std::string> &parts)
{
    // The count goes on over all calls in the process, so two calls with the same directory still
    // write to different paths.
    static std::atomic<unsigned> filesWritten{0};
    Owned<IFileDescriptor> file(createFileDescriptor());
    file->setPartCount(unsigned(parts.size()));
    for (unsigned i = 0; i < parts.size(); ++i) {
        const std::string path = directory + "/part" + std::to_string(++filesWritten);
        // The stream is a temporary, so the part is flushed and closed when this statement ends.
        std::ofstream(path) << parts[i];
        Owned<IPropertyTree> part(createPTree("Part"));
        part->writeInt64("@size", int64_t(parts[i].size()));
        file->placePart(i, SocketEndpoint(), path.c_str(), part.detach());
    }
    Owned<IResolvedFileCreator> resolved(createResolvedFile("a::file", nullptr, false));
    resolved->addSubFile(file.get(), nullptr);
    return resolved;
}
