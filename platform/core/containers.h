#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/core/types.h"

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// Releasing an object may come back to the container that held it: every container here is in its new state first.

#define REQUIRE_ITEM(condition) REQUIRE_AS(condition, "SELF::isItem(pos)")

/// Plain values in order.
template <class T> class ValueArrayOf
{
    static_assert(!std::is_same_v<T, bool>, "use uint8_t");

public:
    void append(T value) { items.push_back(value); }
    void insert(T value, unsigned pos)
    {
        REQUIRE_ITEM(pos <= items.size());
        items.insert(items.begin() + pos, value);
    }
    void replace(T value, unsigned pos)
    {
        REQUIRE_ITEM(pos < items.size());
        items[pos] = value;
    }
    void remove(unsigned pos, unsigned count = 1)
    {
        REQUIRE_ITEM(uint64_t(pos) + count <= items.size());
        items.erase(items.begin() + pos, items.begin() + pos + count);
    }
    void clear() { items.clear(); }
    T item(unsigned pos) const
    {
        REQUIRE_ITEM(pos < items.size());
        return items[pos];
    }
    unsigned find(T value) const
    {
        auto found = std::find(items.begin(), items.end(), value);
        return found == items.end() ? NotFound : unsigned(found - items.begin());
    }
    bool contains(T value) const { return find(value) != NotFound; }
    unsigned length() const { return unsigned(items.size()); }
    unsigned ordinality() const { return length(); }
    T *begin() { return items.data(); }
    T *end() { return items.data() + items.size(); }
    const T *begin() const { return items.data(); }
    const T *end() const { return items.data() + items.size(); }
    void swap(ValueArrayOf &other) { items.swap(other.items); }

private:
    std::vector<T> items;
};

using IntArray = ValueArrayOf<int>;
using UnsignedArray = ValueArrayOf<unsigned>;
/// Rows held here are not released: arrays that own rows belong to the row memory.
using ConstPointerArray = ValueArrayOf<const void *>;

/// What the two arrays of pointers share. Null entries and repeats are allowed. Most arrays of a request have one entry
/// or two: these stand in the array itself.
template <class T, bool owns> class PointerArray
{
public:
    PointerArray() = default;
    PointerArray(PointerArray &&other) noexcept { takeAll(other); }
    PointerArray &operator=(PointerArray &&other) noexcept
    {
        PointerArray old(std::move(*this));
        takeAll(other);
        return *this;
    }
    PointerArray(const PointerArray &other) requires(!owns)
    {
        reserve(other.count);
        std::copy(other.begin(), other.end(), begin());
        count = other.count;
    }
    PointerArray &operator=(const PointerArray &other) requires(!owns) { return *this = PointerArray(other); }
    ~PointerArray()
    {
        if ((owns && count) || isApart())
            clear();
    }

    /// Without memory for its place the entry is released.
    void append(T *taken)
    {
        if (count == places)
            makePlace(taken);
        begin()[count++] = taken;
    }
    void insert(T *taken, unsigned pos)
    {
        REQUIRE_ITEM(pos <= count);
        append(taken);
        std::rotate(begin() + pos, end() - 1, end());
    }
    void replace(T *taken, unsigned pos)
    {
        REQUIRE_ITEM(pos < count);
        drop(std::exchange(begin()[pos], taken));
    }
    /// Borrowed.
    T *item(unsigned pos) const
    {
        REQUIRE_ITEM(pos < count);
        return begin()[pos];
    }
    /// Removes the entry and hands its reference out.
    [[nodiscard]] T *detachItem(unsigned pos)
    {
        T *entry = item(pos);
        std::copy(begin() + pos + 1, end(), begin() + pos);
        --count;
        return entry;
    }
    [[nodiscard]] T *detachLast() { return detachItem(length() - 1); }
    void remove(unsigned pos) { drop(detachItem(pos)); }
    /// False when it is not there.
    bool removeItem(const T *entry)
    {
        unsigned pos = find(entry);
        if (pos == NotFound)
            return false;
        remove(pos);
        return true;
    }
    void exchange(unsigned a, unsigned b)
    {
        REQUIRE_ITEM(a < count && b < count);
        std::swap(begin()[a], begin()[b]);
    }
    /// Fills up with null to this length; never shortens.
    void grow(unsigned length)
    {
        if (length <= count)
            return;
        if (length > places)
            reserve(std::max(length, 2 * places));
        std::fill(end(), begin() + length, nullptr);
        count = length;
    }
    /// Room for so many entries.
    void reserve(unsigned length)
    {
        if (length <= places)
            return;
        auto larger = std::make_unique_for_overwrite<T *[]>(length);
        std::copy(begin(), end(), larger.get());
        if (isApart())
            delete[] apart;
        apart = larger.release();
        places = length;
    }
    unsigned find(const T *entry) const
    {
        T **const found = std::find(begin(), end(), entry);
        return found == end() ? NotFound : unsigned(found - begin());
    }
    bool contains(const T *entry) const { return find(entry) != NotFound; }
    unsigned length() const { return count; }
    unsigned ordinality() const { return length(); }
    void clear()
    {
        const unsigned num = std::exchange(count, 0);
        if (std::exchange(places, few) > few) {
            const std::unique_ptr<T *[]> old(apart);
            dropAll(old.get(), num);
        } else {
            T *old[few];
            std::copy(within, within + num, old);
            dropAll(old, num);
        }
    }
    T **begin() const { return isApart() ? apart : const_cast<T **>(within); }
    T **end() const { return begin() + count; }

private:
    static constexpr unsigned few = 2;
    bool isApart() const { return places > few; }
    void takeAll(PointerArray &other) // into an empty one
    {
        count = std::exchange(other.count, 0);
        places = std::exchange(other.places, few);
        if (isApart())
            apart = other.apart;
        else
            std::copy(other.within, other.within + few, within);
    }
    void makePlace(T *taken)
    {
        try {
            reserve(2 * places);
        } catch (...) {
            drop(taken);
            throw;
        }
    }
    static void drop(T *entry)
    {
        if constexpr (owns)
            releaseIfSet(entry);
    }
    static void dropAll(T *const *entries, unsigned num)
    {
        if constexpr (owns)
            for (unsigned i = 0; i < num; ++i)
                drop(entries[i]);
    }

    unsigned count = 0, places = few;
    union {
        T *within[few]{};
        T **apart; // when there are more places
    };
};

