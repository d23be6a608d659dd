#pragma once

// Fills a row field by field.

#include "platform/runtime/record.h"
#include "platform/runtime/rowbuilder.h"
#include <type_traits>
#include <utility>

// Values have to be written in the order of the layout. They are converted to the type of their field:
// - A number that does not fit fails with 3109, and a text that is not a number of this type with 3002.
// - Digits after the point for which there is no room are rounded in decimals, and cut in whole numbers.
// - A text that is too long for a field of fixed size is cut, except in the rows of an index.
// - Fields without a value get their default.
//
// Until `finish`, the writer owns the child rows that were put into it.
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
    RtlRowWriter &put(std::string_view);                      // `data` fields take the bytes unchanged
    RtlRowWriter &putRows(size32_t count, const byte **rows); // takes ownership of the row set
    // The elements have to be of the field's type.
    RtlRowWriter &putSet(bool isAll, size32_t length, const void *elements);
    RtlRowWriter &putInline(size32_t length, const void *rows); // for `inline` fields: whole rows, one after the other
    // Copies a field of another row; for child row sets, adds a reference.
    RtlRowWriter &putField(const RtlFieldType &, const byte *value);
    // Copies several fields; they must have the same types, and none may be a dataset.
    RtlRowWriter &putSpan(const RtlDynRow &from, const RtlFieldSpan &span);
    RtlRowWriter &skip(); // leaves the default
    // Fills all remaining fields from those of the same names, or with their defaults.
    RtlRowWriter &copySame(const RtlDynRow &from);
    // Returns the number of the next field.
    unsigned queryPosition() const { return unsigned(field - record.queryFields().data()); }
    size32_t finish() // returns the size of the row, which is the result of a transform
    {
        if (field != end)
            skipOthers();
        return std::exchange(offset, 0); // from now on, the row owns its children
    }

private:
    RtlRowWriter &putInt(int64_t value) { return value < 0 ? putNegative(value) : putUInt(uint64_t(value)); }
    /// Does the same as the general way, but with fewer calls.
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
    const RtlField *field, *const end; // `field` is the next one to write
    size32_t offset = 0;               // bytes written
    size32_t ensured;                  // bytes that the row is known to have; 0: there may be no row yet
};

// If the layouts are equal, this copies the row and adds references to its child row sets. If `from` is the disk form
// of `to`, it makes the child rows. Otherwise it converts the fields by name.
size32_t rtlConvertRow(ARowBuilder &, IOutputMetaData *to, IOutputMetaData *from, const void *row);
size32_t rtlDefaultRow(ARowBuilder &, IOutputMetaData *); // all fields get their defaults; returns 0 for a null format
