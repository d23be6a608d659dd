/*
 * Checks the counting of references: who holds one, when an object dies, and what may still happen
 * to it while it dies. The objects report their end through a counter or flag that belongs to the
 * test and outlives them. The last test lets two threads compete for objects whose registry holds
 * no reference to them.
 */
#include "platform/core/containers.h"
#include "platform/core/refcount.h"

#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <thread>

namespace {

class INamed : public IInterface
{
public:
    virtual int number() const = 0;
};

/// Counts the living objects, and uses its own references while it is taken apart.
class Tracked : public CInterfaceOf<INamed>
{
public:
    explicit Tracked(std::atomic<int> &alive) : alive(alive) { ++alive; }
    Tracked(const Tracked &other) : CInterfaceOf<INamed>(other), alive(other.alive) { ++alive; }
    ~Tracked() override
    {
        // Linking and releasing a dying object must not destroy it a second time, which would take
        // `alive` below the expected number.
        Linked<Tracked> myself(this);
        --alive;
    }
    void beforeDispose() override
    {
        Linked<Tracked> myself(this);
        ++disposals;
    }
    int number() const override { return 7; }

    std::atomic<int> &alive;
    int disposals = 0;
};

class ISecond : public IInterface
{
};

class TwoInterfaces : public CInterface, public INamed, public ISecond
{
public:
    // INamed and ISecond each bring their own IInterface. This sends the references taken through
    // either to the one count in CInterface.
    COUNT_THROUGH(CInterface)
    explicit TwoInterfaces(bool &gone) : gone(gone) {}
    ~TwoInterfaces() override { gone = true; }
    int number() const override { return 2; }

private:
    bool &gone;
};

TEST(RefCount, OwnersReleaseEachReferenceOnce)
{
    std::atomic<int> alive{0};
    {
        Owned<INamed> first(new Tracked(alive));
        // Owned took over the maker's reference and Linked adds one, so there are now two.
        Linked<INamed> second(first.get());
        Linked<INamed> third = second;
        second = third;
        second.set(second.get());
        // getLink adds a reference before take gives up the old one, so the count ends where it
        // was.
        first.take(first.getLink()); // the same object again
        Owned<INamed> moved(std::move(first));
        EXPECT_FALSE(first);
        third.clear();
        second = Linked<INamed>();
        EXPECT_FALSE(static_cast<Tracked *>(moved.get())->IsShared());
        EXPECT_EQ(alive, 1);
        // link adds a reference to the maker's, so the new object has two, while the former one
        // loses its last and dies.
        moved.link(new Tracked(alive));
        EXPECT_EQ(alive, 1);
        EXPECT_FALSE(moved->Release()); // the maker's reference, beside the one of `moved`
    }
    EXPECT_EQ(alive, 0);
}

TEST(RefCount, CopyStartsWithItsOwnReference)
{
    std::atomic<int> alive{0};
    Owned<Tracked> original(new Tracked(alive));
    Linked<Tracked> shared(original.get());
    Owned<Tracked> copy(new Tracked(*original));
    // The original has two references at this point. A copied count would make the copy look
    // shared and keep it alive after clear.
    EXPECT_FALSE(copy->IsShared());
    copy.clear();
    EXPECT_EQ(alive, 1);
}

TEST(RefCount, OneCountForAllInterfaces)
{
    bool gone = false;
    TwoInterfaces *object = new TwoInterfaces(gone);
    Owned<INamed> named(object);
    Linked<ISecond> second(object);
    named.clear();
    EXPECT_FALSE(gone);
    second.clear();
    EXPECT_TRUE(gone);
}

/// A registry without references, used while the last references go.
TEST(RefCount, RegistryNeverHandsOutADyingObject)
{
    // Static, because the member functions of a local class cannot use the automatic variables
    // around it.
    static std::mutex lock;
    static CopyMapToMyClass<unsigned, CFindable> registry;
    struct Registered : CFindable
    {
        void beforeDispose() override
        {
            std::lock_guard guard(lock);
            // The user thread may drop the last reference late, when the main thread has already
            // entered a newer object. Only an entry that still points to this one may go.
            registry.removeIfValue(1, this);
            EXPECT_FALSE(isAliveAndLink());
        }
        // A user that was handed a dying object could see 0 instead of 42.
        ~Registered() override { value = 0; }
        std::atomic<int> value{42};
    };
    std::atomic<bool> stop{false};
    std::thread user([&] {
        while (!stop) {
            // Declared outside the locked block, so that it is released after the lock. It may be
            // the last reference, and beforeDispose would then wait for a mutex its own thread
            // holds.
            Owned<CFindable> found;
            {
                std::lock_guard guard(lock);
                found.take(registry.getAlive(1));
            }
            if (found) {
                EXPECT_EQ(static_cast<Registered *>(found.get())->value, 42);
            }
        }
    });
    for (int i = 0; i < 20000; ++i) {
        Owned<CFindable> object(new Registered);
        std::lock_guard guard(lock);
        registry.setValue(1, object.get());
        // The guard goes first: disposing takes the lock.
    }
    stop = true;
    // The user may hold the last object until it ends, so the registry is sure to be empty only
    // after the join.
    user.join();
    EXPECT_EQ(registry.count(), 0u);
}

} // namespace
