#pragma once

#include <cstdint>
#include <elf.h>
#include <link.h>

/// The symbols that an open object exports itself. Any thread can use it without waiting. dlsym takes the lock that the
/// system holds while it opens a library, so queries that load at the same time would have to wait for each other.
class SymbolTable
{
public:
    explicit SymbolTable(const link_map &object);

    /// Returns false if the object was linked without the table that this class reads ("--hash-style=sysv").
    bool isThere() const { return buckets != nullptr; }
    void *find(const char *name) const; ///< null: there is none

private:
    uintptr_t base;
    const ElfW(Sym) *symbols = nullptr;
    const char *names = nullptr;
    // A bucket has the number of its first symbol. The hashes of the symbols follow from there on, and an odd hash ends
    // the bucket.
    uint32_t numBuckets = 0, firstHashed = 0;
    const uint32_t *buckets = nullptr, *hashes = nullptr;
};
