#pragma once

// Rows out of free text, by regular expression.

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
    /// Builds the row of one match and answers its size; 0 = none.
    virtual unsigned onMatch(ARowBuilder &out, const void *row, IMatchedResults *results, IMatchWalker *walker) = 0;

protected:
    ~IMatchedAction() = default;
};

/// The rows of the last text. Belongs to its parser.
class INlpResultIterator
{
public:
    virtual bool first() = 0;
    virtual bool next() = 0;
    virtual bool isValid() = 0;
    virtual const void *getRow() = 0; // takes it

protected:
    ~INlpResultIterator() = default;
};

class INlpParser : public IInterface
{
public:
    virtual void reset() = 0;
    /// Finds the matches from left to right, each from the end of the last. False: there was none.
    virtual bool performMatch(IMatchedAction &action, const void *row, unsigned length, const void *text) = 0;
    virtual INlpResultIterator *queryResultIter() = 0; // borrowed
};

/// Made once for a query and shared by its threads.
class INlpParseAlgorithm : public IInterface
{
public:
    virtual INlpParser *createParser(ICodeContext *context, unsigned activityId, IHVundHelper *helper,
                                     IHVundParseArg *arg) = 0;
};
INlpParseAlgorithm *createVundParser(IResourceContext *resources, IHVundParseArg *arg);
