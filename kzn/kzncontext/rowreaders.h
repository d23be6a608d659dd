#pragma once

// Where stored datasets come from. Used inside this room alone.

#include "kzn/kzncontext/rowreader.h"

class IConstWorkUnit;
class IPropertyTree;
class IQuirnContextLogger;
class IWorkUnitResult;
class SafeSocket;
struct ICodeContext;
struct IEngineRowAllocator;
struct IXmlToRowTransformer;

// New references. They link what they read from, but for the client.

/// The elements of that name below an element.
IWorkUnitRowReader *createInlineXmlReader(IEngineRowAllocator *rowAllocator, const IPropertyTree *element,
                                          const char *rowName, IXmlToRowTransformer *transformer);
/// The bytes of an element.
IWorkUnitRowReader *createInlineRawReader(ICodeContext *ctx, IEngineRowAllocator *rowAllocator, bool isGrouped,
                                          const IPropertyTree *element);
/// Of a workunit. The transformer is for a result that is kept as XML and may be null.
IWorkUnitRowReader *createWorkUnitResultReader(ICodeContext *ctx, IEngineRowAllocator *rowAllocator, bool isGrouped,
                                               IWorkUnitResult *result, IXmlToRowTransformer *transformer);
/// What a native client sends when it is asked for it, piece by piece.
IWorkUnitRowReader *createStreamedRawReader(ICodeContext *ctx, IEngineRowAllocator *rowAllocator, bool isGrouped,
                                            const IQuirnContextLogger &logctx, SafeSocket *client, const char *id);
