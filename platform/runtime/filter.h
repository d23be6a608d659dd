#pragma once

// Conditions on single fields, and walks over sorted rows that satisfy them.
//
// Condition text: values and ranges joined by commas, "id=5,10..20,(30..40)", "name=..'m'", "x=*"; either end of `..`
// may be open, round brackets leave the ends out. Texts with `,` `.` `(` or blanks stand in single quotes, which are
// doubled inside.

#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/runtime/record.h"
#include <string>
#include <vector>

class FieldRanges;

// Immutable; ranges ascend and lie apart from each other. The record outlives it.
struct IFieldFilter : IInterface
{
    virtual unsigned getField() const = 0;
    virtual bool isWild() const = 0;           // accepts all
    virtual unsigned getScore() const = 0;     // the field's minimum size, 5 when variable; wild 0
    virtual unsigned getNumRanges() const = 0; // 0 = accepts nothing
    virtual const byte *queryLow(unsigned range, bool &included) const = 0; // as the field stores it; null = open
    virtual const byte *queryHigh(unsigned range, bool &included) const = 0;
    virtual const byte *querySingleValue() const = 0;                          // null: not known to accept only one
    virtual int compareWithRange(const byte *value, unsigned range) const = 0; // -1 below, 0 inside, 1 above
    virtual bool matches(const byte *value) const = 0;
    virtual StringBuffer &describe(StringBuffer &out) const = 0; // "surname=a..f,smith"
};
IFieldFilter *createFieldFilter(const RtlRecord &, const char *condition);
// As the condition "FIELD=LOW..HIGH", or "FIELD=LOW" where they are the same.
IFieldFilter *createIntegerFilter(const RtlRecord &, const char *field, int64_t low, int64_t high);
// As the condition "FIELD='LOW'..'HIGH'", or "FIELD='LOW'" where they are the same.
IFieldFilter *createTextFilter(const RtlRecord &, const char *field, std::string_view low, std::string_view high);
// Texts that begin so, whatever they go on with.
IFieldFilter *createPrefixFilter(const RtlRecord &, const char *field, std::string_view begin);
// Equals that stored value; short texts are padded.
IFieldFilter *createValueFilter(const RtlRecord &, unsigned field, size32_t len, const void *value);
// From one stored value to the other, both included.
IFieldFilter *createRangeFilter(const RtlRecord &, unsigned field, std::vector<byte> low, std::vector<byte> high);
IFieldFilter *createWildFilter(const RtlRecord &, unsigned field);

enum FFoption : unsigned
{
    FFnone = 0
};

struct IIndexReadContext // where a helper puts its conditions, in field order; not counted
{
    virtual void append(class IKeySegmentMonitor *) = 0; // an older form of conditions: refused
    virtual void append(FFoption, const IFieldFilter *taken) = 0;
    // The same conditions as those that it creates; they are copied.
    virtual void append(const RtlRecord &, const FieldRanges &);
};

class RowFilter // conditions joined by AND
{
public:
    void addFilter(const IFieldFilter *taken);
    void clear();
    unsigned numFilters() const { return filters.size(); }
    const IFieldFilter *findFilter(unsigned field) const;
    const IFieldFilter *queryFilter(unsigned i) const { return filters[i].get(); }
    bool matches(const RtlDynRow &) const; // a row set with countFieldsNeeded() fields
    unsigned countFieldsNeeded() const { return fieldsNeeded; }
    void recalcFieldsNeeded();
    // Moves the conditions on the leading sort fields, up to the first field without one.
    void extractMemKeyFilter(const UnsignedArray &sortFields, RowFilter &out);

private:
    std::vector<Owned<const IFieldFilter>> filters;
    unsigned fieldsNeeded = 0;
};

// A position within the ranges of the filters on sorted fields: the lowest place where the next matching row can be.
class RowCursor
{
public:
    RowCursor(const RtlRecord &, const UnsignedArray &sortFields, const RowFilter &);

    int compareWithWanted(const RtlDynRow &) const; // negative: the row sorts before the wanted position
    bool toFirst();                                 // false: nothing can match
    // For a row at or behind the wanted position. False: it lies outside the ranges; the next wanted position is set,
    // or none is left (atEnd).
    bool advanceTo(const RtlDynRow &);
    bool atEnd() const { return ended; }
    unsigned countFieldsNeeded() const { return fieldsNeeded; }

private:
    struct Wanted // of one sort field: at least `value`, or more than that
    {
        Linked<const IFieldFilter> filter;
        unsigned field;
        const RtlFieldType *type;
        const byte *value = nullptr; // null: from the very first; lies in the filter or in `copy`
        bool included = true;
        std::vector<byte> copy;
    };
    void toRange(size_t sortField, unsigned range);
    void restartBehind(size_t sortField);
    void pinBefore(size_t sortField, const RtlDynRow &);
    void stepOver(size_t sortField, const RtlDynRow &);

    std::vector<Wanted> wanted;
    unsigned fieldsNeeded = 0;
    bool ended = false;
};

struct ISourceRowCursor // sorted rows
{
    virtual const byte *findNext(const RowCursor &) = 0; // the first later row not before the wanted position
    virtual const byte *next() = 0;
    virtual void reset() = 0;
};

class KeySearcher : public CInterface // walks the rows of a source that lie in the filters' ranges
{
public:
    KeySearcher(const RtlRecord &, const UnsignedArray &sortFields, const RowFilter &, ISourceRowCursor *);
    bool next();
    const byte *queryRow() const { return view.queryRow(); }

private:
    RtlDynRow view;
    RowCursor cursor;
    ISourceRowCursor *rows;
    bool started = false;
};
