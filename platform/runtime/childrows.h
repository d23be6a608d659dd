#pragma once

// Child rows of a field. Only this library uses this header.

#include "platform/runtime/record.h"
#include "platform/runtime/scalar.h"

/// Calls visit(row) for each child row, whether it has memory of its own or is stored inline.
template <class Visit> void rtlForEachChild(const RtlFieldType &type, const byte *value, Visit visit)
{
    uint32_t count; // the number of rows, or of bytes if they are inline
    memcpy(&count, value, 4);
    if (type.kind == RtlTypeKind::dataset) {
        const byte **rows;
        memcpy(&rows, value + 4, 8);
        for (uint32_t i = 0; i < count; i++)
            if (rows[i])
                visit(rows[i]);
        return;
    }
    const RtlRecord &record = *type.child->queryTypeInfo();
    const byte *at = value + 4;
    while (count) {
        size32_t size = record.measure(at, count);
        if (size == NotFound)
            rtlThrowDamagedRow();
        visit(at);
        at += size;
        count -= size;
    }
}
