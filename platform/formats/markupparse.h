#pragma once

// Finds the elements for rows in XML and JSON, one at a time.

#include "platform/core/buffer.h"
#include "platform/runtime/transform.h"
#include "platform/tree/tree.h"

class IXMLSelect
{
public:
    /// Called once for each selected element. Link the element to keep it. The offsets are in bytes from the start of
    /// the stream.
    virtual void match(IColumnProvider &entry, offset_t startOffset, offset_t endOffset) = 0;
    virtual void foundRow(const IPropertyTree &) {} ///< called before `match`, with the same element
    /// Called for each place of selected elements, even if there are none: an array, or an element in XML.
    virtual void foundPlace() {}

protected:
    ~IXMLSelect() = default;
};

class IXMLParse : public IInterface
{
public:
    virtual bool next() = 0;  // moves to the next selected element; returns false at the end
    virtual void reset() = 0; // call this after the stream was moved
};

// A path consists of names separated by "/", from the root of the document. "*" matches any name. "/" alone is the
// element or value at the current position of the stream. If selected elements are nested, only the outer one counts.
// Each item of a JSON array counts separately. With `keepContents`, fields can request the inside of an element as it
// was written. `select` is borrowed.
IXMLParse *createXMLParse(ISimpleReadStream *in, const char *path, IXMLSelect &select,
                          PTreeReaderOptions options = ptr_none, bool keepContents = false);
IXMLParse *createXMLParse(const char *text, unsigned length, const char *path, IXMLSelect &select,
                          PTreeReaderOptions options, bool keepContents); // borrows the text
IXMLParse *createJSONParse(ISimpleReadStream *in, const char *path, IXMLSelect &select,
                           PTreeReaderOptions options = ptr_none, bool keepContents = false);
IXMLParse *createJSONParse(const char *text, unsigned length, const char *path, IXMLSelect &select,
                           PTreeReaderOptions options, bool keepContents);
