#pragma once

// Fills a row field by field.

#include "platform/runtime/record.h"
#include "platform/runtime/rowbuilder.h"
#include <type_traits>
#include <utility>

// Values go in the order of the layout and are converted to the field's type. A number that does not fit fails
// with 3109, a text that is no number of the type with 3002; a fraction that there is no room for is rounded in
// decimals and cut in whole numbers. A text too long for a field of fixed size is cut, except in the rows of an index.
// Fields left out get their default. Until `finish` the writer owns the child rows put into it.
class RtlRowWriter
{
public:
    RtlRowWriter(ARowBuilder &out, const RtlRecord &record)
        : out(out), record(record), field(record.queryFields().data()), end(field + record.queryFields().size()),
          ensured(out.queryMade() ? out.queryRoom() : 0)
    {
    }
    ~RtlRowWriter()
    {
        if (record.hasDatasets() && offset)
            releaseRows();
    }
    RtlRowWriter(const RtlRowWriter &) = delete;
    RtlRowWriter &operator=(const RtlRowWriter &) = delete;

    template <class N>
    requires std::is_arithmetic_v<N> RtlRowWriter &put(N value)
    {
        if constexpr (std::is_floating_point_v<N>)
            return putReal(value);
        else if constexpr (std::is_signed_v<N>)
            return putInt(value);
        else
            return putUInt(value);
    }
    RtlRowWriter &put(const RtlDecimal &);
    RtlRowWriter &put(std::string_view);                                     // `data` fields: the bytes as they are
    RtlRowWriter &putRows(size32_t count, const byte **rows);                // takes the row set over
    RtlRowWriter &putSet(bool isAll, size32_t length, const void *elements); // elements of the field's type
    RtlRowWriter &putInline(size32_t length, const void *rows);              // `inline` fields: whole rows back to back
    RtlRowWriter &putField(const RtlFieldType &, const byte *value); // a field of another row; child sets are linked
    RtlRowWriter &putSpan(const RtlDynRow &from, const RtlFieldSpan &span); // fields of the same types, no datasets
    RtlRowWriter &skip();                                                   // the default
    RtlRowWriter &copySame(const RtlDynRow &from); // every later field: the one of the same name, else the default
    // Number of the field that comes next
    unsigned queryPosition() const { return unsigned(field - record.queryFields().data()); }
    size32_t finish() // the transform's result
    {
        if (field != end)
            skipOthers();
        return std::exchange(offset, 0); // the row owns its children now
    }

private:
    RtlRowWriter &putInt(int64_t value) { return value < 0 ? putNegative(value) : putUInt(uint64_t(value)); }
    /// As the usual way, in which little is called.
    RtlRowWriter &putUInt(uint64_t value)
    {
        const RtlField &current = *field;
        const bool isThere = field != end && uint64_t(offset) + current.type.size + current.later <= ensured;
        if (__builtin_expect(isThere && current.type.storeWhole(out.queryMade() + offset, value), 1)) {
            ++field;
            offset += current.type.size;
        } else {
            putAnyUInt(value);
        }
        return *this;
    }
    RtlRowWriter &putNegative(int64_t);
    void putAnyUInt(uint64_t);
    RtlRowWriter &putReal(double);
    template <class N> RtlRowWriter &putNumber(const N &);
    RtlRowWriter &putFixed(const RtlFieldType &, std::string_view);
    const RtlFieldType &next();
    byte *place(size32_t length);
    void makeRoom(uint64_t required, const RtlField &current);
    byte *placeBlock(size32_t header, size32_t length);
    void putChildren(const RtlFieldType &to, const RtlFieldType &from, const byte *value);
    void releaseRows();
    void skipOthers();

    ARowBuilder &out;
    const RtlRecord &record;
    const RtlField *field, *const end; // the next one
    size32_t offset = 0;               // bytes written
    size32_t ensured;                  // bytes that the row is known to have; 0: there may be none yet
};

// The same layout: a copy, child sets linked. Disk form to memory: child rows made. Else field by field, by name.
size32_t rtlConvertRow(ARowBuilder &, IOutputMetaData *to, IOutputMetaData *from, const void *row);
size32_t rtlDefaultRow(ARowBuilder &, IOutputMetaData *); // all defaults; null format: 0
