#include "kzn/kznprotocol/resultswriter.h"
#include "kzn/kzn/signals.h"
#include "kzn/kznprotocol/adaptivewriter.h"
#include "platform/core/error.h"
#include "platform/observe/keepgoing.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/transform.h"
#include "platform/web/safesocket.h"
#include "platform/workunit/workflow.h"

#include <algorithm>

CZorvNativeResultsWriter::~CZorvNativeResultsWriter()
{
    if (parts.empty())
        return;
    try {
        flush(); // sends what a failed native reply has
    } catch (...) {
        logCaught("Could not send the rest of the results");
        takeBack();
    }
}

void CZorvNativeResultsWriter::takeBack()
{
    LockScope block(resultsCrit);
    for (const Owned<ResultPart> &part : parts)
        part->buffer.discard();
    parts.clear();
}

// ---- Parts of results ------------------------------------------------------------------------------------------

/// Notes the item for which the graph runs. Results belong to a graph, or without one to the code of an item.
void CZorvNativeResultsWriter::beginGraph()
{
    LockScope block(resultsCrit);
    ++graph;
    graphItem = runningItem;
    mayGraphRepeat = mayRunningItemRepeat;
}

void CZorvNativeResultsWriter::forgetItem(unsigned item)
{
    LockScope block(resultsCrit);
    std::erase_if(parts, [&](const Owned<ResultPart> &part) { return part->item == item && part->takeBack(); });
}

/// Adds a part to a result. Without a place, the part begins now, and comes after all that have begun.
ResultPart &CZorvNativeResultsWriter::addPart(unsigned sequence, unsigned place)
{
    LockScope block(resultsCrit);
    ResultPlace at{sequence, graph, place};
    if (!place) {
        at.begun = numBegun++;
        for (const Owned<ResultPart> &part : parts)
            if (part->at.sequence == sequence && part->at.graph == graph && part->at.begun != ResultPlace::notBegun)
                at.place = std::max(at.place, part->at.place);
    }
    parts.push_back(Owned<ResultPart>(runningItem ? new ResultPart(*this, at, runningItem, mayRunningItemRepeat)
                                                  : new ResultPart(*this, at, graphItem, mayGraphRepeat)));
    return *parts.back();
}

IZorvResultRows *CZorvNativeResultsWriter::createRows(unsigned sequence, unsigned place)
{
    return linked(&addPart(sequence, place));
}

void CZorvNativeResultsWriter::begin(ResultPart &part)
{
    if (part.at.begun != ResultPlace::notBegun)
        return;
    LockScope block(resultsCrit);
    part.at.begun = numBegun++;
}

void CZorvNativeResultsWriter::drop(ResultPart &part)
{
    LockScope block(resultsCrit);
    part.end();
    if (part.takeBack())
        std::erase_if(parts, [&](const Owned<ResultPart> &other) { return other.get() == &part; });
    else
        part.buffer.dropUnfinishedRow();
}

void CZorvNativeResultsWriter::sortParts()
{
    if (parts.size() > 1)
        std::sort(parts.begin(), parts.end(), [](auto &a, auto &b) { return a->at < b->at; });
}

/// Lets each part take over the part before it, or close that part.
void CZorvNativeResultsWriter::joinParts(Parts::iterator first, Parts::iterator last)
{
    ResultPart *before = nullptr;
    for (; first != last; ++first) {
        if (before)
            (*first)->goOnAfter(*before);
        before = first->get();
    }
}

/// Returns false while a part before this one is being written, may still come, or may be taken back.
bool CZorvNativeResultsWriter::bringToFront(ResultPart &part)
{
    LockScope block(resultsCrit);
    sortParts();
    auto isOfResult = [&](const Owned<ResultPart> &other) { return other->at.sequence == part.at.sequence; };
    const auto first = std::find_if(parts.begin(), parts.end(), isOfResult);
    const auto mine = std::find_if(first, parts.end(), [&](auto &other) { return other.get() == &part; });
    if (!std::all_of(first, mine,
                     [](auto &other) { return other->isEnded.load(std::memory_order_acquire) && !other->mayRepeat; }))
        return false;
    joinParts(first, mine + 1);
    return true;
}

ResultPart::ResultPart(CZorvNativeResultsWriter &results, ResultPlace at, unsigned item, bool mayRepeat)
    : results(results), buffer(results.client, results.style.isBlocked, results.style.mlFmt, results.style.isRaw,
                               results.style.isHTTP, results.logctx),
      at(at), item(item), mayRepeat(mayRepeat), maySend(results.style.isHTTP)
{
}

