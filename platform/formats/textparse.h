#pragma once

// Finds rows in free text with a regular expression.

#include "platform/core/refcount.h"
#include "platform/core/types.h"

class ARowBuilder;
struct ICodeContext;
struct IHVundHelper;
struct IHVundParseArg;
struct IMatchedResults;
struct IMatchWalker;
struct IResourceContext;

class IMatchedAction
{
public:
    /// Builds the row for one match and returns its size. 0 means that there is no row.
    virtual unsigned onMatch(ARowBuilder &out, const void *row, IMatchedResults *results, IMatchWalker *walker) = 0;

protected:
    ~IMatchedAction() = default;
};

/// The rows that were found in the last text. The parser owns this object.
class INlpResultIterator
{
public:
    virtual bool first() = 0;
    virtual bool next() = 0;
    virtual bool isValid() = 0;
    virtual const void *getRow() = 0; // returns the row, which the caller then owns

protected:
    ~INlpResultIterator() = default;
};

class INlpParser : public IInterface
{
public:
    virtual void reset() = 0;
    /// Finds the matches from left to right. Each search starts at the end of the previous match. Returns false if
    /// there was no match.
    virtual bool performMatch(IMatchedAction &action, const void *row, unsigned length, const void *text) = 0;
    virtual INlpResultIterator *queryResultIter() = 0; // returns a borrowed iterator
};

/// Created once for a query, and shared by the threads of the query.
class INlpParseAlgorithm : public IInterface
{
public:
    virtual INlpParser *createParser(ICodeContext *context, unsigned activityId, IHVundHelper *helper,
                                     IHVundParseArg *arg) = 0;
};
INlpParseAlgorithm *createVundParser(IResourceContext *resources, IHVundParseArg *arg);
