#pragma once

#include <atomic>
#include <type_traits>
#include <utility>

/// The first two slots of every counted interface. No virtual destructor: an object is destroyed by its last Release.
///
/// Ownership follows the name of a call: create... and get... return a new reference, query... a borrowed one.
class IInterface
{
public:
    virtual void Link() const = 0;
    /// True when this call destroyed the object.
    virtual bool Release() const = 0;

protected:
    ~IInterface() = default;
};

/// The count inside an object. It starts at 1, the maker's reference, and belongs to one object: copies start afresh.
///
/// At 0 it moves far up to `dying`, so that references taken and dropped while the object is taken apart never reach 0
/// a second time.
class RefCount
{
public:
    RefCount() = default;
    RefCount(const RefCount &) {}
    RefCount &operator=(const RefCount &) { return *this; }

    void link() const { count.fetch_add(1, std::memory_order_relaxed); }
    /// True for the one caller that has to destroy the object.
    bool release() const
    {
        if (count.load(std::memory_order_acquire) != 1)
            return drop();
        count.store(dying, std::memory_order_relaxed); // nobody else has a reference, or can get one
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

/// For objects that others find without having a reference: see isAliveAndLink.
class FindableRefCount : public RefCount
{
public:
    bool release() const { return drop(); }
    /// False when the last reference has gone.
    bool linkIfAlive() const
    {
        unsigned now = count.load(std::memory_order_relaxed);
        while (now != 0 && now < dying)
            if (count.compare_exchange_weak(now, now + 1, std::memory_order_acquire, std::memory_order_relaxed))
                return true;
        return false;
    }
};

/// For objects that all requests count. It has a cache line of its own: else each reference taken would fetch the line
/// that the others read from.
struct alignas(64) SharedRefCount : FindableRefCount
{
};

/// Base of counted objects. Not an IInterface itself, so a class may add any number of interfaces (see COUNT_THROUGH).
///
/// An object may also be a member of another or stand on the stack: its count then never reaches 0, and its owner ends
/// all users first.
template <class Count> class CountedObject
{
public:
    CountedObject() = default;
    CountedObject(const CountedObject &) = default;
    CountedObject &operator=(const CountedObject &) = default;
    virtual ~CountedObject() = default;

    virtual void Link() const { references.link(); }
    virtual bool Release() const
    {
        if (!references.release())
            return false;
        const_cast<CountedObject *>(this)->beforeDispose();
        delete this;
        return true;
    }
    /// Called once, after the count reached 0 and before any destructor; must not throw.
    virtual void beforeDispose() {}
    bool IsShared() const { return references.isShared(); }
    /// Links unless the object is being destroyed. For registries that hold no reference: look up and unregister (in
    /// beforeDispose) under the registry's lock. Only with a FindableRefCount.
    bool isAliveAndLink() const { return references.linkIfAlive(); }

private:
    Count references;
};
using CInterface = CountedObject<RefCount>;
using CFindable = CountedObject<FindableRefCount>;

/// The same, implementing the counting slots of one interface.
template <class I, class Count = RefCount> class CInterfaceOf : public I
{
public:
    CInterfaceOf() = default;
    CInterfaceOf(const CInterfaceOf &) = default;
    CInterfaceOf &operator=(const CInterfaceOf &) = default;
    virtual ~CInterfaceOf() = default;

    void Link() const override { references.link(); }
    bool Release() const override
    {
        if (!references.release())
            return false;
        const_cast<CInterfaceOf *>(this)->beforeDispose();
        delete this;
        return true;
    }
    virtual void beforeDispose() {}
    bool IsShared() const { return references.isShared(); }
    bool isAliveAndLink() const { return references.linkIfAlive(); }

private:
    Count references;
};

/// In a class with several counted bases: which of them counts.
#define COUNT_THROUGH(...)                                                                                             \
    void Link() const override { __VA_ARGS__::Link(); }                                                                \
    bool Release() const override { return __VA_ARGS__::Release(); }

/// Null is allowed.
template <class T> void releaseIfSet(T *object)
{
    if (object)
        object->Release();
}

/// The same pointer with one more reference; null stays null.
template <class T> [[nodiscard]] T *linked(T *object)
{
    if (object)
        object->Link();
    return object;
}

/// Holds one reference, taken over from whoever passes the pointer. A replaced object is released last, when the new
/// one is in place: its release may come back here.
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
    /// Adds a reference.
    void link(T *borrowed) { take(linked(borrowed)); }
    /// Borrowed; may be null.
    T *get() const { return object; }
    T *operator->() const { return object; }
    T &operator*() const { return *object; }
    explicit operator bool() const { return object != nullptr; }
    /// Hands the reference out and is empty afterwards.
    [[nodiscard]] T *detach() { return std::exchange(object, nullptr); }
    /// A new reference; null stays null.
    [[nodiscard]] T *getLink() const { return linked(object); }
    void clear() { take(nullptr); }

private:
    T *object = nullptr;
};

/// An Owned that adds its own reference to what it is given.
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
