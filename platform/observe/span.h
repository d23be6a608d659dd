// Trace spans: the timed pieces of a request's work, and the ids that tie them together across processes.
#pragma once

#include "platform/core/clock.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"

#include <atomic>
#include <cstdint>

class NameValueSet;

class ISpan : public IInterface
{
public:
    virtual bool isRecording() const = 0;
    virtual void setSpanAttribute(const char *name, const char *value) = 0; // null removes
    virtual void setSpanAttribute(const char *name, uint64_t value) = 0;
    virtual void setStatus(bool success, const char *message) = 0;
    virtual const char *queryGlobalId() const = 0; // the three ids: null when none
    virtual const char *queryCallerId() const = 0;
    virtual const char *queryLocalId() const = 0;
    [[nodiscard]] virtual NameValueSet *
    getSpanContext() const = 0; // new reference: for work of the same request elsewhere
    [[nodiscard]] virtual NameValueSet *
    getClientHeaders() const = 0; // new reference: for services that the request calls
    virtual StringBuffer &appendLogPrefix(StringBuffer &out) const = 0; // "[caller:X,local:Y]", only what it has
    [[nodiscard]] virtual ISpan *createChild(const char *name) = 0;     // new reference; inherits the ids
};

namespace observe {
ISpan *queryNullSpan(); // borrowed
extern constinit std::atomic<bool> spanLogging;
} // namespace observe

/// When a request began: taken when its first block has been read. 0 while nobody will see it.
struct SpanTimeStamp
{
    uint64_t ns = observe::spanLogging.load(std::memory_order_relaxed) ? nsTick() : 0;
};

[[nodiscard]] ISpan *getNullSpan(); // new reference, never null; records nothing, and so do its children

/// New reference. The headers ("traceparent", "Global-Id", "Caller-Id", in any case) come from the client and may be
/// null; those of another form are ignored. `ensureGlobalId` makes a global id when the headers have none.
ISpan *createServerSpan(const char *name, const NameValueSet *headers, const SpanTimeStamp *started = nullptr,
                        bool ensureGlobalId = false);

/// Makes a span the active one of the calling thread until the scope ends. Scopes may live in the heap and end in any
/// order, and on another thread.
class ActiveSpanScope
{
public:
    explicit ActiveSpanScope(ISpan *taken); // null: the null span
    ~ActiveSpanScope();
    ActiveSpanScope(const ActiveSpanScope &) = delete;
    ActiveSpanScope &operator=(const ActiveSpanScope &) = delete;
    ISpan *query() const; // borrowed, never null

    struct Entry; // a place in the thread's list of active spans

private:
    Entry *entry;
};

ISpan *queryThreadActiveSpan(); // borrowed; the null span when none

/// While on, spans record, and each is written to the log as one line when its last reference goes. Off at first.
void setSpanLogging(bool on);