/// Continues after another part, in the order of the reply.
void ResultPart::goOnAfter(ResultPart &before)
{
    if (isExtension && before.at.sequence == at.sequence && before.buffer.hasOpenDataset()) {
        buffer.goOnAfter(before.buffer, isFirstRowAlone);
        hasOthers = true;
    } else {
        before.buffer.flush(true);
    }
}

/// Removes what the part has written. Returns false if some of it has been sent, or is in one text with that of other
/// parts.
bool ResultPart::takeBack()
{
    if (hasOthers || buffer.hasSent())
        return false;
    buffer.discard();
    return true;
}

/// Sends the rows, if possible, once enough of them have gathered.
void ResultPart::passOn()
{
    maySend = maySend || (!mayRepeat && results.bringToFront(*this));
    if (maySend)
        buffer.flush(false);
    else
        buffer.hold();
}

void ResultPart::drop() noexcept
{
    if (!isEnded)
        results.drop(*this);
}

bool CZorvNativeResultsWriter::isAdaptive(const char *name) const
{
    return style.adaptiveRoot &&
           (style.resultFilter.isEmpty() || (name && strcmp(style.resultFilter.get(), name) == 0));
}

/// Returns null for a result in the ordinary form.
const char *CZorvNativeResultsWriter::adaptiveTag(const char *name) const
{
    return !isAdaptive(name) ? nullptr : style.tagName.isEmpty() ? name : style.tagName.get();
}

// ---- Datasets --------------------------------------------------------------------------------------------------

IXmlWriter *ResultPart::addDataset(const char *name, const char *elementName, bool &appendRawData, unsigned writeFlags,
                                   bool extend, const char *xmlns)
{
    const ResultsStyle &style = results.style;
    results.begin(*this);
    isExtension = extend;
    appendRawData = buffer.queryIsRaw();
    const bool adaptive = results.isAdaptive(name), isJson = buffer.queryMarkup() == MarkupFmt_JSON;
    isFirstRowAlone = adaptive && style.onlyUseFirstRow;
    if (adaptive)
        elementName = style.tagName.isEmpty() || isJson || isFirstRowAlone ? nullptr : style.tagName.get();
    buffer.startDataset(elementName, name, at.sequence, xmlns, adaptive);
    if (!isJson && buffer.queryMarkup() != MarkupFmt_XML)
        return nullptr;

    if (adaptive && isJson && !isFirstRowAlone)
        buffer.encloseRows("[", "]"); // the writer cannot do this, because an extended dataset has several writers
    IXmlWriter *writer = createAdaptiveRESTWriterExt(
        isFirstRowAlone ? AdaptiveRoot::FirstRow : AdaptiveRoot::ExtendArray, style.tagName.get(),
        isJson ? writeFlags | XWFnoindent : writeFlags, 1, &buffer, isJson ? WTJSONRootless : WTStandard);
    writer->outputBeginArray("Row");
    return writer;
}

void ResultPart::finalizeXmlRow()
{
    buffer.incrementRowCount();
    if (buffer.isPieceDue())
        passOn();
}

void ResultPart::appendRawRow(unsigned len, const void *data)
{
    buffer.append(len, data);
    finalizeXmlRow();
}

void ResultPart::appendSimpleRow(std::string_view text)
{
    buffer.append(unsigned(text.size()), text.data());
    finalizeXmlRow();
}

// ---- Scalars ---------------------------------------------------------------------------------------------------

template <class Write> void CZorvNativeResultsWriter::writeScalar(const char *name, unsigned sequence, Write write)
{
    ResultPart &part = addPart(sequence, 0);
    const char *tag = adaptiveTag(name);
    part.buffer.startScalar(name, sequence, tag != nullptr, tag);
    write(part.buffer);
    part.end();
}

void CZorvNativeResultsWriter::writeBytes(const char *name, unsigned sequence, size_t len, const void *data)
{
    writeScalar(name, sequence, [&](FlushingStringBuffer &out) { out.append(unsigned(len), data); });
}

void CZorvNativeResultsWriter::writeText(const char *name, unsigned sequence, const StringBuffer &text)
{
    writeBytes(name, sequence, text.length(), text.text());
}

void CZorvNativeResultsWriter::setResultBool(const char *name, unsigned sequence, bool value)
{
    if (style.isRaw)
        writeBytes(name, sequence, 1, &value);
    else
        writeText(name, sequence, StringBuffer(value ? "true" : "false"));
}

void CZorvNativeResultsWriter::setResultData(const char *name, unsigned sequence, int len, const void *data)
{
    writeScalar(name, sequence, [&](FlushingStringBuffer &out) { out.encodeData(unsigned(len), data); });
}

