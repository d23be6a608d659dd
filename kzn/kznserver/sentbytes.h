#pragma once

#include "kzn/kznplan/keyedjoin.h"
#include "platform/runtime/allocator.h"

#include <type_traits>

class MemoryBuffer;

/// A format whose rows can be sent as their bytes. Rows that own others cannot: addresses mean nothing to other nodes.
class SentFormat : public CachedOutputMetaData
{
public:
    /// Null: nothing is sent.
    explicit SentFormat(IOutputMetaData *meta) : CachedOutputMetaData(meta) { check(meta); }
    static void check(IOutputMetaData *meta) // fails if the rows own others
    {
        if (meta && (meta->getMetaFlags() & MDFneedserializedisk))
            throwUnimplemented("Child datasets in what is sent with a lookup");
    }
};

/// Bytes that may leave the process: they have no addresses in them. What an activity adds to its requests has this
/// type, so that no row can be sent as it lies in memory by mistake. Borrows the bytes.
class SentBytes
{
public:
    template <class T>
    requires std::is_arithmetic_v<T> || std::is_same_v<T, KeyedJoinHeader> SentBytes(const T &value)
        : data(&value), size(sizeof(value))
    {
    }
    SentBytes(const SentFormat &, const void *row, size32_t size) : data(row), size(size) {}

    const void *const data;
    const size32_t size;
};

/// Appends what agents get of a child query's extract: its length and its bytes. A row comes in its stored form. Other
/// extracts are values that the query's own code has put together, and it is an error if they have addresses in them.
/// `format`: of the row; null: there is none.
void writeExtract(MemoryBuffer &out, IOutputMetaData *format, ICodeContext *context, unsigned activityId, size32_t size,
                  const byte *extract);
