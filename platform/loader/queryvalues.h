#pragma once

// Values of the request, for helpers.

#include "platform/core/buffer.h"
#include "platform/runtime/codecontext.h"

#include <string>
#include <variant>

// 0 or empty when the request has none of that name. A text that is no such number is an error for the client.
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

// A member of a helper that holds such a value.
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
