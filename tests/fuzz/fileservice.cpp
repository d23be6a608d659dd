// What agents ask servers of files, and what these answer: the parts, their places and the layouts of their rows. Rows
// follow behind an answer, and are read by each of its layouts.

#include "kzn/kznfile/filequestion.h"
#include "platform/core/buffer.h"
#include "platform/io/compress.h"
#include "platform/runtime/record.h"
#include "tests/fuzz/rows.h"

#include <cstring>

namespace {

void tryQuestion(const uint8_t *data, size_t size)
{
    FileQuestion question, again;
    if (!question.read(data, unsigned(size)))
        return;
    MemoryBuffer written;
    question.write(written);
    MUST_HOLD(again.read(written.toByteArray(), written.length()));
    MUST_HOLD(again.isOpt == question.isOpt && again.isLocal == question.isLocal && !strcmp(again.name, question.name));
}

void useParts(IFileDescriptor &file)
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

void useLayout(IOutputMetaData &layout, const byte *rows, size32_t length)
{
    IOutputMetaData &stored = *rtlDiskForm(&layout);
    for (unsigned i = 0; i < 3 && length; ++i) {
        const size32_t size = stored.queryRecordAccessor(true).measure(rows, length);
        if (size == NotFound || !size)
            return;
        useRow(stored, rows);
        rows += size;
        length -= size;
    }
}

std::string written(const FileAnswer &answer)
{
    MemoryBuffer out;
    answer.write(out, 1, false);
    return {reinterpret_cast<const char *>(out.toByteArray()), out.length()};
}

} // namespace

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    tryQuestion(data, size);

    MemoryBuffer in(size, data);
    FileAnswer answer;
    if (!reads([&] { answer.read(in, "a::file"); }))
        return 0;
    for (const SubFile &sub : answer.subFiles) {
        for (const auto &file : {sub.descriptor, sub.remote})
            if (file)
                useParts(*file);
        if (sub.layout && in.remaining())
            useLayout(*sub.layout, data + (size - in.remaining()), in.remaining());
    }

    const std::string plain = written(answer);
    MemoryBuffer packed;
    packed.append(byte(0xff));
    compressToBuffer(packed, unsigned(plain.size()), plain.data(), COMPRESS_METHOD_LZ4);
    FileAnswer again;
    again.read(packed, "a::file");
    MUST_HOLD(written(again) == plain);
    return 0;
}
