// kzncache FILE [-t LEVEL]: makes the system read the pages that a cache information file lists into its page cache.
// Trace level 1 reports each file, and level 2 each run of pages.
#include "kzncache/cacheinfo.h"
#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/io/file.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

namespace {

// Has one file open at a time. The size found in startFile bounds the runs of that file, while the
// counts of bytes and files go on until the report.
class PageWarmer final : public ICacheWarmer
{
public:
    explicit PageWarmer(int traceLevel) : traceLevel(traceLevel) {}
    // If an unknown kind of node throws in the middle of a line, endFile has not been called yet,
    // and the file is closed here.
    ~PageWarmer() { endFile(); }

    void startFile(const char *name) override
    {
        descriptor = open(name, O_RDONLY | O_CLOEXEC);
        off_t end = descriptor < 0 ? 0 : lseek(descriptor, 0, SEEK_END);
        // A file that cannot be opened gets size 0, so warmBlock makes no request with its invalid
        // descriptor.
        size = end > 0 ? offset_t(end) : 0;
        ++files;
        if (descriptor < 0)
            printf("Could not open %s: %s\n", name, strerror(errno));
        else if (traceLevel > 0)
            printf("Reading ahead %s\n", name);
    }
    bool warmBlock(const char *name, NodeType, offset_t startOffset, offset_t endOffset) override
    {
        // The file may be shorter than the listed pages. A run beyond its end is passed over and
        // the next one is still tried, but without an open file the rest of the line is skipped.
        endOffset = std::min(endOffset, size);
        if (startOffset >= endOffset)
            return descriptor >= 0;
        if (traceLevel > 1)
            printf("%s %llx-%llx\n", name, (unsigned long long)startOffset, (unsigned long long)endOffset);
        constexpr offset_t piece = 0x20000; // the system reads at most this much for one request
        // This has to come before the loop, which moves startOffset.
        bytes += endOffset - startOffset;
        // A run of 0x50000 bytes becomes requests for 0x20000, 0x20000 and 0x10000 bytes.
        for (; startOffset < endOffset; startOffset += piece)
            posix_fadvise(descriptor, off_t(startOffset), off_t(std::min(piece, endOffset - startOffset)),
                          POSIX_FADV_WILLNEED);
        return true;
    }
    void endFile() override
    {
        if (descriptor >= 0)
            close(descriptor);
        // Keeps the destructor from closing the descriptor again.
        descriptor = -1;
    }
    void report() override
    {
        if (traceLevel > 0)
            printf("Read ahead %llu MB of %u files\n", (unsigned long long)(bytes >> 20), files);
    }

private:
    const int traceLevel;
    int descriptor = -1;
    offset_t size = 0;
    offset_t bytes = 0;
    unsigned files = 0;
};

int warm(const char *path, int traceLevel)
{
    StringBuffer text;
    if (!readWholeFile(path, text)) {
        printf("Could not read %s\n", path);
        return 1;
    }
    PageWarmer warmer(traceLevel);
    bool isComplete = warmOsCache(text.text(), warmer);
    // The report also comes if the text was unreadable at some place, as the lines before it have
    // been handled.
    warmer.report();
    if (!isComplete)
        printf("%s is not in the form of cache information\n", path);
    return isComplete ? 0 : 1;
}

} // namespace

int main(int argc, char **argv)
{
    const char *path = nullptr;
    int traceLevel = 0;
    for (int i = 1; i < argc; ++i) {
        if (!strcmp(argv[i], "-t") && i + 1 < argc)
            traceLevel = atoi(argv[++i]);
        else
            path = argv[i];
    }
    if (!path) {
        printf("Usage: %s FILE [-t LEVEL]\n", argv[0]);
        return 2;
    }
    try {
        return warm(path, traceLevel);
    } catch (IException *e) {
        // The exception was thrown as a pointer, so its reference has to be released here.
        Owned<IException> failure(e);
        StringBuffer text;
        printf("%s\n", describeError(e, text).text());
        return 1;
    }
}
