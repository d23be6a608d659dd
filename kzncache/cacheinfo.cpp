/*
 * Hands the runs of each line to the warmer as soon as they are read, so earlier lines have taken
 * effect when a later one cannot be read. The functions advance one shared cursor. warmOsCache
 * finds the lines, readLine encloses the runs of one in startFile and endFile, and readRuns turns
 * page numbers into bytes.
 */
#include "kzncache/cacheinfo.h"
#include "platform/core/error.h"
#include "platform/core/text.h"

#include <cctype>
#include <cstring>

namespace {

uint64_t readPage(const char *&cursor)
{
    uint64_t page = 0;
    for (; isxdigit(byte(*cursor)); ++cursor)
        page = page * 16 + unsigned(isdigit(byte(*cursor)) ? *cursor - '0' : tolower(*cursor) - 'a' + 10);
    return page;
}

NodeType readNodeType(const char *&cursor)
{
    if (*cursor != '*')
        return NodeNone;
    // Without the test for the end of the text, strchr would find the terminating zero of the
    // letters.
    const char *kind = cursor[1] ? strchr(cacheNodeLetters, cursor[1]) : nullptr;
    if (!kind)
        throwUnexpected("Unknown node type", "warmOsCache");
    cursor += 2;
    return NodeType(kind - cacheNodeLetters);
}

void readRuns(const char *&cursor, const char *name, ICacheWarmer &warmer)
{
    do {
        while (*cursor == ' ')
            ++cursor;
        NodeType type = readNodeType(cursor);
        uint64_t first = readPage(cursor), last = first;
        if (*cursor == '-')
            last = readPage(++cursor);
        // The last page belongs to the run, so "3-5" becomes the bytes from 0x6000 up to 0xc000.
        // After a refusal, the cursor stands at the line's end, which also ends the loop.
        if (!warmer.warmBlock(name, type, first << cachePageBits, (last + 1) << cachePageBits))
            cursor = strchrnul(cursor, '\n');
    } while (*cursor == ' ');
}

bool readLine(const char *&cursor, ICacheWarmer &warmer)
{
    while (isdigit(byte(*cursor))) // skips the channel, because the reader has its own
        ++cursor;
    const char *name = cursor + 1, *nameEnd = *cursor == '|' ? strchr(name, '|') : nullptr;
    if (!nameEnd)
        return false;
    StringAttr file;
    file.set(size_t(nameEnd - name), name);
    warmer.startFile(file.get());
    cursor = nameEnd + 1;
    readRuns(cursor, file.get(), warmer);
    warmer.endFile();
    return !*cursor || *cursor == '\n';
}

} // namespace

bool warmOsCache(const char *text, ICacheWarmer &warmer)
{
    for (const char *cursor = text ? text : "";;) {
        while (isspace(byte(*cursor))) // reports add line ends before and after the text
            ++cursor;
        if (!*cursor)
            return true;
        if (!readLine(cursor, warmer))
            return false;
    }
}
