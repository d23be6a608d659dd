#pragma once

#include "kzn/kznserver/remoteadaptor.h"

struct IHVundSourceLimitTransformExtra;

/// An activity's onLimitExceeded throws this if the limit ends the read but does not fail the query.
class LimitSkipException final : public CInterfaceOf<IException>
{
public:
    explicit LimitSkipException(bool isKeyed) : code(isKeyed) {}
    int errorCode() const override { return code; } // 1 for the keyed limit
    StringBuffer &errorMessage(StringBuffer &out) const override { return out.append("LimitSkipException"); }
    MessageAudience errorAudience() const override { return MSGAUD_programmer; }

private:
    const int code;
};

/// Reads all rows before it returns the first one, if a limit may take them back.
class CSkippableRemoteResultAdaptor final : public CRemoteResultAdaptor
{
public:
    template <class... Arguments>
    explicit CSkippableRemoteResultAdaptor(bool skipping, Arguments &&...arguments)
        : CRemoteResultAdaptor(std::forward<Arguments>(arguments)...), skipping(skipping)
    {
    }

    /// Throws LimitSkipException if passing the limit only takes the rows back. `flags` are those of the helper of an
    /// index or disk read.
    void skipAtLimit(unsigned flags, bool isKeyed) const;
    /// Returns the row that then replaces all rows: a new reference, or null if there is none.
    static const void *makeLimitRow(unsigned flags, bool isKeyed, IHVundSourceLimitTransformExtra *transforms,
                                    IEngineRowAllocator *allocator);

    /// Stores a failure that happened while requests were written. The next call for a row throws it.
    void setException(IException *taken) { exception.take(taken); }

    const void *nextRow() override;
    using CRemoteResultAdaptor::nextRowGE;
    const void *nextRowGE(const RemoteSeek &seek, bool &wasCompleteMatch) override;
    void onReset() override;

private:
    void throwStored();
    void pullInput();
    void readAll();

    const bool skipping;
    Owned<IException> exception;
    quirnmem::RowArray buff; // null entries end groups
    bool pulled = false;
};
