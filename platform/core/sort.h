#pragma once

#include "platform/core/types.h"

#include <memory>
#include <new>
#include <utility>

// Compares are borrowed and never counted. They come from generated code, so they may throw or contradict themselves.

/// Returns a number below 0, 0, or a number above 0.
class ICompare
{
public:
    virtual int docompare(const void *left, const void *right) const = 0;

protected:
    ~ICompare() = default;
};

/// Compares only the first `numFields` fields.
class IRangeCompare
{
public:
    virtual int docompare(const void *left, const void *right, unsigned numFields) const = 0;

protected:
    ~IRangeCompare() = default;
};

class IHash
{
public:
    virtual unsigned hash(const void *row) const = 0;

protected:
    ~IHash() = default;
};

/// Sorts in place, and is stable. Even if `compare` throws or contradicts itself, every row is in the array exactly
/// once afterwards.
void qsortvec(void **rows, size_t n, const ICompare &compare);

/// Inserts the row into a sorted array, after all equal rows. The array needs room for n + 1 rows.
void binary_vec_insert_stable(const void *row, const void **rows, size_t n, const ICompare &compare);

/// Sorts values. `compare` gets pointers to two of them. If it throws, the array is unchanged.
template <class T> void qsortarray(T *array, size_t n, const ICompare &compare)
{
    if (n < 2)
        return;
    std::unique_ptr<void *[]> order(new void *[n]);
    for (size_t i = 0; i < n; ++i)
        order[i] = array + i;
    qsortvec(order.get(), n, compare);
    std::unique_ptr<T[]> sorted(new T[n]);
    for (size_t i = 0; i < n; ++i)
        sorted[i] = std::move(*static_cast<T *>(order[i]));
    for (size_t i = 0; i < n; ++i)
        array[i] = std::move(sorted[i]);
}