/// Counted objects in order, one reference for each entry.
template <class T> class IArrayOf : public PointerArray<T, true>
{
};

/// Borrowed pointers in order.
template <class T> class UnownedArrayOf : public PointerArray<T, false>
{
};

/// Owns a copy of each text, which never moves; null stays null.
class StringArray
{
public:
    void append(const char *text)
    {
        if (items.empty())
            items.reserve(4);
        items.push_back(copyOf(text));
    }
    void insert(const char *text, unsigned pos)
    {
        REQUIRE_ITEM(pos <= items.size());
        items.insert(items.begin() + pos, copyOf(text));
    }
    /// False when an equal text was there.
    bool appendUnique(const char *text)
    {
        if (contains(text))
            return false;
        append(text);
        return true;
    }
    void remove(unsigned pos)
    {
        REQUIRE_ITEM(pos < items.size());
        items.erase(items.begin() + pos);
    }
    void clear() { items.clear(); }
    const char *item(unsigned pos) const
    {
        REQUIRE_ITEM(pos < items.size());
        return items[pos].get();
    }
    unsigned find(const char *text) const;
    bool contains(const char *text) const { return find(text) != NotFound; }
    unsigned length() const { return unsigned(items.size()); }
    unsigned ordinality() const { return length(); }
    StringBuffer &join(const char *separator, StringBuffer &out) const;

private:
    using Text = std::unique_ptr<char[]>;
    static Text copyOf(const char *text);

    std::vector<Text> items;
};

/// Pointers, first in first out. Null entries are real ones. Not locked; the entries are never released.
template <class T> class QueueOf
{
public:
    QueueOf() = default;
    QueueOf(const QueueOf &) = delete;
    QueueOf &operator=(const QueueOf &) = delete;

    void enqueue(T *entry)
    {
        if (count == room)
            widen();
        slot(count++) = entry;
    }
    void enqueueHead(T *entry)
    {
        if (count == room)
            widen();
        first = (first - 1) & (room - 1);
        ++count;
        slot(0) = entry;
    }
    /// The oldest entry. Null when empty: ordinality() tells that from a null entry.
    T *dequeue()
    {
        if (count == 0)
            return nullptr;
        T *entry = slot(0);
        first = (first + 1) & (room - 1);
        --count;
        return entry;
    }
    T *item(unsigned fromOldest) const
    {
        REQUIRE_ITEM(fromOldest < count);
        return slot(fromOldest);
    }
    void replace(unsigned fromOldest, T *entry)
    {
        REQUIRE_ITEM(fromOldest < count);
        slot(fromOldest) = entry;
    }
    T *remove(unsigned fromOldest)
    {
        T *entry = item(fromOldest);
        for (unsigned next = fromOldest + 1; next < count; ++next)
            slot(next - 1) = slot(next);
        --count;
        return entry;
    }
    unsigned ordinality() const { return count; }
    /// Frees the storage.
    void clear()
    {
        ring.reset();
        first = count = room = 0;
    }

private:
    T *&slot(unsigned fromOldest) const { return ring[(first + fromOldest) & (room - 1)]; }
    void widen()
    {
        if (room >= 0x80000000)
            throwOutOfMemory(uint64_t(room) * 2 * sizeof(T *));
        unsigned wider = room ? room * 2 : 16;
        std::unique_ptr<T *[]> next(new T *[wider]);
        for (unsigned i = 0; i < count; ++i)
            next[i] = slot(i);
        ring = std::move(next);
        first = 0;
        room = wider;
    }

    std::unique_ptr<T *[]> ring;
    unsigned first = 0;
    unsigned count = 0;
    unsigned room = 0; // a power of two, or 0
};

