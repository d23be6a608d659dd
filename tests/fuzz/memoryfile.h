/*
 * Keeps the content of a file in a string, so that code written for files can run without a disk.
 * The file name object holds a link to one such file and hands out that same object on each
 * opening, so what was written through one opening is seen by the next. Opening it to create
 * empties the bytes first; other modes leave them. The remaining file operations do nothing or
 * report failure.
 */
#pragma once

#include "platform/io/file.h"
#include "platform/observe/statistics.h"

#include <algorithm>
#include <cstring>
#include <string>

class MemoryFile : public CInterfaceOf<IFileIO>
{
public:
    /// `atOnce`: the most that one call reads.
    explicit MemoryFile(std::string bytes = {}, size_t atOnce = SIZE_MAX) : bytes(std::move(bytes)), atOnce(atOnce) {}
    // May give less than was asked for: with atOnce 3, a read of 10 bytes returns at most 3, and
    // the caller has to go on from there. At or behind the end it returns 0.
    size32_t read(offset_t pos, size32_t len, void *data) override
    {
        if (pos >= bytes.size())
            return 0;
        return size32_t(bytes.copy(static_cast<char *>(data), std::min<size_t>(len, atOnce), pos));
    }
    offset_t size() override { return bytes.size(); }
    size32_t write(offset_t pos, size32_t len, const void *data) override
    {
        // Grows but does not shrink. With 3 bytes held, writing 2 at position 5 gives 7 bytes, of
        // which those at 3 and 4 are zero.
        bytes.resize(std::max<size_t>(bytes.size(), pos + len));
        std::copy_n(static_cast<const char *>(data), len, bytes.begin() + ptrdiff_t(pos));
        return len;
    }
    offset_t appendFile(IFile *, offset_t, offset_t) override { return 0; }
    void setSize(offset_t size) override { bytes.resize(size); }
    void flush() override {}
    void close() override {}
    uint64_t getStatistic(StatisticKind) override { return 0; }

    std::string bytes;

private:
    const size_t atOnce;
};

/// The name of one, under which it can be opened and written anew.
class MemoryFileName : public CInterfaceOf<IFile>
{
public:
    explicit MemoryFileName(MemoryFile *file) : file(file) {}

    const char *queryFilename() const override { return "in memory"; }
    bool exists() override { return true; }
    bool isDirectory() override { return false; }
    bool isURL() const override { return false; }
    offset_t size() override { return file->size(); }
    bool getModified(CDateTime &) override { return false; }
    void setModified(const CDateTime &) override {}
    IFileIO *open(IFOmode mode) override
    {
        if (mode == IFOcreate)
            file->setSize(0);
        return file.getLink();
    }
    IMappedFile *openMapped() override { return nullptr; }
    bool remove() override { return false; }
    void moveTo(const char *) override {}
    bool makeDirectory() override { return false; }
    void getEntries(StringArray &) override {}

private:
    const Linked<MemoryFile> file;
};
