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

// Releasing an object may call the container that held it. So every container here finishes its change before it
// releases anything.

#define REQUIRE_ITEM(condition) REQUIRE_AS(condition, "SELF::isItem(pos)")

/// An array of plain values.
template <class T> class ValueArrayOf
{
    static_assert(!std::is_same_v<T, bool>, "use uint8_t");

public:
    void append(T value) { items.push_back(value); }
    void remove(unsigned pos, unsigned count = 1)
    {
        REQUIRE_ITEM(uint64_t(pos) + count <= items.size());
        items.erase(items.begin() + pos, items.begin() + pos + count);
    }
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
    unsigned length() const { return unsigned(items.size()); }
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
/// Does not release rows. To own rows, use quirnmem::RowArray.
using ConstPointerArray = ValueArrayOf<const void *>;

/// The common part of both arrays of pointers. Null entries and repeated entries are allowed. Most arrays of a request
/// have one or two entries, which are stored in the array object itself.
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

    /// Takes over the reference. If there is no memory for the entry, it is released.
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
    /// Returns a borrowed pointer.
    T *item(unsigned pos) const
    {
        REQUIRE_ITEM(pos < count);
        return begin()[pos];
    }
    /// Removes the entry and returns its reference.
    [[nodiscard]] T *detachItem(unsigned pos)
    {
        T *entry = item(pos);
        std::copy(begin() + pos + 1, end(), begin() + pos);
        --count;
        return entry;
    }
    [[nodiscard]] T *detachLast() { return detachItem(length() - 1); }
    void remove(unsigned pos) { drop(detachItem(pos)); }
    /// Returns false if the entry was not found.
    bool removeItem(const T *entry)
    {
        unsigned pos = find(entry);
        if (pos == NotFound)
            return false;
        remove(pos);
        return true;
    }
    /// Makes room for `length` entries.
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
    void takeAll(PointerArray &other) // this array has to be empty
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
        T **apart; // used if there are more than `few` places
    };
};

/// An array of counted objects. It holds one reference for each entry.
template <class T> class IArrayOf : public PointerArray<T, true>
{
};

/// An array of borrowed pointers.
template <class T> class UnownedArrayOf : public PointerArray<T, false>
{
};

/// Owns a copy of each text. The copies never move. Null stays null.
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
    /// Returns false if the array already has an equal text.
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

/// A first-in, first-out queue of pointers. Null is a valid entry. The queue has no lock and never releases its
/// entries.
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
    /// Returns the oldest entry, or null if the queue is empty. Use ordinality() to distinguish this from a null entry.
    T *dequeue()
    {
        if (count == 0)
            return nullptr;
        T *entry = slot(0);
        first = (first + 1) & (room - 1);
        --count;
        return entry;
    }
    unsigned ordinality() const { return count; }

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

/// Tells how a map stores its keys, and how it finds them without copying the key.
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

/// Maps keys to objects without holding references. An object has to be removed from the map in its beforeDispose. K is
/// a text (which is copied), unsigned or uint64_t.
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
    /// Returns a borrowed pointer, or null.
    T *getValue(K key) const
    {
        auto found = entries.find(Key::lookup(key));
        return found == entries.end() ? nullptr : found->second;
    }
    /// Returns a new reference, or null if there is no entry or its object is being destroyed. T needs isAliveAndLink.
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
    /// Removes the entry only if the key still maps to this object, because a newer object may have replaced it.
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
    /// Calls visit(key, value) in no particular order. The visitor must not change the map.
    template <class F> void forEach(F visit) const
    {
        for (auto &[key, value] : entries)
            visit(K(Key::shown(key)), value);
    }

protected:
    /// Returns the previous value.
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

/// Maps keys to counted objects. It holds one reference for each entry.
template <class K, class T> class MapToMyClass : private CopyMapToMyClass<K, T>
{
    using Base = CopyMapToMyClass<K, T>;

public:
    MapToMyClass() = default;
    explicit MapToMyClass(bool ignoreCase) requires std::is_same_v<K, const char *> : Base(ignoreCase) {}
    MapToMyClass(const MapToMyClass &) = delete;
    MapToMyClass &operator=(const MapToMyClass &) = delete;
    ~MapToMyClass() { clear(); }

    /// Adds a reference. If the key had another object, that object is released last.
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

/// Texts by name, in the order in which they were set, such as headers, parameters or aliases.
class NameValueSet : public CInterface
{
public:
    explicit NameValueSet(bool ignoreCase = false) : ignoreCase(ignoreCase) {}

    /// Replaces all values of this name. A null value removes them.
    void set(const char *name, const char *value);
    /// Adds a value and keeps earlier ones of the same name. `get` returns the first.
    void add(std::string_view name, std::string_view value);
    /// Returns null if there is no such name.
    const char *get(std::string_view name) const;
    const char *get(const char *name) const { return get(std::string_view(name ? name : "")); }
    bool has(const char *name) const { return get(name) != nullptr; }
    /// Sets every name that `other` has. Names that it does not have keep their values.
    void copyFrom(const NameValueSet &other);
    unsigned count() const { return unsigned(entries.size()); }
    /// Calls visit(name, value) in order. Both texts end with a zero byte.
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
