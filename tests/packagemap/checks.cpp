/*
 * Tests what a package map reports when it is validated against published queries, and which files
 * it lists for one query. publish stores a workunit with a hand-made graph and publishes it in
 * set1, the query set that TestMap uses unless told otherwise; this has to come before the map is
 * asked. validate passes the fixture's lists to the map, and the tests compare them as plain
 * strings. The lists of results start empty at each call, while the wanted and ignored queries
 * stay as a test has set them.
 */
#include "platform/runtime/kinds.h"
#include "platform/workunit/queryregistry.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/published.h"
#include "tests/packagemap/packages.h"
#include "tests/store/support.h"

namespace {

using testing::ElementsAre;

std::vector<std::string> textsOf(const StringArray &texts)
{
    std::vector<std::string> out;
    for (unsigned i = 0; i < texts.length(); i++)
        out.emplace_back(texts.item(i));
    return out;
}

class PackageMapChecks : public StoreTest
{
protected:
    void SetUp() override { ASSERT_TRUE(connectStore()); }

    // Files as "name" or "name?" (optional).
    void publish(const char *id, std::initializer_list<std::string> files)
    {
        std::string nodes;
        // These three activities name a file "output", which no expected list contains: files that
        // a query writes or spills do not count as files it needs.
        for (VundActivityKind kind : {VAKdiskwrite, VAKmemoryspillread, VAKspillread})
            nodes += "<node id='1'><att name='_kind' value='" + std::to_string(kind) +
                     "'/><att name='_fileName' value='output'/></node>";
        // A copy, because the elements of an initializer_list are const and the "?" has to come
        // off. A name must not be empty, or back() is undefined.
        for (std::string file : files) {
            bool optional = file.back() == '?';
            if (optional)
                file.pop_back();
            nodes += "<node id='2'><att name='_kind' value='71'/><att name='_fileName' value='" + file + "'/>" +
                     (optional ? "<att name='_isOpt' value='1'/>" : "") + "</node>";
        }
        std::string graphs = "<Graphs><Graph name='graph1' type='activities'><graph><node id='9'><att><graph>" + nodes +
                             "</graph></att></node></graph></Graph></Graphs>";
        Owned<IWorkUnit> wu(Owned<IWorkUnitFactory>(getWorkUnitFactory())->create("test", "user"));
        wu->queryTree()->replaceChild("Graphs", createPTreeFromXMLString(graphs.c_str()));
        // publishQuery gets the workunit's id and not this object, so the changed graphs have to
        // be committed first.
        wu->commit();
        publishQuery("set1", id, "none.so", wu->queryId());
    }

