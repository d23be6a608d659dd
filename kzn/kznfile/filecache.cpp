#include "kzn/kznfile/filecache.h"

namespace {

/// Without files there is nothing to copy, close, report or warm.
class CQuirnFileCache final : public CInterfaceOf<IQuirnFileCache>
{
public:
    void start() override {}
    void loadSavedOsCacheInfo() override {}
    void startCacheReporter() override {}
    void closeExpired(bool) override {}
    unsigned numFilesToCopy() const override { return 0; }
    void forEachFileError(const std::function<void(const char *, const char *)> &) const override {}
    void reportOsCache(StringBuffer &, unsigned) const override {}
    void clearOsCache() override {}
    void warmOsCache(const char *) override {}
};

} // namespace

IQuirnFileCache *queryFileCache()
{
    static CQuirnFileCache cache;
    return &cache;
}

void stopFileCache() {}
void releaseAgentDynamicFileCache() {}
