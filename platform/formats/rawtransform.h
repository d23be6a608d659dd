#pragma once

// Stored values as rows back to back, the form in which query code reads them.

#include "platform/core/refcount.h"

class IDataVal;
class IPropertyTree;
struct ICsvToRowTransformer;
struct IXmlToRowTransformer;

/// Rows are the elements "Row", the items of a set its elements "Item".
class CXmlToRawTransformer : public CInterface
{
public:
    CXmlToRawTransformer(IXmlToRowTransformer &transformer, unsigned readerOptions); // linked; PTreeReaderOptions

    void transform(IDataVal &out, unsigned length, const void *text, bool isDataset);
    void transformTree(IDataVal &out, const IPropertyTree &tree, bool isDataset);

private:
    Linked<IXmlToRowTransformer> transformer;
    const unsigned readerOptions;
};

/// A line is a row. The lines of a set hold one item each.
class CCsvToRawTransformer : public CInterface
{
public:
    explicit CCsvToRawTransformer(ICsvToRowTransformer &transformer); // linked

    void transform(IDataVal &out, unsigned length, const void *text, bool isDataset);

private:
    Linked<ICsvToRowTransformer> transformer;
};
