#include "tests/fuzz/fuzz.h"

// Index files that were changed and then sealed again, so that all their checksums hold, and cursors from elsewhere.
//
// The input: one byte whose bits choose the file and how it is read; one byte for the number of changes; for each the
// node, u16 place in it and what is added there; the rest is a cursor behind its first 13 bytes, which are right.

#include "platform/core/buffer.h"
#include "platform/core/text.h"
#include "platform/index/format.h"
#include "platform/index/keybuilder.h"
#include "platform/index/keycache.h"
#include "platform/io/stream.h"
#include "platform/observe/statistics.h"
#include "platform/runtime/activities/write.h"
#include "platform/tree/tree.h"
#include "tests/fuzz/memoryfile.h"

#include <memory>
#include <random>

using namespace keyfile;

namespace {

class MemoryMapping : public CInterfaceOf<IMappedFile>
{
public:
    explicit MemoryMapping(const std::string &from) : bytes(new byte[from.size()]), size(from.size())
    {
        memcpy(bytes.get(), from.data(), size);
    }
    const byte *queryData() const override { return bytes.get(); }
    size_t querySize() const override { return size; }
    bool isDamaged() const override { return false; }
    bool wasChanged() override { return false; }

private:
    const std::unique_ptr<byte[]> bytes;
    const size_t size;
};

class DelayedMemory : public CInterfaceOf<IDelayedFile>
{
public:
    explicit DelayedMemory(MemoryFile *file) : file(file) {}
    IMappedFile *getMappedFile() override { return new MemoryMapping(file->bytes); }
    IFileIO *getFileIO() override { return file.getLink(); }

private:
    Linked<MemoryFile> file;
};

struct Sample
{
    static constexpr unsigned rows = 40;

    explicit Sample(const char *layout) : meta(createRecordMeta(layout)) {}

    void build(bool isVariable)
    {
        struct Helper : IHVundIndexWriteArg
        {
            void Link() const override {}
            bool Release() const override { return false; }
            IOutputMetaData *queryDiskRecordSize() override { return meta; }
            const VundBloomFilter *const *queryBloomFilters() override { return blooms; }
            IOutputMetaData *meta;
            const VundBloomFilter onFirst{1, 100, 0.01}, *blooms[2] = {&onFirst, nullptr};
        } helper;
        helper.meta = meta.get();
        Owned<MemoryFile> file(new MemoryFile);
        Owned<IFileIOStream> out(createBufferedIOStream(file.get()));
        Owned<IKeyBuilder> builder(createKeyBuilder(out.get(), isVariable ? KBFvariablesize : 0u, 32767, 4096, 6, 0,
                                                    &helper, nullptr, true, false));
        std::mt19937 random(1); // few rows are to fill several leaves
        for (unsigned i = 0; i < rows; i++) {
            const std::string blob(i % 30 ? i % 40 : 6000, char(i));
            const uint64_t id = i % 10 ? 0 : builder->createBlob(size32_t(blob.size()), blob.data());
            const uint32_t length = isVariable ? i * 37 % 800 : 150;
            std::string row{0, char(i >> 8), char(i), 'a', 'b', char('a' + i % 3)};
            row.append(reinterpret_cast<const char *>(&id), 8);
            if (isVariable)
                row.append(reinterpret_cast<const char *>(&length), 4);
            for (unsigned j = 0; j < length; j++)
                row += char(i % 4 ? random() : i);
            builder->addRow(row.data(), i, size32_t(row.size()));
        }
        Owned<IPropertyTree> metadata(createPTree("metadata"));
        metadata->writeText("_record_OXT", meta->queryTypeInfo()->queryLayout());
        builder->finish(metadata.get(), nullptr, 0, 0);
        bytes = file->bytes;
        for (size_t at = 4096; at + 4096 < bytes.size(); at += 4096 * header(bytes, at).span)
            nodes.push_back(at);
        nodes.push_back(bytes.size() - 4096);
    }
    static NodeHeader header(const std::string &bytes, size_t at) { return load<NodeHeader>(asBytes(bytes) + at); }
    static const byte *asBytes(const std::string &bytes) { return reinterpret_cast<const byte *>(bytes.data()); }

    void seal(std::string &changed) const
    {
        const FileHead head = load<FileHead>(asBytes(bytes));
        for (size_t at : nodes) {
            const uint32_t span = header(changed, at).span;
            if (at == nodes.back() || span > (changed.size() - at) / 4096 || !span)
                continue;
            const uint32_t hash = hashOf(asBytes(changed) + at, 4096, uint32_t(at / 4096), head.build);
            memcpy(&changed[at + offsetof(NodeHeader, hash)], &hash, 4);
        }
        FileTail tail = load<FileTail>(asBytes(changed) + nodes.back());
        tail.head = head;
        tail.hash = hashOf(tail);
        memcpy(&changed[nodes.back()], &tail, sizeof(tail));
    }

