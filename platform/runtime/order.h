#pragma once

// Orders of rows by their fields.

#include "platform/core/sort.h"
#include "platform/runtime/record.h"
#include <vector>

// Takes a list of fields such as "surname, -score", where "-" means descending. Immutable. Keeps the formats of the
// rows.
class RtlFieldOrder : public ICompare, public IRangeCompare, public IHash
{
public:
    RtlFieldOrder(const RtlRecord &, const char *fields);
    RtlFieldOrder(const RtlRecord &left, const char *leftFields, const RtlRecord &right, const char *rightFields);

    int docompare(const void *left, const void *right) const override { return docompare(left, right, NotFound); }
    int docompare(const void *left, const void *right, unsigned numFields) const override;
    // Hashes a LEFT row. Equal keys have equal hashes in all layouts, so a join has one object for each side.
    unsigned hash(const void *row) const override;

    // Returns the start of a row's key as a number. If these numbers differ, they are in the same order as the rows.
    // Use it only if the order is for rows of a single format.
    uint64_t headOf(const void *row) const;
    bool isBytewise() const;                    // whether all fields are compared as bytes
    bool fits(const RtlRecord &leftRows) const; // false: the fields are in other places of these rows
    bool hasHeads() const { return numHeadSteps; }
    bool areHeadsWhole() const { return headsWhole; } // rows with equal heads are equal

private:
    enum class Way : byte // how the field's values are compared
    {
        byte1, // whole numbers and short texts at the same offset in every row
        unsigned2,
        unsigned4,
        unsigned8,
        signed4,
        signed8,
        big2,
        big4,
        big8,
        bytes, // of the same size, and their bytes have the order of the values
        sameType,
        swapped2, // this and the following are for two types; unsigned numbers, one of them big-endian as in an index
        swapped4,
        swapped8,
        mixed
    };
    struct Step
    {
        Way way;
        bool descending, leftFixed, rightFixed; // fixed: the offset is the same in every row
        size32_t size;
        size32_t leftOffset, rightOffset;
        unsigned leftField, rightField;
        const RtlFieldType *leftType, *rightType;
    };
    static Way findWay(const RtlField &left, const RtlField &right);
    int compareFrom(const Step *, const byte *left, const byte *right, unsigned numFields) const;
    void planHeads();

    std::vector<Step> steps;
    Linked<IOutputMetaData> leftFormat, rightFormat;
    const RtlRecord &left, &right;
    unsigned numHeadSteps = 0; // steps whose fields are in the head; the last field may be there only in part
    bool headsWhole = false;
};

// Parses which fields match those of another format, such as "stop, trip = id". The second name is only needed if the
// names differ.
struct RtlFieldPairs
{
    explicit RtlFieldPairs(std::string_view pairs);
    std::string left, right; // lists of fields for RtlFieldOrder
};

struct SteppedField // in bytes, within the row
{
    unsigned offset, size;
};
struct ISteppingMeta // the fields by which a reader can skip forward in a stream
{
    virtual unsigned countFields() = 0;
    virtual const SteppedField *queryFields() = 0;
    virtual IRangeCompare *queryRangeCompare() = 0;
};
// Fields of fixed size; in an index they have to be next to each other, and their bytes in the order of the values.
class RtlSteppingMeta : public ISteppingMeta
{
public:
    RtlSteppingMeta(const RtlRecord &, const char *fields);
    unsigned countFields() override { return fields.size(); }
    const SteppedField *queryFields() override { return fields.data(); }
    IRangeCompare *queryRangeCompare() override { return &order; }
    void checkKeys() const; // throws if an index cannot be searched by them

private:
    RtlFieldOrder order;
    std::vector<SteppedField> fields;
};

// For rows that are made from index rows and have the stepping fields under the same names.
class RtlKeptStepping final : public RtlSteppingMeta
{
public:
    RtlKeptStepping(const RtlRecord &key, const RtlRecord &kept, const char *fields);
    bool isAsInKeys() const { return asInKeys; } // whether the fields are at the same offsets as in the index
    // Writes only these fields, to their places in an index row.
    size32_t writeKey(byte *key, const void *kept, unsigned numFields) const;

private:
    struct Field
    {
        const RtlField &kept, &key;
    };
    std::vector<Field> pairs;
    bool asInKeys = true;
};
