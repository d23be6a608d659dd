#pragma once

// Orders of rows by their fields.

#include "platform/core/sort.h"
#include "platform/runtime/record.h"
#include <vector>

// "surname, -score": "-" = descending. Immutable; keeps the formats that it compares.
class RtlFieldOrder : public ICompare, public IRangeCompare, public IHash
{
public:
    RtlFieldOrder(const RtlRecord &, const char *fields);
    RtlFieldOrder(const RtlRecord &left, const char *leftFields, const RtlRecord &right, const char *rightFields);

    int docompare(const void *left, const void *right) const override { return docompare(left, right, NotFound); }
    int docompare(const void *left, const void *right, unsigned numFields) const override;
    // Of a LEFT row. Equal keys hash equal in every layout, so joins use one object a side.
    unsigned hash(const void *row) const override;

    // The beginning of a row's key as a number: rows whose heads differ have the order of these. For an order of rows
    // of one format.
    uint64_t headOf(const void *row) const;
    bool isBytewise() const; // all fields are compared by their bytes
    bool hasHeads() const { return numHeadSteps; }
    bool areHeadsWhole() const { return headsWhole; } // rows with equal heads are equal

private:
    enum class Way : byte // how the field's values are compared
    {
        byte1, // whole numbers, and texts of such sizes, at the same place in every row
        unsigned2,
        unsigned4,
        unsigned8,
        signed4,
        signed8,
        big2,
        big4,
        big8,
        bytes, // both are of byte order and of one size
        sameType,
        swapped2, // from here on of two types. Without a sign, as a key of an index has them and the rows made of it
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
    unsigned numHeadSteps = 0; // that are in the head, the last perhaps in part
    bool headsWhole = false;
};

// "stop, trip = id": by which fields the rows of two formats belong together, each with its name in the one and the
// other
struct RtlFieldPairs
{
    explicit RtlFieldPairs(std::string_view pairs);
    std::string left, right; // lists for RtlFieldOrder
};

struct SteppedField // bytes in the row
{
    unsigned offset, size;
};
struct IDistanceCalculator
{
    virtual uint64_t getDistance(const void *left, const void *right, unsigned numFields) = 0;
};
struct ISteppingMeta // fields by which a stream can be sought
{
    virtual unsigned countFields() = 0;
    virtual const SteppedField *queryFields() = 0;
    virtual IRangeCompare *queryRangeCompare() = 0;
    virtual IDistanceCalculator *queryDistanceCalculator() { return nullptr; }
};
class RtlSteppingMeta : public ISteppingMeta // fixed fields; over a raw key: of byte order and side by side
{
public:
    RtlSteppingMeta(const RtlRecord &, const char *fields);
    unsigned countFields() override { return fields.size(); }
    const SteppedField *queryFields() override { return fields.data(); }
    IRangeCompare *queryRangeCompare() override { return &order; }
    void checkKeys() const; // throws if keys cannot be sought by them

private:
    RtlFieldOrder order;
    std::vector<SteppedField> fields;
};

// Of rows that are made of such keys. They have the same fields by name.
class RtlKeptStepping : public RtlSteppingMeta
{
public:
    RtlKeptStepping(const RtlRecord &key, const RtlRecord &kept, const char *fields);
    bool isAsInKeys() const { return asInKeys; }                              // at the same places
    size32_t writeKey(byte *key, const void *kept, unsigned numFields) const; // the fields alone, where keys have them

private:
    struct Field
    {
        const RtlField &kept, &key;
    };
    std::vector<Field> pairs;
    bool asInKeys = true;
};
