// Trace spans measure parts of a request's work. They carry the ids that connect these parts across processes.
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
    virtual void setSpanAttribute(const char *name, const char *value) = 0; // null removes the attribute
    virtual void setSpanAttribute(const char *name, uint64_t value) = 0;
    virtual void setStatus(bool success, const char *message) = 0;
    virtual const char *queryGlobalId() const = 0; // this and the next two return null if there is no such id
    virtual const char *queryCallerId() const = 0;
    virtual const char *queryLocalId() const = 0;
    /// Returns a new reference to the headers for work of the same request on other nodes.
    [[nodiscard]] virtual NameValueSet *getSpanContext() const = 0;
    /// Returns a new reference to the headers for services that the request calls.
    [[nodiscard]] virtual NameValueSet *getClientHeaders() const = 0;
    /// Appends "[caller:X,local:Y]", without the ids that are missing.
    virtual StringBuffer &appendLogPrefix(StringBuffer &out) const = 0;
    [[nodiscard]] virtual ISpan *createChild(const char *name) = 0; // new reference; the child inherits the ids
};

namespace observe {
ISpan *queryNullSpan(); // borrowed
extern constinit std::atomic<bool> spanLogging;
} // namespace observe

/// The time at which a request began, which is when its first block was read. It is 0 while spans are not logged.
struct SpanTimeStamp
{
    uint64_t ns = observe::spanLogging.load(std::memory_order_relaxed) ? nsTick() : 0;
};

[[nodiscard]] ISpan *getNullSpan(); // new reference, never null; neither this span nor its children record anything

/// Returns a new reference. The headers "traceparent", "Global-Id" and "Caller-Id" (in upper or lower case) come from
/// the client. `headers` may be null, and headers with a wrong format are ignored. `ensureGlobalId` creates a global id
/// if the headers contain none.
ISpan *createServerSpan(const char *name, const NameValueSet *headers, const SpanTimeStamp *started = nullptr,
                        bool ensureGlobalId = false);

/// If it is on, spans record data, and each is logged as one line when its last reference is released. The default is
/// off.
void setSpanLogging(bool on);