/// How a map stores its keys and finds them without a copy.
template <class K> struct MapKey
{
    using Stored = K;
    using Lookup = K;
    using Hash = std::hash<K>;
    using Equal = std::equal_to<K>;
    static K lookup(K key) { return key; }
    static K shown(K key) { return key; }
};

template <> struct MapKey<const char *>
{
    using Stored = std::string;
    using Lookup = std::string_view;
    struct Hash
    {
        using is_transparent = void;
        bool ignoreCase = false;
        size_t operator()(std::string_view key) const;
    };
    struct Equal
    {
        using is_transparent = void;
        bool ignoreCase = false;
        bool operator()(std::string_view left, std::string_view right) const;
    };
    static std::string_view lookup(const char *key) { return key ? key : ""; }
    static const char *shown(const std::string &key) { return key.c_str(); }
};

/// Key to object without references: whoever registers an object takes it out in its beforeDispose. K is a text (which
/// is copied), unsigned or uint64_t.
template <class K, class T> class CopyMapToMyClass
{
    using Key = MapKey<K>;

public:
    CopyMapToMyClass() = default;
    explicit CopyMapToMyClass(bool ignoreCase) requires std::is_same_v<K, const char *>
        : entries(0, typename Key::Hash{ignoreCase}, typename Key::Equal{ignoreCase})
    {
    }

    void setValue(K key, T *borrowed) { exchangeValue(key, borrowed); }
    /// Borrowed, or null.
    T *getValue(K key) const
    {
        const auto wanted = Key::lookup(key);
        constexpr size_t worthHashing = 4; // more than that are found sooner by hash
        if (entries.size() > worthHashing) {
            auto found = entries.find(wanted);
            return found == entries.end() ? nullptr : found->second;
        }
        const auto isSame = entries.key_eq();
        for (auto &[known, value] : entries)
            if (isSame(known, wanted))
                return value;
        return nullptr;
    }
    /// A new reference, or null when there is no entry or its object is being destroyed. T has isAliveAndLink.
    [[nodiscard]] T *getAlive(K key) const
    {
        T *value = getValue(key);
        return value && value->isAliveAndLink() ? value : nullptr;
    }
    bool remove(K key)
    {
        auto found = entries.find(Key::lookup(key));
        if (found == entries.end())
            return false;
        entries.erase(found);
        return true;
    }
    /// Only while the key still maps to that object: a newer one may have taken the place.
    bool removeIfValue(K key, const T *value)
    {
        auto found = entries.find(Key::lookup(key));
        if (found == entries.end() || found->second != value)
            return false;
        entries.erase(found);
        return true;
    }
    unsigned count() const { return unsigned(entries.size()); }
    void clear() { entries.clear(); }
    /// visit(key, value), in no particular order. The visitor must not change the map.
    template <class F> void forEach(F visit) const
    {
        for (auto &[key, value] : entries)
            visit(K(Key::shown(key)), value);
    }

protected:
    /// Returns the value that was there.
    T *exchangeValue(K key, T *value)
    {
        auto found = entries.find(Key::lookup(key));
        if (found != entries.end())
            return std::exchange(found->second, value);
        entries.emplace(Key::lookup(key), value);
        return nullptr;
    }

    std::unordered_map<typename Key::Stored, T *, typename Key::Hash, typename Key::Equal> entries;
};

