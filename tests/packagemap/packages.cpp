/*
 * Tests package maps on their own, without a store: how a query finds its package, what a package
 * takes from its bases, what goes into its hash and which maps are refused. Each test builds a
 * TestMap from XML text. Its constructor loads the packages, so errors in the definitions come out
 * of the constructor as exceptions. A missing package is null, which idOf turns into "none" for
 * the comparisons.
 */
#include "tests/packagemap/packages.h"
#include <gtest/gtest.h>

namespace {

const char *idOf(const IZorvPackage *package) { return package ? package->queryId() : "none"; }

TEST(PackageMap, FindsThePackageOfAQuery)
{
    Owned<TestMap> map(new TestMap(R"(<PackageMap>
        <Part id='p1'><Package id='late' queries='sales*'/><Package id='orders.12'/></Part>
        <Part/>
        <Package id='orders'/>
        <Package id='early' queries='SALES.*'/>
        <Package id='.5'/>
      </PackageMap>)"));
    // orders.12 has a package of its own. orders.13 falls back to orders, as a number follows the
    // dot, and so does the name with a bare dot; with beta or 1.2 behind the dot there is no
    // fallback. sales.eu fits both patterns and goes to early, whose pattern is longer, though
    // late comes first in the map.
    const std::pair<const char *, const char *> cases[] = {{"orders.12", "orders.12"},
                                                           {"orders.13", "orders"},
                                                           {"orders.", "orders"},
                                                           {"Orders", "orders"},
                                                           {"orders.beta", "none"},
                                                           {"orders.1.2", "none"},
                                                           {"sales.eu", "early"},
                                                           {"salesman", "late"},
                                                           {".7", "none"},
                                                           {"", "none"},
                                                           {nullptr, "none"}};
    for (auto [query, expected] : cases)
        EXPECT_STREQ(idOf(map->matchPackage(query)), expected) << (query ? query : "null");
    EXPECT_STREQ(idOf(map->queryPackage("ORDERS")), "orders");
    // queryPackage takes the id as it is, apart from case, with no fallback for a number.
    EXPECT_STREQ(idOf(map->queryPackage("orders.13")), "none");
    // The Part without an id is not counted.
    EXPECT_EQ(map->getPartIds().length(), 1u);
}

TEST(PackageMap, BasesAnswerForWhatAPackageLacks)
{
    Owned<TestMap> map(new TestMap(R"(<PackageMap>
        <Package id='top' preload='1'>
          <Base id='MID'/>
          <Environment id='a' val='top'/>
          <SuperFile id='own'><SubFile value='s1'/><SubFile>s2</SubFile></SuperFile>
        </Package>
        <Package id='mid' enableFieldTranslation='payload'>
          <Base id='low'/>
          <Environment id='a' val='mid'/>
          <SuperFile id='middle'/>
          <File id='plain'><Part/></File>
        </Package>
        <Package id='low'>
          <Environment name='b' value='low'/>
          <SuperFile id='deep'><MemIndex/></SuperFile>
          <SuperFile id='middle'><MemIndex/></SuperFile>
        </Package>
      </PackageMap>)"));
    const TestPackage *top = map->queryResolvedPackage("top");
    // Loading has to call checkPreload once for the package: a second call would make this 2.
    EXPECT_EQ(top->preloaded, 1u);
    EXPECT_STREQ(top->queryEnv("a"), "top");
    // b comes through mid from low, two bases down, and is found although low gives it by name
    // instead of id.
    EXPECT_STREQ(top->queryEnv("b"), "low");
    EXPECT_EQ(top->getEnableFieldTranslation(), RecordTranslationMode::Payload);
    // low has neither a setting nor a base, so the system's setting from TestPackage answers.
    EXPECT_EQ(map->queryPackage("low")->getEnableFieldTranslation(), RecordTranslationMode::None);

    EXPECT_STREQ(top->locateSuperFile("Foreign::store::OWN"), "top");
    EXPECT_STREQ(top->locateSuperFile("middle"), "mid");
    EXPECT_FALSE(top->hasSuperFile("deep"));
    // If this name were pasted into a quoted path filter as it is, its quotes would end the text
    // and the filter would find own.
    EXPECT_FALSE(top->hasSuperFile("x' or 'own"));

    Owned<ISimpleNameList> subFiles(top->resolveSuperFile("remote::disk::Own"));
    ASSERT_TRUE(subFiles);
    // One sub file is given by the attribute value and the other as text, and both count.
    EXPECT_EQ(subFiles->count(), 2u);
    EXPECT_STREQ(subFiles->item(1), "s2");
    EXPECT_EQ(subFiles->item(2), nullptr);
    // mid has this superfile but no sub files in it, which gives null and not an empty list.
    EXPECT_FALSE(Owned<ISimpleNameList>(top->resolveSuperFile("middle")));

    // The first that has the superfile answers, also when it lacks what is asked for.
    Owned<IPTreeIterator> deep(top->lookupElements("SuperFile", "Deep", "MemIndex"));
    ASSERT_TRUE(deep);
    EXPECT_TRUE(deep->first());
    Owned<IPTreeIterator> middle(top->lookupElements("SuperFile", "middle", "MemIndex"));
    ASSERT_TRUE(middle);
    EXPECT_FALSE(middle->first());
    EXPECT_FALSE(Owned<IPTreeIterator>(top->lookupElements("SuperFile", "none", "MemIndex")));
}

TEST(PackageMap, HashesFollowTheBases)
{
    // top is the same in each map and just its base differs, so a change in the hash of top shows
    // that bases count.
    auto hashOf = [](const char *base) {
        std::string xml =
            "<PackageMap><Package id='top'><Base id='low'/></Package>" + std::string(base) + "</PackageMap>";
        return Owned<TestMap>(new TestMap(xml.c_str()))->queryPackage("top")->queryHash();
    };
    EXPECT_EQ(hashOf("<Package id='low' x='1' y='2'/>"), hashOf("<Package  y='2' x='1' id='low'></Package>"));
    EXPECT_NE(hashOf("<Package id='low' x='1'/>"), hashOf("<Package id='low' x='2'/>"));
}

TEST(PackageMap, RefusesWhatCannotBeResolved)
{
    // Resolved from the top and, with ids the other way round, from the bottom.
    std::string longChains[2];
    // There is no circle here: 10001 leads over 2999 bases to 13000 or, the other way round, 12999
    // leads over 2999 to 10000. Chains of this length are refused with the message for circles.
    for (int down : {0, 1}) {
        std::string &xml = longChains[down] = "<PackageMap>";
        for (int i = 1; i < 3000; i++)
            xml += "<Package id='" + std::to_string(10000 + i) + "'><Base id='" +
                   std::to_string(10000 + i + (down ? -1 : 1)) + "'/></Package>";
        xml += "<Package id='10000'/><Package id='13000'/></PackageMap>";
    }
    // The id '%s' has to come out in the message as it went in, which a second formatting of the
    // text would spoil.
    const std::tuple<std::string, int, const char *> cases[] = {
        {"<PackageMap><Package id='a'><Base id='b'/></Package><Package id='b'><Base id='A'/></Package></PackageMap>", 0,
         "PACKAGE_ERROR: circular or invalid base package definition"},
        {"<PackageMap><Package id='a'><Base id='a'/></Package></PackageMap>", 0,
         "PACKAGE_ERROR: circular or invalid base package definition"},
        {longChains[0], 0, "PACKAGE_ERROR: circular or invalid base package definition"},
        {longChains[1], 0, "PACKAGE_ERROR: circular or invalid base package definition"},
        {"<PackageMap><Package id='a'><Base/></Package></PackageMap>", 5201,
         "PACKAGE_ERROR: base element missing id attribute"},
        {"<PackageMap><Package id='a'><Base id='%s'/></Package></PackageMap>", 5203,
         "PACKAGE_ERROR: base package %s not found"},
        {"<PackageMap><Part><Package id=''/></Part></PackageMap>", 5201,
         "Invalid package map - Package element missing id attribute"}};
    for (auto &[xml, code, message] : cases) {
        try {
            Owned<TestMap>(new TestMap(xml.c_str())).clear();
            ADD_FAILURE() << message;
        } catch (IException *e) {
            StringBuffer text;
            EXPECT_EQ(e->errorCode(), code);
            EXPECT_STREQ(e->errorMessage(text).text(), message);
            e->Release();
        }
    }
}

} // namespace
