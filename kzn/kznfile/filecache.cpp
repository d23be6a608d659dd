#include "kzn/kznfile/filecache.h"

namespace {

/// Without files there is nothing to copy, close, report or warm.
class CQuirnFileCache final : public CInterfaceOf<IQuirnFileCache>
{
public:
    ILazyFileIO *lookupFile(const char *, QuirnFileType, IPartDescriptor &, unsigned, unsigned, const StringArray &,
                            bool) override
    {
        throwUnimplemented("lookupFile");
    }
    ILazyFileIO *lookupLocalFile(const char *) override { return nullptr; }
    void flushUnusedDirectories(const char *, const char *, StringBuffer &) override {}
    void noteRead(unsigned, offset_t, offset_t) override {}
    void removeCache(const ILazyFileIO *) override {}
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
