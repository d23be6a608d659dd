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