/// Key to counted object, one reference for each entry.
template <class K, class T> class MapToMyClass : private CopyMapToMyClass<K, T>
{
    using Base = CopyMapToMyClass<K, T>;

public:
    MapToMyClass() = default;
    explicit MapToMyClass(bool ignoreCase) requires std::is_same_v<K, const char *> : Base(ignoreCase) {}
    MapToMyClass(const MapToMyClass &) = delete;
    MapToMyClass &operator=(const MapToMyClass &) = delete;
    ~MapToMyClass() { clear(); }

    /// Adds a reference. An object that had the same key is released last.
    void setValue(K key, T *borrowed) { takeValue(key, linked(borrowed)); }
    void takeValue(K key, T *taken)
    {
        Owned<T> guard(taken);
        releaseIfSet(this->exchangeValue(key, taken));
        (void)guard.detach();
    }
    using Base::count;
    using Base::forEach;
    using Base::getValue;
    bool remove(K key)
    {
        auto found = this->entries.find(MapKey<K>::lookup(key));
        if (found == this->entries.end())
            return false;
        Owned<T> old(found->second);
        this->entries.erase(found);
        return true;
    }
    void clear()
    {
        if (this->entries.empty())
            return;
        auto old = std::move(this->entries);
        this->entries.clear();
        for (auto &entry : old)
            releaseIfSet(entry.second);
    }
};

template <class T> using MapStringToMyClass = MapToMyClass<const char *, T>;
template <class T> using CopyMapStringToMyClass = CopyMapToMyClass<const char *, T>;

/// Texts by name, in the order in which they were set: headers, parameters, aliases.
class NameValueSet : public CInterface
{
public:
    explicit NameValueSet(bool ignoreCase = false) : ignoreCase(ignoreCase) {}

    /// Replaces every value of that name; a null value removes them.
    void set(const char *name, const char *value);
    /// Keeps repeats; get gives the first.
    void add(std::string_view name, std::string_view value);
    /// Null when there is none.
    const char *get(std::string_view name) const;
    const char *get(const char *name) const { return get(std::string_view(name ? name : "")); }
    bool has(const char *name) const { return get(name) != nullptr; }
    /// Sets every name of the other; names that it lacks stay.
    void copyFrom(const NameValueSet &other);
    unsigned count() const { return unsigned(entries.size()); }
    /// visit(name, value), in order. Both end in a zero character.
    template <class F> void forEach(F visit) const
    {
        for (const Entry &entry : entries)
            if constexpr (std::is_invocable_v<F, std::string_view, std::string_view>)
                visit(std::string_view(entry.name), std::string_view(entry.value));
            else
                visit(entry.name.c_str(), entry.value.c_str());
    }

private:
    struct Entry
    {
        Entry(std::string_view name, std::string_view value) : name(name), value(value) {}
        std::string name;
        std::string value;
    };
    bool sameName(const Entry &entry, std::string_view name) const;

    std::vector<Entry> entries;
    bool ignoreCase;
};

/// Open hash table of element pointers. What an element is, is told by the hooks of the derived class.
///
/// The base destructor calls no hook: a derived destructor ends with releaseAll().
class SuperHashTable : public CInterface
{
public:
    void *find(unsigned hash, const void *search) const;
    void add(void *element, unsigned hash);
    /// Exactly this element; false when it is not there.
    bool remove(void *element);
    /// elementRemoved for each, then empty.
    void releaseAll();
    unsigned count() const { return used; }

protected:
    virtual void elementAdded(void *element) = 0;
    virtual void elementRemoved(void *element) = 0;
    virtual unsigned hashOfElement(const void *element) const = 0;
    /// Asked for elements of equal hash alone.
    virtual bool matches(const void *element, const void *search, unsigned hash) const = 0;
    // For callers that search by key alone; the table itself does not need them.
    virtual unsigned hashOfSearch(const void *search) const = 0;
    virtual const void *searchOfElement(const void *element) const = 0;
    virtual bool sameElement(const void *left, const void *right) const = 0;

private:
    friend class SuperHashIterator;
    struct Slot
    {
        void *element = nullptr; // null: free
        unsigned hash = 0;
    };
    void place(Slot slot);
    unsigned mask() const { return unsigned(slots.size()) - 1; }

    std::vector<Slot> slots; // none, or a power of two; collisions go to the next free slot
    unsigned used = 0;
};

/// Walks a table in table order and holds a link to it. The contents of elements may change meanwhile.
class SuperHashIterator
{
public:
    explicit SuperHashIterator(SuperHashTable &table) : table(&table) {}
    bool first() { return moveTo(0); }
    bool next() { return moveTo(position + 1); }
    bool isValid() const { return position < table->slots.size(); }
    void *query() const { return isValid() ? table->slots[position].element : nullptr; }

private:
    bool moveTo(size_t start);

    Linked<SuperHashTable> table;
    size_t position = size_t(-2); // no first() yet
};