    Owned<IOutputMetaData> meta;
    std::string bytes;
    std::vector<size_t> nodes;
};

uint64_t useRow(const RtlRecord &record, const byte *row)
{
    uint64_t sum = 0;
    RtlDynRow view(record, row);
    for (unsigned i = 0; i < record.countFields(); i++)
        sum += byte(*view.queryField(i)) + record.typeOf(i).valueSize(view.queryField(i));
    return sum;
}
uint64_t useRow(const RtlRecord &record, const IKeyManager &manager)
{
    return useRow(record, manager.queryRow()) + manager.queryFilePosition();
}

struct AllRows
{
    std::string bytes;
    bool wereRefused; // at some place behind them
};

AllRows rowsOf(const RtlRecord &record, IKeyIndex *key, unsigned most)
{
    AllRows all;
    all.wereRefused = !reads([&] {
        Owned<IKeyManager> manager(createLocalKeyManager(record, key, nullptr, true, true));
        manager->sealFilter();
        manager->rewind(false);
        const auto add = [&](const byte *row, size32_t size) {
            all.bytes.append(reinterpret_cast<const char *>(row), size);
        };
        if (most == 1)
            while (manager->nextMatch())
                add(manager->queryRow(), manager->queryRowSize());
        else
            for (KeyRows rows = manager->nextRows(most); rows.count; rows = manager->nextRows(most))
                for (unsigned i = 0; i < rows.count; i++)
                    add(rows[i], rows.sizeOf(i));
    });
    return all;
}

/// However many are read at once, they are the same; a damage may be noticed some rows earlier.
void compareWays(const RtlRecord &record, IKeyIndex *key)
{
    const AllRows single = rowsOf(record, key, 1), many = rowsOf(record, key, 15);
    MUST_HOLD(single.wereRefused == many.wereRefused);
    const size_t both = std::min(single.bytes.size(), many.bytes.size());
    MUST_HOLD(single.wereRefused || single.bytes.size() == many.bytes.size());
    MUST_HOLD(!single.bytes.compare(0, both, many.bytes, 0, both));
}

void readAll(const RtlRecord &record, IKeyIndex *key, unsigned stepOffset, uint64_t build, MemoryBuffer &cursorEnd)
{
    uint64_t sum = 0;
    auto create = [&](const char *condition, const char *other = nullptr) {
        IKeyManager *manager = stepOffset ? createSingleKeyMerger(record, key, stepOffset, nullptr, true, true)
                                          : createLocalKeyManager(record, key, nullptr, true, true);
        manager->append(FFnone, createFieldFilter(record, condition));
        if (other)
            manager->append(FFnone, createFieldFilter(record, other));
        manager->sealFilter();
        return manager;
    };
    reads([&] {
        Owned<IKeyManager> manager(create("a=5..20,30"));
        manager->rewind(false);
        while (manager->nextMatch()) {
            sum += useRow(record, *manager);
            uint64_t id;
            size32_t size;
            memcpy(&id, manager->queryRow() + 6, 8);
            reads([&] { sum += *manager->fetchBlob(id, size, nullptr); });
            manager->dropBlobs();
        }
    });
    reads([&] {
        Owned<IKeyManager> manager(create("b=aba,abc"));
        sum += manager->countMatches();
        manager->rewind(false);
        while (manager->nextMatch() && manager->skipTo(stepOffset, 2, "\5\5"))
            sum += useRow(record, *manager);
    });
    reads([&] {
        Owned<IKeyManager> manager(create("a=3..35"));
        manager->rewind(false);
        for (KeyRows rows = manager->nextRows(15); rows.count; rows = manager->nextRows(15))
            for (unsigned i = 0; i < rows.count; i++)
                sum += useRow(record, rows[i]);
        manager->rewind(false);
        while (manager->nextMatch() && manager->skipMatches(5))
            sum += *manager->queryKey();
    });
    reads([&] {
        Owned<IKeyManager> manager(create("a=2..20", "b=abb..abc"));
        manager->rewind(false);
        for (KeyRows rows = manager->nextRows(15); rows.count; rows = manager->nextRows(15))
            for (unsigned i = 0; i < rows.count; i++)
                sum += useRow(record, rows[i]);
    });
    reads([&] {
        MemoryBuffer cursor;
        cursor.append(byte(1)).append(uint32_t(1)).append(build);
        cursor.append(cursorEnd.length(), cursorEnd.toByteArray());
        Owned<IKeyManager> manager(create("a=*"));
        manager->restoreCursor(cursor);
        manager->rewind(true);
        for (unsigned i = 0; i < 100 && manager->nextMatch(); i++)
            sum += useRow(record, *manager);
    });
    reads([&] { Owned<IPropertyTree> metadata(key->getMetadata()); });
    asm volatile("" : : "r"(sum)); // so that all of it is read
}

} // namespace

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    static Sample *const samples = [] {
        static Sample made[] = {
            Sample("bigunsigned3 a; string3 b; payload: unsigned8 blob; string150 t; bigunsigned8 p @fileposition"),
            Sample("bigunsigned3 a; string3 b; payload: unsigned8 blob; string t; bigunsigned8 p @fileposition")};
        made[0].build(false);
        made[1].build(true);
        return made;
    }();
    if (size < 2)
        return 0;
    const Sample &sample = samples[data[0] % 2];
    Owned<MemoryFile> file(new MemoryFile);
    file->bytes = sample.bytes;
    size_t at = 2;
    for (unsigned i = 0; i < data[1] && at + 4 <= size; i++, at += 4) {
        const size_t place = sample.nodes[data[at] % sample.nodes.size()] + load<uint16_t>(data + at + 1) % 4096;
        file->bytes[place] = char(file->bytes[place] + data[at + 3]);
    }
    sample.seal(file->bytes);
    MemoryBuffer cursorEnd(size - at, data + at);

    Owned<IDelayedFile> delayed(new DelayedMemory(file.get()));
    useMemoryMappedIndexes = data[0] & 2;
    {
        Owned<IKeyIndex> key(createKeyIndex("fuzzed", 0, delayed.get(), 7, false, 0));
        const RtlRecord &record = *sample.meta->queryTypeInfo();
        compareWays(record, key.get());
        readAll(record, key.get(), data[0] >> 2 & 1, load<FileHead>(Sample::asBytes(sample.bytes)).build, cursorEnd);
    }
    clearKeyStoreCache(true);
    return 0;
}
