/*
 * Checks how storage planes are looked up in a component configuration that is loaded from YAML
 * text. The lookups take no configuration as an argument but use the loaded one, so the first
 * query runs before loading and has to find nothing. The test releases the configuration at its
 * end, or later tests in the same process would still see these planes.
 */
#include "platform/store/planes.h"
#include "platform/core/refcount.h"
#include "platform/tree/config.h"
#include <gtest/gtest.h>

TEST(StoragePlanes, ComeFromTheConfiguration)
{
    StringBuffer name;
    EXPECT_FALSE(getDefaultStoragePlane(name));
    const char *argv[] = {"test", nullptr};
    Owned<IPropertyTree> config(loadConfiguration("version: \"1.0\"\n"
                                                  "quirn:\n"
                                                  "  preferredPlanes: fast, slow\n"
                                                  "  storage:\n"
                                                  "    Plane:\n"
                                                  "      - {name: slow, directory: /srv/slow, defaultPersist: true}\n"
                                                  "      - {name: fast, directory: /srv/fast, default: true}\n",
                                                  argv, "quirn", "QUIRN_TEST", "/nonexistent.xml"));
    configurePreferredPlanes();
    // The preference is the position in preferredPlanes counted from 0: "fast, slow" gives slow 1,
    // and a name that is not listed gives NotFound.
    EXPECT_EQ(getPlanePreference("slow"), 1u);
    EXPECT_EQ(getPlanePreference("other"), NotFound);
    EXPECT_TRUE(getDefaultStoragePlane(name));
    EXPECT_STREQ(name.text(), "fast");
    name.clear();
    EXPECT_TRUE(getPersistPlane(name));
    EXPECT_STREQ(name.text(), "slow");
    EXPECT_STREQ(Owned<IPropertyTree>(getStoragePlane("slow"))->queryText("@directory"), "/srv/slow");
    // An unknown plane gives null, not an exception.
    EXPECT_FALSE(Owned<IPropertyTree>(getStoragePlane("other")));
    releaseComponentConfig();
}
