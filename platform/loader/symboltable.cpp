#include "platform/loader/symboltable.h"

#include <cstring>

SymbolTable::SymbolTable(const link_map &object) : base(object.l_addr)
{
    const uint32_t *table = nullptr;
    for (const ElfW(Dyn) *entry = object.l_ld; entry->d_tag != DT_NULL; ++entry) {
        // The address in memory, as the library is loaded.
        auto address = reinterpret_cast<const void *>(entry->d_un.d_ptr);
        switch (entry->d_tag) {
        case DT_SYMTAB:
            symbols = static_cast<const ElfW(Sym) *>(address);
            break;
        case DT_STRTAB:
            names = static_cast<const char *>(address);
            break;
        case DT_GNU_HASH:
            table = static_cast<const uint32_t *>(address);
            break;
        }
    }
    if (!table || !symbols || !names)
        return;
    constexpr unsigned headerLength = 4;
    // The length counts words of the size of an address. The filter only speeds up searches for symbols that are
    // elsewhere.
    uint32_t filterLength = table[2];
    numBuckets = table[0];
    firstHashed = table[1];
    buckets = table + headerLength + filterLength * (sizeof(ElfW(Addr)) / sizeof(uint32_t));
    hashes = buckets + numBuckets;
}

void *SymbolTable::find(const char *name) const
{
    uint32_t hash = 5381;
    for (const char *at = name; *at; ++at)
        hash = hash * 33 + uint8_t(*at);
    uint32_t number = numBuckets ? buckets[hash % numBuckets] : 0;
    if (number < firstHashed || !number)
        return nullptr;
    for (;; ++number) {
        uint32_t found = hashes[number - firstHashed];
        const ElfW(Sym) &symbol = symbols[number];
        if ((found | 1) == (hash | 1) && symbol.st_shndx != SHN_UNDEF && !strcmp(names + symbol.st_name, name))
            return reinterpret_cast<void *>(base + symbol.st_value);
        if (found & 1)
            return nullptr;
    }
}
