#pragma once

#include "platform/rowmem/row.h"
#include "platform/runtime/allocator.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

/// A list that grows with the rows of a request. Its memory counts towards the request's limit, and the list cannot
/// grow beyond that. Short ones come from the heap of the process, which is faster. New elements are zeros.
template <class T> class CountedList
{
    static_assert(std::is_trivially_copyable_v<T>);

public:
    CountedList() = default;
    ~CountedList() { free(); }
    CountedList(const CountedList &) = delete;
    CountedList &operator=(const CountedList &) = delete;

    /// Empties the list. From now on, this allocator counts its memory. It is borrowed.
    void countFor(IEngineRowAllocator &allocator)
    {
        clear();
        counting = &allocator;
    }
    void push_back(const T &element)
    {
        if (count == room)
            grow(count + 1);
        elements[count++] = element;
    }
    void resize(size_t number)
    {
        if (number > room)
            grow(number);
        if (number > count)
            memset(static_cast<void *>(elements + count), 0, (number - count) * sizeof(T));
        count = number;
    }
    void clear() // keeps its memory for further elements if the list is short
    {
        if (isCounted)
            free();
        count = 0;
    }

    size_t size() const { return count; }
    bool empty() const { return !count; }
    T &operator[](size_t place) { return elements[place]; }
    const T &operator[](size_t place) const { return elements[place]; }
    T *data() const { return elements; }
    T *begin() { return elements; }
    T *end() { return elements + count; }

private:
    void grow(size_t least)
    {
        if (isCounted) {
            elements = static_cast<T *>(quirnmem::growLong(elements, least * sizeof(T)));
            room = quirnmem::HeapletBase::capacity(elements) / sizeof(T);
            return;
        }
        const size_t wider = std::max({least, 2 * room, size_t(16)}), bytes = wider * sizeof(T);
        const bool isLong = counting && bytes >= quirnmem::longRow;
        void *more = isLong ? counting->allocateRowset(size32_t((bytes + 7) / 8)) : ::operator new(bytes);
        if (count)
            memcpy(more, static_cast<void *>(elements), count * sizeof(T));
        free();
        elements = static_cast<T *>(more);
        room = wider;
        isCounted = isLong;
    }
    void free()
    {
        if (isCounted)
            quirnmem::releaseRow(elements);
        else
            ::operator delete(elements);
        elements = nullptr;
        room = 0;
        isCounted = false;
    }

    IEngineRowAllocator *counting = nullptr;
    T *elements = nullptr;
    size_t count = 0, room = 0;
    bool isCounted = false;
};

/// An array for work on rows. If it is large, its memory counts for the owner of the first row.
template <class T> class CountedScratch
{
public:
    CountedScratch() = default;
    CountedScratch(size_t count, const void *row)
    {
        if (row && count >= 2 * quirnmem::longRow / sizeof(T))
            counted.take(quirnmem::allocateForOwnerOf(row, count * sizeof(T)));
        if (!counted)
            plain.reset(new T[count]);
    }
    T *get() { return counted ? static_cast<T *>(const_cast<void *>(counted.get())) : plain.get(); }

private:
    quirnmem::OwnedRow counted; // used instead if the array is large
    std::unique_ptr<T[]> plain;
};
