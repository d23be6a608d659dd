#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"

/// Calls a function, once, after its last user has released it.
class TerminationCallbackInfo : public CInterface
{
public:
    TerminationCallbackInfo(void (*callback)(const char *id), const char *id) : callback(callback), id(id) {}
    ~TerminationCallbackInfo() override;

private:
    void (*callback)(const char *id);
    StringAttr id;
};
