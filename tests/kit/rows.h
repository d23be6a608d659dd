#pragma once

// Rows as text: "1,a; 2,b | 3,c" are three rows in two groups. Fields that are left out get their default. A child
// dataset is "{1; 2}", so texts cannot contain any of these characters. Blanks around values are ignored.

#include "platform/rowmem/row.h"
#include "platform/runtime/allocator.h"

#include <set>
#include <string>
#include <string_view>

/// Returns a new format for that text. It is grouped if the text has a "|".
IOutputMetaData *createTestMeta(const char *layout, std::string_view text); // new

/// Appends the rows, with null between groups.
void parseRows(quirnmem::RowArray &out, IEngineRowAllocator &allocator, std::string_view text);

void appendRow(std::string &out, IOutputMetaData &meta, const void *row);

/// For comparisons in which the order of rows does not matter.
std::multiset<std::string> rowsOf(const std::string &text);
