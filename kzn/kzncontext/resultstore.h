#pragma once

#include "kzn/kzncontext/rowreader.h"

struct ICodeContext;
struct IOutputMetaData;

/// Result sets that are kept as rows, by number from 0. Any thread. For an unknown number, an assertion fails.
class IDeserializedResultStore : public IInterface
{
public:
    virtual int addResult(size32_t count, const byte **takenRowset, IOutputMetaData *meta) = 0; // returns its number
    virtual void queryResult(int id, size32_t &count, const byte **&rowset) const = 0;          // borrowed
    // new; the store has to outlive it
    [[nodiscard]] virtual IWorkUnitRowReader *createDeserializedReader(int id) const = 0;
    virtual IOutputMetaData *queryMeta(int id) const = 0; // borrowed
    // the caller has to free the data
    virtual void serialize(unsigned &len, void *&data, int id, ICodeContext *ctx) const = 0;
};
IDeserializedResultStore *createDeserializedResultStore();
