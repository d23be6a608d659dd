#pragma once

#include "kzn/kznserver/remoteadaptor.h"

struct IHVundSourceLimitTransformExtra;

/// Thrown by an activity's onLimitExceeded when the limit ends the read without failing the query.
class LimitSkipException final : public CInterfaceOf<IException>
{
public:
    explicit LimitSkipException(bool isKeyed) : code(isKeyed) {}
    int errorCode() const override { return code; } // 1: the keyed limit
    StringBuffer &errorMessage(StringBuffer &out) const override { return out.append("LimitSkipException"); }
    MessageAudience errorAudience() const override { return MSGAUD_programmer; }

private:
    const int code;
};

/// A reader whose limits may take back all rows: it reads them to the end before it returns the first.
class CSkippableRemoteResultAdaptor final : public CRemoteResultAdaptor
{
public:
    template <class... Arguments>
    explicit CSkippableRemoteResultAdaptor(bool skipping, Arguments &&...arguments)
        : CRemoteResultAdaptor(std::forward<Arguments>(arguments)...), skipping(skipping)
    {
    }

    /// Throws when a limit only takes the rows back. `flags`: the helper's, of an index or disk read.
    void skipAtLimit(unsigned flags, bool isKeyed) const;
    /// What then stands in place of all rows; new or null.
    static const void *makeLimitRow(unsigned flags, bool isKeyed, IHVundSourceLimitTransformExtra *transforms,
                                    IEngineRowAllocator *allocator);

    /// Of the writing of requests. The next call for a row meets it.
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
    quirnmem::RowArray buff; // null: a group ends
    bool pulled = false;
};
