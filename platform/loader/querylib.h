#pragma once

// What an author of query libraries includes: the contract with the engine, and short forms of what every query needs.

#include "platform/loader/resources.h"
#include "platform/runtime/runtime.h"

#include <cstdlib>
#include <string>

// The format of a query's rows, made once when the library is loaded: static const RowFormat people("string name");
class RowFormat
{
public:
    explicit RowFormat(const char *layout) : meta(createRecordMeta(layout)) {}
    operator IOutputMetaData *() const { return meta.get(); }

    // return people.write(out).put("Ada").finish();
    RtlRowWriter write(ARowBuilder &out) const { return RtlRowWriter(out, *meta->queryTypeInfo()); }
    // people.read(row).getText(0)
    RtlDynRow read(const void *row) const { return RtlDynRow(*meta->queryTypeInfo(), row); }

private:
    Owned<IOutputMetaData> meta;
};

// Values of the request; 0 or empty when it has none of that name.
inline int64_t requestInt(ICodeContext *ctx, const char *name)
{
    return ctx->getResultInt(name, unsigned(ResultSequenceStored));
}
inline std::string requestText(ICodeContext *ctx, const char *name)
{
    unsigned length;
    char *text;
    ctx->getResultString(length, text, name, unsigned(ResultSequenceStored));
    std::string value(text, length);
    free(text);
    return value;
}

// Activity `id`, a workunitwrite, sends its rows to the client as the result `name`; results are numbered from 0.
#define QUIRN_RESULT(id, number, name, format)                                                                         \
    QUIRN_EXPORT IHVundArg *fAc##id() { return new QueryResult(format, number, name); }

class QueryResult : public CVundArgOf<IHVundWorkUnitWriteArg>
{
public:
    QueryResult(IOutputMetaData *format, int number, const char *name) : CVundArgOf(format), number(number), name(name)
    {
    }
    int getSequence() override { return number; }
    const char *queryName() override { return name; }

private:
    const int number;
    const char *const name;
};
