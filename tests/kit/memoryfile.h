/*
 * Serves reads from a string held in memory and reports a size that may differ from it. Reads go
 * by the bytes that exist, size() only by the claim. Calls that would change the file throw.
 */
#pragma once

#include "platform/core/error.h"
#include "platform/io/file.h"

#include <algorithm>
#include <cstring>
#include <string>

/// An open file with these bytes. `size` is the size that it reports.
class MemoryFile : public CInterfaceOf<IFileIO>
{
public:
    // Takes the size from the member, as the parameter is already moved from. So `bytes` must stay
    // declared before `claimed`.
    explicit MemoryFile(std::string bytes) : bytes(std::move(bytes)), claimed(this->bytes.size()) {}
    MemoryFile(std::string bytes, offset_t claimed) : bytes(std::move(bytes)), claimed(claimed) {}

    size32_t read(offset_t pos, size32_t len, void *data) override
    {
        // Clamped first, so that the subtraction below cannot wrap. Of 10 bytes, a read of 8 at 6
        // gives 4, and one at 12 gives 0.
        pos = std::min<offset_t>(pos, bytes.size());
        len = size32_t(std::min<offset_t>(len, bytes.size() - pos));
        memcpy(data, bytes.data() + pos, len);
        return len;
    }
    offset_t size() override { return claimed; }
    size32_t write(offset_t, size32_t, const void *) override { throwUnexpectedCall("write"); }
    offset_t appendFile(IFile *, offset_t, offset_t) override { throwUnexpectedCall("appendFile"); }
    void setSize(offset_t) override { throwUnexpectedCall("setSize"); }
    void flush() override {}
    void close() override {}
    uint64_t getStatistic(StatisticKind) override { return 0; }

private:
    const std::string bytes;
    const offset_t claimed;
};
