#pragma once

// Helpers read the values of a request with these functions.

#include "platform/core/buffer.h"
#include "platform/runtime/codecontext.h"

#include <string>
#include <variant>

// These return 0 or an empty text if the request has no value of that name. If a text is not a valid number, the client
// gets an error.
int64_t requestInt(ICodeContext *ctx, const char *name);
double requestReal(ICodeContext *ctx, const char *name);
inline bool requestBool(ICodeContext *ctx, const char *name)
{
    return ctx->getResultBool(name, unsigned(ResultSequenceStored));
}
inline std::string requestText(ICodeContext *ctx, const char *name)
{
    unsigned length;
    char *text;
    ctx->getResultString(length, text, name, unsigned(ResultSequenceStored));
    const RtlText owned(text);
    return {text, length};
}

// Fills a member of a helper with a value of the request.
class RequestMember
{
public:
    template <class T> RequestMember(const char *name, T *member) : name(name), member(member) {}

    void ask(ICodeContext *ctx)
    {
        struct Ask
        {
            void operator()(int64_t *to) const { *to = requestInt(ctx, name); }
            void operator()(double *to) const { *to = requestReal(ctx, name); }
            void operator()(bool *to) const { *to = requestBool(ctx, name); }
            void operator()(std::string *to) const { *to = requestText(ctx, name); }
            ICodeContext *ctx;
            const char *name;
        };
        std::visit(Ask{ctx, name}, member);
    }
    void write(MemoryBuffer &out) const
    {
        std::visit([&](auto *from) { append(out, *from); }, member);
    }
    void read(MemoryBuffer &in)
    {
        std::visit([&](auto *to) { take(in, *to); }, member);
    }

private:
    template <class N> static void append(MemoryBuffer &out, const N &value) { out.append(value); }
    static void append(MemoryBuffer &out, const std::string &text)
    {
        out.append(uint32_t(text.size())).append(text.size(), text.data());
    }
    template <class N> static void take(MemoryBuffer &in, N &value) { in.read(value); }
    static void take(MemoryBuffer &in, std::string &text)
    {
        uint32_t length;
        in.read(length);
        text.assign(static_cast<const char *>(in.take(length)), length);
    }

    const char *name;
    std::variant<int64_t *, double *, bool *, std::string *> member;
};
