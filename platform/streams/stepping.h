#pragma once

// Seeking within sorted streams: what a reader asks for beside the seek row, and what a stream says about itself.

#include "platform/core/refcount.h"
#include "platform/core/types.h"
#include "platform/runtime/order.h"

class ISteppedInput;
struct IHVundSteppedSourceExtra;

/// Two bytes on the wire.
enum : unsigned
{
    SSEFreturnUnbufferedMatches = 0,
    SSEFreturnMismatches = 1,
    SSEFreadAhead = 2,
    SSEFonlyReturnFirstSeekMatch = 4
};

/// The seek values that the reader is going to ask for next. Not counted.
class IMultipleStepSeekInfo
{
public:
    virtual void ensureFilled(const void *seek, unsigned numFields, unsigned maximum) = 0; // at most that many
    virtual unsigned ordinality() const = 0;
    virtual const void *querySeek(unsigned i) const = 0; // borrowed, ascending

protected:
    ~IMultipleStepSeekInfo() = default;
};

class SmartStepExtra
{
public:
    explicit SmartStepExtra(unsigned flags = SSEFreadAhead, IMultipleStepSeekInfo *extraSeeks = nullptr)
        : flags(flags), extraSeeks(extraSeeks)
    {
    }
    unsigned queryFlags() const { return flags; }
    IMultipleStepSeekInfo *queryExtraSeeks() const { return extraSeeks; } // borrowed; null on agents
    bool returnMismatches() const { return flags & SSEFreturnMismatches; }
    bool readAhead() const { return flags & SSEFreadAhead; }
    void set(unsigned newFlags, IMultipleStepSeekInfo *newSeeks)
    {
        flags = newFlags;
        extraSeeks = newSeeks;
    }

private:
    unsigned flags;
    IMultipleStepSeekInfo *extraSeeks;
};

class ISteppedConjunctionCollector
{
public:
    virtual void addConjunction(ISteppedInput &input) = 0;

protected:
    ~ISteppedConjunctionCollector() = default;
};

/// The fields by which an input can be sought, and what a seek costs there. Not counted.
class IInputSteppingMeta : public ISteppingMeta
{
public:
    virtual bool isDistributed() const = 0;
    virtual bool isPostFiltered() const = 0; // rows may be dropped after the seek
    virtual unsigned querySteppedFlags() const = 0;
    virtual bool hasPriority() const = 0;
    virtual double queryPriority() const = 0;

protected:
    ~IInputSteppingMeta() = default;
};

/// A member of activities. Borrows what it is made from.
class CSteppingMeta : public IInputSteppingMeta
{
public:
    static constexpr double noPriority = 1e200;

    void init(ISteppingMeta *from, bool postFiltered, unsigned steppedFlags = 0, double priority = noPriority);
    void setDistributed() { distributed = true; }
    void setExtra(IHVundSteppedSourceExtra *extra); // takes flags and priority; null: none
    /// Keeps the leading fields that both have. Null leaves none.
    void intersect(IInputSteppingMeta *other);

    unsigned countFields() override { return numFields; }
    const SteppedField *queryFields() override { return fields; }
    IRangeCompare *queryRangeCompare() override { return compare; }
    IDistanceCalculator *queryDistanceCalculator() override { return distance; }
    bool isDistributed() const override { return distributed; }
    bool isPostFiltered() const override { return postFiltered; }
    unsigned querySteppedFlags() const override { return steppedFlags; }
    bool hasPriority() const override { return priority != noPriority; }
    double queryPriority() const override { return priority; }

private:
    unsigned numFields = 0;
    const SteppedField *fields = nullptr;
    IRangeCompare *compare = nullptr;
    IDistanceCalculator *distance = nullptr;
    bool distributed = false, postFiltered = false;
    unsigned steppedFlags = 0;
    double priority = noPriority;
};
