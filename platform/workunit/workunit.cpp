/*
 * Helper functions around the workunit interfaces. They wrap a tree as a workunit in memory, check
 * ids, turn names in a query into logical file names, and read trace flags from the workunit's
 * options. Graphs for a batch engine go through a hook, which stays null until an engine sets it.
 */
#include "platform/workunit/workunit.h"
#include "platform/core/containers.h"
#include "platform/core/hash.h"
#include "platform/store/catalogue.h"
#include "platform/tree/xml.h"
#include "platform/workunit/handle.h"

#include <algorithm>
#include <cctype>

IWorkUnit *createLocalWorkUnit(IPropertyTree *tree)
{
    Owned<IPropertyTree> taken(tree ? tree : createPTree("WorkUnit"));
    Owned<WorkUnitState> state(new WorkUnitState(taken.detach()));
    // The local reference to the state ends on return, so the handle relies on its own.
    return new WorkUnitHandle(*state, false);
}

IWorkUnit *createLocalWorkUnit(const char *xml) { return createLocalWorkUnit(createPTreeFromXMLString(xml)); }

IPropertyTree *queryExtendedWU(IWorkUnit *wu) { return wu->queryTree(); }

bool isWorkUnitId(const char *wuid)
{
    // The cast is needed because isalnum is undefined for negative char values. "sales-2" passes;
    // "-sales" and "sales_2" do not.
    auto allowed = [](char c) { return isalnum(uint8_t(c)) || c == '-'; };
    return wuid && *wuid && *wuid != '-' && std::all_of(wuid, wuid + strlen(wuid), allowed);
}

void checkWorkUnitId(const char *wuid)
{
    if (!isWorkUnitId(wuid))
        throwErrorf(MSGAUD_user, WUErrInvalidId, "Invalid workunit id '%s'", wuid ? wuid : "");
}

IWorkUnitResult *getWorkUnitResult(const IConstWorkUnit *wu, const char *name, int sequence)
{
    return wu->getResult(name, sequence);
}

void addExceptionToWorkunit(IWorkUnit *wu, unsigned severity, const char *source, unsigned code, const char *text,
                            const char *file, unsigned line, unsigned column, unsigned activity)
{
    wu->addException(severity, source, code, text, file, line, column, activity);
}

// ---- Files

uint64_t crcLogicalFileTime(IDistributedFile *file, uint64_t crc, const char *)
{
    CDateTime changed;
    StringBuffer text;
    // Without a time, the text stays empty and no bytes are hashed. The name plays no part.
    if (file->getTime(changed))
        changed.getText(text);
    return hashBytes64(text.length(), text.text(), crc);
}

void expandLogicalFilename(StringBuffer &out, const char *name, const IConstWorkUnit *wu, bool resolveLocally,
                           bool ignoreForeignPrefix)
{
    if (!name || !*name)
        return;
    if (resolveLocally && strchr(name, '/')) {
        out.append(name);
        return;
    }
    StringBuffer expanded;
    if (*name == '~')
        name++;
    else if (wu && !wu->getOption("scope", expanded).isEmpty())
        expanded.append("::");
    CDfsLogicalFileName logical;
    logical.set(expanded.append(name).text(), ignoreForeignPrefix);
    if (logical.isValid())
        out.append(logical.get());
}

TraceFlags loadTraceFlags(const IConstWorkUnit *wu, const TraceOptions &options, TraceFlags dft)
{
    // Gives the options the two methods that the tree version of loadTraceFlags calls. Attribute
    // names start with "@" and option names do not, hence the + 1.
    struct OptionsAsTree
    {
        const IConstWorkUnit *wu;
        bool exists(const char *attribute) const { return wu->hasOption(attribute + 1); }
        bool readBool(const char *attribute) const { return wu->getOptionBool(attribute + 1, false); }
    } tree{wu};
    return loadTraceFlags(&tree, options, dft);
}

// ---- The batch engine

void (*executeVundGraphHook)(const char *name, IConstWorkUnit &wu, const IPropertyTree *config) = nullptr;

void executeVundGraph(const char *name, IConstWorkUnit &wu, const IPropertyTree *config)
{
    if (!executeVundGraphHook)
        throwErrorf(MSGAUD_user, WUErrNoBatchEngine, "No batch engine to run graph %s", name);
    executeVundGraphHook(name, wu, config);
}
