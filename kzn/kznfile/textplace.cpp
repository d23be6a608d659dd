/*
 * Adds the line number and the file name to an error about bad text, so that the user can find the
 * place. The line is found by reading the part again from its start and counting the line ends
 * before the failing position.
 */
#include "kzn/kznfile/textplace.h"

#include "kzn/kznfile/directreader.h"
#include "kzn/kznfile/indexmanager.h"
#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/filter.h"

#include <algorithm>

static uint64_t countLineEnds(IDirectStreamReader &stream, offset_t end)
{
    constexpr size32_t block = 0x10000;
    uint64_t found = 0;
    while (stream.tell() < end) {
        size32_t got = 0;
        auto text = static_cast<const char *>(stream.peek(block, got));
        // Stops at the end of the data even if `end` lies beyond it; otherwise the loop would
        // never finish.
        if (!got)
            break;
        // A block can reach past `end`, and line ends after that point must not count.
        const auto used = size32_t(std::min<offset_t>(got, end - stream.tell()));
        found += uint64_t(std::count(text, text + used, '\n'));
        stream.skip(used);
    }
    return found;
}

// Takes over `taken`. Other errors are returned as they are; for these two the old exception is
// released and a new one with the same code and audience is returned.
IException *nameLine(IException *taken, IInMemoryIndexManager &manager, const ITranslatorSet *translators,
                     const IDirectStreamReader &stream, offset_t pos)
{
    if (taken->errorCode() != errorBadText && taken->errorCode() != RtlErrNumberRange)
        return taken;
    const Owned<IException> failure(taken);
    constexpr unsigned bitsOfOffset = 48;
    // The upper bits hold the part and the lower 48 the offset in it. Part 2 at offset 100 is
    // reported as part 3, since users count from 1.
    const uint64_t place = stream.makeFilePositionLocal(pos) & ~LocalPositionFlag;
    const uint64_t part = place >> bitsOfOffset, offset = place & ((1ULL << bitsOfOffset) - 1);
    // A second reader leaves the caller's stream where it is. For position 5100 with offset 100 it
    // starts at 5000, so lines are counted from the start of the part.
    const Owned<IDirectReader> again(manager.createReader(RowFilter(), false, pos - offset, 0, 1, translators));
    const uint64_t line = 1 + countLineEnds(*again->queryDirectStreamReader(), pos);
    StringBuffer text;
    failure->errorMessage(text).appendFormat(" (line %llu of ", (unsigned long long)line);
    if (part)
        text.appendFormat("part %llu of ", (unsigned long long)part + 1);
    text.append(stream.queryLogicalFilename(pos)).append(')');
    return makeError(failure->errorAudience(), failure->errorCode(), text.text());
}
