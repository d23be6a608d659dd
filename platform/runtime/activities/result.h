#pragma once

// Helpers of results, tables, iterators and parsers.

#include "platform/runtime/activities/flags.h"
#include "platform/runtime/activities/framework.h"
#include "platform/runtime/helperbase.h"
#include "platform/runtime/transform.h"
#include "platform/runtime/xmlwriter.h"
#include "platform/threads/rowstream.h"

struct IHVundWorkUnitWriteArg : IHVundArg // workunitwrite
{
    // >= 0: a numbered result; from 1000000000: an output of a library; negative: a stored value.
    virtual int getSequence() RTL_NEEDED;
    virtual const char *queryName() { return nullptr; }
    virtual unsigned getFlags() { return 0; }
    virtual int getMaxSize() { return 0; } // in MB; used with POFmaxsize
    // Writes only the fields, without an element around them.
    virtual void serializeXml(const byte *row, IXmlWriter &out) { rtlNeedMeta(queryOutputMeta()).toXML(row, out); }
};

struct IHVundDictionaryWorkUnitWriteArg : IHVundArg // dictionaryworkunitwrite
{
    virtual int getSequence() RTL_NEEDED;
    virtual const char *queryName() RTL_NEEDED;
    virtual unsigned getFlags() { return 0; }
    virtual IHVundHashLookupInfo *queryHashLookupInfo() RTL_NEEDED;
};

struct IHVundWorkunitReadArg : IHVundArg // workunitread
{
    virtual const char *queryName() RTL_NEEDED;
    virtual int querySequence() RTL_NEEDED;
    virtual char *getWUID() { return nullptr; }
    virtual IXmlToRowTransformer *queryXmlTransformer() { return ::queryXmlTransformer(queryOutputMeta()); }
};

struct IHVundLinkedRawIteratorArg : IHVundArg // linkedrawiterator; the helper keeps its reference to the row
{
    virtual const byte *next() RTL_NEEDED;
};

struct IHVundStreamedIteratorArg : IHVundArg // streamediterator; called for a new stream at each start
{
    virtual IRowStream *createRows() RTL_NEEDED;
};

struct IHVundInlineTableArg : IHVundArg // inlinetable; called from several threads
{
    virtual uint64_t getRowCount() RTL_NEEDED;
    virtual size32_t buildRow(ARowBuilder &, uint64_t i) RTL_NEEDED;
};

struct IHVundXmlParseArg : IHVundArg // xmlparse
{
    virtual char *getIteratorPath() RTL_NEEDED;
    virtual bool mustFreeSearchText() { return false; }
    virtual void getSearchText(size32_t &len, char *&text, const void *row) RTL_NEEDED;
    virtual size32_t transform(ARowBuilder &, const void *row, IColumnProvider *) RTL_NEEDED;
};

struct IMatchedResults // returns a named group; "" is the whole match; false: the group did not match
{
    virtual bool getMatch(const char *name, size32_t &len, const char *&text) = 0;
};

struct IMatchWalker // the named groups of the pattern
{
    virtual unsigned numGroups() = 0;
    virtual const char *queryName(unsigned i) = 0;
};

struct IHVundHelper : IInterface // an object for the parser; not used yet
{
};

struct IHVundParseArg : IHVundArg // parse; called from several threads
{
    // Returns a regular expression with named groups "(?P<name>...)". All matches are found from left to right, without
    // overlaps. \w, \d and \b only know ASCII: write \pL for a letter of any alphabet.
    virtual const char *queryPattern() RTL_NEEDED;
    virtual bool ignoreCase() { return false; }
    virtual IHVundHelper *queryParseHelper() { return nullptr; }
    virtual bool mustFreeSearchText() { return false; }
    virtual void getSearchText(size32_t &len, char *&text, const void *row) RTL_NEEDED;
    virtual size32_t transform(ARowBuilder &, const void *row, IMatchedResults *, IMatchWalker *) RTL_NEEDED;
};