void CZorvNativeResultsWriter::setResultDecimal(const char *name, unsigned sequence, int len, int precision,
                                                bool isSigned, const void *value)
{
    if (style.isRaw) {
        writeBytes(name, sequence, unsigned(len), value);
        return;
    }
    StringBuffer text;
    (isSigned ? outputXmlDecimal : outputXmlUDecimal)(value, unsigned(len), unsigned(precision), nullptr, text);
    writeText(name, sequence, text);
}

void CZorvNativeResultsWriter::setResultInt(const char *name, unsigned sequence, int64_t value, unsigned)
{
    if (style.isRaw)
        writeBytes(name, sequence, sizeof(value), &value);
    else
        writeText(name, sequence, StringBuffer().append((long long)value));
}

void CZorvNativeResultsWriter::setResultUInt(const char *name, unsigned sequence, uint64_t value, unsigned)
{
    if (style.isRaw)
        writeBytes(name, sequence, sizeof(value), &value);
    else
        writeText(name, sequence, StringBuffer().append((unsigned long long)value));
}

void CZorvNativeResultsWriter::setResultReal(const char *name, unsigned sequence, double value)
{
    writeScalar(name, sequence, [&](FlushingStringBuffer &out) { out.appendReal(value); });
}

void CZorvNativeResultsWriter::setResultRaw(const char *name, unsigned sequence, int len, const void *data)
{
    if (!style.isRaw)
        UNIMPLEMENTED;
    writeBytes(name, sequence, unsigned(len), data);
}

void CZorvNativeResultsWriter::setResultSet(const char *name, unsigned sequence, bool isAll, size32_t len,
                                            const void *data, ISetToXmlTransformer *transformer)
{
    if (style.isRaw) {
        writeBytes(name, sequence, len, data);
        return;
    }
    REQUIRE(transformer);
    const unsigned flags = unsigned(style.xmlReadFlags) | XWFnoindent;
    writeScalar(name, sequence, [&](FlushingStringBuffer &out) {
        if (style.mlFmt == MarkupFmt_XML) {
            CommonXmlWriter writer(flags, 0, &out);
            transformer->toXML(isAll, len, data, writer);
        } else if (style.mlFmt == MarkupFmt_JSON) {
            CommonJsonWriter writer(flags, 0, &out);
            transformer->toXML(isAll, len, data, writer);
        } else {
            StringBuffer text("[");
            if (isAll)
                text.append('*');
            else
                transformer->toText(isAll, len, data, text);
            text.append(']');
            out.append(text.length(), text.text());
        }
    });
}

void CZorvNativeResultsWriter::setResultString(const char *name, unsigned sequence, int len, const char *text)
{
    writeScalar(name, sequence, [&](FlushingStringBuffer &out) { out.encodeString(unsigned(len), text, false); });
}

void CZorvNativeResultsWriter::setResultVarString(const char *name, unsigned sequence, const char *text)
{
    setResultString(name, sequence, int(strlen(text)), text);
}

void CZorvNativeResultsWriter::setResultUnicode(const char *name, unsigned sequence, int units, const UChar *text)
{
    if (style.isRaw) {
        writeBytes(name, sequence, unsigned(units) * sizeof(UChar), text);
        return;
    }
    unsigned len;
    char *converted;
    rtlUnicodeToUtf8X(len, converted, unsigned(units), text);
    std::unique_ptr<char, void (*)(void *)> utf8(converted, free);
    writeScalar(name, sequence, [&](FlushingStringBuffer &out) { out.encodeString(len, converted, true); });
}

void CZorvNativeResultsWriter::setResultVarUnicode(const char *name, unsigned sequence, const UChar *text)
{
    setResultUnicode(name, sequence, int(rtlUnicodeStrlen(text)), text);
}

// ---- To the client ---------------------------------------------------------------------------------------------

void CZorvNativeResultsWriter::flush()
{
    LockScope block(resultsCrit);
    std::erase_if(parts, [](const Owned<ResultPart> &part) { return part->at.begun == ResultPlace::notBegun; });
    sortParts();
    joinParts(parts.begin(), parts.end());
    if (!parts.empty())
        parts.back()->buffer.flush(true);
}

void writePayload(SafeSocket &client, FlushingStringBuffer &buffer, const char *delim, bool &needDelimiter)
{
    buffer.flush(true);
    if (!buffer.hasPayload())
        return;
    if (std::exchange(needDelimiter, true))
        client.write(delim, unsigned(strlen(delim)));
    buffer.movePayload(client);
}

void CZorvNativeResultsWriter::finalize(const char *delim, bool &needDelimiter)
{
    flush();
    for (const Owned<ResultPart> &part : parts)
        if (!style.adaptiveRoot || isAdaptive(part->buffer.queryResultName()))
            writePayload(*client, part->buffer, delim, needDelimiter);
    parts.clear(); // nothing is left to send
}
