#pragma once

#include "platform/core/error.h"
#include "platform/core/refcount.h"

/// Exists while this thread opens a query library. The system makes the static objects of a library while it holds its
/// lock on libraries, and an exception there ends the process. So the first constructor that it calls (QUIRN_LIBRARY)
/// calls the others in its place, and what one of them throws is kept here.
class StaticObjects
{
public:
    StaticObjects();
    ~StaticObjects();
    StaticObjects(const StaticObjects &) = delete;
    StaticObjects &operator=(const StaticObjects &) = delete;

    Owned<IException> failure; // null: all are made. Those behind the first that fails are not tried

private:
    StaticObjects *const outer;
};
