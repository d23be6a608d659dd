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
    size32_t read(offset_t pos, size32_t len, void *data) override
    {
        if (pos >= bytes.size())
            return 0;
        return size32_t(bytes.copy(static_cast<char *>(data), std::min<size_t>(len, atOnce), pos));
    }
    offset_t size() override { return bytes.size(); }
    size32_t write(offset_t pos, size32_t len, const void *data) override
    {
        bytes.resize(std::max<size_t>(bytes.size(), pos + len));
        memcpy(&bytes[pos], data, len);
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
