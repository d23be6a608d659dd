/*
 * Checks how remote file names become local paths through the mounts of a configuration, and which
 * names get no translation.
 */
#include "platform/environment/nas.h"
#include "platform/core/refcount.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"
#include <gtest/gtest.h>

TEST(NASTranslation, OnlyWholeStepsMatch)
{
    // The second mount has no local directory, so a name that only it covers, such as
    // //nas/data2/a, comes out empty.
    Owned<IPropertyTree> config(createPTreeFromXMLString(
        "<quirn><NAS><Mount prefix='//nas/data/' local='/mnt/data'/><Mount prefix='//nas'/></NAS></quirn>"));
    useNASTranslation(config.get());
    // A prefix has to end where a step of the name ends, so data does not cover data2. Steps of ..
    // are resolved, so a/../b gives b, but a name that climbs out of the mount gives nothing.
    const std::pair<const char *, const char *> cases[] = {{"//nas/data/a/b", "/mnt/data/a/b"},
                                                           {"//nas/data", "/mnt/data"},
                                                           {"//nas/data2/a", ""},
                                                           {"//nas/data/a/../b", "/mnt/data/b"},
                                                           {"//nas/data/../../etc/passwd", ""},
                                                           {"//nas/data/..", ""},
                                                           {"//other/data/a", ""}};
    for (auto [name, expected] : cases) {
        StringBuffer local;
        EXPECT_EQ(translateNASName(name, local), *expected != 0) << name;
        EXPECT_STREQ(local.text(), expected);
    }
}
