/*
 * Gives requests and their parts trace spans, passes the ids on in the headers of outgoing calls,
 * and logs a recorded span as one line when it ends. createServerSpan() takes the client's ids
 * from the headers or draws random ones; createChild() copies them and remembers the creating span
 * as the parent. Ids and headers work whether or not spans are logged. The data for the log are in
 * a Recording, which exists only if spanLogging was on when the span was created. The setters fill
 * it under its lock, and beforeDispose() writes it out. The null span is one shared object without
 * ids.
 */
#include "platform/observe/span.h"

#include "platform/core/containers.h"
#include "platform/core/hash.h"
#include "platform/observe/log.h"
#include "platform/threads/lock.h"

#include <atomic>
#include <charconv>
#include <memory>
#include <string>
#include <vector>

// Relaxed access is enough, because the flag publishes no other data. A thread may notice a change
// slightly late, which costs or adds a few records at most.
constinit std::atomic<bool> observe::spanLogging{false};
using observe::spanLogging;
void setSpanLogging(bool on) { spanLogging.store(on, std::memory_order_relaxed); }

namespace {
/// The single null span, which is never destroyed. It is not counted, because the requests of all threads would write
/// to the same count.
class NullSpan final : public ISpan
{
public:
    void Link() const override {}
    bool Release() const override { return false; }
    bool isRecording() const override { return false; }
    void setSpanAttribute(const char *, const char *) override {}
    void setSpanAttribute(const char *, uint64_t) override {}
    void setStatus(bool, const char *) override {}
    const char *queryGlobalId() const override { return nullptr; }
    const char *queryCallerId() const override { return nullptr; }
    const char *queryLocalId() const override { return nullptr; }
    // The caller owns the result, so even the null span must make a new set, which stays empty.
    NameValueSet *getSpanContext() const override { return new NameValueSet(true); }
    NameValueSet *getClientHeaders() const override { return new NameValueSet(true); }
    StringBuffer &appendLogPrefix(StringBuffer &out) const override { return out; }
    ISpan *createChild(const char *) override { return getNullSpan(); }
};

// Pads with zeros to 16 digits, and the 17th place is for the terminating zero: 255 becomes
// "00000000000000ff".
void formatId(uint64_t id, char (&out)[17]) { snprintf(out, sizeof(out), "%016llx", (unsigned long long)id); }

// Returns `id` if it is safe, and otherwise null. Ids of clients are written to log lines and to the headers of
// outgoing calls.
const char *acceptId(const char *id)
{
    constexpr size_t maxLength = 128;
    size_t length = 0;
    // An id of exactly 128 characters passes, because the length is tested only when a further
    // character follows. The range from '!' to '~' excludes spaces, line breaks and all bytes
    // outside ASCII, so an id cannot start a new log line or header.
    for (; id[length]; length++)
        if (length == maxLength || id[length] < '!' || id[length] > '~')
            return nullptr;
    // An empty id counts as a missing one.
    return length ? id : nullptr;
}

// Succeeds only if all `digits` characters are hexadecimal, because from_chars stops at the first
// other character and accepts no sign, space or "0x" here. At most 16 digits fit into `value`.
bool readHex(const char *text, unsigned digits, uint64_t &value)
{
    return std::from_chars(text, text + digits, value, 16).ptr == text + digits;
}

// What all spans of a request share.
struct TraceIds
{
    explicit TraceIds(const NameValueSet *headers)
    {
        if (headers)
            readHeaders(*headers);
        // Both halves are tested together, because a trace whose one half is 0 is still valid. A
        // missing or rejected "traceparent" leaves both at 0, and the request then starts a trace
        // of its own, without a parent.
        if (!(traceHigh | traceLow)) {
            traceHigh = randomNumber();
            traceLow = randomNumber();
        }
    }

