#include "platform/core/containers.h"

static char toLower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }

size_t MapKey<const char *>::Hash::operator()(std::string_view key) const
{
    if (!ignoreCase)
        return std::hash<std::string_view>()(key);
    // Hashes eight characters at once, and ignores the bit in which small letters differ from capitals.
    uint64_t hash = key.size();
    for (size_t at = 0; at < key.size(); at += 8) {
        uint64_t part = 0;
        memcpy(&part, key.data() + at, std::min<size_t>(key.size() - at, 8));
        hash = (hash ^ (part | 0x2020202020202020)) * 0x9E3779B97F4A7C15;
        hash ^= hash >> 32;
    }
    return hash;
}

bool MapKey<const char *>::Equal::operator()(std::string_view left, std::string_view right) const
{
    return left == right || (ignoreCase && std::equal(left.begin(), left.end(), right.begin(), right.end(),
                                                      [](char a, char b) { return toLower(a) == toLower(b); }));
}

StringArray::Text StringArray::copyOf(const char *text)
{
    if (!text)
        return {};
    const size_t size = strlen(text) + 1;
    Text copy(new char[size]);
    memcpy(copy.get(), text, size);
    return copy;
}

unsigned StringArray::find(const char *text) const
{
    for (unsigned pos = 0; pos < items.size(); ++pos) {
        const char *item = items[pos].get();
        if (item && text ? strcmp(item, text) == 0 : item == text)
            return pos;
    }
    return NotFound;
}

StringBuffer &StringArray::join(const char *separator, StringBuffer &out) const
{
    for (unsigned pos = 0; pos < items.size(); ++pos)
        out.append(pos ? separator : nullptr).append(items[pos].get());
    return out;
}

static std::string_view view(const char *text) { return text ? text : ""; }

bool NameValueSet::sameName(const Entry &entry, std::string_view name) const
{
    return entry.name.size() == name.size() && MapKey<const char *>::Equal{ignoreCase}(entry.name, name);
}

void NameValueSet::set(const char *name, const char *value)
{
    const std::string_view wanted = view(name);
    auto matches = [&](const Entry &entry) { return sameName(entry, wanted); };
    auto first = std::find_if(entries.begin(), entries.end(), matches);
    if (first == entries.end()) {
        if (value)
            add(wanted, value);
        return;
    }
    std::string next(value ? value : ""); // copy the value first, because both texts may be part of the entries
    entries.erase(std::remove_if(first + (value ? 1 : 0), entries.end(), matches), entries.end());
    if (value)
        first->value = std::move(next);
}

void NameValueSet::add(std::string_view name, std::string_view value)
{
    if (entries.empty())
        entries.reserve(4);
    entries.emplace_back(name, value);
}

const char *NameValueSet::get(std::string_view name) const
{
    for (const Entry &entry : entries)
        if (sameName(entry, name))
            return entry.value.c_str();
    return nullptr;
}

void NameValueSet::copyFrom(const NameValueSet &other)
{
    if (this == &other)
        return;
    for (const Entry &entry : other.entries)
        set(entry.name.c_str(), nullptr);
    entries.insert(entries.end(), other.entries.begin(), other.entries.end());
}

/// Returns the slot where an element with this hash belongs. The multiplication spreads hashes that differ in few bits.
static size_t homeSlot(unsigned hash, size_t slots) { return uint64_t(hash * 0x9E3779B1u) * slots >> 32; }

void *SuperHashTable::find(unsigned hash, const void *search) const
{
    if (used == 0)
        return nullptr;
    for (size_t at = homeSlot(hash, slots.size()); slots[at].element; at = (at + 1) & mask())
        if (slots[at].hash == hash && matches(slots[at].element, search, hash))
            return slots[at].element;
    return nullptr;
}

void SuperHashTable::place(Slot slot)
{
    size_t at = homeSlot(slot.hash, slots.size());
    while (slots[at].element)
        at = (at + 1) & mask();
    slots[at] = slot;
}

void SuperHashTable::add(void *element, unsigned hash)
{
    REQUIRE(element != nullptr);
    if (uint64_t(used) * 4 >= uint64_t(slots.size()) * 3) {
        std::vector<Slot> old(std::max<size_t>(slots.size() * 2, 16));
        old.swap(slots);
        for (const Slot &slot : old)
            if (slot.element)
                place(slot);
    }
    place({element, hash});
    ++used;
    elementAdded(element);
}

bool SuperHashTable::remove(void *element)
{
    if (used == 0)
        return false;
    size_t hole = homeSlot(hashOfElement(element), slots.size());
    while (slots[hole].element != element) {
        if (!slots[hole].element)
            return false;
        hole = (hole + 1) & mask();
    }
    // Elements after the hole move up, so that a search never finds a free slot before its element.
    for (size_t at = (hole + 1) & mask(); slots[at].element; at = (at + 1) & mask()) {
        size_t home = homeSlot(slots[at].hash, slots.size());
        if (((at - home) & mask()) >= ((at - hole) & mask())) {
            slots[hole] = slots[at];
            hole = at;
        }
    }
    slots[hole] = {};
    --used;
    elementRemoved(element);
    return true;
}

void SuperHashTable::releaseAll()
{
    std::vector<Slot> old;
    old.swap(slots);
    used = 0;
    for (const Slot &slot : old)
        if (slot.element)
            elementRemoved(slot.element);
}

bool SuperHashIterator::moveTo(size_t start)
{
    const auto &slots = table->slots;
    position = start;
    while (position < slots.size() && !slots[position].element)
        ++position;
    return isValid();
}
