#pragma once

#include "platform/core/error.h"

// The code of the exception that `body` throws; 0 when it throws none.
template <class F> int errorCodeOf(F body)
{
    try {
        body();
        return 0;
    } catch (IException *e) {
        int code = e->errorCode();
        e->Release();
        return code;
    }
}