    bool validate(const IZorvPackageMap &map, bool ignoreOptional = false)
    {
        for (StringArray *list : {&warn, &err, &unmatched, &unused, &files})
            list->clear();
        return map.validate(wanted, ignored, warn, err, unmatched, unused, files, ignoreOptional);
    }
    StringArray wanted, ignored, warn, err, unmatched, unused, files;
};

TEST_F(PackageMapChecks, TellWhatDoesNotFit)
{
    publish("strict.1", {"own", "super", "elsewhere", "maybe?"});
    publish("free", {"elsewhere"});
    publish("stray", {});
    // strict.1 belongs to the package strict: own is its File, super comes from its base shared,
    // and elsewhere and maybe are defined nowhere. Case does not matter in ids, as SHARED and
    // Super show.
    Owned<TestMap> map(new TestMap(R"(<PackageMap>
        <Package id='strict' compulsory='1'>
          <Base id='SHARED'/><File id='own'/><SuperFile id='empty'/>
        </Package>
        <Package id='free'/><Package id='shared'><SuperFile id='Super'><SubFile value='s'/></SuperFile></Package>
        <Package id='idle'/>
      </PackageMap>)"));
    EXPECT_FALSE(validate(*map));
    EXPECT_THAT(textsOf(err), ElementsAre("Compulsory query strict.1 has query files not defined in package strict"));
    EXPECT_THAT(textsOf(warn), ElementsAre("Package 'strict' SuperFile 'empty' has no sub files"));
    EXPECT_THAT(textsOf(unmatched), ElementsAre("stray"));
    // shared fits no query either, but counts as used because strict has it as a base.
    EXPECT_THAT(textsOf(unused), ElementsAre("idle"));
    EXPECT_THAT(textsOf(files), testing::UnorderedElementsAre("strict.1/elsewhere/Compulsory",
                                                              "strict.1/maybe/Optional", "free/elsewhere"));

    ignored.append("ST*");
    wanted.append("free");
    wanted.append("strict.1");
    wanted.append("it's");
    // The pattern ST* takes strict.1 out although it is wanted, and its compulsory error goes with
    // it. An unknown query is reported in err and still leaves the result true.
    EXPECT_TRUE(validate(*map, true));
    EXPECT_THAT(textsOf(err), ElementsAre("Query it's not found in set1 queryset"));
    EXPECT_THAT(textsOf(files), ElementsAre("free/elsewhere"));
}

TEST_F(PackageMapChecks, KnowAllNames)
{
    publish("q", {});
    // Unlike ids, the names of elements have to match in case.
    Owned<TestMap> map(new TestMap(R"(<PackageMap><Package id='q'><Superfile id='a'/>
        <SuperFile id='b'><Subfile value='c'/></SuperFile></Package></PackageMap>)"));
    EXPECT_FALSE(validate(*map));
    EXPECT_THAT(textsOf(err), ElementsAre("Package 'q' contains an unknown element 'Superfile'",
                                          "Package 'q' contains an unknown element 'Subfile'"));

    err.clear();
    // control:speed passes because of its prefix. A suggestion comes with names that are nearly
    // right; id is not close enough to value to get one.
    map.take(new TestMap(R"(<PackageMap><Package id='q' qeuries='*' control:speed='1'><Base id='q2'/>
        <SuperFile id='b'><SubFile id='c'/><SubFile valeu='d'/></SuperFile></Package><Package id='q2'/></PackageMap>)"));
    EXPECT_FALSE(validate(*map));
    EXPECT_THAT(textsOf(err),
                ElementsAre("Package 'q' contains an unknown attribute 'qeuries' of Package; did you mean 'queries'?",
                            "Package 'q' contains an unknown attribute 'id' of SubFile",
                            "Package 'q' contains an unknown attribute 'valeu' of SubFile; did you mean 'value'?"));

    err.clear();
    // b and B are the same id, so this is one superfile defined twice.
    map.take(new TestMap(R"(<PackageMap><Package id='q'><SuperFile id='b'><SubFile value='c'/></SuperFile>
        <SuperFile id='B'><SubFile value='d'/></SuperFile></Package></PackageMap>)"));
    EXPECT_FALSE(validate(*map));
    EXPECT_THAT(textsOf(err), ElementsAre("Package 'q' has the SuperFile 'B' twice, but queries read only the first "
                                          "one. Put what both contain into one"));

    err.clear();
    // "yes" is accepted as a truth value for preload, so just compulsory is reported.
    map.take(new TestMap("<PackageMap><Package id='q' preload='yes' compulsory='ture'/></PackageMap>"));
    EXPECT_FALSE(validate(*map));
    EXPECT_THAT(textsOf(err), ElementsAre("Package 'q': compulsory should be true or false, not 'ture'"));
}

TEST_F(PackageMapChecks, NeedAQuerySet)
{
    Owned<TestMap> map(new TestMap("<PackageMap><Package id='a'/></PackageMap>", "nowhere"));
    try {
        validate(*map);
        ADD_FAILURE();
    } catch (IException *e) {
        StringBuffer text;
        EXPECT_STREQ(describeError(e, text).text(), "5200: Target nowhere not found");
        e->Release();
    }
}

TEST_F(PackageMapChecks, ListTheFilesOfAQuery)
{
    publish("q", {"plain", "super", "own"});
    Owned<TestMap> map(new TestMap(R"(<PackageMap><Package id='q'><File id='own'/>
        <SuperFile id='super'><SubFile value='s1'/><SubFile value='s2'/><SubFile value='s3'/></SuperFile>
      </Package></PackageMap>)"));
    Owned<IPropertyTree> info(createPTree("Files"));
    map->gatherFileMappingForQuery("Q", info.get());
    StringBuffer xml;
    // own is left out because the package has it as a File, plain is in no package, and the sub
    // files of super come last to first.
    EXPECT_STREQ(toXML(info.get(), xml, 0, ptw_oneLine).text(),
                 "<Files><File>plain</File><SuperFile name=\"super\"><SubFile>s3</SubFile><SubFile>s2</SubFile>"
                 "<SubFile>s1</SubFile></SuperFile></Files>");
    try {
        map->gatherFileMappingForQuery("none", info.get());
        ADD_FAILURE();
    } catch (IException *e) {
        EXPECT_EQ(e->errorCode(), errorNoQuery);
        e->Release();
    }
}

} // namespace
