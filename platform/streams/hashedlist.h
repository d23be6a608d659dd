#pragma once

#include "platform/core/error.h"
#include "platform/core/runscope.h"
#include "platform/core/sort.h"
#include "platform/streams/countedmemory.h"
#include "platform/streams/rowbatch.h"

#include <algorithm>
#include <utility>

/// A list whose elements are found by the hashes of their keys. Each element names the next one of its chain, and a
/// table has the first one of each chain. The table is made by the first search, and again when the list has outgrown
/// it. So a list that is not searched has none, and its memory is all that a table can need at once.
template <class T> class HashedList
{
public:
    static constexpr size_t none = SIZE_MAX;

    /// Empties the list. From now on, this allocator counts its memory. It is borrowed.
    void countFor(IEngineRowAllocator &allocator)
    {
        elements.countFor(allocator);
        chains.countFor(allocator);
    }
    void push_back(uint32_t hash, const T &value)
    {
        if (elements.size() == UINT32_MAX)
            throwOutOfMemory(elements.size() * sizeof(Element));
        elements.push_back({value, hash, 0});
        if (elements.size() > chains.size())
            chains.clear();
        else
            link(elements.size() - 1);
    }
    void clear()
    {
        elements.clear();
        chains.clear();
    }

    size_t size() const { return elements.size(); }
    T &operator[](size_t place) { return elements[place].value; }
    const T &operator[](size_t place) const { return elements[place].value; }

    /// Loads what the searches for these rows will read into the processor's cache. Together, they wait only once for
    /// each step.
    void loadFor(RowBatch &batch, const IHash &hash) const
    {
        constexpr size_t cached = 16384; // smaller tables are there already
        if (chains.size() <= cached)
            return;
        constexpr size_t atOnce = 16;
        const uint32_t *firsts[atOnce] = {};
        size_t number = 0;
        const auto loadElement = [&](const uint32_t *first) { load(first ? *first : 0); };
        batch.forEach([&](const void *row) {
            const uint32_t *&first = firsts[number++ % atOnce];
            loadElement(first);
            __builtin_prefetch(first = &chains[chainOf(hash.hash(row))]);
        });
        std::for_each(firsts, firsts + atOnce, loadElement);
    }
    /// A search for all elements with a key.
    struct Search
    {
        uint32_t hash, next; // next: counted from 1; 0 at the end of the chain
    };
    Search begin(uint32_t hash)
    {
        if (chains.empty())
            makeChains();
        return {hash, chains[chainOf(hash)]};
    }
    /// Returns the next place for which `matches` returns true, or `none`. If all elements were added before the first
    /// search, they are found in the order of the list.
    template <class Matches> size_t findNext(Search &search, Matches matches) const
    {
        for (; search.next; checkStep()) {
            const size_t place = search.next - 1;
            const Element &element = elements[place];
            search.next = element.next;
            if (element.hash == search.hash && matches(place)) {
                load(search.next); // while the caller uses this one
                return place;
            }
        }
        return none;
    }
    template <class Matches> size_t find(uint32_t hash, Matches matches)
    {
        Search search = begin(hash);
        return findNext(search, matches);
    }
    /// Moves all elements with the key of this one, which `find` has returned, behind it in their chain, and returns
    /// how many there are with this one. Then `nextInChain` finds them without comparing keys, until an element is
    /// added.
    template <class Matches> uint32_t gather(size_t first, Matches matches)
    {
        uint32_t number = 1;
        Element *last = &elements[first], *before = last;
        const uint32_t hash = last->hash;
        for (uint32_t next = last->next; next; checkStep()) {
            Element &element = elements[next - 1];
            const uint32_t after = element.next;
            load(after);
            if (element.hash != hash || !matches(next - 1)) {
                before = &element;
            } else {
                ++number;
                if (before == last) {
                    before = &element;
                } else {
                    before->next = after;
                    element.next = std::exchange(last->next, next);
                }
                last = &element;
            }
            next = after;
        }
        return number;
    }
    size_t nextInChain(size_t place) const // `none` at the end
    {
        const uint32_t next = elements[place].next;
        load(next);
        return size_t(next) - 1;
    }

private:
    struct Element
    {
        T value;
        uint32_t hash, next;
    };

    void load(uint32_t next) const { __builtin_prefetch(elements.data() + next - 1); } // allows 0
    [[gnu::noinline]] void makeChains()
    {
        constexpr size_t least = 64, many = 2048; // a larger table has to be worth its place in the cache
        size_t number = least;
        while (number <= elements.size())
            number *= number < many ? 8 : 2;
        chains.resize(number);
        for (size_t place = elements.size(); place--; checkStep())
            link(place);
    }
    void link(size_t place)
    {
        uint32_t &first = chains[chainOf(elements[place].hash)];
        elements[place].next = first;
        first = uint32_t(place + 1);
    }
    /// The chain depends on all bits of the hash, because some helpers have poor ones.
    size_t chainOf(uint32_t hash) const { return (hash * 0x9E3779B97F4A7C15u) >> 32 & (chains.size() - 1); }

    CountedList<Element> elements;
    CountedList<uint32_t> chains; // the first element of each, as in Search::next; their number is a power of two
};
