#pragma once

#include "kzn/kznplan/keyedjoin.h"
#include "platform/runtime/allocator.h"

#include <type_traits>

class IQuirnAgentContext;
class MemoryBuffer;

/// A format whose rows can be sent as they are in memory. Rows that own other rows cannot, because addresses mean
/// nothing on other nodes.
class SentFormat : public CachedOutputMetaData
{
public:
    /// Throws if the rows own others. Null means that nothing is sent.
    explicit SentFormat(IOutputMetaData *meta) : CachedOutputMetaData(meta) { check(meta); }
    static void check(IOutputMetaData *meta) // throws if the rows own others
    {
        if (meta && (meta->getMetaFlags() & MDFneedserializedisk))
            throwUnimplemented("Child datasets in what is sent with a lookup");
    }
};

/// Bytes that may leave the process, because they contain no addresses. Activities add only this type to their
/// requests, so that no row can be sent by mistake as it is in memory. Borrows the bytes.
class SentBytes
{
public:
    template <class T>
    requires std::is_arithmetic_v<T> || std::is_same_v<T, KeyedJoinHeader> || std::is_same_v<T, KeyedJoinQuestion>
    SentBytes(const T &value) : data(&value), size(sizeof(value))
    {
    }
    SentBytes(const SentFormat &, const void *row, size32_t size) : data(row), size(size) {}

    const void *const data;
    const size32_t size;
};

/// Appends the part of a child query's extract that agents get: its length and its bytes. A row is written in its
/// stored form. Other extracts are values that the query's own code has put together; it is an error if they contain
/// addresses. `format` is the format of the row, or null if the extract is not a row.
void writeExtract(MemoryBuffer &out, IOutputMetaData *format, IQuirnAgentContext &context, unsigned activityId,
                  size32_t size, const byte *extract);
