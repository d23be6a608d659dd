#pragma once

#include "platform/runtime/basics.h"

class IIndexReadContext;
class IKeyArray;
class IQuirnServerActivity;
class IResolvedFile;
class ITranslatorSet;
struct RemoteActivityId;

/// What a keyed join needs from an index read on its right side. Not reference-counted.
class IIndexReadActivityInfo
{
public:
    // These return new references, which may be null.
    virtual IKeyArray *getKeySet() const = 0;
    virtual const IResolvedFile *getVarFileInfo() const = 0;
    virtual ITranslatorSet *getTranslators() const = 0;

    virtual void mergeSegmentMonitors(IIndexReadContext *irc) const = 0; // adds the read's filter
    virtual IQuirnServerActivity *queryActivity() = 0;
    virtual const RemoteActivityId &queryRemoteId() const = 0;

protected:
    ~IIndexReadActivityInfo() = default;
};

/// Returns the information of a read that has nothing to read.
IIndexReadActivityInfo &queryDummyIndexReadInfo();

/// Returns the limit of a read's helper. The helper's 0 means that there is no limit.
template <class Helper> uint64_t keyedLimitOf(Helper &helper)
{
    const uint64_t limit = helper.getKeyedLimit();
    return limit ? limit : NoLimit64;
}
