#pragma once

#include "platform/core/types.h"

#include <memory>
#include <new>
#include <utility>

// Borrowed, never counted. They come from generated code and may throw or answer inconsistently.

/// Below 0, 0 or above 0.
class ICompare
{
public:
    virtual int docompare(const void *left, const void *right) const = 0;

protected:
    ~ICompare() = default;
};

/// Compares the first fields alone.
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

/// Stable, in place. Whatever `compare` answers or throws, every row is in the array exactly once afterwards.
void qsortvec(void **rows, size_t n, const ICompare &compare);

/// Inserts after all equal rows of a sorted array that has room for n + 1.
void binary_vec_insert_stable(const void *row, const void **rows, size_t n, const ICompare &compare);

/// Sorts values; `compare` gets pointers to two of them. An exception leaves the array as it was.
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

/// gcd(0, n) = n
uint64_t greatestCommonDivisor(uint64_t a, uint64_t b);
