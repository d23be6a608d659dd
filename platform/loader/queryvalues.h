#pragma once

// Helpers read the values of a request with these functions.

#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/runtime/codecontext.h"
#include "platform/runtime/decimal.h"

#include <algorithm>
#include <cctype>
#include <string>
#include <variant>

// These return 0 or an empty text if the request has no value of that name. If a text is not a valid number, the client
// gets an error.
int64_t requestInt(ICodeContext *ctx, const char *name);
double requestReal(ICodeContext *ctx, const char *name);
// The same for a number that cannot be negative, such as a count.
inline uint64_t requestCount(ICodeContext *ctx, const char *name)
{
    const int64_t value = requestInt(ctx, name);
    if (value < 0)
        throwErrorf(MSGAUD_user, 1409, "Parameter \"%s\" has to be 0 or more, not %lld", name, (long long)value);
    return uint64_t(value);
}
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

// The same for a number such as 12.30, whose digits are all kept.
inline RtlDecimal requestDecimal(ICodeContext *ctx, const char *name)
{
    constexpr const char *blanks = " \t\r\n";
    std::string text = requestText(ctx, name);
    RtlDecimal value;
    text.erase(text.find_last_not_of(blanks) + 1);
    if (text.empty())
        return value;
    const size_t last = text.size() - 1, scale = last - std::min(text.find('.'), last);
    const char *end = scale <= MaxDecimalDigits && isdigit(byte(text[last]))
                          ? rtlParseDecimal(text.data(), size32_t(text.size()), unsigned(scale), value)
                          : nullptr;
    if (end != text.data() + text.size())
        throwErrorf(MSGAUD_user, 1409, "Parameter \"%s\": \"%.100s\" is not a decimal such as 12.30", name,
                    text.c_str());
    return value;
}

// Fills a member of a helper with a value of the request.
class RequestMember
{
public:
    using Target = std::variant<int64_t *, uint64_t *, double *, RtlDecimal *, bool *, std::string *>;

    template <class T>
    RequestMember(const char *name, T *member, const char *constructor)
        : name(name), member(member), constructor(constructor)
    {
    }
    // Refuses a constructor that fills a member with two parameters, because only the last one would count. A derived
    // class may replace the parameter of its base.
    void checkIsOther(const RequestMember &next) const
    {
        if (member == next.member && constructor == next.constructor && name != next.name)
            throwErrorf(MSGAUD_user, RtlErrBadLayout, "%s: the parameters \"%s\" and \"%s\" fill the same member",
                        constructor, name.c_str(), next.name.c_str());
    }

    void ask(ICodeContext *ctx)
    {
        struct Ask
        {
            void operator()(int64_t *to) const { *to = requestInt(ctx, name); }
            void operator()(uint64_t *to) const { *to = requestCount(ctx, name); }
            void operator()(RtlDecimal *to) const { *to = requestDecimal(ctx, name); }
            void operator()(double *to) const { *to = requestReal(ctx, name); }
            void operator()(bool *to) const { *to = requestBool(ctx, name); }
            void operator()(std::string *to) const { *to = requestText(ctx, name); }
            ICodeContext *ctx;
            const char *name;
        };
        std::visit(Ask{ctx, name.c_str()}, member);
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
    template <class N> static void append(MemoryBuffer &out, const N &value) { out.append(sizeof(value), &value); }
    static void append(MemoryBuffer &out, const std::string &text)
    {
        out.append(uint32_t(text.size())).append(text.size(), text.data());
    }
    template <class N> static void take(MemoryBuffer &in, N &value) { in.read(sizeof(value), &value); }
    static void take(MemoryBuffer &in, std::string &text)
    {
        uint32_t length;
        in.read(length);
        text.assign(static_cast<const char *>(in.take(length)), length);
    }

    std::string name; // the author may have put it together for this call
    Target member;
    const char *constructor; // the class that has it
};
