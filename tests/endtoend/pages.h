#pragma once

// What README and the pages in docs/ show: commands with their output, files, configurations and code.

#include <string>
#include <vector>
#include <yaml-cpp/yaml.h>

struct Block
{
    std::string place;    // such as "docs/data.md:85"
    std::string language; // of a block between ```, such as "cpp"
    std::string file;     // its name, from a comment above the block: <!-- books.cpp -->
    std::string text;     // without what indents all lines
    std::string test;     // no block, but what the test does here for the reader: <!-- test: COMMANDS -->
};

std::vector<std::string> listPages(); // relative to the project's folder
std::vector<Block> readBlocks(const std::string &page);

/// Returns the options of a node that a block shows: the whole file with its section `quirn`, or what replaces options
/// that are shipped. Returns nothing if the block is something else.
YAML::Node readOptions(const Block &block);
