#include "platform/debugger/breakpoint.h"
#include "platform/core/buffer.h"
#include "platform/debugger/debugger.h"

#include <iterator>

static const char *const actionNames[] = {"continue", "break", "skip", "limit"};

BreakpointActionMode parseBreakpointAction(const char *text)
{
    for (unsigned i = BreakpointActionBreak; i < std::size(actionNames); ++i)
        if (equalNoCase(actionNames[i], text))
            return BreakpointActionMode(i);
    throwErrorf(errorDebugger, "Unknown breakpoint action %s", text);
}

const char *getBreakpointActionText(BreakpointActionMode action) { return actionNames[action]; }

CBreakpointInfo::CBreakpointInfo(const char *edgeId, BreakpointActionMode action, IRowMatcher *matcher,
                                 unsigned fromRow, bool atEnd)
    : edgeId(edgeId), action(action), matcher(matcher), fromRow(fromRow), atEnd(atEnd)
{
}

CBreakpointInfo::CBreakpointInfo(MemoryBuffer &in)
{
    byte mode;
    bool hasEdge, hasMatcher;
    const char *id;
    in.read(mode).read(hasEdge).read(id).read(fromRow).read(atEnd).read(hasMatcher);
    if (mode >= std::size(actionNames))
        throwErrorf(errorDebugger, "Unknown breakpoint action %u", mode);
    action = BreakpointActionMode(mode);
    edgeId.set(hasEdge ? id : nullptr);
    if (hasMatcher)
        matcher.take(createRowMatcher(in));
}

void CBreakpointInfo::serialize(MemoryBuffer &out) const
{
    out.append(byte(action)).append(edgeId.get() != nullptr).append(edgeId.get());
    out.append(fromRow).append(atEnd).append(bool(matcher));
    if (matcher)
        matcher->serialize(out);
}

bool CBreakpointInfo::equals(const IBreakpointInfo &other) const
{
    MemoryBuffer mine, theirs;
    serialize(mine);
    other.serialize(theirs);
    return mine.length() == theirs.length() && !memcmp(mine.toByteArray(), theirs.toByteArray(), mine.length());
}

bool CBreakpointInfo::isForEdge(const char *id) const
{
    if (!edgeId.get())
        return true;
    return strncmp(id, edgeId.get(), edgeId.length()) == 0 && strchr(".#", id[edgeId.length()]);
}

bool CBreakpointInfo::canApply(IOutputMetaData *meta) const { return !matcher || matcher->canMatchAny(meta); }

bool CBreakpointInfo::matches(const void *row, bool forcedEnd, unsigned rowCount, IOutputMetaData *meta)
{
    if (!row || atEnd)
        return !row && atEnd && forcedEnd;
    if (rowCount < fromRow)
        return false;
    if (!matcher)
        return true;
    matcher->reset();
    meta->toXML(static_cast<const byte *>(row), *matcher);
    return matcher->matched();
}
