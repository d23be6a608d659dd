// Records which pages of which files are read, for the next start.
#pragma once

#include "kzncache/cacheinfo.h"
#include "platform/core/containers.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// A page as one number. Numbers are ordered by file, then by page, then by type, so that an index node comes before
/// the same page as data.
struct CacheInfoEntry
{
    enum PageType : unsigned // the first three are the same as in NodeType
    {
        PageTypeBranch = 0,
        PageTypeLeaf = 1,
        PageTypeBlob = 2,
        PageTypeDisk = 3 // data, or a page that is not known to be a node
    };
    static constexpr unsigned typeBits = 2, numberBits = 38;
    static constexpr unsigned maxFiles = 1 << (64 - numberBits - typeBits);

    uint64_t u = 0;

    CacheInfoEntry() = default;
    CacheInfoEntry(unsigned file, uint64_t page, unsigned type)
        : u(uint64_t(file) << (numberBits + typeBits) | page << typeBits | type)
    {
    }
    unsigned file() const { return unsigned(u >> (numberBits + typeBits)); }
    uint64_t page() const { return (u >> typeBits) & ((uint64_t(1) << numberBits) - 1); }
    PageType type() const { return PageType(u & ((1 << typeBits) - 1)); }
    auto operator<=>(const CacheInfoEntry &) const = default;
};

/// The pages that were read last. New ones overwrite the oldest. Any thread may use it, without a lock.
class CacheReportingBuffer
{
public:
    explicit CacheReportingBuffer(unsigned size) : recentReads(new std::atomic<uint64_t>[size] {}), recentReadSize(size)
    {
    }
    void note(unsigned fileIdx, offset_t pos, offset_t length);
    void clear() { recentReadHead = 0; }
    void addEntries(std::vector<CacheInfoEntry> &out) const;

private:
    const std::unique_ptr<std::atomic<uint64_t>[]> recentReads;
    const unsigned recentReadSize;
    /// Number of pages ever written; the next one is written at this position modulo the size.
    std::atomic<uint64_t> recentReadHead{0};
};

/// The recorded pages, with the names of their files. Any thread may use it.
class PageRecord
{
public:
    /// `trackSize` is the size in bytes of the page cache to record; 0 records nothing. Throws error 1410 if it is less
    /// than a page.
    explicit PageRecord(uint64_t trackSize);

    bool isActive() const { return buffer != nullptr; }
    /// Returns the index of the file; all ones if it is not recorded.
    unsigned addFile(const char *name, unsigned channel);
    void noteRead(unsigned fileIdx, offset_t pos, offset_t length)
    {
        if (buffer && fileIdx < CacheInfoEntry::maxFiles)
            buffer->note(fileIdx, pos, length);
    }
    void clear()
    {
        if (buffer)
            buffer->clear();
    }

    /// Returns the recorded pages, and the index nodes that are cached now.
    std::vector<CacheInfoEntry> getPages() const;
    static constexpr unsigned allChannels = ~0U;
    /// Appends a line for each file that the channel reads.
    void format(const std::vector<CacheInfoEntry> &pages, unsigned channel, StringBuffer &out) const;

private:
    struct File
    {
        StringAttr name;
        unsigned channel;
    };

    const std::unique_ptr<CacheReportingBuffer> buffer;
    mutable Mutex crit;
    std::vector<File> files GUARDED_BY(crit);
    /// Indexes in `files` by name and channel.
    std::map<std::pair<std::string, unsigned>, unsigned> indexes GUARDED_BY(crit);
};
