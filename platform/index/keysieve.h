// Tells which of several index files a lookup has to read. If an index has many files, most of them have no row with
// the wanted key, and to open a reader for each takes longer than the search. The sieve takes no references. It looks
// in several files at once, step by step, so that they wait for memory at the same time.
//
// It only looks at what is in memory and was checked before. If it cannot tell about a file, the file has to be read.
#pragma once

#include "platform/index/keyfilter.h"
#include "platform/index/openkey.h"

namespace keyfile {

class KeySieve
{
public:
    // Returns the number of the first key, from `from` on, that may have a row whose key the filter allows, or the
    // number of all keys if there is none. The filter has to allow a single stretch. The sieve keeps what it has found
    // out about the keys after this one, so call `clear` before the filter or the set changes.
    unsigned findNext(IKeyIndexSet &keys, unsigned from, const KeyFilter &filter, IndexStats &stats)
    {
        for (const unsigned end = keys.count(); from < end; from++) {
            if (!knows(from))
                look(keys, from, filter);
            if (mayMatch[from - first])
                break;
            stats.seeks++;
            stats.caches[LeafCache].hits++;
        }
        return from;
    }
    bool knows(unsigned key) const { return key >= first && key - first < atOnce; }
    void clear() { first = NotFound; }

private:
    static constexpr unsigned atOnce = 16;

    void look(IKeyIndexSet &keys, unsigned from, const KeyFilter &filter);

    unsigned first = NotFound; // the keys from here on were looked at
    bool mayMatch[atOnce];     // for each of them
};

} // namespace keyfile
