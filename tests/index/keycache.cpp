#include "platform/index/keycache.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"
#include <gtest/gtest.h>

namespace {

TEST(KeyCache, ReportsItsLimits)
{
    auto limitOf = [](const char *kind) {
        StringBuffer text("<Metrics>");
        getIndexMetrics(text).append("</Metrics>");
        Owned<IPropertyTree> report(createPTreeFromXMLString(text.text()));
        IPropertyTree *cache = report->findChild("IndexCache", "@kind", kind);
        return cache ? cache->readInt64("@limit", -1) : -1;
    };
    EXPECT_EQ(limitOf("node"), 100 << 20);
    EXPECT_EQ(limitOf("leaf"), 50 << 20);
    EXPECT_EQ(limitOf("blob"), 0);
    setBlobCacheMem(5000000000);
    EXPECT_EQ(limitOf("blob"), 5000000000);
    setBlobCacheMem(0);
    releaseNodeCaches();
    EXPECT_FALSE(releaseNodeCaches());
}

} // namespace
