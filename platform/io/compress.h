// Compresses blocks and files.
#pragma once
#include "platform/core/buffer.h"
#include "platform/io/file.h"

enum : unsigned
{
    COMPRESS_METHOD_NONE = 0,
    COMPRESS_METHOD_LZ4 = 5,
    COMPRESS_METHOD_LZW_LITTLE_ENDIAN = 8 // callers use this number, but the bytes are packed with LZ4
};

// Appends a block, which contains its own length.
void compressToBuffer(MemoryBuffer &out, unsigned length, const void *data, unsigned method);
// Appends the unpacked bytes of exactly one block.
void decompressToBuffer(MemoryBuffer &out, MemoryBuffer &in);

// Packs the blocks of a file. `bound` identifies the place of the block, which cannot be unpacked anywhere else.
class ICompressor : public IInterface
{
public:
    virtual void compress(MemoryBuffer &out, size32_t len, const void *data, size32_t boundLen,
                          const void *bound) const = 0;
};
class IExpander : public IInterface
{
public:
    virtual void expand(MemoryBuffer &out, size32_t plainLen, size32_t len, const void *data, size32_t boundLen,
                        const void *bound) const = 0;
};
// Packs with LZ4 and then encrypts with AES-256-GCM.
ICompressor *createAESCompressor256(size32_t keyLen, const void *key);
IExpander *createAESExpander256(size32_t keyLen, const void *key);

// Creates a writer for a compressed file, which is written from front to back and becomes valid when it is closed.
// Returns null if the file cannot be opened, and errno tells why. A `recordSize` of 0 means variable sizes. `extend`
// appends to an existing file, whose old version stays valid until the file is closed.
IFileIO *createCompressedFileWriter(IFile *file, size32_t recordSize, bool extend, bool keepCRC,
                                    ICompressor *compressor /* or null */, unsigned method = COMPRESS_METHOD_LZ4,
                                    size32_t blockSize = 0, size32_t bufferSize = (unsigned)-1,
                                    IFEflags flags = IFEnone);
// Returns a reader for the unpacked data, which any number of threads may use. Returns null if the file cannot be
// opened, and throws error 3020 if it is not a compressed file.
IFileIO *createCompressedFileReader(IFile *file, IExpander *expander = nullptr, IFEflags flags = IFEnone);
// Does the same for a file that is open already. `name` is for messages.
IFileIO *createCompressedFileReader(IFileIO *taken, const char *name);
