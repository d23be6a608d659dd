#pragma once

// Helpers are the objects by which a compiled query tells each of its activities what to do. Each helper belongs to one
// instance of an activity.
//
// On the server, `extra` is null. onCreate is called once, at the first start and after the dependencies of the
// activity. onStart is called at every start, before the inputs start. When they are called, the bases of the helper
// have taken what they need, so they need not call those of their base.
//
// On an agent, a helper serves one packet. onCreate has to read exactly what serializeCreateContext wrote on the
// server, and onStart what serializeStartContext wrote, because more data follows.
//
// When a query is loaded, temporary helpers are asked for flags, counts, formats, file names and compares. So these
// operations must work before onCreate, and the constructor of a helper must not have side effects.

#include "platform/core/refcount.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/codecontext.h"
#include "platform/runtime/meta.h"
#include <concepts>
#include <cstring>
#include <initializer_list>
#include <new>
#include <type_traits>
#include <utility>
#include <vector>

class MemoryBuffer;

// Sets the bytes to 0. Compilers cannot see what it does. Otherwise they would leave it out before a constructor.
void *rtlClear(void *, size_t);

// Members without a first value are 0. Otherwise that would only be true for the first request: later ones reuse its
// memory. (If these functions were not always inline, g++ would warn that the usual `delete` does not fit them.)
struct BeginsAsZeros
{
    [[gnu::always_inline]] static void *operator new(size_t size) { return rtlClear(::operator new(size), size); }
    [[gnu::always_inline]] static void *operator new(size_t size, std::align_val_t alignment)
    {
        return rtlClear(::operator new(size, alignment), size);
    }
};

struct IHVundArg : IInterface, BeginsAsZeros // counted
{
    virtual IOutputMetaData *queryOutputMeta() { return nullptr; }
    virtual void checkWhenLoaded() {} // throws if the formats are wrong; called once, when the query is loaded
    virtual void onCreate(ICodeContext *ctx, IHVundArg *colocalParent, MemoryBuffer *extra) {}
    virtual void onStart(const byte *extract, MemoryBuffer *extra) {}
    virtual void serializeCreateContext(MemoryBuffer &out) {}
    virtual void serializeStartContext(MemoryBuffer &out) {}

    // Activities call onCreate and onStart through these.
    void create(ICodeContext *ctx, IHVundArg *colocalParent, MemoryBuffer *extra)
    {
        takeContext(ctx, colocalParent);
        onCreate(ctx, colocalParent, extra);
    }
    void begin(const byte *parentExtract, MemoryBuffer *extra)
    {
        takeValues(parentExtract, extra);
        onStart(parentExtract, extra);
    }

protected:
    virtual void takeContext(ICodeContext *ctx, IHVundArg *colocalParent) {}
    virtual void takeValues(const byte *parentExtract, MemoryBuffer *extra) {}
};

typedef IHVundArg *(*HelperFactory)(); // the type of "fAc<activity id>", which returns a new helper with one reference

// The format of a helper, which is `meta` in its code. This type keeps the constructor of a helper from passing `meta`
// to its base by mistake: there, the name means the helper's own format, which is not set yet, and hides a format of
// the query with the same name.
class HelperFormat
{
public:
    explicit HelperFormat(IOutputMetaData *borrowed) : format(borrowed) {}
    operator IOutputMetaData *() const { return format; }
    IOutputMetaData *operator->() const { return format; }

private:
    IOutputMetaData *const format;
};

// The format that a new helper is given. The helper borrows it.
class GivenFormat
{
public:
    template <class Format>
    requires std::convertible_to<Format, IOutputMetaData *> GivenFormat(Format &&given)
        : format(std::forward<Format>(given))
    {
        static_assert(!std::is_same_v<std::remove_cvref_t<Format>, HelperFormat>,
                      "Here `meta` is the helper's own format, which is not set yet: write ::meta for the query's");
    }
    operator IOutputMetaData *() const { return format; }
    IOutputMetaData *operator->() const { return format; }

private:
    IOutputMetaData *const format;
};

// The base of hand-written helpers. Override what should differ. The format is borrowed and has to live as long as the
// helpers, as a static RowFormat does. It is not counted, because all requests share it and a count would slow them all
// down.
template <class I> class CVundArgOf : public CInterfaceOf<I>
{
public:
    explicit CVundArgOf(GivenFormat outputMeta = nullptr) : meta(outputMeta) {}
    explicit CVundArgOf(Owned<IOutputMetaData> own) : meta(own.get()), ownMeta(std::move(own)) {}
    using I::queryOutputMeta;
    IOutputMetaData *queryOutputMeta() override { return meta; }

protected:
    void takeContext(ICodeContext *context, IHVundArg *parent) override
    {
        ctx = context;
        colocal = parent;
    }
    void takeValues(const byte *extract, MemoryBuffer *) override { parentExtract = extract; }
    template <class T> T extractValue(size32_t offset) const
    {
        if (!parentExtract)
            throwError(MSGAUD_user, RtlErrBadLayout, "There is no parentExtract. Only steps of a child query get one");
        T v;
        memcpy(&v, parentExtract + offset, sizeof v);
        return v;
    }

    ICodeContext *ctx = rtlNoRequest; // until onCreate
    IHVundArg *colocal = nullptr;
    const byte *parentExtract = nullptr;
    const HelperFormat meta;

private:
    const Owned<IOutputMetaData> ownMeta; // set if the format was made for this helper only
};

// The base of helpers without an output format.
template <class I> class CVundSinkArgOf : public CVundArgOf<I>
{
};

// ---- What a query library exports --------------------------------------------------------------------------------

#define QUIRN_EXPORT extern "C" __attribute__((visibility("default"))) // query libraries are built with hidden symbols
#define QUIRN_HELPER(id, Class)                                                                                        \
    QUIRN_EXPORT IHVundArg *fAc##id() { return rtlShowClass(new Class); }

/// Tells a helper that has noteClass which of its operations the author of the query has replaced.
template <class T> T *rtlShowClass(T *helper)
{
    if constexpr (requires { helper->noteClass(helper); })
        helper->noteClass(helper);
    return helper;
}

constexpr unsigned CurrentHelperVersion = 655;    // versions 650 to 655 are accepted
constexpr const char *CurrentHelperBuild = "1.0"; // the build version in workunits

// "createProcess" returns one of these for each run. Only one thread uses it at a time, unless the workflow is
// parallel.
struct IOxtProcess : IInterface, BeginsAsZeros
{
    // This has to be the code version of the workunit.
    virtual unsigned getHelperVersion() const { return CurrentHelperVersion; }
    // Runs the workflow item `wfid`. 0 runs the whole query if it has no workflow.
    virtual void perform(IGlobalCodeContext *, unsigned wfid) = 0;
};

typedef IOxtProcess *(*ProcessFactory)(); // returns a new process with one reference

// Item 0 executes the graphs in the order of their names here. Override `perform` if the query has a workflow.
class CVundProcess : public CInterfaceOf<IOxtProcess>
{
public:
    CVundProcess(std::initializer_list<const char *> graphs);
    void perform(IGlobalCodeContext *, unsigned wfid) override;
    const std::vector<const char *> &queryGraphs() const { return graphs; }

private:
    std::vector<const char *> graphs;
};

#define QUIRN_PROCESS(...)                                                                                             \
    QUIRN_EXPORT IOxtProcess *createProcess() { return new CVundProcess({__VA_ARGS__}); }

struct IResourceContext // resources end with a zero byte and live as long as the library; null: there is none
{
    virtual const char *loadResource(unsigned id) = 0;
};
