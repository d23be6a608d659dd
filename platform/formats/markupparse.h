#pragma once

// Rows out of XML and JSON, an element at a time.

#include "platform/core/buffer.h"
#include "platform/runtime/transform.h"
#include "platform/tree/tree.h"

class IXMLSelect
{
public:
    /// One call for each selected element, which stays valid while it is linked. Offsets are in bytes of the stream.
    virtual void match(IColumnProvider &entry, offset_t startOffset, offset_t endOffset) = 0;

protected:
    ~IXMLSelect() = default;
};

class IXMLParse : public IInterface
{
public:
    virtual bool next() = 0;  // on to the next selected element; false at the end
    virtual void reset() = 0; // after the stream was moved
};

// Paths are names joined by "/" from the document's root, "*" for any; "/" alone is the element or value at the
// stream's position. Of nested selected elements only the outer one counts; items of JSON arrays count one by one.
// keepContents: fields may ask for an element's inside as it was written. The select object is borrowed.
IXMLParse *createXMLParse(ISimpleReadStream *in, const char *path, IXMLSelect &select,
                          PTreeReaderOptions options = ptr_none, bool keepContents = false);
IXMLParse *createXMLParse(const char *text, unsigned length, const char *path, IXMLSelect &select,
                          PTreeReaderOptions options, bool keepContents); // text borrowed
IXMLParse *createJSONParse(ISimpleReadStream *in, const char *path, IXMLSelect &select,
                           PTreeReaderOptions options = ptr_none, bool keepContents = false);
IXMLParse *createJSONParse(const char *text, unsigned length, const char *path, IXMLSelect &select,
                           PTreeReaderOptions options, bool keepContents);
