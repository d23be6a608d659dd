#pragma once

#include "platform/rowmem/row.h"
#include "platform/runtime/allocator.h"

#include <cstring>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>
#include <vector>

/// Allocates memory for containers of the standard library that grow with the rows of a request. The memory counts
/// towards the request's limit, and an allocation beyond the limit fails. Small pieces come from the heap of the
/// process, which is faster.
template <class T> class CountedMemory
{
public:
    using value_type = T;
    using propagate_on_container_move_assignment = std::true_type;
    using propagate_on_container_swap = std::true_type;

    /// If the allocator is null, nothing is counted.
    explicit CountedMemory(IEngineRowAllocator *borrowed = nullptr) : counting(borrowed) {}

    T *allocate(size_t count)
    {
        if (!isCounted(count))
            return static_cast<T *>(::operator new(count * sizeof(T)));
        const size_t places = (count * sizeof(T) + sizeof(void *) - 1) / sizeof(void *);
        if (places > UINT32_MAX)
            throwOutOfMemory(places * sizeof(void *));
        return reinterpret_cast<T *>(counting->allocateRowset(size32_t(places)));
    }
    void deallocate(T *memory, size_t count)
    {
        if (isCounted(count))
            quirnmem::releaseRow(memory);
        else
            ::operator delete(memory);
    }
    bool operator==(const CountedMemory &other) const { return counting == other.counting; }

    static constexpr size_t mostUncounted = 16384 / sizeof(T);
    bool isCounted(size_t count) const { return counting && count > mostUncounted; }

private:
    IEngineRowAllocator *counting;
};

template <class T> using CountedVector = std::vector<T, CountedMemory<T>>;

/// Clears the vector. Keeps its memory for further elements only if the memory is not counted.
template <class T> void clearCounted(CountedVector<T> &vector)
{
    if (vector.capacity() > CountedMemory<T>::mostUncounted)
        CountedVector<T>(vector.get_allocator()).swap(vector);
    else
        vector.clear();
}

/// A table whose elements start as zeros.
template <class T> class CountedTable
{
public:
    CountedTable() = default;
    ~CountedTable() { clear(); }
    CountedTable(const CountedTable &) = delete;
    CountedTable &operator=(const CountedTable &) = delete;

    /// Makes a new table. The old one is released first.
    void make(IEngineRowAllocator *allocator, size_t number)
    {
        clear();
        memory = CountedMemory<T>(allocator);
        elements = memory.allocate(number);
        if (!memory.isCounted(number)) // counted memory comes as zeros
            memset(static_cast<void *>(elements), 0, number * sizeof(T));
        count = number;
    }
    void clear()
    {
        if (T *old = std::exchange(elements, nullptr))
            memory.deallocate(old, std::exchange(count, 0));
    }
    size_t size() const { return count; }
    T &operator[](size_t place) { return elements[place]; }

private:
    CountedMemory<T> memory;
    T *elements = nullptr;
    size_t count = 0;
};

/// An array for work on rows. If it is large, its memory counts for the owner of the first row.
template <class T> class CountedScratch
{
public:
    CountedScratch() = default;
    CountedScratch(size_t count, const void *row)
    {
        constexpr size_t largeBytes = 65536;
        if (row && count >= largeBytes / sizeof(T))
            counted.take(quirnmem::allocateForOwnerOf(row, count * sizeof(T)));
        if (!counted)
            plain.reset(new T[count]);
    }
    T *get() { return counted ? static_cast<T *>(const_cast<void *>(counted.get())) : plain.get(); }

private:
    quirnmem::OwnedRow counted; // used instead if the array is large
    std::unique_ptr<T[]> plain;
};
