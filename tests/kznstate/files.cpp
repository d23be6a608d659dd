// How queries see logical files through their packages.
#include "kzn/kzn/passing.h"
#include "kzn/kznfile/createresolvedfile.h"
#include "kzn/kznfile/filelookup.h"
#include "kzn/kznstate/packagenode.h"
#include "platform/core/caught.h"
#include "platform/store/catalogue.h"
#include "tests/kit/scarcity.h"
#include "tests/kznpilk/node.h"

using testing::HasSubstr;

namespace {

class Files : public NodeTest
{
protected:
    Files() : pilk(connectToPilk(60000))
    {
        refreshResolvedFiles();
        for (const char *name : {"s::one", "s::two", "s::three"})
            publishFile(name);
        packages.take(new CQuirnPackageMap("maps", "sales", true));
        packages->load(Owned<IPropertyTree>(createPTreeFromXMLString(R"(
            <PackageMap>
             <Package id="base">
              <SuperFile id="s::super"><SubFile value="~s::one"/><SubFile value="s::none"/><SubFile value="s::two"/></SuperFile>
              <SuperFile id="s::empty"><SubFile value="s::none"/></SuperFile>
              <SuperFile id="s::loop"><SubFile value="s::loop"/></SuperFile>
              <File id="s::Own" numparts="3"/>
             </Package>
             <Package id="user" preload="1"><Base id="BASE"/><SuperFile id="s::three"><SubFile value="s::super"/></SuperFile></Package>
             <Package id="strict" compulsory="1"><Base id="base"/></Package>
            </PackageMap>)"))
                           .get());
    }
    static void publishFile(const char *name)
    {
        Owned<IFileDescriptor> parts(createFileDescriptor());
        parts->setPartCount(1);
        Owned<IDistributedFile>(queryDistributedFileDirectory().createFile(parts.get()))->publishAs(name);
    }
    Owned<const IResolvedFile> find(const char *package, const char *name, bool opt = false, bool privileged = false,
                                    bool isDynamic = false)
    {
        const IQuirnPackage &from = package ? *packages->queryResolvedPackage(package) : queryRootQuirnPackage();
        return Owned<const IResolvedFile>(
            from.lookupFileName(name, opt, !isDynamic, !isDynamic, nullptr, true, privileged));
    }
    std::string contents(const char *package, const char *name, bool isDynamic = false)
    {
        try {
            Owned<const IResolvedFile> file = find(package, name, true, false, isDynamic);
            if (!file)
                return "none";
            StringArray names;
            file->getContents(names);
            StringBuffer text(file->isSuperFile() ? "super:" : "");
            return names.join(" ", text).text();
        } catch (IException *e) {
            Owned<IException> failure(e);
            StringBuffer text;
            return e->errorMessage(text).text();
        }
    }

    Owned<IQuirnPilkHelper> pilk;
    Owned<CQuirnPackageMap> packages;
};

} // namespace

TEST_F(Files, AreFoundInThePackageThenItsBasesThenTheStore)
{
    struct Case
    {
        const char *package, *name, *contents;
    };
    for (Case c : {Case{"user", "S::Super", "super:s::one s::two"}, // what is missing is left out
                   {"user", "~s::three", "super:s::one s::two"},
                   {"base", "s::three", "s::three"},
                   {"user", "s::own", "s::own"},
                   {"user", "s::empty", "none"},
                   {"strict", "s::own", "s::own"},
                   {"strict", "s::three", "none"},
                   {"user", "s::loop", "Superfile s::loop of package base contains itself"}})
        EXPECT_EQ(contents(c.package, c.name), c.contents) << c.package << " " << c.name;
    EXPECT_EQ(find("user", "s::own")->getNumParts(), 3u);
    EXPECT_EQ(errorOf([&] { find("strict", "s::three"); }),
              "1410: Could not resolve filename s::three (Package is compulsory)");
    EXPECT_EQ(errorOf([&] { find("base", "s::nobody"); }), "1410: Could not resolve filename s::nobody");

    for (const bool isDynamic : {false, true})
        try {
            find("user", "s::empty", false, false, isDynamic);
            ADD_FAILURE();
        } catch (IException *e) {
            const Owned<IException> failure(e);
            EXPECT_EQ(mayPass(*e), isDynamic) << "the files were there when the query was loaded";
        }
}

TEST_F(Files, AreSharedUntilNobodyUsesThem)
{
    Owned<const IResolvedFile> first = find("base", "s::one");
    EXPECT_EQ(find("user", "s::one").get(), first.get());
    EXPECT_NE(find("user", "s::one", false, true).get(), first.get()) << "resolved for a privileged query";
    write("Files/File[@name='s::secret']",
          "<File numparts='1' modified='2024-01-01'><restricted>1</restricted></File>");
    Owned<const IResolvedFile> secret = find("base", "s::secret", false, true);
    EXPECT_EQ(contents("base", "s::secret"), "Access to file s::secret denied")
        << "which does not mean that it is missing";
}

TEST_F(Files, MissingOnesAreRememberedUntilTheNextFullReload)
{
    EXPECT_EQ(contents("base", "s::late"), "none");
    publishFile("s::late");
    EXPECT_EQ(contents("base", "s::LATE"), "none");
    unsigned changes = countResolvedFileChanges();
    refreshResolvedFiles();
    EXPECT_NE(countResolvedFileChanges(), changes) << "its queries look again";
    EXPECT_EQ(contents("base", "s::late"), "s::late");

    topology->writeBool("@lockPilk", true);
    pilk->disconnect();
    EXPECT_THAT(contents("base", "s::later"), HasSubstr("cannot be looked up"));
    EXPECT_EQ(contents("base", "s::late"), "s::late") << "as it was last known";
    topology->writeBool("@lockPilk", false);
    ASSERT_TRUE(pilk->connect(5000));
    publishFile("s::later");
    EXPECT_EQ(contents("base", "s::later"), "s::later") << "a store out of reach has not said no";
}

TEST_F(Files, NamedAtRunTimeAreWhatTheStoreSaidLast)
{
    auto ask = [this](const char *name) { return contents("base", name, true); };
    packages->load(Owned<IPropertyTree>(createPTreeFromXMLString(R"(
        <PackageMap><Package id="base">
         <SuperFile id="t::known"><SubFile value="t::one"/><SubFile value="t::none"/></SuperFile>
         <SuperFile id="t::partly"><SubFile value="t::one"/><SubFile value="t::new"/></SuperFile>
        </Package></PackageMap>)"))
                       .get());
    EXPECT_EQ(contents("base", "t::new"), "none"); // for a query that was loaded before
    for (const char *name : {"t::one", "t::new"})
        publishFile(name);
    for (bool isAway : {false, true}) {
        topology->writeBool("@lockPilk", isAway);
        if (isAway)
            pilk->disconnect();
        EXPECT_EQ(ask("t::one"), "t::one");
        EXPECT_EQ(ask("t::none"), "none");
        EXPECT_EQ(ask("t::known"), "super:t::one");
    }
    for (const char *name : {"t::new", "t::partly"}) // nobody has asked for t::new
        EXPECT_THAT(ask(name), HasSubstr("t::new cannot be looked up"));
    topology->writeBool("@lockPilk", false);
}

/// A run that reads a file once more reads the same version, by whatever name it asks for it.
TEST_F(Files, HaveTheVersionsThatTheRunKnows)
{
    auto publish = [](const std::string &version) {
        const std::string file = "<File numparts='" + version + "' modified='2024-01-0" + version + "'/>";
        for (const char *place : {"Files/File[@name='s::one']", "Files/File[@name='s::two']",
                                  "Files/File[@name='s::super']"}) // other packages have another s::super
            write(place, file.c_str());
    };
    publish("1");
    write("Files/SuperFile[@name='s::all']",
          "<SuperFile modified='2024-01-01'><SubFile name='s::one'/><SubFile name='s::two'/></SuperFile>");
    write("Files/SuperFile[@name='s::some']", "<SuperFile modified='2024-01-01'><SubFile name='s::one'/></SuperFile>");
    std::ofstream(directory + "/Stock") << "1";
    std::ofstream(directory + "/stock") << "22";
    const std::string upper = directory + "/Stock", lower = directory + "/stock";
    packages->load(Owned<IPropertyTree>(createPTreeFromXMLString(R"(
        <PackageMap>
         <Package id="maps"><SuperFile id="s::super"><SubFile value="~s::one"/></SuperFile></Package>
         <Package id="plain" resolveLocally="1"/>
        </PackageMap>)"))
                       .get());
    struct Case
    {
        const char *package, *known, *otherPackage, *name;
        unsigned size; // number of parts, or bytes on the disk. 0: no version matches
    };
    const Case cases[] = {{"plain", "s::all", "plain", "S::One", 1},
                          {"plain", "s::one", "maps", "s::super", 1},
                          {"maps", "s::super", "plain", "s::one", 1},
                          {"maps", "s::super", "plain", "s::two", 2},
                          {"maps", "s::super", "plain", "s::super", 2},
                          {"plain", upper.c_str(), "plain", upper.c_str(), 1},
                          {"plain", upper.c_str(), "plain", lower.c_str(), 2},
                          {"plain", "s::all", "plain", "s::some", 1},
                          {"plain", "s::one", "plain", "s::all", 0}};
    std::vector<Owned<const IResolvedFile>> known;
    for (const Case &c : cases)
        known.push_back(find(c.package, c.known));
    publish("2");
    for (size_t i = 0; i < std::size(cases); ++i) {
        const Case &c = cases[i];
        const KnownVersions versions = [&](const char *name) { return known[i]->findVersion(name); };
        Owned<const IResolvedFile> found;
        const std::string error = errorOf([&] {
            found.take(packages->queryResolvedPackage(c.otherPackage)
                           ->lookupFileName(c.name, false, false, false, nullptr, false, false, &versions));
        });
        EXPECT_THAT(error, HasSubstr(c.size ? "" : "were replaced just now"));
        EXPECT_EQ(!found                ? 0
                  : strchr(c.name, '/') ? found->getFileSize()
                                        : found->getNumParts(),
                  c.size)
            << c.known << " " << c.name << error;
    }
}

TEST_F(Files, ASuperfileThatChangesIsAnotherFile)
{
    write("Files/SuperFile[@name='s::set']",
          "<SuperFile modified='2024-01-01'><SubFile name='s::one'/><SubFile name='s::two'/></SuperFile>");
    Owned<const IResolvedFile> before = find("base", "s::set");
    EXPECT_EQ(before->numSubFiles(), 2u);
    unsigned changes = countResolvedFileChanges();
    write("Files/SuperFile[@name='s::set']", "<SuperFile modified='2024-01-02'><SubFile name='s::one'/></SuperFile>");
    EXPECT_TRUE(soon([&] { return countResolvedFileChanges() != changes; }));
    Owned<const IResolvedFile> after = find("base", "s::set");
    EXPECT_EQ(after->numSubFiles(), 1u);
    EXPECT_NE(after->addHash64(0), before->addHash64(0)) << "its queries are loaded anew";

    Owned<IDistributedFile> found(pilk->resolveLFN("s::set", false, AccessMode::readRandom, false));
    for (bool isChanged : {false, true}) {
        if (isChanged)
            write("Files/SuperFile[@name='s::set']",
                  "<SuperFile modified='2024-01-02'><SubFile name='s::two'/></SuperFile>");
        changes = countResolvedFileChanges();
        Owned<IResolvedFile> late(createResolvedFile("s::set", found.get(), pilk.get(), false, true));
        EXPECT_EQ(countResolvedFileChanges() != changes, isChanged) << "before it was watched";
    }
}

TEST_F(Files, ASuperfileKeepsItsMembersWhileTheStoreIsAway)
{
    write("Files/SuperFile[@name='s::inner']", "<SuperFile modified='2024-01-01'><SubFile name='s::two'/></SuperFile>");
    write("Files/SuperFile[@name='s::set']",
          "<SuperFile modified='2024-01-01'><SubFile name='s::one'/><SubFile name='s::inner'/></SuperFile>");
    EXPECT_EQ(contents("base", "s::set"), "super:s::one s::two");
    topology->writeBool("@lockPilk", true);
    pilk->disconnect();
    const unsigned changes = countResolvedFileChanges();
    EXPECT_EQ(contents("base", "s::set"), "super:s::one s::two");
    EXPECT_EQ(countResolvedFileChanges(), changes) << "as far as is known";
    topology->writeBool("@lockPilk", false);
}

TEST_F(Files, WritingNeedsLeaveToOverwrite)
{
    const CQuirnPackageMap &map = *packages;
    const IQuirnPackage &package = *map.queryResolvedPackage("base");
    auto write = [&](const char *name, bool overwrite) {
        return errorOf([&] { package.createWriteHandler(name, overwrite, false, StringArray(), nullptr, false); });
    };
    EXPECT_EQ(write("s::one", false), "99: Cannot write s::one, file already exists (missing OVERWRITE attribute?)");
    EXPECT_THAT(write("s::one", true), HasSubstr("Unimplemented"));
    EXPECT_EQ(contents("base", "s::one"), "s::one") << "not removed before there is something in its place";
    EXPECT_THAT(write("a/b", true), HasSubstr("Cannot write a/b: queries can read from paths"));
    EXPECT_THAT(write("people.csv", true), HasSubstr("set resolveLocally=\"1\" in the package \"base\""));
}

TEST_F(Files, ReplacedByOtherProcessesAreFoundAtTheNextFullReload)
{
    Owned<const IResolvedFile> old = find("base", "s::one"), oldSuper = find("base", "s::super");
    refreshResolvedFiles(); // also forgets that there was no s::none
    unsigned changes = countResolvedFileChanges();
    refreshResolvedFiles();
    EXPECT_EQ(countResolvedFileChanges(), changes);
    EXPECT_EQ(find("base", "s::one").get(), old.get());
    EXPECT_EQ(find("base", "s::super").get(), oldSuper.get());

    write("Files/File[@name='s::one']", "<File numparts='1' modified='2024-01-01' partmask='other'/>");
    refreshResolvedFiles();
    EXPECT_NE(countResolvedFileChanges(), changes);
    EXPECT_NE(find("base", "s::one").get(), old.get());
    EXPECT_NE(find("base", "s::super").get(), oldSuper.get());
}

TEST_F(Files, ReplacedOnesAreNotForgottenIfMemoryIsShort)
{
    failAllocation(1000);
    if (!failAllocation(0))
        GTEST_SKIP() << "sanitizers have allocations of their own";
    long left = 0;
    for (long n = 1; !left; n += 5) {
        const Owned<const IResolvedFile> one = find("base", "s::one"), two = find("base", "s::two");
        for (const char *name : {"s::one", "s::two"})
            write(("Files/File[@name='" + std::string(name) + "']").c_str(),
                  ("<File numparts='1' modified='2024-01-01' partmask='" + std::to_string(n) + "'/>").c_str());
        const unsigned changes = countResolvedFileChanges();
        failAllocation(n);
        try {
            dropReplacedFiles();
        } catch (...) {
            Owned<IException>(takeCaught()).clear();
        }
        left = failAllocation(0);
        EXPECT_EQ(countResolvedFileChanges() != changes, !one->isCurrent() || !two->isCurrent()) << n;
        dropReplacedFiles();
    }
}

TEST_F(Files, ReplacedByOthersThatLookTheSameMakeAnotherVersion)
{
    const std::string path = directory + "/rows";
    const auto time = std::filesystem::file_time_type::clock::now();
    auto put = [&](const char *text) {
        std::ofstream(path + ".new") << text;
        std::filesystem::last_write_time(path + ".new", time);
        std::filesystem::rename(path + ".new", path);
    };
    put("old");
    packages->load(Owned<IPropertyTree>(createPTreeFromXMLString(("<PackageMap><Package id='here'><File id='s::rows' "
                                                                  "partmask='rows' directory='" +
                                                                  directory + "'/></Package></PackageMap>")
                                                                     .c_str()))
                       .get());
    const Owned<const IResolvedFile> used = find("here", "s::rows");
    const hash64_t before = used->addHash64(0);
    refreshResolvedFiles();
    EXPECT_EQ(find("here", "s::rows")->addHash64(0), before);
    put("new");
    refreshResolvedFiles();
    EXPECT_NE(find("here", "s::rows")->addHash64(0), before);

    const auto isReplaced = [&] {
        const unsigned changes = countResolvedFileChanges();
        refreshResolvedFiles();
        return countResolvedFileChanges() != changes;
    };
    Owned<const IResolvedFile> present = find("here", "s::rows");
    EXPECT_FALSE(isReplaced());
    std::filesystem::remove(path);
    std::filesystem::create_symlink(path, path); // cannot be examined
    EXPECT_TRUE(isReplaced()) << "nobody can tell, so it is looked up again";
    present = find("here", "s::rows");
    EXPECT_FALSE(isReplaced()) << "but only once";
    put("new");
    EXPECT_TRUE(isReplaced());
}
