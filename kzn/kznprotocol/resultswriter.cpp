#include "kzn/kznprotocol/resultswriter.h"
#include "kzn/kzn/signals.h"
#include "kzn/kznprotocol/adaptivewriter.h"
#include "platform/core/error.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/transform.h"
#include "platform/web/safesocket.h"

/// A query numbers its results from 0 without gaps; anything far above is no such number.
static constexpr unsigned maxResults = 0x10000;

Owned<FlushingStringBuffer> CZorvNativeResultsWriter::createBuffer(bool extend) const
{
    Owned<FlushingStringBuffer> made(
        style.mlFmt == MarkupFmt_JSON
            ? new FlushingJsonBuffer(client, style.isBlocked, style.isHTTP, extend, logctx)
            : new FlushingStringBuffer(client, style.isBlocked, style.mlFmt, style.isRaw, style.isHTTP, logctx));
    made->isSoap = style.isHTTP;
    return made;
}

FlushingStringBuffer &CZorvNativeResultsWriter::findResult(unsigned sequence, bool extend)
{
    REQUIRE(sequence < maxResults);
    LockScope block(resultsCrit);
    resultMap.grow(sequence + 1);
    if (!resultMap.item(sequence)) {
        Owned<FlushingStringBuffer> made = createBuffer(extend);
        made->number = sequence;
        resultMap.replace(made.detach(), sequence);
    }
    latest.store(resultMap.item(sequence), std::memory_order_release);
    return *resultMap.item(sequence);
}

bool CZorvNativeResultsWriter::isAdaptive(const char *name) const
{
    return style.adaptiveRoot &&
           (style.resultFilter.isEmpty() || (name && strcmp(style.resultFilter.get(), name) == 0));
}

/// Null for a result in the ordinary shape.
const char *CZorvNativeResultsWriter::adaptiveTag(const char *name) const
{
    return !isAdaptive(name) ? nullptr : style.tagName.isEmpty() ? name : style.tagName.get();
}

// ---- Datasets --------------------------------------------------------------------------------------------------

IXmlWriter *CZorvNativeResultsWriter::addDataset(const char *name, unsigned sequence, const char *elementName,
                                                 bool &appendRawData, unsigned writeFlags, bool extend,
                                                 const char *xmlns)
{
    FlushingStringBuffer &buffer = queryResult(sequence, extend);
    appendRawData = buffer.queryIsRaw();
    bool adaptive = isAdaptive(name), isJson = buffer.queryMarkup() == MarkupFmt_JSON;
    if (adaptive)
        elementName = style.tagName.isEmpty() || isJson || style.onlyUseFirstRow ? nullptr : style.tagName.get();
    const bool goesOn = extend && buffer.hasOpenDataset();
    const bool isFirstRowThere = goesOn && buffer.holdsRows();
    buffer.startDataset(elementName, name, sequence, extend, xmlns, adaptive);
    if (!isJson && buffer.queryMarkup() != MarkupFmt_XML)
        return nullptr;

    const bool onlyFirstRow = adaptive && style.onlyUseFirstRow;
    if (adaptive && isJson && !onlyFirstRow && !goesOn)
        buffer.encloseRows("[", "]"); // not by the writer: an extended dataset has several
    const bool isContinued = buffer.takeDelimiter();
    IXmlWriter *writer = createAdaptiveRESTWriterExt(
        onlyFirstRow ? AdaptiveRoot::FirstRow : AdaptiveRoot::ExtendArray, style.tagName.get(),
        isJson ? writeFlags | XWFnoindent : writeFlags, 1, onlyFirstRow && isFirstRowThere ? nullptr : &buffer,
        isJson ? WTJSONRootless : WTStandard, isContinued);
    writer->outputBeginArray("Row");
    return writer;
}

void CZorvNativeResultsWriter::finalizeXmlRow(unsigned sequence)
{
    if (style.mlFmt != MarkupFmt_XML && style.mlFmt != MarkupFmt_JSON)
        return;
    FlushingStringBuffer &buffer = queryResult(sequence);
    buffer.incrementRowCount();
    buffer.flush(false);
}

void CZorvNativeResultsWriter::appendRawRow(unsigned sequence, unsigned len, const void *data)
{
    FlushingStringBuffer &buffer = queryResult(sequence);
    buffer.append(len, data);
    buffer.incrementRowCount();
    buffer.flush(false);
}

void CZorvNativeResultsWriter::appendRaw(unsigned sequence, unsigned len, const void *data)
{
    queryResult(sequence).append(len, data);
}

void CZorvNativeResultsWriter::appendSimpleRow(unsigned sequence, const char *text)
{
    queryResult(sequence).append(text);
}

// ---- Scalars ---------------------------------------------------------------------------------------------------

FlushingStringBuffer &CZorvNativeResultsWriter::startScalar(const char *name, unsigned sequence)
{
    FlushingStringBuffer &buffer = queryResult(sequence);
    const char *tag = adaptiveTag(name);
    buffer.startScalar(name, sequence, tag != nullptr, tag);
    return buffer;
}

void CZorvNativeResultsWriter::setResultBool(const char *name, unsigned sequence, bool value)
{
    FlushingStringBuffer &buffer = startScalar(name, sequence);
    if (buffer.queryIsRaw())
        buffer.append(1, &value);
    else
        buffer.append(value ? "true" : "false");
}

