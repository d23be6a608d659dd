// The text in which a node saves what it had in its page cache. Each file has a line, "CHANNEL|NAME|", followed by runs
// of pages, " FIRST-LAST" or " FIRST" in hexadecimal. A "*" and a letter before a run give the kind of its index nodes.
#pragma once

#include "platform/index/keyindex.h"

constexpr unsigned cachePageBits = 13; // pages of 8 KiB, whatever the system's page size

constexpr char cacheNodeLetters[] = "RLB"; // for NodeBranch, NodeLeaf and NodeBlob

/// Not reference-counted.
class ICacheWarmer
{
public:
    virtual void startFile(const char *name) = 0;
    /// Reads one run: the bytes from `startOffset` up to `endOffset`. NodeNone stands for data. Returns false to skip
    /// the rest of the line.
    virtual bool warmBlock(const char *name, NodeType nodeType, offset_t startOffset, offset_t endOffset) = 0;
    virtual void endFile() = 0;
    virtual void report() = 0; ///< writes a summary

protected:
    ~ICacheWarmer() = default;
};

/// Passes the text's runs to the warmer. Returns false if it stopped at a place that it could not read. Throws for an
/// unknown kind of node.
bool warmOsCache(const char *text, ICacheWarmer &warmer);
