// What agents are told of a file: its parts, their places and the layouts of its rows.

#include "kzn/kznfile/subfile.h"
#include "platform/core/buffer.h"
#include "tests/fuzz/fuzz.h"

static void useParts(IFileDescriptor &file)
{
    for (unsigned i = 0; i < file.countParts(); ++i) {
        IPartDescriptor *part = file.queryPartAt(i);
        if (!part)
            continue;
        for (unsigned copy = 0; copy < part->countCopies(); ++copy)
            reads([&] {
                RemoteFilename name;
                part->locateCopy(copy, name);
            });
        unsigned crc;
        part->getCrc(crc);
    }
}

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    MemoryBuffer in(size, data);
    std::vector<SubFile> subFiles;
    if (!reads([&] { subFiles = readSubFiles(in, "a::file"); }))
        return 0;
    for (const SubFile &sub : subFiles)
        for (const auto &file : {sub.descriptor, sub.remote})
            if (file)
                useParts(*file);
    MemoryBuffer out;
    writeSubFiles(out, subFiles, 1, false, false);
    MUST_HOLD(readSubFiles(out, "a::file").size() == subFiles.size());
    return 0;
}