void CZorvNativeResultsWriter::setResultData(const char *name, unsigned sequence, int len, const void *data)
{
    startScalar(name, sequence).encodeData(unsigned(len), data);
}

void CZorvNativeResultsWriter::setResultDecimal(const char *name, unsigned sequence, int len, int precision,
                                                bool isSigned, const void *value)
{
    FlushingStringBuffer &buffer = startScalar(name, sequence);
    if (buffer.queryIsRaw()) {
        buffer.append(unsigned(len), value);
        return;
    }
    StringBuffer text;
    (isSigned ? outputXmlDecimal : outputXmlUDecimal)(value, unsigned(len), unsigned(precision), nullptr, text);
    buffer.append(text.text());
}

void CZorvNativeResultsWriter::setResultInt(const char *name, unsigned sequence, int64_t value, unsigned size)
{
    FlushingStringBuffer &buffer = queryResult(sequence);
    if (buffer.queryIsRaw())
        startScalar(name, sequence).append(sizeof(value), &value);
    else
        buffer.setScalarInt(name, sequence, value, size, adaptiveTag(name));
}

void CZorvNativeResultsWriter::setResultUInt(const char *name, unsigned sequence, uint64_t value, unsigned size)
{
    FlushingStringBuffer &buffer = queryResult(sequence);
    if (buffer.queryIsRaw())
        startScalar(name, sequence).append(sizeof(value), &value);
    else
        buffer.setScalarUInt(name, sequence, value, size, adaptiveTag(name));
}

void CZorvNativeResultsWriter::setResultReal(const char *name, unsigned sequence, double value)
{
    startScalar(name, sequence).appendReal(value);
}

void CZorvNativeResultsWriter::setResultRaw(const char *name, unsigned sequence, int len, const void *data)
{
    if (!queryResult(sequence).queryIsRaw())
        UNIMPLEMENTED;
    startScalar(name, sequence).append(unsigned(len), data);
}

void CZorvNativeResultsWriter::setResultSet(const char *name, unsigned sequence, bool isAll, size32_t len,
                                            const void *data, ISetToXmlTransformer *transformer)
{
    FlushingStringBuffer &buffer = queryResult(sequence);
    if (buffer.queryIsRaw()) {
        startScalar(name, sequence).append(len, data);
        return;
    }
    REQUIRE(transformer);
    startScalar(name, sequence);
    unsigned flags = unsigned(style.xmlReadFlags) | XWFnoindent;
    if (style.mlFmt == MarkupFmt_XML) {
        CommonXmlWriter writer(flags, 0, &buffer);
        transformer->toXML(isAll, len, data, writer);
    } else if (style.mlFmt == MarkupFmt_JSON) {
        CommonJsonWriter writer(flags, 0, &buffer);
        transformer->toXML(isAll, len, data, writer);
    } else {
        StringBuffer text("[");
        if (isAll)
            text.append('*');
        else
            transformer->toText(isAll, len, data, text);
        text.append(']');
        buffer.append(text.length(), text.text());
    }
}

void CZorvNativeResultsWriter::setResultString(const char *name, unsigned sequence, int len, const char *text)
{
    FlushingStringBuffer &buffer = startScalar(name, sequence);
    if (buffer.queryIsRaw())
        buffer.append(unsigned(len), text);
    else
        buffer.encodeString(unsigned(len), text, false);
}

void CZorvNativeResultsWriter::setResultVarString(const char *name, unsigned sequence, const char *text)
{
    setResultString(name, sequence, int(strlen(text)), text);
}

void CZorvNativeResultsWriter::setResultUnicode(const char *name, unsigned sequence, int units, const UChar *text)
{
    FlushingStringBuffer &buffer = startScalar(name, sequence);
    if (buffer.queryIsRaw()) {
        buffer.append(unsigned(units) * sizeof(UChar), text);
        return;
    }
    unsigned len;
    char *converted;
    rtlUnicodeToUtf8X(len, converted, unsigned(units), text);
    std::unique_ptr<char, void (*)(void *)> utf8(converted, free);
    buffer.encodeString(len, converted, true);
}

void CZorvNativeResultsWriter::setResultVarUnicode(const char *name, unsigned sequence, const UChar *text)
{
    setResultUnicode(name, sequence, int(rtlUnicodeStrlen(text)), text);
}

// ---- To the client ---------------------------------------------------------------------------------------------

void CZorvNativeResultsWriter::flush()
{
    LockScope block(resultsCrit);
    for (FlushingStringBuffer *buffer : resultMap)
        if (buffer)
            buffer->flush(true);
}

void writePayload(SafeSocket &client, FlushingStringBuffer &buffer, const char *delim, bool *needDelimiter)
{
    buffer.flush(true);
    bool hasText = false;
    MemoryBuffer piece;
    while (buffer.takePayload(piece)) {
        if (needDelimiter && std::exchange(*needDelimiter, false))
            client.write(delim, unsigned(strlen(delim)));
        client.write(std::move(piece));
        hasText = true;
    }
    if (needDelimiter && hasText)
        *needDelimiter = true;
}

void CZorvNativeResultsWriter::finalize(const char *delim, bool *needDelimiter)
{
    for (FlushingStringBuffer *buffer : resultMap)
        if (buffer && (!style.adaptiveRoot || isAdaptive(buffer->queryResultName())))
            writePayload(*client, *buffer, delim, needDelimiter);
}
