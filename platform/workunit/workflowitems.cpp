/*
 * Converts the workflow of a workunit between its XML tree and items that are found by id.
 * getWorkflowItems builds the collection; each Item element becomes a CWorkflowItem, which add
 * checks and indexes. save writes an item back without the numbers that have their usual value, so
 * reading and saving must agree on the defaults. wantsEvent tests whether an event matches an
 * item, and noteEvent records its arrival.
 */
#include "platform/core/pattern.h"
#include "platform/tree/tree.h"
#include "platform/workunit/workflow.h"
#include "platform/workunit/workunit.h"

#include <array>

namespace {
// The index of a name is its ItemMode value, for readMode and save alike, so the order must follow
// the enum.
constexpr std::array modeNames{"normal", "sequential", "parallel", "condition", "critical", "persist", "event", "once"};

ItemMode readMode(const IPropertyTree &tree)
{
    const char *text = tree.queryAttribute("@mode");
    if (!text)
        return ItemMode::normal;
    // Case is ignored: "Parallel" matches index 2 and gives ItemMode(2). A missing attribute means
    // normal, but an unknown name throws.
    for (size_t mode = 0; mode < modeNames.size(); mode++)
        if (equalNoCase(text, modeNames[mode]))
            return ItemMode(mode);
    throwErrorf(errorBadData, "Workflow item %d has the unknown mode \"%s\"", tree.readInt("@wfid"), text);
}

void readIds(const IPropertyTree &tree, const char *element, UnsignedArray &out)
{
    for (const IPropertyTree &named : eachMatch(tree, element))
        out.append(unsigned(named.readInt("@wfid")));
}

void saveIds(IPropertyTree &tree, const char *element, const UnsignedArray &wfids)
{
    for (unsigned wfid : wfids)
        tree.addChild(element, createPTree(element))->writeInt("@wfid", int(wfid));
}
// `usual` must be the value that the constructor gets for a missing attribute, such as -1 for
// "@eventCount". Otherwise a skipped value changes on reload.
void saveNumber(IPropertyTree &tree, const char *attribute, int value, int usual = 0)
{
    if (value != usual)
        tree.writeInt(attribute, value);
}
} // namespace

CWorkflowItem::CWorkflowItem(const IPropertyTree &tree)
    : wfid(unsigned(tree.readInt("@wfid"))), mode(readMode(tree)), state(ItemState(tree.readInt("@state"))),
      onSuccess(unsigned(tree.readInt("@onSuccess"))), onFailure(unsigned(tree.readInt("@onFailure"))),
      recoveryItem(unsigned(tree.readInt("@recovery"))), maxRetries(unsigned(tree.readInt("@retries"))),
      persistName(tree.queryAttribute("@persistName")), persistWfid(unsigned(tree.readInt("@persistWfid"))),
      persistCopies(tree.readInt("@persistCopies")), persistRefresh(tree.readBool("@persistRefresh", true)),
      criticalName(tree.queryAttribute("@critical")), eventName(tree.queryAttribute("@event")),
      eventText(tree.queryAttribute("@eventText")), eventCount(tree.readInt("@eventCount", -1))
{
    // Three cases are kept apart: true, false and not set. save writes the attribute only if there
    // is a value.
    if (tree.queryAttribute("@condition"))
        condition = tree.readBool("@condition");
    readIds(tree, "Dependency", dependencies);
    readIds(tree, "Child", children);
}

// An event recorded by noteEvent is not copied, so the clone does not take over arrivedName,
// arrivedText or hasEvent.
CWorkflowItem::CWorkflowItem(const CWorkflowItem &other)
    : CInterface(other), wfid(other.wfid), mode(other.mode), state(other.state.load()),
      dependencies(other.dependencies), children(other.children), onSuccess(other.onSuccess),
      onFailure(other.onFailure), recoveryItem(other.recoveryItem), maxRetries(other.maxRetries),
      persistName(other.persistName), persistWfid(other.persistWfid), persistCopies(other.persistCopies),
      persistRefresh(other.persistRefresh), criticalName(other.criticalName), eventName(other.eventName),
      eventText(other.eventText), eventCount(other.eventCount), condition(other.condition)
{
}

// Expects a new element: usual numbers are skipped and saveIds only adds children, so content from
// an earlier save would remain.
void CWorkflowItem::save(IPropertyTree &tree) const
{
    tree.writeInt("@wfid", int(wfid));
    tree.setAttribute("@mode", modeNames[size_t(mode)]);
    saveNumber(tree, "@state", int(state.load()));
    saveNumber(tree, "@onSuccess", int(onSuccess));
    saveNumber(tree, "@onFailure", int(onFailure));
    saveNumber(tree, "@recovery", int(recoveryItem));
    saveNumber(tree, "@retries", int(maxRetries));
    tree.setAttribute("@persistName", persistName.get());
    saveNumber(tree, "@persistWfid", int(persistWfid));
    saveNumber(tree, "@persistCopies", persistCopies);
    if (!persistRefresh)
        tree.writeBool("@persistRefresh", false);
    tree.setAttribute("@critical", criticalName.get());
    tree.setAttribute("@event", eventName.get());
    tree.setAttribute("@eventText", eventText.get());
    saveNumber(tree, "@eventCount", eventCount, -1);
    if (condition)
        tree.writeBool("@condition", *condition);
    saveIds(tree, "Dependency", dependencies);
    saveIds(tree, "Child", children);
}

bool CWorkflowItem::wantsEvent(const char *name, const char *text) const
{
    // A count of 0 refuses every event, while the default of -1 passes. An empty eventText accepts
    // any text; otherwise it is the pattern, and a null text is matched as "".
    return waitsForEvent() && eventCount != 0 && equalNoCase(eventName.get(), name) &&
           (eventText.isEmpty() || WildMatch(text ? text : "", eventText.get(), true));
}

void CWorkflowItem::noteEvent(const char *name, const char *text)
{
    arrivedName.set(name);
    arrivedText.set(text);
    hasEvent = true;
}

CWorkflowItems::CWorkflowItems(unsigned) {}

CWorkflowItems::CWorkflowItems(const IPropertyTree *workflow)
{
    if (workflow)
        for (const IPropertyTree &item : eachMatch(workflow, "Item"))
            add(new CWorkflowItem(item));
}

void CWorkflowItems::addClone(const CWorkflowItem &item) { add(new CWorkflowItem(item)); }

void CWorkflowItems::add(CWorkflowItem *taken)
{
    // Takes over the caller's reference first, so that the item is released if the check below
    // throws.
    Owned<CWorkflowItem> item(taken);
    if (!item->wfid || byId.getValue(item->wfid))
        throwErrorf(errorBadData, "Workflow item %u %s", item->wfid, item->wfid ? "is defined twice" : "has no id");
    byId.setValue(item->wfid, item.get());
    items.append(item.detach());
}

CWorkflowItem &CWorkflowItems::item(unsigned wfid) const
{
    if (CWorkflowItem *found = byId.getValue(wfid))
        return *found;
    throwErrorf(errorBadData, "Workflow item %u does not exist", wfid);
}

// The caller owns the result. A workunit without a workflow tree gives an empty collection, not
// null.
CWorkflowItems *getWorkflowItems(const IConstWorkUnit &wu) { return new CWorkflowItems(wu.queryWorkflowTree()); }
