#pragma once

#include "platform/core/text.h"
#include "platform/debugger/rowmatcher.h"

class IActivityDebugContext;

enum BreakpointActionMode
{
    BreakpointActionContinue = 0,
    BreakpointActionBreak = 1,
    BreakpointActionSkip = 2, // the row is removed
    BreakpointActionLimit = 3 // the edge returns no more rows
};

class IBreakpointInfo : public IInterface
{
public:
    virtual bool isForEdge(const char *edgeId) const = 0;
    virtual bool canApply(IOutputMetaData *meta) const = 0;
    /// A null row means the end of a group, or of the edge if forcedEnd is true.
    virtual bool matches(const void *row, bool forcedEnd, unsigned rowCount, IOutputMetaData *meta) = 0;
    virtual void noteSet(IActivityDebugContext *edge) = 0;
    virtual void noteRemoved(IActivityDebugContext *edge) = 0;
    virtual BreakpointActionMode queryAction() const = 0;
    virtual bool equals(const IBreakpointInfo &other) const = 0;
    virtual void serialize(MemoryBuffer &out) const = 0;
    virtual void describe(IXmlWriter &out) const = 0; // as attributes of the command that sets the breakpoint
};

/// Returns true if both ids mean the same edge. "12_0" means this edge in all child queries, loops and iterations, and
/// on all channels.
bool isSameEdge(const char *wanted, const char *edgeId);

/// Parses "break", "skip" or "limit". Throws for anything else.
BreakpointActionMode parseBreakpointAction(const char *text);
const char *getBreakpointActionText(BreakpointActionMode action);

class CBreakpointInfo : public CInterfaceOf<IBreakpointInfo>
{
public:
    /// If `edgeId` is null, the breakpoint is for all edges. `matcher` gets a reference, and may be null. `fromRow` 0:
    /// any row.
    CBreakpointInfo(const char *edgeId, BreakpointActionMode action, IRowMatcher *matcher, unsigned fromRow,
                    bool atEnd);
    explicit CBreakpointInfo(MemoryBuffer &in);

    bool isForEdge(const char *id) const override;
    bool canApply(IOutputMetaData *meta) const override;
    bool matches(const void *row, bool forcedEnd, unsigned rowCount, IOutputMetaData *meta) override;
    void noteSet(IActivityDebugContext *) override {}
    void noteRemoved(IActivityDebugContext *) override {}
    BreakpointActionMode queryAction() const override { return action; }
    bool equals(const IBreakpointInfo &other) const override;
    void serialize(MemoryBuffer &out) const override;
    void describe(IXmlWriter &out) const override;

private:
    StringAttr edgeId;
    BreakpointActionMode action;
    Linked<IRowMatcher> matcher;
    unsigned fromRow;
    bool atEnd;
};
