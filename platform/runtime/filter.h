#pragma once

// Conditions on single fields, and a search for matching rows in sorted ones.
//
// The text of a condition has values and ranges, separated by commas: "id=5,10..20,(30..40)", "name=..'m'", "x=*".
// Either end of a range may be missing. Round brackets exclude the ends. Texts that have `,` `.` `(` or blanks need
// single quotes, and single quotes inside them are doubled.

#include "platform/core/containers.h"
#include "platform/core/refcount.h"
#include "platform/runtime/record.h"
#include <string>
#include <vector>

class FieldRanges;

// Immutable. Ranges ascend and do not touch. The record has to live longer than the filter.
struct IFieldFilter : IInterface
{
    virtual unsigned getField() const = 0;
    virtual bool isWild() const = 0; // accepts all values
    // Returns the least size of the field, 5 if its size varies, or 0 if the filter is wild.
    virtual unsigned getScore() const = 0;
    virtual unsigned getNumRanges() const = 0; // 0: accepts nothing
    // Returns the limit in the stored form of the field, or null if there is none.
    virtual const byte *queryLow(unsigned range, bool &included) const = 0;
    virtual const byte *queryHigh(unsigned range, bool &included) const = 0;
    // Returns -1 for a value below the range, 0 inside, and 1 above.
    virtual int compareWithRange(const byte *value, unsigned range) const = 0;
    virtual bool matches(const byte *value) const = 0;
    virtual StringBuffer &describe(StringBuffer &out) const = 0; // such as "surname=a..f,smith"
};
IFieldFilter *createFieldFilter(const RtlRecord &, const char *condition);
// Equal to the condition "FIELD=LOW..HIGH", or "FIELD=LOW" if both are the same.
IFieldFilter *createIntegerFilter(const RtlRecord &, const char *field, int64_t low, int64_t high);
// Equal to the condition "FIELD='LOW'..'HIGH'", or "FIELD='LOW'" if both are the same.
IFieldFilter *createTextFilter(const RtlRecord &, const char *field, std::string_view low, std::string_view high);
// Accepts texts that begin with `begin`.
IFieldFilter *createPrefixFilter(const RtlRecord &, const char *field, std::string_view begin);
// Accepts only this stored value. Short texts are padded.
IFieldFilter *createValueFilter(const RtlRecord &, unsigned field, size32_t len, const void *value);
// Accepts stored values from `low` to `high`, including both.
IFieldFilter *createRangeFilter(const RtlRecord &, unsigned field, std::vector<byte> low, std::vector<byte> high);
IFieldFilter *createWildFilter(const RtlRecord &, unsigned field);

enum FFoption : unsigned
{
    FFnone = 0
};

struct IIndexReadContext // takes the conditions of a helper, in the order of their fields; no reference count
{
    virtual void append(class IKeySegmentMonitor *) = 0; // an older form of conditions, which is refused
    virtual void append(FFoption, const IFieldFilter *taken) = 0;
    // Adds the conditions that these ranges stand for. The ranges are copied.
    virtual void append(const RtlRecord &, const FieldRanges &);
};

class RowFilter // all conditions have to match
{
public:
    void addFilter(const IFieldFilter *taken);
    void clear();
    unsigned numFilters() const { return filters.size(); }
    const IFieldFilter *findFilter(unsigned field) const;
    const IFieldFilter *queryFilter(unsigned i) const { return filters[i].get(); }
    bool matches(const RtlDynRow &) const; // the row needs its first countFieldsNeeded() fields located
    unsigned countFieldsNeeded() const { return fieldsNeeded; }
    void recalcFieldsNeeded();
    // Moves the conditions on the leading sort fields to `out`, up to the first field that has none.
    void extractMemKeyFilter(const UnsignedArray &sortFields, RowFilter &out);

private:
    std::vector<Owned<const IFieldFilter>> filters;
    unsigned fieldsNeeded = 0;
};

// A position within the ranges of filters on sorted fields. It is the lowest position at which the next matching row
// can be.
class RowCursor
{
public:
    RowCursor(const RtlRecord &, const UnsignedArray &sortFields, const RowFilter &);

    int compareWithWanted(const RtlDynRow &) const; // negative: the row sorts before the wanted position
    bool toFirst();                                 // false: no row can match
    // The row must not be before the wanted position. Returns true if it is within the ranges. Otherwise the wanted
    // position moves to the next one that is possible, or atEnd() becomes true.
    bool advanceTo(const RtlDynRow &);
    bool atEnd() const { return ended; }
    unsigned countFieldsNeeded() const { return fieldsNeeded; }

private:
    struct Wanted // for each sort field: the least value, which may be excluded
    {
        Linked<const IFieldFilter> filter;
        unsigned field;
        const RtlFieldType *type;
        const byte *value = nullptr; // null: no lower limit; points into the filter or to `copy`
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

struct ISourceRowCursor // reads sorted rows
{
    // Returns the first later row that is not before the wanted position.
    virtual const byte *findNext(const RowCursor &) = 0;
    virtual const byte *next() = 0;
    virtual void reset() = 0;
};

class KeySearcher : public CInterface // returns the rows of a source that are within the ranges of the filters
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