    uint64_t traceHigh = 0, traceLow = 0;
    uint64_t flags = 0;
    uint64_t parentSpan = 0; // the span of the client; 0: there is none
    std::string globalId, callerId;
    char localId[17] = "";

private:
    void readHeaders(const NameValueSet &headers)
    {
        // The values are read as C strings through data(), so the views must be followed by a
        // zero.
        headers.forEach([this](std::string_view header, std::string_view value) {
            auto is = [header](std::string_view name) {
                return header.size() == name.size() && equalNoCase(header.data(), name.data());
            };
            if (is("traceparent")) {
                readTraceParent(value.data());
            } else if (is("Global-Id")) {
                if (acceptId(value.data()))
                    globalId = value;
            } else if (is("Caller-Id")) {
                if (acceptId(value.data()))
                    callerId = value;
            }
        });
    }
    // Reads "00-", 32 hexadecimal digits of the trace, "-", 16 digits of the parent span, "-" and 2 digits of flags.
    void readTraceParent(const char *text)
    {
        // The length is 3 + 32 + 1 + 16 + 1 + 2 = 55. It is tested first, because the other tests
        // read fixed positions: the parent starts at 36 and the flags at 53.
        if (strlen(text) != 55 || strncmp(text, "00-", 3) != 0 || text[35] != '-' || text[52] != '-')
            return;
        // The numbers go to local variables first, so that a text that turns out to be wrong at
        // its end leaves the members unchanged. A trace or parent of 0 is rejected, because 0
        // means "none" here.
        uint64_t high, low, parent, bits;
        if (!readHex(text + 3, 16, high) || !readHex(text + 19, 16, low) || !readHex(text + 36, 16, parent) ||
            !readHex(text + 53, 2, bits) || !(high | low) || !parent)
            return;
        traceHigh = high;
        traceLow = low;
        parentSpan = parent;
        flags = bits;
    }
};

// What a span stores only while spans are logged.
struct Recording
{
    struct Attribute
    {
        std::string name;
        StringBuffer value; // in the form in which it is logged
    };
    // The name and the start are written only while the span is constructed, so they are read
    // without the lock.
    std::string name;
    uint64_t startNs;
    Mutex lock;
    std::vector<Attribute> attributes GUARDED_BY(lock);
    bool success GUARDED_BY(lock) = true;
    std::string message GUARDED_BY(lock);
};

StringBuffer &appendQuoted(const char *text, StringBuffer &out)
{
    out.append('"');
    return encodeJSON(strlen(text), text, out).append('"');
}

// A child has its own copy of the ids and holds no reference to its parent, so it may outlive it.
class Span final : public CInterfaceOf<ISpan>
{
public:
    // Creates the span of a request.
    Span(const char *name, const NameValueSet *headers, const SpanTimeStamp *started, bool ensureGlobalId)
        : ids(headers), parentId(ids.parentSpan)
    {
        if (ids.globalId.empty() && ensureGlobalId) {
            char high[17], low[17];
            formatId(randomNumber(), high);
            formatId(randomNumber(), low);
            ids.globalId.append(high).append(low);
        }
        // The local id is the id of the request's first span on this node. Children copy it with
        // the other ids, so they all report this one and not their own. Without a global id there
        // is no local id.
        if (!ids.globalId.empty())
            formatId(spanId, ids.localId);
        record(name, started);
    }
    // Creates a span within another one.
    Span(const char *name, const Span &parent) : ids(parent.ids), parentId(parent.spanId) { record(name, nullptr); }

    // If logging was switched off while the span ran, its data are dropped without a line.
    void beforeDispose() override
    {
        if (isRecording())
            log();
    }

    // `recording` is set only during construction. A span that was created while logging was off
    // therefore stays silent even if logging is switched on later.
    bool isRecording() const override { return recording && spanLogging.load(std::memory_order_relaxed); }

    void setSpanAttribute(const char *name, const char *value) override
    {
        if (!isRecording())
            return;
        // The text is quoted here, before store() takes the lock, so that the lock is held only
        // briefly.
        StringBuffer text;
        if (value)
            appendQuoted(value, text);
        store(name, std::move(text), value != nullptr);
    }

    void setSpanAttribute(const char *name, uint64_t value) override
    {
        if (isRecording())
            store(name, std::move(StringBuffer().append(value)), true);
    }

    void setStatus(bool success, const char *message) override
    {
        if (!isRecording())
            return;
        LockScope block(recording->lock);
        recording->success = success;
        recording->message = message ? message : "";
    }

    const char *queryGlobalId() const override { return orNull(ids.globalId.c_str()); }
    const char *queryCallerId() const override { return orNull(ids.callerId.c_str()); }
    const char *queryLocalId() const override { return orNull(ids.localId); }

    // Other nodes work for the same request, so they get the caller of this request and not its
    // local id.
    NameValueSet *getSpanContext() const override { return makeHeaders(queryCallerId()); }
    // The service is called by this request, so it gets this request's local id as the id of its caller.
    NameValueSet *getClientHeaders() const override { return makeHeaders(queryLocalId()); }

