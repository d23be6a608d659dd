// Compression of blocks and of files.
#pragma once
#include "platform/core/buffer.h"
#include "platform/io/file.h"

enum : unsigned
{
    COMPRESS_METHOD_NONE = 0,
    COMPRESS_METHOD_LZ4 = 5,
    COMPRESS_METHOD_LZW_LITTLE_ENDIAN = 8 // the number that callers give; the bytes inside are LZ4
};

// Appends one block that tells its own length.
void compressToBuffer(MemoryBuffer &out, unsigned length, const void *data, unsigned method);
// Appends the plain bytes of exactly one block.
void decompressToBuffer(MemoryBuffer &out, MemoryBuffer &in);

// A compression of a file's blocks. `bound` names the block's place: it does not expand anywhere else.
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
// LZ4, then AES-256-GCM.
ICompressor *createAESCompressor256(size32_t keyLen, const void *key);
IExpander *createAESExpander256(size32_t keyLen, const void *key);

// Writes front to back; the file is valid after close. Null when it cannot be opened (errno says why).
// `recordSize` 0 = variable. `extend` goes on behind an existing file, which stays whole until close.
IFileIO *createCompressedFileWriter(IFile *file, size32_t recordSize, bool extend, bool keepCRC,
                                    ICompressor *compressor /* or null */, unsigned method = COMPRESS_METHOD_LZ4,
                                    size32_t blockSize = 0, size32_t bufferSize = (unsigned)-1,
                                    IFEflags flags = IFEnone);
// The plain data, for any number of threads. Null when it cannot be opened; 3020 when it is not such a file.
IFileIO *createCompressedFileReader(IFile *file, IExpander *expander = nullptr, IFEflags flags = IFEnone);
