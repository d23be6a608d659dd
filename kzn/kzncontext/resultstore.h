#pragma once

#include "kzn/kzncontext/rowreader.h"

struct ICodeContext;
struct IOutputMetaData;

/// Result sets kept as rows, by number from 0. Any thread. A number that was not given is an assertion failure.
class IDeserializedResultStore : public IInterface
{
public:
    virtual int addResult(size32_t count, const byte **takenRowset, IOutputMetaData *meta) = 0; // its number
    virtual void queryResult(int id, size32_t &count, const byte **&rowset) const = 0;          // borrowed
    [[nodiscard]] virtual IWorkUnitRowReader *createDeserializedReader(int id) const = 0; // new; the store outlives it
    virtual IOutputMetaData *queryMeta(int id) const = 0;                                 // borrowed
    virtual void serialize(unsigned &len, void *&data, int id, ICodeContext *ctx) const = 0; // caller frees
};
IDeserializedResultStore *createDeserializedResultStore();
