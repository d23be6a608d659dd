#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"

/// Tells somebody when the last of its users is gone: its destruction calls the function, once.
class TerminationCallbackInfo : public CInterface
{
public:
    TerminationCallbackInfo(void (*callback)(const char *id), const char *id) : callback(callback), id(id) {}
    ~TerminationCallbackInfo() override;

private:
    void (*callback)(const char *id);
    StringAttr id;
};
