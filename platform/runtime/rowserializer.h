#pragma once

// Serialisers for formats with a layout. Only this library uses this header.

#include "platform/runtime/serialize.h"

class CRecordMeta;
struct ICodeContext;

IOutputRowSerializer *createRecordSerializer(CRecordMeta &);
// With a context, its allocators make the child rows. Otherwise the allocator of the row that is read does.
IOutputRowDeserializer *createRecordDeserializer(CRecordMeta &, ICodeContext *, unsigned activityId);
ISourceRowPrefetcher *createRecordPrefetcher(CRecordMeta &diskForm);
