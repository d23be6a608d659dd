#pragma once

// The layout of a record, and views of its rows.
//
// Layout text: `type name;` ... with any blanks and line ends. The last `;` may be left out. Names have to be unique if
// case is ignored. A dot in a name nests the field in XML and JSON (`addr.city`).
//
//   bool                          1 byte
//   int1..8, unsigned1..8         little-endian
//   bigint1..8, bigunsigned1..8   big-endian, the sign bit of bigint inverted: byte order is value order (keys)
//   real4, real8                  IEEE
//   decimalN_P, udecimalN_P       N packed digits, P of them after the point; signed ones end in half-byte 0xC or 0xD
//   stringN, dataN                N bytes, padded with blanks or zeros
//   string, data                  u32 length, bytes
//   set<type>                     u8 is-ALL, u32 length in bytes, elements back to back
//   dataset{layout}               u32 row count, 8-byte pointer to a row set that the row owns; in memory only
//   inline{layout}                u32 length in bytes, rows back to back: the disk form of a dataset
//
// `@fileposition`, `@localfileposition` or `@filename` after a name makes a virtual field, which is filled when a file
// is read. `payload:` between two fields ends the keyed fields of an index.
//
// Rows are packed: fields may be at any address, and have to be read through the classes below.

#include "platform/core/hash.h"
#include "platform/core/refcount.h"
#include "platform/core/types.h"
#include "platform/runtime/decimal.h"
#include "platform/runtime/meta.h"
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct ICsvToRowTransformer;
struct IXmlToRowTransformer;
class StringBuffer;

enum class RtlTypeKind : byte
{
    boolean,
    integer,    // int, unsigned
    bigInteger, // bigint, bigunsigned
    real,
    decimal,
    text,
    data,
    set,
    dataset,
    inlined
};

struct RtlFieldType // immutable; part of its record
{
    const char *queryText() const { return text.c_str(); } // "unsigned4"
    size32_t getMinSize() const { return size; }           // the bytes of a fixed type; 0: the size varies
    // NotFound: the value does not end within `available`.
    size32_t measure(const byte *value, size32_t available) const;
    int compare(const byte *left, const byte *right) const;
    // Equal numbers have equal hashes in all types, and so do equal texts.
    hash64_t hash(const byte *value, hash64_t seed) const;
    bool isByteOrdered() const; // whether memcmp orders the values

    // Compares values of two types, which may be two types of numbers, of texts or of data. Other types have to be the
    // same. Throws if they cannot be compared.
    static int compare(const RtlFieldType &leftType, const byte *left, const RtlFieldType &rightType,
                       const byte *right);

    bool isNumber() const { return kind <= RtlTypeKind::decimal; }
    bool isText() const { return kind == RtlTypeKind::text; }
    bool isSingle() const { return kind < RtlTypeKind::set; }
    bool hasRows() const { return kind >= RtlTypeKind::dataset; }
    size32_t valueSize(const byte *value) const // the value has to be whole
    {
        if (size)
            return size;
        uint32_t length;
        memcpy(&length, value + headerSize - 4, 4);
        return headerSize + length;
    }

    // Numbers that are too large or too small become the nearest int64_t. A text has to begin with a number, unless it
    // is empty.
    int64_t getInt(const byte *value) const { return readInt(*this, value); }
    uint64_t getUInt(const byte *value) const { return readUInt(*this, value); }
    double getReal(const byte *value) const;
    RtlDecimal getDecimal(const byte *value) const;    // exact; for decimals and whole numbers
    std::string_view getText(const byte *value) const; // for texts and data; fixed ones without their padding
    StringBuffer &appendText(const byte *value, StringBuffer &) const; // takes any scalar; data is written in hex
    // Stores a value in a field of one of the usual types for whole numbers. Returns false, and stores nothing, if it
    // is another type or the value does not fit.
    bool storeWhole(byte *at, uint64_t value) const { return writeWhole(*this, at, value); }
    void findQuickWays(); // to be called when the members below are set

    RtlTypeKind kind = RtlTypeKind::boolean;
    bool isSigned = false;
    byte digits = 0, precision = 0; // of decimals
    byte headerSize = 0;            // bytes before a variable value; the last four of them hold its length
    size32_t size = 0;              // 0: the size varies
    std::string text;
    std::shared_ptr<const RtlFieldType> element; // of a set
    Linked<IOutputMetaData> child;               // of a dataset or inline

private:
    template <class Word> void findWaysOf();
    template <class Whole> void useWaysOf();
    static int64_t readAnyInt(const RtlFieldType &, const byte *value);
    static uint64_t readAnyUInt(const RtlFieldType &, const byte *value);
    static bool writeNone(const RtlFieldType &, byte *, uint64_t) { return false; }
    hash64_t hashOther(const byte *value, hash64_t seed) const;

