#pragma once

#include <atomic>
#include <type_traits>
#include <utility>

/// The first two slots of every counted interface. It has no virtual destructor, because the last Release destroys the
/// object.
///
/// The name of a function tells who owns its result: create... and get... return a new reference, query... returns a
/// borrowed one.
class IInterface
{
public:
    virtual void Link() const = 0;
    /// Returns true if this call destroyed the object.
    virtual bool Release() const = 0;

protected:
    ~IInterface() = default;
};

/// The reference count inside an object. It starts at 1, for the reference of the creator. A copy of the object starts
/// at 1, too.
///
/// At 0 the count jumps to `dying`, a very high number. So references that are taken and dropped while the object is
/// being destroyed never bring it to 0 a second time.
class RefCount
{
public:
    RefCount() = default;
    RefCount(const RefCount &) {}
    RefCount &operator=(const RefCount &) { return *this; }

    void link() const { count.fetch_add(1, std::memory_order_relaxed); }
    /// Returns true for the one caller that has to destroy the object.
    bool release() const
    {
        if (count.load(std::memory_order_acquire) != 1)
            return drop();
        count.store(dying, std::memory_order_relaxed); // no other thread has a reference or can get one
        return true;
    }
    bool isShared() const { return count.load(std::memory_order_acquire) > 1; }

protected:
    bool drop() const
    {
        if (count.fetch_sub(1, std::memory_order_acq_rel) != 1)
            return false;
        count.store(dying, std::memory_order_relaxed);
        return true;
    }

    static constexpr unsigned dying = 0x3FFFFFFF;
    mutable std::atomic<unsigned> count{1};
};

/// For objects that can be found without having a reference. See isAliveAndLink.
class FindableRefCount : public RefCount
{
public:
    bool release() const { return drop(); }
    /// Returns false if the last reference was released.
    bool linkIfAlive() const
    {
        unsigned now = count.load(std::memory_order_relaxed);
        while (now != 0 && now < dying)
            if (count.compare_exchange_weak(now, now + 1, std::memory_order_acquire, std::memory_order_relaxed))
                return true;
        return false;
    }
};

/// For objects that all requests link. The count has a cache line of its own. Otherwise each new reference would take
/// away the cache line from which other threads read the object.
struct alignas(64) SharedRefCount : FindableRefCount
{
};

/// The base of counted objects that implement one interface.
///
/// An object may also be a member of another object or a local variable. Its count then never reaches 0, and its owner
/// has to stop all users before it ends.
template <class I, class Count = RefCount> class CInterfaceOf : public I
{
public:
    CInterfaceOf() = default;
    CInterfaceOf(const CInterfaceOf &) = default;
    CInterfaceOf &operator=(const CInterfaceOf &) = default;
    virtual ~CInterfaceOf() = default;

    virtual void Link() const { references.link(); }
    virtual bool Release() const
    {
        if (!references.release())
            return false;
        const_cast<CInterfaceOf *>(this)->beforeDispose();
        delete this;
        return true;
    }
    /// Called once, after the count has reached 0 and before any destructor. It must not throw.
    virtual void beforeDispose() {}
    bool IsShared() const { return references.isShared(); }
    /// Adds a reference, unless the object is being destroyed. It is for registries that hold no references: look up
    /// objects, and unregister them in beforeDispose, under the lock of the registry. Requires a FindableRefCount.
    bool isAliveAndLink() const { return references.linkIfAlive(); }

private:
    Count references;
};

/// Counted objects without an interface. A class can add any number of interfaces (see COUNT_THROUGH).
struct NoInterface
{
};
using CInterface = CInterfaceOf<NoInterface>;
using CFindable = CInterfaceOf<NoInterface, FindableRefCount>;

/// Use this in a class with several counted bases, to say which of them counts.
#define COUNT_THROUGH(...)                                                                                             \
    void Link() const override { __VA_ARGS__::Link(); }                                                                \
    bool Release() const override { return __VA_ARGS__::Release(); }

/// Allows null.
template <class T> void releaseIfSet(T *object)
{
    if (object)
        object->Release();
}

/// Adds a reference and returns the same pointer. Null stays null.
template <class T> [[nodiscard]] T *linked(T *object)
{
    if (object)
        object->Link();
    return object;
}

/// Holds one reference, which it takes over from the caller. When an object is replaced, the old one is released last,
/// because its release may access this Owned.
template <class T> class [[nodiscard]] Owned
{
public:
    Owned() = default;
    explicit Owned(T *taken) : object(taken) {}
    Owned(Owned &&other) noexcept : object(other.detach()) {}
    template <class D>
    requires std::is_convertible_v<D *, T *> Owned(Owned<D> &&other)
    noexcept : object(other.detach()) {}
    Owned &operator=(Owned &&other) noexcept
    {
        take(other.detach());
        return *this;
    }
    Owned(const Owned &) = delete;
    Owned &operator=(const Owned &) = delete;
    ~Owned() { releaseIfSet(object); }

    void take(T *taken) { releaseIfSet(std::exchange(object, taken)); }
    /// Takes a new reference to the object.
    void link(T *borrowed) { take(linked(borrowed)); }
    /// Returns a borrowed pointer, which may be null.
    T *get() const { return object; }
    T *operator->() const { return object; }
    T &operator*() const { return *object; }
    explicit operator bool() const { return object != nullptr; }
    /// Returns the reference, and is empty afterwards.
    [[nodiscard]] T *detach() { return std::exchange(object, nullptr); }
    /// Returns a new reference. Null stays null.
    [[nodiscard]] T *getLink() const { return linked(object); }
    void clear() { take(nullptr); }

private:
    T *object = nullptr;
};

/// An Owned that adds a reference of its own to the pointers that it gets.
template <class T> class Linked : public Owned<T>
{
public:
    Linked() = default;
    explicit Linked(T *borrowed) : Owned<T>(linked(borrowed)) {}
    Linked(const Linked &other) : Owned<T>(other.getLink()) {}
    Linked(Linked &&other) noexcept : Owned<T>(other.detach()) {}
    Linked &operator=(const Linked &other)
    {
        this->link(other.get());
        return *this;
    }
    Linked &operator=(Linked &&other) noexcept
    {
        this->take(other.detach());
        return *this;
    }
    void set(T *borrowed) { this->link(borrowed); }
};
