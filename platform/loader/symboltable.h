#pragma once

#include <cstdint>
#include <elf.h>
#include <link.h>

/// The symbols that one open object exports itself. Any thread, without waiting: dlsym takes the lock that the system
/// holds while it opens a library, which would make queries that load at the same time wait for each other.
class SymbolTable
{
public:
    explicit SymbolTable(const link_map &object);

    /// False: the object was linked without the table that is read here ("--hash-style=sysv").
    bool isThere() const { return buckets != nullptr; }
    void *find(const char *name) const; ///< null when there is none

private:
    uintptr_t base;
    const ElfW(Sym) *symbols = nullptr;
    const char *names = nullptr;
    // A bucket holds the number of its first symbol. From there on, one hash for each symbol, up to an odd one.
    uint32_t numBuckets = 0, firstHashed = 0;
    const uint32_t *buckets = nullptr, *hashes = nullptr;
};
