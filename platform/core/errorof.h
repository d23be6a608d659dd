#pragma once

#include "platform/core/error.h"
#include "platform/core/text.h"

/// Says nothing about the query or its data, although failures that do may have the same code. The next attempt may
/// succeed, or another machine.
class IPassingFailure : public IException
{
};

/// An error whose class tells the kind of failure, so that it can be caught by kind.
template <class Kind> class ErrorOf final : public CInterfaceOf<Kind>
{
public:
    ErrorOf(MessageAudience audience, int code, const char *text) : audience(audience), code(code), text(text) {}

    int errorCode() const override { return code; }
    StringBuffer &errorMessage(StringBuffer &out) const override { return out.append(text.length(), text.get()); }
    MessageAudience errorAudience() const override { return audience; }

private:
    const MessageAudience audience;
    const int code;
    const StringAttr text;
};
