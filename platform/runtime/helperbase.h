#pragma once

// Helpers: the objects by which a compiled query tells each of its activities what to do.
//
// On the server `extra` is null; onCreate runs once, at the first start and after the activity's dependencies; onStart
// at every start, before the inputs. On an agent a helper serves one packet: onCreate reads exactly what
// serializeCreateContext wrote on the server, onStart what serializeStartContext wrote; more data follows them.
//
// Flags, counts, formats, file names and compares are also asked of throw-away helpers when a query is loaded: they
// must answer before onCreate, and making a helper has no side effect. A helper belongs to one activity instance.

#include "platform/core/refcount.h"
#include "platform/runtime/basics.h"
#include "platform/runtime/codecontext.h"
#include "platform/runtime/kinds.h"
#include "platform/runtime/meta.h"
#include <concepts>
#include <cstring>
#include <initializer_list>
#include <type_traits>
#include <utility>
#include <vector>

class MemoryBuffer;

struct IHVundArg : IInterface // counted
{
    virtual IOutputMetaData *queryOutputMeta() { return nullptr; }
    virtual void checkWhenLoaded() {} // throws what is wrong with its formats. Asked once, when the query is loaded
    virtual void onCreate(ICodeContext *ctx, IHVundArg *colocalParent, MemoryBuffer *extra) {}
    virtual void onStart(const byte *parentExtract, MemoryBuffer *extra) {}
    virtual void serializeCreateContext(MemoryBuffer &out) {}
    virtual void serializeStartContext(MemoryBuffer &out) {}
};

typedef IHVundArg *(*HelperFactory)(); // "fAc<activity id>": a new helper with one reference

// A helper's own format, `meta` in its code. It hides a query's format of that name, which the constructor of a helper
// cannot mean then: its own is not set before its base has one.
class HelperFormat
{
public:
    explicit HelperFormat(IOutputMetaData *borrowed) : format(borrowed) {}
    operator IOutputMetaData *() const { return format; }
    IOutputMetaData *operator->() const { return format; }

private:
    IOutputMetaData *const format;
};

// A format for a new helper, which borrows it.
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

// Base of hand-written helpers: override what differs. A format is borrowed, as all requests share it and a count of
// its users would slow them all down: it has to live as long as the helpers do, as a static RowFormat does.
template <class I> class CVundArgOf : public CInterfaceOf<I>
{
public:
    explicit CVundArgOf(GivenFormat outputMeta = nullptr) : meta(outputMeta) {}
    explicit CVundArgOf(Owned<IOutputMetaData> own) : meta(own.get()), ownMeta(std::move(own)) {}
    using I::queryOutputMeta;
    IOutputMetaData *queryOutputMeta() override { return meta; }
    void onCreate(ICodeContext *c, IHVundArg *parent, MemoryBuffer *extra) override
    {
        ctx = c;
        colocal = parent;
        if (extra)
            readCreateContext(*extra);
    }
    void onStart(const byte *extract, MemoryBuffer *extra) override
    {
        parentExtract = extract;
        if (extra)
            readStartContext(*extra);
    }

protected:
    virtual void readCreateContext(MemoryBuffer &) {} // the inverse of serializeCreateContext
    virtual void readStartContext(MemoryBuffer &) {}  //   and serializeStartContext
    template <class T> T extractValue(size32_t offset) const
    {
        T v;
        memcpy(&v, parentExtract + offset, sizeof v);
        return v;
    }

    ICodeContext *ctx = nullptr;
    IHVundArg *colocal = nullptr;
    const byte *parentExtract = nullptr;
    const HelperFormat meta;

private:
    const Owned<IOutputMetaData> ownMeta; // made for this helper alone
};

// No output format, keeps the context as `ctx`, does nothing at start
template <class I> class CVundSinkArgOf : public CVundArgOf<I>
{
};

// ---- What a query library exports --------------------------------------------------------------------------------

#define QUIRN_EXPORT extern "C" __attribute__((visibility("default"))) // query libraries are built with hidden symbols
#define QUIRN_HELPER(id, Class)                                                                                        \
    QUIRN_EXPORT IHVundArg *fAc##id() { return rtlShowClass(new Class); }

/// A helper that has noteClass learns in this way which of its operations the author has written.
template <class T> T *rtlShowClass(T *helper)
{
    if constexpr (requires { helper->noteClass(helper); })
        helper->noteClass(helper);
    return helper;
}

constexpr unsigned CurrentHelperVersion = 655;    // accepted: 650 to 655
constexpr const char *CurrentHelperBuild = "1.0"; // the workunit's build version

// From "createProcess"; one per run, one thread at a time unless the workflow is parallel
struct IOxtProcess : IInterface
{
    // must equal the workunit's code version
    virtual unsigned getHelperVersion() const { return CurrentHelperVersion; }
    // runs workflow item wfid; 0 = the whole query without a workflow
    virtual void perform(IGlobalCodeContext *, unsigned wfid) = 0;
};

typedef IOxtProcess *(*ProcessFactory)(); // a new process with one reference

// Item 0: executeGraph of each name in order; override perform for a workflow
class CVundProcess : public CInterfaceOf<IOxtProcess>
{
public:
    CVundProcess(std::initializer_list<const char *> graphs);
    void perform(IGlobalCodeContext *, unsigned wfid) override;

private:
    std::vector<const char *> graphs;
};

#define QUIRN_PROCESS(...)                                                                                             \
    QUIRN_EXPORT IOxtProcess *createProcess() { return new CVundProcess({__VA_ARGS__}); }

struct IResourceContext // zero-terminated, lives with the library; null = none
{
    virtual const char *loadResource(unsigned id) = 0;
};

[[noreturn]] void rtlThrowWrongHelper(unsigned activityId, VundActivityKind);

// The kind's interface; an error when the query put another class behind the activity.
template <class I> I &helperAs(IHVundArg &helper, unsigned activityId, VundActivityKind kind)
{
    if (I *wanted = dynamic_cast<I *>(&helper))
        return *wanted;
    rtlThrowWrongHelper(activityId, kind);
}
