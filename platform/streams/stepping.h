#pragma once

// Seeking within sorted streams: what a reader requests in addition to the seek row, and how a stream describes itself.

#include "platform/core/refcount.h"
#include "platform/core/types.h"
#include "platform/runtime/order.h"

class ISteppedInput;
struct IHVundSteppedSourceExtra;

/// These flags take two bytes in messages between nodes.
enum : unsigned
{
    SSEFreturnUnbufferedMatches = 0,
    SSEFreturnMismatches = 1,
    SSEFreadAhead = 2,
    SSEFonlyReturnFirstSeekMatch = 4
};

/// The only values that the reader needs next. Not counted.
class IMultipleStepSeekInfo
{
public:
    /// Gets at most `maximum` values.
    virtual void ensureFilled(const void *seek, unsigned numFields, unsigned maximum) = 0;
    virtual bool isComplete() const = 0; // the reader needs nothing behind these values
    virtual unsigned ordinality() const = 0;
    virtual const void *querySeek(unsigned i) const = 0; // borrowed; the values ascend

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

/// Tells by which fields an input can be sought, and what a seek costs there. Not counted.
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

/// Activities have this as a member. It borrows the objects that it is initialised from.
class CSteppingMeta : public IInputSteppingMeta
{
public:
    static constexpr double noPriority = 1e200;

    void init(ISteppingMeta *from, bool postFiltered, unsigned steppedFlags = 0, double priority = noPriority);
    void setDistributed() { distributed = true; }
    /// Copies the flags and the priority; does nothing if `extra` is null.
    void setExtra(IHVundSteppedSourceExtra *extra);
    /// Keeps the leading fields that both have. If `other` is null, no field is left.
    void intersect(IInputSteppingMeta *other);

    unsigned countFields() override { return numFields; }
    const SteppedField *queryFields() override { return fields; }
    IRangeCompare *queryRangeCompare() override { return compare; }
    bool isDistributed() const override { return distributed; }
    bool isPostFiltered() const override { return postFiltered; }
    unsigned querySteppedFlags() const override { return steppedFlags; }
    bool hasPriority() const override { return priority != noPriority; }
    double queryPriority() const override { return priority; }

private:
    unsigned numFields = 0;
    const SteppedField *fields = nullptr;
    IRangeCompare *compare = nullptr;
    bool distributed = false, postFiltered = false;
    unsigned steppedFlags = 0;
    double priority = noPriority;
};
