#pragma once

#include <memory>

/// Gives the calling thread a separate stack for handling hardware faults, because a fault may be an overflow of the
/// usual stack. Does nothing before enableSEHtoExceptionMapping, or if the thread already has such a stack.
class FaultStack
{
public:
    FaultStack();
    ~FaultStack();
    FaultStack(const FaultStack &) = delete;
    FaultStack &operator=(const FaultStack &) = delete;

private:
    std::unique_ptr<char[]> memory;
};
