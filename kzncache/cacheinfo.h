// The text in which a node keeps what it had in its page cache: a line for each file, "CHANNEL|NAME|", then the runs of
// pages " FIRST-LAST" or " FIRST" in hexadecimal. A "*" and a letter before a run tell the kind of its index nodes.
#pragma once

#include "platform/index/keyindex.h"

constexpr unsigned cachePageBits = 13; // pages of 8 KiB, whatever the system's

constexpr char cacheNodeLetters[] = "RLB"; // of NodeBranch, NodeLeaf and NodeBlob

/// Not counted.
class ICacheWarmer
{
public:
    virtual void startFile(const char *name) = 0;
    /// One run: bytes from `startOffset` up to `endOffset`. NodeNone: data. False: the rest of the line is skipped.
    virtual bool warmBlock(const char *name, NodeType nodeType, offset_t startOffset, offset_t endOffset) = 0;
    virtual void endFile() = 0;
    virtual void report() = 0; ///< writes a summary

protected:
    ~ICacheWarmer() = default;
};

/// False: the text ends, or is left, where it can no longer be read. An unknown kind of node is an exception.
bool warmOsCache(const char *text, ICacheWarmer &warmer);