    // Helpers read and write numbers more than anything else. So each type has functions of its own, which need not
    // look at the type's members.
    int64_t (*readInt)(const RtlFieldType &, const byte *value) = readAnyInt;
    uint64_t (*readUInt)(const RtlFieldType &, const byte *value) = readAnyUInt;
    bool (*writeWhole)(const RtlFieldType &, byte *at, uint64_t value) = writeNone;
};

enum class RtlVirtual : byte
{
    none,
    fileposition,
    localfileposition,
    filename
};

/// A place in the rows of a record. It is `delta` bytes after the end of the variable field number `anchor`, which
/// counts from 1. If `anchor` is 0, it is `delta` bytes after the start of the row.
struct RtlPlace
{
    uint32_t anchor, delta;
};
struct RtlFieldSpan // fields that follow each other
{
    unsigned count;
    RtlPlace begin, end;
};

struct RtlField : RtlPlace // its place is relative to the last variable field before it
{
    std::string name;
    hash64_t nameHash; // ignores case
    RtlFieldType type;
    RtlVirtual virtualKind;
    uint32_t defaultAt; // its offset in the default row
    uint32_t later;     // the least size of all fields after it
};

class RtlRecord // immutable; lives as long as its format
{
public:
    unsigned countFields() const { return fields.size(); }
    bool hasField(unsigned field) const // compares places, which needs no division
    {
        return fields.data() + field < std::to_address(fields.end());
    }
    unsigned countKeyedFields() const { return keyedFields; } // all fields if the layout has no "payload:"
    const char *nameOf(unsigned field) const { return fields[field].name.c_str(); }
    const RtlFieldType &typeOf(unsigned field) const { return fields[field].type; }
    const RtlField &queryField(unsigned field) const { return fields[field]; }
    const std::vector<RtlField> &queryFields() const { return fields; }
    unsigned findField(std::string_view name) const; // ignores case; NotFound: there is none
    // Finds the field of the same name, and looks at `likely` first.
    unsigned findField(const RtlField &named, unsigned likely) const;

    size32_t getFixedSize() const { return variables.empty() ? minSize : 0; }
    size32_t getMinRecordSize() const { return minSize; } // also the size of the default row
    size32_t getRecordSize(const void *row) const         // the row has to be whole
    {
        return endOfVariable(static_cast<const byte *>(row), variables.size()) + tail;
    }
    size32_t measure(const void *row, size32_t available) const; // NotFound: the row does not end within `available`
    size32_t offsetOf(const void *row, unsigned field) const { return offsetOf(row, fields[field]); }
    size32_t offsetOf(const void *row, const RtlPlace &place) const
    {
        return (place.anchor ? endOfVariable(static_cast<const byte *>(row), place.anchor) : 0) + place.delta;
    }
    RtlFieldSpan spanOf(unsigned first, unsigned count) const;
    const byte *queryDefaultRow() const { return defaultRow.data(); }

    bool hasTrailingFileposition() const;
    bool hasPayload() const { return payload; }
    bool hasDatasets() const { return datasets != 0; } // such rows own row sets
    bool hasVirtualFields() const;
    const char *queryLayout() const { return layout.c_str(); } // the canonical layout text
    unsigned queryLayoutCrc() const { return layoutCrc; }
    IOutputMetaData *queryFormat() const { return format; } // the format that owns this record

    // Where a variable field begins after the end of the one before, and where the length word of its value ends.
    struct Variable
    {
        uint32_t delta;
        uint32_t header;
    };
    const std::vector<Variable> &queryVariables() const { return variables; }
    // Bytes after the last variable field; the whole row if all fields are fixed.
    size32_t queryTail() const { return tail; }
    /// Calls `note` with the end of each variable field up to number `numVariable`. It starts with field `first`, which
    /// follows `at`.
    template <class Note>
    void findEnds(const byte *row, size_t numVariable, Note note, size_t first = 0, size32_t at = 0) const
    {
        const Variable *variable = variables.data() + first;
        for (size_t i = first; i < numVariable; i++, variable++) {
            at += variable->delta + variable->header;
            uint32_t length;
            memcpy(&length, row + at - 4, 4);
            at += length;
            note(i, at);
        }
    }

private:
    friend class LayoutParser;
    friend class CRecordMeta;
    size32_t endOfVariable(const byte *row, size_t count) const
    {
        size32_t last = 0;
        findEnds(row, count, [&](size_t, size32_t end) { last = end; });
        return last;
    }

