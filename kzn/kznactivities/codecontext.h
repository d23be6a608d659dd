#pragma once

#include "platform/formats/codecontextex.h"
#include "platform/observe/timing.h"

class AgentContextLogger;

/// The context that generated code gets while it works for an agent. Values and child queries come from the request.
/// Everything that is not here belongs to the server, and throws error 1413.
class AgentCodeContext final : public IndirectCodeContextEx
{
public:
    /// Borrows both, and also the context that setRequest gets.
    AgentCodeContext(const AgentContextLogger &logctx, const IHVundArg *helper) : logctx(logctx), helper(helper) {}
    void setRequest(ICodeContext *context) { request = context; }

    IVundChildGraph *resolveChildQuery(int64_t activityId, IHVundArg *colocal) override;
    IOxtGraphResults *resolveLocalQuery(int64_t) override { return nullptr; }
    unsigned logString(const char *text) const override;
    const IContextLogger &queryContextLogger() const override;
    IEngineContext *queryEngineContext() override { return nullptr; }
    ISectionTimer *registerTimer(unsigned, const char *) override { return queryNullSectionTimer(); }
    ISectionTimer *registerStatsTimer(unsigned, const char *, unsigned) override { return queryNullSectionTimer(); }

#define PASSED_ON(result, name, parameters, arguments, constness)                                                      \
    result name parameters constness override { return request->name arguments; }
    // clang-format off
    PASSED_ON(const char *, loadResource, (unsigned id), (id), )
    PASSED_ON(const void *, fromXml, (IEngineRowAllocator *allocator, unsigned len, const char *utf8, IXmlToRowTransformer *xml, bool stripWhitespace), (allocator, len, utf8, xml, stripWhitespace), )
    PASSED_ON(const void *, fromJson, (IEngineRowAllocator *allocator, unsigned len, const char *utf8, IXmlToRowTransformer *xml, bool stripWhitespace), (allocator, len, utf8, xml, stripWhitespace), )
    PASSED_ON(bool, getResultBool, (const char *name, unsigned sequence), (name, sequence), )
    PASSED_ON(void, getResultData, (unsigned &len, void *&data, const char *name, unsigned sequence), (len, data, name, sequence), )
    PASSED_ON(void, getResultDecimal, (unsigned tlen, int precision, bool isSigned, void *target, const char *name, unsigned sequence), (tlen, precision, isSigned, target, name, sequence), )
    PASSED_ON(void, getResultDictionary, (size32_t &count, const byte **&rows, IEngineRowAllocator *allocator, const char *name, unsigned sequence, IXmlToRowTransformer *xml, ICsvToRowTransformer *csv, IHVundHashLookupInfo *lookup), (count, rows, allocator, name, sequence, xml, csv, lookup), )
    PASSED_ON(void, getResultRaw, (unsigned &len, void *&data, const char *name, unsigned sequence, IXmlToRowTransformer *xml, ICsvToRowTransformer *csv), (len, data, name, sequence, xml, csv), )
    PASSED_ON(void, getResultSet, (bool &isAll, unsigned &len, void *&data, const char *name, unsigned sequence, IXmlToRowTransformer *xml, ICsvToRowTransformer *csv), (isAll, len, data, name, sequence, xml, csv), )
    PASSED_ON(int64_t, getResultInt, (const char *name, unsigned sequence), (name, sequence), )
    PASSED_ON(double, getResultReal, (const char *name, unsigned sequence), (name, sequence), )
    PASSED_ON(void, getResultRowset, (size32_t &count, const byte **&rows, const char *name, unsigned sequence, IEngineRowAllocator *allocator, bool isGrouped, IXmlToRowTransformer *xml, ICsvToRowTransformer *csv), (count, rows, name, sequence, allocator, isGrouped, xml, csv), )
    PASSED_ON(void, getResultString, (unsigned &len, char *&text, const char *name, unsigned sequence), (len, text, name, sequence), )
    PASSED_ON(void, getResultStringF, (int tlen, char *target, const char *name, unsigned sequence), (tlen, target, name, sequence), )
    PASSED_ON(void, getResultUnicode, (unsigned &units, UChar *&text, const char *name, unsigned sequence), (units, text, name, sequence), )
    PASSED_ON(char *, getResultVarString, (const char *name, unsigned sequence), (name, sequence), )
    PASSED_ON(UChar *, getResultVarUnicode, (const char *name, unsigned sequence), (name, sequence), )
    PASSED_ON(unsigned, getGraphLoopCounter, (), (), const)
    PASSED_ON(IDebuggableContext *, queryDebugContext, (), (), const)
    PASSED_ON(IEngineRowAllocator *, getRowAllocator, (IOutputMetaData *meta, unsigned activityId), (meta, activityId), const)
    PASSED_ON(const char *, cloneVString, (const char *text), (text), const)
    PASSED_ON(const char *, cloneVString, (unsigned len, const char *text), (len, text), const)
    PASSED_ON(char *, getPilkServers, (), (), )
    PASSED_ON(IEngineRowAllocator *, getRowAllocatorEx, (IOutputMetaData *meta, unsigned activityId, unsigned heapFlags), (meta, activityId, heapFlags), const)
    PASSED_ON(unsigned, getElapsedMs, (), (), const)
    // clang-format on
#undef PASSED_ON

private:
    const AgentContextLogger &logctx;
    const IHVundArg *const helper;
    ICodeContext *request = nullptr;
};
