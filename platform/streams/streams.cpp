/*
 * Provides defaults for row streams, so that a stream that only has nextRow can also be read in
 * batches and groups, and can skip rows.
 */
#include "platform/streams/streams.h"
#include "platform/core/error.h"
#include "platform/rowmem/row.h"
#include "platform/streams/rowbatch.h"

void IEngineRowStream::nextBatch(RowBatch &batch, const RowDemand &wanted)
{
    batch.addFrom(wanted.most, [this] { return nextRow(); });
}

bool IEngineRowStream::nextGroup(quirnmem::RowArray &group)
{
    // Rows that the caller already had in the group must not count as a new group.
    const size_t before = group.length();
    RowBatch batch;
    do {
        batch.fill(*this, {.most = allRows});
        batch.moveRows(group);
    } while (!batch.hasEnd());
    return group.length() != before;
}

uint64_t IEngineRowStream::skipRows(uint64_t count)
{
    constexpr bool areKept = false;
    BatchReader rows(*this, areKept);
    uint64_t passed = 0;
    // The number is limited before the cast, which would otherwise turn 2^32 + 1 into 1.
    while (passed < count && rows.lookAtNext(unsigned(std::min<uint64_t>(count - passed, allRows))))
        ++passed;
    return passed;
}

const void *IEngineRowStream::nextRowGE(const void *, unsigned, bool &, const SmartStepExtra &)
{
    // There is no fallback to nextRow here: a stream that can be sought has to override this.
    throwUnexpectedCall("nextRowGE");
}

const void *queryEndOfSectionMarker()
{
    // It is static so that each call returns the same address.
    static const uint64_t marker = 0;
    return &marker;
}
