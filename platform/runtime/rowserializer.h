#pragma once

// Serialisers over layouts. Used inside this library alone.

#include "platform/runtime/serialize.h"

class CRecordMeta;
struct ICodeContext;

IOutputRowSerializer *createRecordSerializer(CRecordMeta &);
// With a context, child rows come from its allocators, else from those of the row that is read.
IOutputRowDeserializer *createRecordDeserializer(CRecordMeta &, ICodeContext *, unsigned activityId);
ISourceRowPrefetcher *createRecordPrefetcher(CRecordMeta &diskForm);
