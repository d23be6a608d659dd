#pragma once

// The sources of stored datasets. Only kzncontext uses this file.

#include "kzn/kzncontext/rowreader.h"
#include <functional>
#include <string_view>

class IConstWorkUnit;
class IPropertyTree;
class IQuirnContextLogger;
class IWorkUnitResult;
class SafeSocket;
struct ICodeContext;
struct IEngineRowAllocator;
struct IXmlToRowTransformer;

// These return new references. The readers link what they read from, except the client.

/// Reads the elements of that name below an element.
IWorkUnitRowReader *createInlineXmlReader(IEngineRowAllocator *rowAllocator, const IPropertyTree *element,
                                          const char *rowName, IXmlToRowTransformer *transformer);
/// Reads the bytes of an element.
IWorkUnitRowReader *createInlineRawReader(ICodeContext *ctx, IEngineRowAllocator *rowAllocator, bool isGrouped,
                                          const IPropertyTree *element);
/// Reads a result of a workunit. The transformer is for a result that is kept as XML, and may be null.
IWorkUnitRowReader *createWorkUnitResultReader(ICodeContext *ctx, IEngineRowAllocator *rowAllocator, bool isGrouped,
                                               IWorkUnitResult *result, IXmlToRowTransformer *transformer);
/// Reads what a native client sends on request, piece by piece. `check` throws if the client may not send the piece.
IWorkUnitRowReader *createStreamedRawReader(ICodeContext *ctx, IEngineRowAllocator *rowAllocator, bool isGrouped,
                                            const IQuirnContextLogger &logctx, SafeSocket *client, const char *id,
                                            std::function<void(std::string_view)> check);
