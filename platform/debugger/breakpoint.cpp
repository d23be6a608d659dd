/*
 * Decides whether a breakpoint applies to an edge and to a row, and converts breakpoints to and
 * from bytes and command attributes. A caller can rule out edges with isForEdge() and canApply()
 * before it passes rows to matches(). The matcher is fed with the row as XML and keeps state
 * between calls.
 */
#include "platform/debugger/breakpoint.h"
#include "platform/core/buffer.h"
#include "platform/debugger/debugger.h"

#include <iterator>

// The position of each name is the value of its BreakpointActionMode.
static const char *const actionNames[] = {"continue", "break", "skip", "limit"};

BreakpointActionMode parseBreakpointAction(const char *text)
{
    // Starts after "continue", which is therefore refused.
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
    // The mode indexes actionNames later, so it must be in range.
    if (mode >= std::size(actionNames))
        throwErrorf(errorDebugger, "Unknown breakpoint action %u", mode);
    action = BreakpointActionMode(mode);
    edgeId.set(hasEdge ? id : nullptr);
    if (hasMatcher)
        matcher.take(createRowMatcher(in));
}

void CBreakpointInfo::serialize(MemoryBuffer &out) const
{
    // The constructor that reads a MemoryBuffer expects this order. The flag tells a null id,
    // which stands for all edges, from an empty one.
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

bool isSameEdge(const char *wanted, const char *edgeId)
{
    const size_t length = strlen(wanted);
    // strchr() also finds the zero byte that ends ".#", so the whole id matches, too. "12_0"
    // matches "12_0" and "12_0.3", but not "12_01".
    return strncmp(edgeId, wanted, length) == 0 && strchr(".#", edgeId[length]);
}

bool CBreakpointInfo::isForEdge(const char *id) const { return !edgeId.get() || isSameEdge(edgeId.get(), id); }

void CBreakpointInfo::describe(IXmlWriter &out) const
{
    if (edgeId.get())
        out.outputString(edgeId.length(), edgeId.get(), "@edgeId");
    if (matcher)
        matcher->describe(out);
    if (fromRow)
        out.outputUInt(fromRow, sizeof fromRow, "@fromRow");
    if (atEnd)
        out.outputBool(true, "@atEnd");
    const char *text = getBreakpointActionText(action);
    out.outputString(unsigned(strlen(text)), text, "@action");
}

bool CBreakpointInfo::canApply(IOutputMetaData *meta) const { return !matcher || matcher->canMatchAny(meta); }

bool CBreakpointInfo::matches(const void *row, bool forcedEnd, unsigned rowCount, IOutputMetaData *meta)
{
    // A breakpoint with atEnd matches only the forced end and never a row. The others never match
    // an end.
    if (!row || atEnd)
        return !row && atEnd && forcedEnd;
    if (rowCount < fromRow)
        return false;
    if (!matcher)
        return true;
    // Clears what the matcher found in the row before.
    matcher->reset();
    meta->toXML(static_cast<const byte *>(row), *matcher);
    return matcher->matched();
}
