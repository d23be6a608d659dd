#pragma once

#include "platform/core/containers.h"
#include "platform/runtime/allocator.h"
#include "platform/runtime/codecontext.h"
#include "platform/streams/streams.h"
#include "platform/threads/lock.h"

/// Throws 1436, "Error reading graph result ID before it is calculated".
[[noreturn]] void throwUncalculatedResult(unsigned id);

/// The rows that an activity left for others, or a placeholder if none have been written. Immutable.
class IGraphResult : public IInterface
{
public:
    // gives a new reference to the row set
    virtual void getLinkedResult(unsigned &countResult, const byte **&result) const = 0;
    [[nodiscard]] virtual IEngineRowStream *createIterator() const = 0; // new; keeps the rows alive
    virtual const void *getLinkedRowResult() const = 0;                 // the only row
};

/// Results by number.
class IQuirnGraphResults : public IOxtGraphResults
{
public:
    virtual IEngineRowStream *createIterator(unsigned id) = 0;
};

class CGraphResult : public CInterfaceOf<IGraphResult>
{
public:
    CGraphResult() = default; // a placeholder
    CGraphResult(unsigned count, const byte **taken) : rowset(taken), count(count), complete(true) {}
    ~CGraphResult() override { rtlReleaseRowset(count, rowset); }

    void getLinkedResult(unsigned &countResult, const byte **&result) const override;
    IEngineRowStream *createIterator() const override;
    const void *getLinkedRowResult() const override;
    const void *getRow(unsigned i) const; // new reference; null after the last row and for null entries

private:
    void checkComplete() const; // throws 1436 if the result is a placeholder

    const byte **const rowset = nullptr;
    const unsigned count = 0;
    const bool complete = false;
};

/// Any thread. The lock is held only while an entry is found or stored.
class CGraphResults : public CInterfaceOf<IQuirnGraphResults>
{
public:
    void getLinkedResult(unsigned &count, const byte **&rows, unsigned id) override;
    void getDictionaryResult(unsigned &count, const byte **&rows, unsigned id) override;
    const void *getLinkedRowResult(unsigned id) override;
    IEngineRowStream *createIterator(unsigned id) override;

    Owned<IGraphResult> select(unsigned id) const; // throws 1436 if there is none; the caller may keep the result
                                                   // longer than the entry exists
    void setResult(unsigned id, Owned<IGraphResult> result); // gaps become placeholders
    void appendResult(Owned<IGraphResult> result);
    void clear();

private:
    IGraphResult &find(unsigned id) const NEEDS_LOCK(cs);

    mutable BriefMutex cs;
    IArrayOf<IGraphResult> results GUARDED_BY(cs); // no null entries
};
