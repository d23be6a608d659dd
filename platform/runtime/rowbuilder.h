#pragma once

// Where transforms write their row. A row under construction belongs to its builder, which discards it unless it is
// finished.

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
    virtual byte *createSelf() = 0; // makes the row when there is none
    // The row, perhaps moved; 3102 when it cannot grow. When there is none, `required` should be its size.
    virtual byte *ensureCapacity(size32_t required, const char *fieldName) = 0;
    virtual void reportMissingRow() const { throwUnexpected("row builder without a row"); }
    virtual IEngineRowAllocator *queryAllocator() const = 0; // child rows come from its getChildAllocator; may be null

    // ensureCapacity without the virtual call where the row is known to be large enough
    byte *need(size32_t required, const char *fieldName)
    {
        return self && required <= known ? self : ensureCapacity(required, fieldName);
    }
    size32_t queryRoom() const { return known; } // bytes that need no further call
    byte *queryMade() const { return self; }     // null: there is no row yet

    // A text that a field of fixed size would cut fails the row.
    void needWholeTexts() { wholeTexts = true; }
    bool needsWholeTexts() const { return wholeTexts; }

protected:
    byte *self = nullptr;
    size32_t known = 0; // bytes of `self` that may be written; builders that do not keep it leave it 0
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

    const void *finish(size32_t size); // the finished row with one reference; the builder is empty again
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

// Over a caller's buffer: refuses to pass its capacity.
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

// Appends one row to a buffer; what is there before it stays.
class RtlBufferRowBuilder : public ARowBuilder
{
public:
    explicit RtlBufferRowBuilder(MemoryBuffer &out, IEngineRowAllocator *children = nullptr);
    byte *createSelf() override;
    byte *ensureCapacity(size32_t required, const char *fieldName) override;
    IEngineRowAllocator *queryAllocator() const override { return children; }
    void finish(size32_t size); // cuts the buffer behind the row; the next row follows it

private:
    MemoryBuffer &out;
    size32_t start;
    IEngineRowAllocator *children;
};
