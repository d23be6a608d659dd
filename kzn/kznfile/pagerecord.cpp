#include "kzn/kznfile/pagerecord.h"
#include "kzn/kzn/errors.h"
#include "platform/index/keycache.h"
#include "platform/observe/log.h"

#include <algorithm>
#include <cstring>

constexpr unsigned pageSize = 1 << cachePageBits;

/// Calls add(page) for each page of the range. Ignores a range beyond the largest page number, because no file is that
/// large.
template <class F> static void forEachPage(offset_t pos, offset_t length, F add)
{
    if (!length || pos + length < pos || (pos + length - 1) >> (cachePageBits + CacheInfoEntry::numberBits))
        return;
    for (uint64_t page = pos >> cachePageBits; page <= (pos + length - 1) >> cachePageBits; ++page)
        add(page);
}

void CacheReportingBuffer::note(unsigned fileIdx, offset_t pos, offset_t length)
{
    offset_t room = offset_t(recentReadSize) << cachePageBits;
    if (length > room) { // the range would overwrite its own beginning
        pos += length - room;
        length = room;
    }
    forEachPage(pos, length, [&](uint64_t page) {
        CacheInfoEntry entry(fileIdx, page, CacheInfoEntry::PageTypeDisk);
        uint64_t place = recentReadHead.fetch_add(1, std::memory_order_relaxed);
        recentReads[place % recentReadSize].store(entry.u, std::memory_order_relaxed);
    });
}

void CacheReportingBuffer::addEntries(std::vector<CacheInfoEntry> &out) const
{
    uint64_t count = std::min<uint64_t>(recentReadHead, recentReadSize);
    out.reserve(out.size() + count);
    for (uint64_t i = 0; i < count; ++i)
        out.emplace_back().u = recentReads[i].load(std::memory_order_relaxed);
}

static CacheReportingBuffer *createBuffer(uint64_t trackSize)
{
    if (!trackSize)
        return nullptr;
    auto size = unsigned(std::min<uint64_t>(trackSize >> cachePageBits, UINT32_MAX));
    if (!size)
        throwErrorf(errorFile, "cacheTrackSize(%u) is the size in bytes it cannot be < %u", unsigned(trackSize),
                    pageSize);
    if (traceLevel)
        DBGLOG("Creating CacheReportingBuffer with %u elements", size);
    return new CacheReportingBuffer(size);
}

PageRecord::PageRecord(uint64_t trackSize) : buffer(createBuffer(trackSize)) {}

unsigned PageRecord::addFile(const char *name, unsigned channel)
{
    LockScope block(crit);
    const bool wouldEndItsName = strpbrk(name, "|\n"); // when the record is read
    if (!buffer || files.size() == CacheInfoEntry::maxFiles || wouldEndItsName)
        return ~0U;
    // The same file may be added again and again.
    auto [known, isNew] = indexes.try_emplace({name, channel}, unsigned(files.size()));
    if (isNew)
        files.push_back({name, channel});
    return known->second;
}

std::vector<CacheInfoEntry> PageRecord::getPages() const
{
    class NodeRecorder final : public CInterfaceOf<ICacheInfoRecorder>
    {
    public:
        explicit NodeRecorder(std::vector<CacheInfoEntry> &pages) : pages(pages) {}
        void noteWarm(unsigned fileIdx, offset_t pos, unsigned len, NodeType type) override
        {
            unsigned pageType = type <= NodeBlob ? unsigned(type) : unsigned(CacheInfoEntry::PageTypeDisk);
            if (fileIdx < CacheInfoEntry::maxFiles)
                forEachPage(pos, len, [&](uint64_t page) { pages.emplace_back(fileIdx, page, pageType); });
        }

    private:
        std::vector<CacheInfoEntry> &pages;
    };

    std::vector<CacheInfoEntry> pages;
    if (!buffer)
        return pages;
    buffer->addEntries(pages);
    NodeRecorder nodes(pages);
    getNodeCacheInfo(nodes);
    std::sort(pages.begin(), pages.end());
    auto isSamePage = [](CacheInfoEntry a, CacheInfoEntry b) {
        return a.u >> CacheInfoEntry::typeBits == b.u >> CacheInfoEntry::typeBits;
    };
    pages.erase(std::unique(pages.begin(), pages.end(), isSamePage), pages.end());
    return pages;
}

using PageIterator = std::vector<CacheInfoEntry>::const_iterator;

/// Appends the adjacent pages that begin with `first`, and returns the page after them.
static PageIterator appendNeighbours(PageIterator first, PageIterator end, StringBuffer &out)
{
    PageIterator next = first + 1;
    while (next != end && next->page() == next[-1].page() + 1 && next->type() == first->type())
        ++next;
    out.append(' ');
    if (first->type() != CacheInfoEntry::PageTypeDisk)
        out.append('*').append(cacheNodeLetters[first->type()]);
    out.appendFormat("%llx", (unsigned long long)first->page());
    if (next - first > 1)
        out.appendFormat("-%llx", (unsigned long long)next[-1].page());
    return next;
}

void PageRecord::format(const std::vector<CacheInfoEntry> &pages, unsigned channel, StringBuffer &out) const
{
    LockScope block(crit);
    for (PageIterator at = pages.begin(); at != pages.end();) {
        const unsigned fileIdx = at->file();
        PageIterator end = std::find_if(at, pages.end(), [&](CacheInfoEntry page) { return page.file() != fileIdx; });
        bool isWanted = fileIdx < files.size() && (channel == allChannels || files[fileIdx].channel == channel);
        if (isWanted) {
            out.append(files[fileIdx].channel).append('|').append(files[fileIdx].name.get()).append('|');
            while (at != end)
                at = appendNeighbours(at, end, out);
            out.append('\n');
        }
        at = end;
    }
}
