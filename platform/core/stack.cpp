/*
 * Asks pthreads for the calling thread's stack, whose quarters isStackShort() compares with the
 * address of the current frame.
 */
#include "platform/core/stack.h"

#include <pthread.h>

StackPlace findStack()
{
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0)
        return {0, 0};
    void *lowest = nullptr;
    size_t size = 0;
    pthread_attr_getstack(&attributes, &lowest, &size);
    pthread_attr_destroy(&attributes);
    return {reinterpret_cast<uintptr_t>(lowest), size / 4};
}
