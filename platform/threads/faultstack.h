#pragma once

#include <memory>

/// Gives the calling thread a stack of its own for the handling of hardware faults (one may be an overflow of the usual
/// stack), once faults are mapped. A thread that has one keeps it.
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