    StringBuffer &appendLogPrefix(StringBuffer &out) const override
    {
        const char *caller = queryCallerId(), *local = queryLocalId();
        if (!caller && !local)
            return out;
        out.append('[');
        if (caller)
            out.append("caller:").append(caller);
        if (local)
            out.append(caller ? "," : "").append("local:").append(local);
        return out.append(']');
    }

    ISpan *createChild(const char *name) override { return new Span(name, *this); }

private:
    void record(const char *name, const SpanTimeStamp *started)
    {
        if (!spanLogging.load(std::memory_order_relaxed))
            return;
        recording = std::make_unique<Recording>();
        recording->name = name ? name : "";
        // The time stamp is 0 if logging was still off when the first block was read. Then the
        // span starts now.
        recording->startNs = started && started->ns ? started->ns : nsTick();
    }

    static const char *orNull(const char *text) { return *text ? text : nullptr; }

    // This span's id takes the place of the parent, so the receiver's spans become children of
    // this span. The flags of the client are passed on unchanged.
    NameValueSet *makeHeaders(const char *caller) const
    {
        Owned<NameValueSet> headers(new NameValueSet(true));
        // Room for 55 characters and the zero. The flags come from two hexadecimal digits, so
        // "%02x" cannot need more.
        char traceParent[56];
        snprintf(traceParent, sizeof(traceParent), "00-%016llx%016llx-%016llx-%02x", (unsigned long long)ids.traceHigh,
                 (unsigned long long)ids.traceLow, (unsigned long long)spanId, unsigned(ids.flags));
        headers->set("traceparent", traceParent);
        if (const char *globalId = queryGlobalId())
            headers->set("Global-Id", globalId);
        if (caller)
            headers->set("Caller-Id", caller);
        return headers.detach();
    }

    // Requires that `recording` exists, which the callers check with isRecording(). A known name
    // keeps its place and gets the new value, or is removed if `keep` is false. Removing an
    // unknown name does nothing.
    void store(const char *name, StringBuffer &&value, bool keep)
    {
        LockScope block(recording->lock);
        auto &attributes = recording->attributes;
        for (size_t i = 0; i < attributes.size(); i++) {
            if (attributes[i].name != name)
                continue;
            if (keep)
                attributes[i].value = std::move(value);
            else
                attributes.erase(attributes.begin() + long(i));
            return;
        }
        if (keep)
            attributes.push_back({name, std::move(value)});
    }

    void log() const
    {
        StringBuffer line("span ");
        appendQuoted(recording->name.c_str(), line);
        line.appendFormat(" trace=%016llx%016llx span=%016llx", (unsigned long long)ids.traceHigh,
                          (unsigned long long)ids.traceLow, (unsigned long long)spanId);
        if (parentId)
            line.appendFormat(" parent=%016llx", (unsigned long long)parentId);
        appendId(" global=", queryGlobalId(), line);
        appendId(" caller=", queryCallerId(), line);
        appendId(" local=", queryLocalId(), line);
        LockScope block(recording->lock);
        // 1500000 ns are logged as "ms=1.500".
        line.appendFormat(" ms=%.3f status=%s", double(nsTick() - recording->startNs) / 1e6,
                          recording->success ? "ok" : "failed");
        if (!recording->message.empty())
            appendQuoted(recording->message.c_str(), line.append(' '));
        for (const Recording::Attribute &attribute : recording->attributes)
            line.append(' ').append(attribute.name.c_str()).append('=').append(attribute.value);
        // The context of the thread may be the object that is releasing this span while it is destroyed.
        LogContextScope none(nullptr);
        // The line contains text from clients, so it must be an argument and not the format, where
        // a '%' would be interpreted.
        DBGLOG("%s", line.text());
    }
    static void appendId(const char *label, const char *id, StringBuffer &out)
    {
        if (id)
            out.append(label).append(id);
    }

    // `ids` must be declared before `parentId`, because members are initialized in this order and
    // the constructor for requests reads ids.parentSpan.
    TraceIds ids; // changed only in the constructor
    const uint64_t spanId = randomNumber(), parentId;
    std::unique_ptr<Recording> recording;
};
} // namespace

ISpan *observe::queryNullSpan()
{
    static NullSpan *span = new NullSpan; // never destroyed, because spans may end after all destructors
    return span;
}

ISpan *getNullSpan() { return linked(observe::queryNullSpan()); }

ISpan *createServerSpan(const char *name, const NameValueSet *headers, const SpanTimeStamp *started,
                        bool ensureGlobalId)
{
    return new Span(name, headers, started, ensureGlobalId);
}
