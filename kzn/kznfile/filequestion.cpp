#include "kzn/kznfile/filequestion.h"

#include "kzn/kznfile/filecache.h"
#include "platform/core/buffer.h"
#include "platform/io/compress.h"
#include "platform/tree/tree.h"

void FileQuestion::write(MemoryBuffer &out) const { out.append(isOpt).append(isLocal).append(name); }

bool FileQuestion::read(const void *question, unsigned length)
{
    constexpr unsigned flags = 2;
    auto text = static_cast<const char *>(question);
    if (length <= flags || text[length - 1])
        return false;
    isOpt = text[0];
    isLocal = text[1];
    name = text + flags;
    return true;
}

void FileAnswer::write(MemoryBuffer &out, unsigned channel, bool isLocal) const
{
    out.append(byte(isIndex ? QUIRN_KEY : QUIRN_FILE));
    timeStamp.serialize(out);
    out.append(checkSum).append(size).append(isSuper);
    writeSubFiles(out, subFiles, channel, isLocal, isIndex);
    out.append(bool(properties));
    if (!properties)
        return;
    // Without its children, which are the parts.
    Owned<IPropertyTree> attributes(createPTree(properties->queryName()));
    Owned<IPTreeAttributeIterator> each(properties->getAttributes());
    for (bool more = each->first(); more; more = each->next())
        attributes->setAttribute(each->queryName(), each->queryValue());
    serializePTree(attributes.get(), out);
}

// The first byte of a packed answer. Other answers begin with the kind of the file.
constexpr byte isPacked = 0xff;

void packFileAnswer(MemoryBuffer &answer)
{
    constexpr unsigned fitsAnyDatagram = 32768;
    if (answer.length() <= fitsAnyDatagram)
        return;
    MemoryBuffer packed;
    packed.append(isPacked);
    compressToBuffer(packed, answer.length(), answer.toByteArray(), COMPRESS_METHOD_LZ4);
    answer.swap(packed);
}

static void readPlain(FileAnswer &answer, MemoryBuffer &in, const char *fileName)
{
    byte kind;
    in.read(kind);
    answer.isIndex = kind == QUIRN_KEY;
    answer.timeStamp.deserialize(in);
    in.read(answer.checkSum).read(answer.size).read(answer.isSuper);
    answer.subFiles = readSubFiles(in, fileName);
    bool hasProperties;
    in.read(hasProperties);
    if (hasProperties)
        answer.properties.take(deserializePTree(in));
}

void FileAnswer::read(MemoryBuffer &in, const char *fileName)
{
    if (!in.remaining() || in.peek<byte>() != isPacked)
        return readPlain(*this, in, fileName);
    in.skip(1);
    MemoryBuffer plain;
    decompressToBuffer(plain, in);
    readPlain(*this, plain, fileName);
}
