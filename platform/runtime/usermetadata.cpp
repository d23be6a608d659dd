/*
 * Asks the helper for names and values by rising index until it reports no more, and collects them
 * in a new tree that reaches the caller only when all were accepted.
 */
#include "platform/runtime/usermetadata.h"
#include "platform/runtime/activities/write.h"
#include "platform/tree/tree.h"

static constexpr int errorBadName = 3221;

bool buildUserMetadata(Owned<IPropertyTree> &metadata, IHVundIndexWriteArg &helper)
{
    Owned<IPropertyTree> pairs;
    for (unsigned i = 0;; ++i) {
        char *givenName = nullptr, *givenValue = nullptr;
        // The texts go into their holders before `more` is tested, so those of the last call do
        // too.
        bool more = helper.getIndexMeta(i, givenName, givenValue);
        RtlText name(givenName), value(givenValue);
        if (!more)
            break;
        if (!name || !isPTreeName(name.get()))
            throwErrorf(errorBadName, "Index metadata: '%s' is not a valid name", name ? name.get() : "");
        // Created with the first pair, so a null tree after the loop means there were none.
        if (!pairs)
            pairs.take(createPTree("metadata"));
        pairs->writeText(name.get(), value ? value.get() : "");
    }
    if (!pairs)
        return false;
    // Replaces a tree that the caller already had; nothing is merged.
    metadata = std::move(pairs);
    return true;
}
