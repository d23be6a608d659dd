#pragma once

// The whole contract between the engine and query code, for authors of queries. The engine includes only what it needs:
//
//   basics.h          limits, errors, ownership of returned texts
//   meta.h            row formats, made from a layout text
//   record.h          the layout text; fields, records, views of rows
//   allocator.h       row sets and where rows come from
//   rowbuilder.h      where a transform writes its row
//   rowwriter.h       fills a row field by field; converts rows between formats
//   datasetbuilder.h  row sets, dictionaries, parent extracts
//   order.h           orders of rows by their fields; stepping
//   serialize.h       rows as bytes, whole stored rows from a stream
//   xmlwriter.h       rows as XML, JSON and text
//   transform.h       rows from XML, JSON and CSV; callbacks for virtual fields and blobs
//   filter.h          conditions on fields, walks over sorted rows
//   conversions.h     hashes, texts, decimals
//   codecontext.h     what query code may ask of the engine
//   helperbase.h      the base of helpers, and what a query library exports
//   activities.h      the interfaces of all helpers, by family in activities/

#include "platform/runtime/activities.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/serialize.h"
