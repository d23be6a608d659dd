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
