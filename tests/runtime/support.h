/*
 * Gives tests a real row heap with one allocator for each row layout. RowTest owns the heap and a
 * list of allocators; a row builder draws its memory from the allocator of its layout, whose pool
 * also grows and finishes the row. Allocators for child rows are found or added through the same
 * list, however deep the nesting. At the end of each test no row may be alive.
 */
#pragma once

// A row heap with allocators over it, as a query has them.

#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/observe/log.h"
#include "platform/observe/statistics.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/rowwriter.h"
#include "platform/runtime/serialize.h"
#include "tests/kit/errors.h"
#include "tests/kit/plainlogger.h"
#include "tests/kit/storedbytes.h"
#include <functional>
#include <gtest/gtest.h>
#include <string>

class TestAllocator : public CInterfaceOf<IEngineRowAllocator>, private quirnmem::IRowEnd
{
public:
    TestAllocator(quirnmem::IRowManager &manager, IOutputMetaData *m)
        : manager(manager), meta(m),
          pool(manager.createVariablePool(m->getRecordSize(nullptr), 1, quirnmem::QHFnone, this))
    {
    }
    void *createRow(size32_t &capacity) override { return pool->allocate(meta->getRecordSize(nullptr), capacity); }
    void *growRow(void *row, size32_t used, size32_t needed, size32_t &capacity) override
    {
        return pool->grow(row, used, needed, capacity);
    }
    const void *finalizeRow(void *row, size32_t size, size32_t) override
    {
        row = pool->finish(row, size);
        // The hook makes the heap call endRow, which has the meta release what the row refers to.
        // It is set on the address that finish returned, not on the one passed in.
        if (meta->getMetaFlags() & MDFneeddestruct)
            quirnmem::HeapletBase::armEnd(row);
        return row;
    }
    void discardRow(void *row) override { quirnmem::releaseRow(row); }
    const byte **allocateRowset(size32_t count) override
    {
        // The 64-bit product keeps a large count from wrapping round. The slots start as null, so
        // a set filled only in part has no stray pointers.
        return static_cast<const byte **>(memset(manager.allocate(count * 8ull, 1), 0, count * 8ull));
    }
    IOutputMetaData *queryOutputMeta() override { return meta.get(); }
    unsigned queryActivityId() const override { return 1; }
    IOutputRowSerializer *createDiskSerializer(ICodeContext *c) override { return meta->createDiskSerializer(c, 1); }
    IOutputRowDeserializer *createDiskDeserializer(ICodeContext *c) override
    {
        return meta->createDiskDeserializer(c, 1);
    }
    void gatherStats(CRuntimeStatisticCollection &) override {}
    void releaseAllRows() override {}
    void trim() override {}
    IEngineRowAllocator *getChildAllocator(IOutputMetaData *child) override;

    std::vector<Owned<TestAllocator>> *all = nullptr; // keeps the end hooks as long as the heap

private:
    void endRow(void *row) override { meta->destruct(static_cast<byte *>(row)); }

    quirnmem::IRowManager &manager;
    Linked<IOutputMetaData> meta;
    Owned<quirnmem::IVariableRowPool> pool;
};

inline IEngineRowAllocator *TestAllocator::getChildAllocator(IOutputMetaData *child)
{
    // Layouts are told apart by address, so equal metas at different addresses get an allocator
    // each. The caller receives a reference of its own besides the list's.
    for (auto &known : *all)
        if (known->queryOutputMeta() == child)
            return known.getLink();
    all->emplace_back(new TestAllocator(manager, child));
    // Without the shared list the new allocator could not serve the children of its own rows.
    all->back()->all = all;
    return all->back().getLink();
}

class RowTest : public testing::Test
{
protected:
    IEngineRowAllocator &allocatorOf(IOutputMetaData *meta)
    {
        // The first allocator is made by hand because getChildAllocator needs one to be called on;
        // the search below then finds it at once.
        if (allocators.empty()) {
            allocators.emplace_back(new TestAllocator(*manager, meta));
            allocators.back()->all = &allocators;
        }
        Owned<IEngineRowAllocator> found(allocators.front()->getChildAllocator(meta));
        return *found; // kept by the list
    }
    // A row made by a function that fills it
    quirnmem::OwnedRow make(IOutputMetaData *meta, const std::function<size32_t(RtlRowWriter &)> &fill)
    {
        RtlDynamicRowBuilder builder(&allocatorOf(meta));
        RtlRowWriter writer(builder, *meta->queryTypeInfo());
        return quirnmem::OwnedRow(builder.finish(fill(writer)));
    }
    void TearDown() override { EXPECT_FALSE(manager->hasLiveRows()); }

    SilentLogger logger;
    quirnmem::RunMemory manager = quirnmem::createRowManager(0, nullptr, logger);
    // Declared after the heap and so destroyed before it: each allocator refers to the manager and
    // has a pool made by it.
    std::vector<Owned<TestAllocator>> allocators;
};
