#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"

/// An object of this class exists while this thread opens a query library. The system constructs the static objects of
/// a library while it holds its lock on libraries, and an exception would then end the process. So the first
/// constructor that the system calls (QUIRN_LIBRARY) calls all others itself, and keeps what one of them throws in this
/// object.
class StaticObjects
{
public:
    StaticObjects();
    ~StaticObjects();
    StaticObjects(const StaticObjects &) = delete;
    StaticObjects &operator=(const StaticObjects &) = delete;

    // Null: all objects were constructed. After a failure, no further constructors are called.
    Owned<IException> failure;

private:
    StaticObjects *const outer;
};
