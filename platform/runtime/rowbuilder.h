#pragma once

// Transforms write their rows into these builders. A builder owns its row until it is finished, and discards it if that
// does not happen.

#include "platform/core/error.h"
#include "platform/runtime/allocator.h"

class MemoryBuffer;

class ARowBuilder
{
public:
    byte *row()
    {
        if (!self) {
            self = createSelf();
            if (!self)
                reportMissingRow();
        }
        return self;
    }
    virtual byte *createSelf() = 0; // makes a row if there is none yet
    // Returns the row, which may have moved. Throws 3102 if it cannot grow. If there is no row yet, `required` should
    // be the size that it will have.
    virtual byte *ensureCapacity(size32_t required, const char *fieldName) = 0;
    virtual void reportMissingRow() const { throwUnexpected("row builder without a row"); }
    virtual IEngineRowAllocator *queryAllocator() const = 0; // its getChildAllocator makes the child rows; may be null

    // Does the same as ensureCapacity, but without a virtual call if the row is known to be large enough.
    byte *need(size32_t required, const char *fieldName)
    {
        return self && required <= known ? self : ensureCapacity(required, fieldName);
    }
    size32_t queryRoom() const { return known; } // bytes that can be written without another call
    byte *queryMade() const { return self; }     // null: there is no row yet

    // After this call, a text that is too long for a field of fixed size is an error. Otherwise it is cut.
    void needWholeTexts() { wholeTexts = true; }
    bool needsWholeTexts() const { return wholeTexts; }

protected:
    byte *self = nullptr;
    size32_t known = 0; // bytes of `self` that may be written; stays 0 in builders that do not track it
    bool wholeTexts = false;
    ~ARowBuilder() {}
};
[[noreturn]] void rtlThrowFieldOverflow(size32_t required, size32_t capacity, const char *fieldName);

class RtlDynamicRowBuilder : public ARowBuilder
{
public:
    explicit RtlDynamicRowBuilder(IEngineRowAllocator *a) : allocator(a) {} // borrowed
    ~RtlDynamicRowBuilder() { clear(); }
    RtlDynamicRowBuilder(const RtlDynamicRowBuilder &) = delete;
    RtlDynamicRowBuilder &operator=(const RtlDynamicRowBuilder &) = delete;

    byte *createSelf() override { return create(0); }
    byte *ensureCapacity(size32_t, const char *) override;
    IEngineRowAllocator *queryAllocator() const override { return allocator; }

    const void *finish(size32_t size); // returns the row with one reference; the builder can then make the next one
    bool exists() const { return self != nullptr; }
    void clear()
    {
        if (self) {
            allocator->discardRow(self);
            self = nullptr;
        }
    }

private:
    byte *create(size32_t size)
    {
        known = size;
        return static_cast<byte *>(allocator->createRow(known));
    }

    IEngineRowAllocator *allocator;
};

// Writes into a buffer of the caller. Throws if its capacity is exceeded.
class RtlFixedRowBuilder : public ARowBuilder
{
public:
    RtlFixedRowBuilder(void *buffer, size32_t capacity, IEngineRowAllocator *children = nullptr)
        : buffer(static_cast<byte *>(buffer)), children(children)
    {
        known = capacity;
    }
    byte *createSelf() override { return buffer; }
    byte *ensureCapacity(size32_t required, const char *fieldName) override;
    IEngineRowAllocator *queryAllocator() const override { return children; }

private:
    byte *buffer;
    IEngineRowAllocator *children;
};

// Appends one row to a buffer. What the buffer had before is kept.
class RtlBufferRowBuilder : public ARowBuilder
{
public:
    explicit RtlBufferRowBuilder(MemoryBuffer &out, IEngineRowAllocator *children = nullptr);
    byte *createSelf() override;
    byte *ensureCapacity(size32_t required, const char *fieldName) override;
    IEngineRowAllocator *queryAllocator() const override { return children; }
    void finish(size32_t size); // cuts the buffer after the row, so that the next row can follow

private:
    MemoryBuffer &out;
    size32_t start;
    IEngineRowAllocator *children;
};
