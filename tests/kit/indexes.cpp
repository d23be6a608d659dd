/*
 * Writes rows held in memory as a real index on disk and describes it as a resolved file that
 * activities can open. Rows are spread over the parts in their given order, and each part is
 * closed and opened again as a key before its size is published. With several parts, the reopened
 * keys are collected to build a top-level key, so that one has to be written last. The layout's
 * metadata supplies the keyed size, the format and its checksum.
 */
#include "tests/kit/indexes.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "platform/core/clock.h"
#include "platform/index/keybuilder.h"
#include "platform/index/keyindex.h"
#include "platform/io/file.h"
#include "platform/io/stream.h"
#include "platform/runtime/record.h"
#include "platform/runtime/storedlayout.h"
#include "platform/store/filedesc.h"
#include "platform/tree/tree.h"

#include <atomic>
#include <functional>

TestIndex::TestIndex(const char *layout, std::vector<std::string> rows)
    : meta(createRecordMeta(layout)), rows(std::move(rows))
{
}

namespace {

// Each row ends with its file position in these 8 bytes. A shorter row is not allowed, since the
// size of the rest would wrap around.
constexpr size32_t positionSize = 8;

/// Calls build with the stream, then opens what it wrote.
Owned<IKeyIndex> writeKey(const std::string &path, const std::function<void(IFileIOStream *)> &build)
{
    Owned<IFile> file(createFileObject(path.c_str()));
    Owned<IFileIOStream> out(createBufferedIOStream(Owned<IFileIO>(file->open(IFOcreate)).get()));
    build(out.get());
    // Has to happen before the file is opened for reading, because the buffered stream may still
    // hold the end of the key.
    out->close();
    return Owned<IKeyIndex>(
        createKeyIndex(path.c_str(), 0, Owned<IFileIO>(file->open(IFOread)).get(), NotFound, false, 0));
}

} // namespace

Owned<IResolvedFile> TestIndex::write(const std::string &directory, unsigned numParts, bool areTimesKnown) const
{
    // Shared by all instances, so that two indexes written to the same directory by one process
    // get different names.
    static std::atomic<unsigned> number{0};
    const std::string name = "test::index" + std::to_string(++number);
    const RtlRecord &record = *meta->queryTypeInfo();
    const size32_t keyedSize = rtlKeyedSize(meta.get());
    Owned<IFileDescriptor> file(createFileDescriptor());
    // Three parts give a count of 4, as the top-level key takes the place after them. A single
    // part stands alone.
    file->setPartCount(numParts > 1 ? numParts + 1 : 1);
    auto place = [&](unsigned part, const std::function<void(IFileIOStream *)> &build) {
        const std::string path = directory + "/" + name + "." + std::to_string(part + 1);
        Owned<IKeyIndex> key = writeKey(path, build);
        Owned<IPropertyTree> properties(createPTree("Part"));
        const Owned<IFile> written(createFileObject(path.c_str()));
        properties->writeInt64("@size", int64_t(written->size()));
        CDateTime modified;
        StringBuffer text;
        // Without this attribute the part still has its size, but no version that could be
        // compared.
        if (areTimesKnown && written->getModified(modified))
            properties->setAttribute("@modified", modified.getText(text).text());
        file->placePart(part, SocketEndpoint(), path.c_str(), properties.detach());
        return key;
    };

    Owned<IKeyIndexSet> keys(createKeyIndexSet());
    for (unsigned part = 0; part < numParts; ++part)
        keys->append(place(part, [&](IFileIOStream *out) {
                         const unsigned flags = record.getFixedSize() ? 0u : unsigned(KBFvariablesize);
                         Owned<IKeyBuilder> builder(
                             createKeyBuilder(out, flags, 32767, 4096, keyedSize, 0, nullptr, nullptr, true, false));
                         // The bounds of neighbouring parts are equal, so no row is lost or
                         // written twice: 10 rows in 3 parts give 0-3, 3-6 and 6-10. With fewer
                         // rows than parts, some parts stay empty.
                         for (size_t i = rows.size() * part / numParts; i < rows.size() * (part + 1) / numParts; ++i) {
                             const size32_t size = size32_t(rows[i].size()) - positionSize;
                             uint64_t position;
                             memcpy(&position, &rows[i][size], positionSize);
                             // The position is stored with its highest byte first, so it is
                             // swapped for the builder and left out of the row's size.
                             builder->addRow(rows[i].data(), __builtin_bswap64(position), size);
                         }
                         builder->finish(nullptr, nullptr, 0, 0);
                     }).get());
    if (numParts > 1)
        (void)place(numParts, [&](IFileIOStream *out) { buildTopLevelKey(out, keys.get(), 0); });

    IPropertyTree &properties = file->queryProperties();
    properties.setAttribute("@kind", "key");
    properties.writeInt64("@formatCrc", rtlFormatCrc(meta.get()));
    setRtlFormat(properties, meta.get());
    Owned<IResolvedFileCreator> resolved(createResolvedFile(name.c_str(), nullptr, false));
    resolved->addSubFile(file.get(), nullptr);
    return resolved;
}