    std::vector<RtlField> fields;
    std::vector<Variable> variables;
    std::vector<byte> defaultRow;
    size32_t minSize = 0, tail = 0;
    unsigned keyedFields = 0, datasets = 0, layoutCrc = 0;
    bool payload = false;
    std::string layout;
    IOutputMetaData *format = nullptr;
};

[[noreturn]] void rtlThrowNoField(const RtlRecord &, unsigned field);
extern bool rtlTriesCode;                                   // whether rtlTryRow has made rows
void rtlCheckRow(const RtlRecord &wanted, const void *row); // throws if the row is null, or known to have other fields

// Reads the fields of one row.
class RtlDynRow
{
public:
    explicit RtlDynRow(const RtlRecord &record, const void *row = nullptr)
        : record(record), row(static_cast<const byte *>(row))
    {
        if (!record.queryVariables().empty())
            locate(record.queryVariables().size());
    }
    RtlDynRow(const RtlDynRow &) = delete;
    RtlDynRow &operator=(const RtlDynRow &) = delete;

    void setRow(const void *newRow)
    {
        row = static_cast<const byte *>(newRow);
        locate(record.queryVariables().size());
    }
    void setRow(const void *newRow, unsigned numFields); // locates only the first `numFields` fields
    const RtlRecord &queryRecord() const { return record; }
    const byte *queryRow() const { return row; }
    const byte *queryField(unsigned field) const // all functions below use this one
    {
        if (__builtin_expect(!record.hasField(field), 0))
            rtlThrowNoField(record, field);
        return queryPlace(record.queryField(field));
    }
    const byte *queryPlace(const RtlPlace &place) const { return row + endOf(place.anchor) + place.delta; }
    bool getBool(unsigned field) const { return getInt(field) != 0; }
    int64_t getInt(unsigned field) const { return read(field, &RtlFieldType::getInt); }
    uint64_t getUInt(unsigned field) const { return read(field, &RtlFieldType::getUInt); }
    double getReal(unsigned field) const { return read(field, &RtlFieldType::getReal); }
    RtlDecimal getDecimal(unsigned field) const { return read(field, &RtlFieldType::getDecimal); }
    std::string_view getText(unsigned field) const { return read(field, &RtlFieldType::getText); }
    const byte **queryRows(unsigned field, size32_t &count) const; // for `dataset` fields; borrowed

private:
    // No function here passes on a pointer to this object or its members, so that most members stay in registers.
    static constexpr size_t mostEnds = 32;

    template <class T> T read(unsigned field, T (RtlFieldType::*get)(const byte *) const) const
    {
        const byte *value = queryField(field); // first: it refuses a field that is not there
        return (record.typeOf(field).*get)(value);
    }

    // `ends` has every n-th variable field if there are more than it can hold; this returns n.
    static size_t stepOf(const RtlRecord &);
    size32_t endOf(uint32_t anchor) const
    {
        if (!anchor)
            return 0;
        if (__builtin_expect(record.queryVariables().size() <= mostEnds, 1))
            return ends[anchor - 1];
        const size_t step = stepOf(record), known = anchor / step;
        return findEnd(record, row, known * step, known ? ends[known - 1] : 0, anchor);
    }
    void locate(size_t numVariable)
    {
        if (!row)
            return;
        if (__builtin_expect(record.queryVariables().size() <= mostEnds, 1))
            return record.findEnds(row, numVariable, [this](size_t i, size32_t end) { ends[i] = end; });
        const size_t step = stepOf(record);
        for (size_t i = 0; (i + 1) * step <= numVariable; ++i)
            ends[i] = findEnd(record, row, i * step, i ? ends[i - 1] : 0, (i + 1) * step);
    }
    /// Finds the end of the variable field number `wanted`, which counts from 1. Field number `known` before it ends at
    /// `end`.
    static size32_t findEnd(const RtlRecord &, const byte *row, size_t known, size32_t end, size_t wanted);

    const RtlRecord &record;
    const byte *row = nullptr;
    size32_t ends[mostEnds]; // offsets at which variable fields end
};
