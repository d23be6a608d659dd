#include "platform/runtime/kinds.h"
#include "platform/runtime/activities.h"
#include "platform/runtime/steperror.h"

static_assert(VAKdiskwrite == 2 && VAKfetch == 40 && VAKdiskread == 71 && VAKindexread == 77 &&
                  VAKsimpleaction == 100 && VAKkeyedjoin == 159 && VAKdenormalizegroup == 179 && VAKnewdiskread == 198,
              "Built queries have these numbers: a new kind comes last");

namespace {

enum class Inputs : byte
{
    none,
    first,
    all
};

struct Kind
{
    const char *name;
    byte numInputs;
    Inputs passingRows, keepingGroups;
    bool (*isServedBy)(const IHVundArg *);
};

template <class... I> bool hasAny(const IHVundArg *helper) { return (dynamic_cast<const I *>(helper) || ...); }

#define KIND_ENTRY(name, inputs, rows, groups, ...) {#name, inputs, Inputs::rows, Inputs::groups, hasAny<__VA_ARGS__>},
constexpr Kind kinds[]{ACTIVITY_KINDS(KIND_ENTRY){"unknown", 0, Inputs::none, Inputs::none, hasAny<IHVundArg>}};

const Kind &kindOf(VundActivityKind kind) { return kinds[std::min(kind, VAKlast)]; }

bool isAmong(Inputs inputs, unsigned input) { return inputs == Inputs::all || (inputs == Inputs::first && input == 0); }

} // namespace

const char *getActivityText(VundActivityKind kind) { return kindOf(kind).name; }

VundActivityKind findActivityKind(const char *text)
{
    unsigned kind = 0;
    while (kind < VAKlast && !equalNoCase(kinds[kind].name, text))
        ++kind;
    return VundActivityKind(kind);
}

unsigned countNeededInputs(VundActivityKind kind) { return kindOf(kind).numInputs; }

namespace {
/// A transform makes the rows of these kinds, unless the helper says that it has none.
bool hasNoTransform(VundActivityKind kind, IHVundArg &helper)
{
    if (kind == VAKspillread || kind == VAKmemoryspillread)
        return !dynamic_cast<IHVundDiskReadArg &>(helper).needTransform();
    if (auto *quantile = dynamic_cast<IHVundQuantileArg *>(&helper))
        return !(quantile->getFlags() & TQFneedtransform);
    if (auto *project = dynamic_cast<IHVundPrefetchProjectArg *>(&helper))
        return project->getFlags() & PPFnulltransform;
    if (auto *merge = dynamic_cast<IHVundNWayMergeJoinArg *>(&helper))
        return !(merge->getJoinFlags() & MJFtransform);
    if (auto *join = dynamic_cast<IHVundJoinCommon *>(&helper))
        return join->getJoinFlags() & JFtransformmatchesleft;
    if (auto *join = dynamic_cast<IHVundKeyedJoinArg *>(&helper))
        return join->getJoinFlags() & JFtransformmatchesleft;
    return false;
}
} // namespace

bool passesRowsOn(VundActivityKind kind, IHVundArg &helper, unsigned input)
{
    return isAmong(kindOf(kind).passingRows, input) || (input == 0 && hasNoTransform(kind, helper));
}

bool keepsGroups(VundActivityKind kind, unsigned input) { return isAmong(kindOf(kind).keepingGroups, input); }

bool helperServesKind(const IHVundArg &helper, VundActivityKind kind) { return kindOf(kind).isServedBy(&helper); }

void rtlThrowWrongHelper(unsigned activityId, VundActivityKind kind)
{
    throwForStep(activityId, makeErrorf(RtlErrWrongHelper, "Activity %u (%s) has a helper for another kind of activity",
                                        activityId, getActivityText(kind)));
}
