#pragma once

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <string>
#include <system_error>

/// Removes the directory with everything in it. Other threads may remove some of it at the same time.
inline void removeDirectory(const std::filesystem::path &path)
{
    std::error_code error;
    do
        std::filesystem::remove_all(path, error);
    while (error == std::errc::no_such_file_or_directory);
    if (error)
        throw std::filesystem::filesystem_error("cannot remove", path, error);
}

/// A new temporary directory. It is removed with this object, unless the test has failed: its files may then show the
/// reason.
class TestDirectory
{
public:
    TestDirectory()
    {
        path = std::filesystem::temp_directory_path() / "quirn-test-XXXXXX";
        if (!mkdtemp(path.data()))
            abort();
    }
    ~TestDirectory()
    {
        if (testing::Test::HasFailure())
            printf("The files of this failed test, with the logs of its nodes, are in %s\n", path.c_str());
        else
            removeDirectory(path);
    }
    TestDirectory(const TestDirectory &) = delete;
    TestDirectory &operator=(const TestDirectory &) = delete;
    std::string operator/(const std::string &name) const { return path + "/" + name; }
    std::string path;
};

/// Returns the project's folder, which is above that of the test programs.
inline std::filesystem::path projectRoot()
{
    std::filesystem::path root = std::filesystem::read_symlink("/proc/self/exe");
    while (root.has_relative_path() && !exists(root / "ARCHITECTURE.md"))
        root = root.parent_path();
    return root;
}

/// Returns an empty text if the file does not exist.
inline std::string readFile(const std::filesystem::path &path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}
