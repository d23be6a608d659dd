/*
 * Holds open keys in two levels, parts and their sub-files, and tells by its contents whether a
 * file is an index. Both containers keep the order of the appends, nulls included, so a place in
 * them is the number of a part or sub-file. The check by path ends in the one that opens the file.
 */
#include "platform/index/keyindex.h"
#include "platform/core/descriptor.h"
#include "platform/core/error.h"
#include "platform/index/format.h"
#include "platform/io/file.h"

using namespace keyfile;

namespace {

class KeyIndexSet : public CInterfaceOf<IKeyIndexSet>
{
public:
    void append(IKeyIndex *key) override { keys.emplace_back(key); }
    unsigned count() const override { return unsigned(keys.size()); }
    IKeyIndex *queryKey(unsigned subFile) const override
    {
        REQUIRE(subFile < keys.size());
        return keys[subFile].get();
    }

private:
    std::vector<Linked<IKeyIndex>> keys;
};

class KeyArray : public CInterfaceOf<IKeyArray>
{
public:
    void append(IKeyIndexSet *set) override { sets.emplace_back(set); }
    unsigned length() const override { return unsigned(sets.size()); }
    IKeyIndexSet *querySet(unsigned part) const override { return part < sets.size() ? sets[part].get() : nullptr; }

private:
    std::vector<Linked<IKeyIndexSet>> sets;
};

// Each test relies on those before it: nodeSize counts only once the head was read whole and
// accepted. With nodes of 8192 bytes the least size is 16384, and the tail is then read at 8192,
// where it has to repeat the head.
bool isIndex(IFileIO &file)
{
    const offset_t size = file.size();
    FileHead head;
    FileTail tail;
    return file.read(0, sizeof(head), &head) == sizeof(head) && isHead(head) && size >= 2 * uint64_t(head.nodeSize) &&
           size % head.nodeSize == 0 && file.read(size - head.nodeSize, sizeof(tail), &tail) == sizeof(tail) &&
           memcmp(&tail.head, &head, sizeof(head)) == 0 && tail.hash == hashOf(tail);
}

} // namespace

IKeyIndexSet *createKeyIndexSet() { return new KeyIndexSet; }
IKeyArray *createEmptyKeyArray() { return new KeyArray; }

bool isIndexFile(IFile *file)
{
    Owned<IFileIO> io(file->open(IFOread));
    // A missing file gives false, while other failures to open throw.
    if (!io && !isMissingFile(errno))
        throwSystemError(errno, "Could not open file", file->queryFilename());
    return io && isIndex(*io);
}

bool isIndexFile(const char *path)
{
    Owned<IFile> file(createFileObject(path));
    return isIndexFile(file.get());
}
