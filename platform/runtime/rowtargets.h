#pragma once

#include "platform/runtime/serialize.h"

/// Counts how many bytes a serialised row has.
class CSizingSerializer : public IRowSerializerTarget
{
public:
    void write(size32_t length, const void *) override { used += length; }
    size32_t beginBlock() override
    {
        used += sizeof(uint32_t);
        return 0;
    }
    void endBlock(size32_t) override {}
    size32_t size() const { return used; }

private:
    size32_t used = 0;
};

/// Writes a serialised row into memory that has exactly the right size.
class CRawSerializer : public IRowSerializerTarget
{
public:
    CRawSerializer(size32_t limit, void *to) : target(static_cast<byte *>(to)), limit(limit) {}
    void write(size32_t length, const void *data) override;
    size32_t beginBlock() override;
    void endBlock(size32_t begun) override;
    size32_t size() const { return used; }

private:
    byte *const target;
    const size32_t limit;
    size32_t used = 0;
};
