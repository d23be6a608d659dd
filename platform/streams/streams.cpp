#include "platform/streams/streams.h"
#include "platform/core/error.h"
#include "platform/rowmem/row.h"
#include "platform/streams/rowbatch.h"

void IEngineRowStream::nextBatch(RowBatch &batch, const RowDemand &)
{
    batch.addFrom(1, [this] { return nextRow(); });
}

bool IEngineRowStream::nextGroup(ConstPointerArray &group)
{
    unsigned before = group.length();
    try {
        while (const void *row = nextRow()) {
            quirnmem::OwnedRow owned(row);
            group.append(row);
            (void)owned.detach();
        }
    } catch (...) {
        quirnmem::releaseRows(group.length() - before, group.begin() + before);
        group.remove(before, group.length() - before);
        throw;
    }
    return group.length() != before;
}

uint64_t IEngineRowStream::skipRows(uint64_t count)
{
    constexpr bool areKept = false;
    BatchReader rows(*this, areKept);
    uint64_t passed = 0;
    while (passed < count && rows.lookAtNext(unsigned(std::min<uint64_t>(count - passed, allRows))))
        ++passed;
    return passed;
}

const void *IEngineRowStream::nextRowGE(const void *, unsigned, bool &, const SmartStepExtra &)
{
    throwUnexpectedCall("nextRowGE");
}

const void *queryEndOfSectionMarker()
{
    static const uint64_t marker = 0;
    return &marker;
}
