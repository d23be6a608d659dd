#include "platform/remotefile/remotefile.h"
#include "platform/core/refcount.h"
#include "platform/io/file.h"
#include "platform/tree/tree.h"
#include "platform/tree/xml.h"
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace {

namespace fs = std::filesystem;

TEST(RemoteFiles, MappedHostsStayBelowTheirDirectory)
{
    fs::path base = fs::path(testing::TempDir()) / "quirn-remotefile";
    // A tree left by a run that ended early must go first, as create_symlink throws if the link is
    // already there.
    fs::remove_all(base);
    fs::create_directories(base / "peer" / "data");
    std::ofstream(base / "peer" / "data" / "part1") << "rows";
    std::ofstream(base / "secret") << "key";
    // The link lies inside the mapped directory but leads out of it, so both names that reach it
    // must give false although its target exists.
    fs::create_symlink(base / "secret", base / "peer" / "link");

    std::string xml = "<quirn><RemoteFiles><Host address='192.0.2.5' directory='" + (base / "peer").string() +
                      "'/></RemoteFiles></quirn>";
    installDefaultFileHooks(Owned<IPropertyTree>(createPTreeFromXMLString(xml.c_str())).get());
    const std::pair<const char *, bool> cases[] = {
        {"//192.0.2.5/data/part1", true},   {"//192.0.2.5/data/part2", false}, {"//192.0.2.6/data/part1", false},
        {"//192.0.2.5/../secret", false},   {"//192.0.2.5/link", false},       {"//192.0.2.5//data/part1", true},
        {"//192.0.2.5/data/../link", false}};
    for (auto [name, exists] : cases)
        EXPECT_EQ(Owned<IFile>(createFileObject(name))->exists(), exists) << name;
    setRemoteFileProvider(nullptr);
    fs::remove_all(base);
}

} // namespace
