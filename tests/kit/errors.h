#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"

#include <functional>
#include <string>

/// Returns "CODE: text" for the error that a call throws, or "" if it throws none.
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

/// Returns only the code of the error, or 0.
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
