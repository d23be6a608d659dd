#pragma once

#include "tests/kit/directory.h"

#include <gtest/gtest.h>

/// Compares a page that is made from tables with its present content. `name` is relative to the project's folder.
inline void expectPage(const char *name, const std::string &current)
{
    const std::filesystem::path path = projectRoot() / name;
    if (getenv("QUIRN_WRITE_DOCS"))
        std::ofstream(path) << current;
    EXPECT_TRUE(readFile(path) == current) << name << " is out of date. With QUIRN_WRITE_DOCS=1 this test writes it";
}

/// The same for a page that is written by hand, except for the part between the comments "Made from" and "End".
inline void expectPart(const char *name, const std::string &current)
{
    std::string page = readFile(projectRoot() / name);
    const size_t begin = page.find('\n', page.find("<!-- Made from ")) + 1, end = page.find("\n<!-- End ", begin);
    ASSERT_NE(end, page.npos) << name << " does not show where the part ends";
    expectPage(name, page.replace(begin, end - begin, current));
}
