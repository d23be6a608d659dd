/*
 * Writes a row as text by letting its metadata send the fields to an XML or JSON writer, and
 * builds a row from text by parsing it to a tree and running a transformer on that. The two
 * readers differ only in the parser and share the step from tree to row. The context methods pass
 * their arguments on to the free functions, so both ways give the same text.
 */
#include "platform/formats/rowtext.h"
#include "platform/formats/codecontextex.h"
#include "platform/formats/treecolumns.h"
#include "platform/runtime/diskcallback.h"
#include "platform/runtime/meta.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/textwriters.h"
#include "platform/tree/json.h"
#include "platform/tree/xml.h"

static void giveText(StringBuffer &from, unsigned &length, char *&text)
{
    // The length must be read before detach(), which gives the text away to the caller.
    length = from.length();
    text = from.detach();
}

void convertRowToXML(unsigned &length, char *&text, IOutputMetaData &meta, const void *row, unsigned flags)
{
    CommonXmlWriter writer(flags | XWFnoindent);
    writer.outputBeginNested("Row", true);
    meta.toXML(static_cast<const byte *>(row), writer);
    writer.outputEndNested("Row");
    // Copies the text out of the writer, because giveText() needs a buffer that it can detach.
    StringBuffer out(writer.length(), writer.str());
    giveText(out, length, text);
}

void convertRowToJSON(unsigned &length, char *&text, IOutputMetaData &meta, const void *row, unsigned flags)
{
    CommonJsonWriter writer(flags | XWFnoindent);
    meta.toXML(static_cast<const byte *>(row), writer);
    // The metadata writes only the members, so the braces are added here. A row that writes
    // nothing becomes "{}".
    StringBuffer out("{");
    out.append(writer.length(), writer.str()).append('}');
    giveText(out, length, text);
}

static const void *createRowFromTree(IEngineRowAllocator *allocator, const IPropertyTree *tree,
                                     IXmlToRowTransformer *transformer)
{
    Owned<ITreeColumnProvider> columns(createTreeColumnProvider());
    // The root itself is the row and its name is not checked, so <Row><id>7</id></Row> and
    // <x><id>7</id></x> give the same fields.
    columns->setRow(tree);
    NullDiskCallback callback;
    RtlDynamicRowBuilder builder(allocator);
    size32_t size = transformer->transform(builder, columns.get(), &callback);
    // Size 0 means that the transformer skipped the row. Then finish() is not called and the
    // caller gets null.
    return size ? builder.finish(size) : nullptr;
}

const void *createRowFromXml(IEngineRowAllocator *allocator, unsigned length, const char *utf8,
                             IXmlToRowTransformer *transformer, bool stripWhitespace)
{
    // The tree lives until this function returns, which is long enough because the transform runs
    // before that.
    Owned<IPropertyTree> tree(
        createPTreeFromXMLString(length, utf8, ipt_none, stripWhitespace ? ptr_ignoreWhiteSpace : ptr_none));
    return createRowFromTree(allocator, tree.get(), transformer);
}

const void *createRowFromJson(IEngineRowAllocator *allocator, unsigned length, const char *utf8,
                              IXmlToRowTransformer *transformer, bool stripWhitespace)
{
    Owned<IPropertyTree> tree(
        createPTreeFromJSONString(length, utf8, ipt_none, stripWhitespace ? ptr_ignoreWhiteSpace : ptr_none));
    return createRowFromTree(allocator, tree.get(), transformer);
}

void IndirectCodeContextEx::getRowXML(unsigned &len, char *&text, IOutputMetaData &meta, const void *row,
                                      unsigned flags)
{
    convertRowToXML(len, text, meta, row, flags);
}

void IndirectCodeContextEx::getRowJSON(unsigned &len, char *&text, IOutputMetaData &meta, const void *row,
                                       unsigned flags)
{
    convertRowToJSON(len, text, meta, row, flags);
}
