#include "kzn/kznfile/filecache.h"

namespace {

/// Without files there is nothing to copy, close, report or warm.
class CQuirnFileCache final : public CInterfaceOf<IQuirnFileCache>
{
public:
    void start() override {}
    void loadSavedOsCacheInfo() override {}
    void startCacheReporter() override {}
};

} // namespace

IQuirnFileCache *queryFileCache()
{
    static CQuirnFileCache cache;
    return &cache;
}

void stopFileCache() {}
void releaseAgentDynamicFileCache() {}
