#pragma once

// Converts stored values to successive rows in a buffer, which is the form that query code reads.

#include "platform/core/refcount.h"

class IDataVal;
class IPropertyTree;
struct ICsvToRowTransformer;
struct IXmlToRowTransformer;

/// Reads rows from elements with the name "Row", and the items of a set from elements with the name "Item".
class CXmlToRawTransformer : public CInterface
{
public:
    /// Links the transformer; the options are PTreeReaderOptions.
    CXmlToRawTransformer(IXmlToRowTransformer &transformer, unsigned readerOptions);

    void transform(IDataVal &out, unsigned length, const void *text, bool isDataset);
    void transformTree(IDataVal &out, const IPropertyTree &tree, bool isDataset);

private:
    Linked<IXmlToRowTransformer> transformer;
    const unsigned readerOptions;
};

/// Reads one row from each line. For a set, each line has one item.
class CCsvToRawTransformer : public CInterface
{
public:
    explicit CCsvToRawTransformer(ICsvToRowTransformer &transformer); // links the transformer

    void transform(IDataVal &out, unsigned length, const void *text, bool isDataset);

private:
    Linked<ICsvToRowTransformer> transformer;
};
