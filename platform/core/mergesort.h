#pragma once

#include <cstddef>

class ICompare;

/// Sorts like qsortvec, with working memory of the caller: room for n / 2 rows.
void mergeSort(void **rows, size_t n, void **scratch, const ICompare &compare);
