#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"

#include <functional>
#include <string>

/// "CODE: text" of the error that a call raises, or "" when it raises none.
inline std::string errorOf(const std::function<void()> &call)
{
    try {
        call();
        return "";
    } catch (IException *e) {
        Owned<IException> error(e);
        StringBuffer text;
        return describeError(e, text).text();
    }
}

/// Its code alone, or 0.
inline int codeOf(const std::function<void()> &call)
{
    try {
        call();
        return 0;
    } catch (IException *e) {
        Owned<IException> error(e);
        return e->errorCode();
    }
}
