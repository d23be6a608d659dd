/*
 * Ends a tree on a new thread while the flag of that thread says that memory is gone, and expects
 * the release to manage without any.
 */
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // which have allocators of their own

#include "platform/tree/tree.h"
#include "tests/kit/scarcenew.h"

#include <gtest/gtest.h>
#include <thread>

static thread_local bool isMemoryGone = false;
static bool failsNow() { return isMemoryGone; }

TEST(Scarcity, TheFirstElementThatAThreadEndsNeedsNoMemory)
{
    Owned<IPropertyTree> tree(createPTree("last"));
    std::thread([&tree] {
        isMemoryGone = true;
        tree.clear();
        isMemoryGone = false;
    }).join();
    EXPECT_FALSE(tree);
}

#endif
