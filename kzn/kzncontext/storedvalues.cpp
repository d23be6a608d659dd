// Values that query code reads: those of the request, and those that the run has kept for itself.
//
// Each sequence has a tree. A scalar is the text or the bytes of an element. The attributes of a dataset's element say
// how its rows are kept:
//
//   @format                      content
//   none or "xml"                elements "Row"
//   "raw"                        rows in their stored form, as bytes
//   "csv"                        text, only for readers of raw values
//                                (or, from a client, the fields of a row or an item of a set: [{...}, {...}] in JSON
//                                is an element for each)
//   "deserialized" with @id      none: the rows are in the result store
//   none or "raw" with @id       none: a native client sends the rows when it is asked for that id
//
// Values from a client are never taken for values that the run itself has kept.

#include "kzn/kzn/passing.h"
#include "kzn/kzncontext/querycontext.h"
#include "kzn/kzncontext/rowreaders.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "platform/core/buffer.h"
#include "platform/core/caught.h"
#include "platform/formats/rawtransform.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/rawrows.h"
#include "platform/runtime/scalar.h"
#include "platform/runtime/transform.h"
#include "platform/tree/json.h"
#include "platform/workunit/workunit.h"

// ---- Where values are ----------------------------------------------------------------------------------------------

static IPropertyTree &madeOnDemand(Owned<IPropertyTree> &tree)
{
    if (!tree)
        tree.take(createPTree("Results", ipt_fast));
    return *tree;
}

IPropertyTree &CQuirnContextBase::useContext(unsigned sequence)
{
    // Query code that only reads values has to end, too. The clock is not checked for most reads, because they are too
    // short.
    constexpr unsigned readsForLook = 16;
    if (aborted.load(std::memory_order_acquire) || ++valueReads % readsForLook == 0)
        checkAbort();
    switch (int(sequence)) {
    case ResultSequenceStored:
        if (!context)
            throwError(errorStoredOnAgent, "Code generation error - attempting to access stored variable on agent");
        return *context;
    case ResultSequencePersist:
        return madeOnDemand(persists);
    case ResultSequenceOnce:
        if (workUnit)
            return madeOnDemand(temporaries);
        if (!onceValues)
            onceValues = &useOnceValues(*factory);
        return *onceValues;
    case ResultSequenceInternal:
        return madeOnDemand(temporaries);
    default:
        if (const IQueryFactory *library = queryLibrary(sequence))
            return useOnceValues(*library);
        return madeOnDemand(rereadResults);
    }
}

IPropertyTree &CQuirnContextBase::useOnceValues(const IQueryFactory &query) const
{
    AgentWaitScope waiting(*this); // another run may be computing them, with the help of agents
    return query.queryOnceContext(logctx);
}

/// Refuses a parameter that was sent as an attribute. Beside the parameter itself, an attribute of that name is one
/// that SOAP toolkits have added.
void CQuirnContextBase::refuseAttribute(const IPropertyTree &request, const std::string &name)
{
    const std::string attribute = "@" + name;
    if (request.queryAttribute(attribute.c_str()) && !request.queryChildNamed(name.c_str()) &&
        isNoOption(attribute.c_str()))
        throwErrorf(MSGAUD_user, errorDataValue, "In XML, the parameter %s has to be an element, not an attribute",
                    name.c_str());
}

/// If this run found a persist up to date, another run has built it, and its value is in the store.
IPropertyTree &CQuirnContextBase::useValue(const char *name, unsigned sequence)
{
    IPropertyTree &tree = useContext(sequence);
    if (namesRead && int(sequence) == ResultSequenceStored)
        if (const auto [read, isFirst] = namesRead->emplace(name, strcspn(name, "/")); isFirst)
            refuseAttribute(tree, *read);
    if (int(sequence) == ResultSequencePersist && workUnit && !tree.queryChild(name)) {
        Owned<IWorkUnitResult> built(getWorkUnitResult(workUnit.get(), name, ResultSequencePersist));
        if (built && built->getStatus() != ResultStatusUndefined)
            tree.addChild(name, built->getStoredValue());
    }
    return tree;
}

IDeserializedResultStore &CQuirnContextBase::useResultStore(unsigned sequence)
{
    checkAbort();
    if (int(sequence) == ResultSequenceOnce && !workUnit)
        return factory->queryOnceResultStore();
    LockScope block(contextCrit);
    if (const IQueryFactory *library = queryLibrary(sequence))
        return library->queryOnceResultStore();
    if (!deserializedResultStore)
        deserializedResultStore.take(createDeserializedResultStore());
    return *deserializedResultStore;
}

bool CQuirnContextBase::isClients(const char *name, unsigned sequence) const
{
    return int(sequence) == ResultSequenceStored && !ownStoredValues.count(name);
}

// ---- Scalars -------------------------------------------------------------------------------------------------------

/// Finds a value that query code reads as a scalar. An object from a client is not a scalar, and is not taken for an
/// empty text.
CQuirnContextBase::ValuePlace CQuirnContextBase::useScalar(const char *name, unsigned sequence)
{
    const IPropertyTree &tree = useValue(name, sequence);
    const IPropertyTree *element = tree.queryChildNamed(name);
    if (!element)
        return {tree, name}; // the name may also be a path
    if (viewValue(*element, nullptr).text.empty() && isClients(name, sequence) && isObject(*element))
        throwErrorf(MSGAUD_user, errorDataValue, "%s has to be a single value", name);
    return {*element, nullptr};
}

/// A value at its place in the tree, which no other thread can use meanwhile. A text is UTF-8.
class CQuirnContextBase::StoredValue
{
public:
    StoredValue(CQuirnContextBase &context, const char *name, unsigned sequence) : block(context.contextCrit)
    {
        const ValuePlace place = context.useScalar(name, sequence);
        value = viewValue(place.tree, place.path);
    }
    bool exists() const { return value.found; }
    bool isBinary() const { return value.binary; }
    unsigned length() const { return unsigned(value.text.size()); }
    const char *text() const { return exists() ? value.text.data() : ""; } // followed by a zero byte
    MemoryBuffer copy() const { return {length(), text()}; }

private:
    const LockScope<CriticalSection> block;
    PTreeValue value;
};

bool CQuirnContextBase::getResultBool(const char *name, unsigned sequence)
{
    LockScope block(contextCrit);
    const ValuePlace place = useScalar(name, sequence);
    return place.tree.readBool(place.path);
}

int64_t CQuirnContextBase::getResultInt(const char *name, unsigned sequence)
{
    const StoredValue value(*this, name, sequence);
    return rtlStrToInt8(value.length(), value.text());
}

double CQuirnContextBase::getResultReal(const char *name, unsigned sequence)
{
    const StoredValue value(*this, name, sequence);
    if (value.isBinary())
        return value.copy().peek<double>();
    return strtod(value.text(), nullptr);
}

void CQuirnContextBase::getResultString(unsigned &len, char *&text, const char *name, unsigned sequence)
{
    const StoredValue value(*this, name, sequence);
    if (value.isBinary())
        text = static_cast<char *>(value.copy().detach(&len));
    else
        rtlUtf8ToStrX(len, text, value.length(), value.text());
}

void CQuirnContextBase::getResultStringF(int tlen, char *target, const char *name, unsigned sequence)
{
    const StoredValue value(*this, name, sequence);
    auto *convert = value.isBinary() ? rtlStrToStr : rtlUtf8ToStr;
    convert(tlen, target, value.length(), value.text());
}

char *CQuirnContextBase::getResultVarString(const char *name, unsigned sequence)
{
    const StoredValue value(*this, name, sequence);
    if (!value.isBinary())
        return rtlUtf8ToVStr(value.length(), value.text());
    return static_cast<char *>(value.copy().append('\0').detach());
}

void CQuirnContextBase::getResultUnicode(unsigned &units, UChar *&text, const char *name, unsigned sequence)
{
    const StoredValue value(*this, name, sequence);
    rtlUtf8ToUnicodeX(units, text, value.length(), value.text());
}

UChar *CQuirnContextBase::getResultVarUnicode(const char *name, unsigned sequence)
{
    unsigned units;
    UChar *text;
    getResultUnicode(units, text, name, sequence);
    return text;
}

void CQuirnContextBase::getResultData(unsigned &len, void *&data, const char *name, unsigned sequence)
{
    const StoredValue value(*this, name, sequence);
    if (value.isBinary()) { // it is from a workunit
        data = value.copy().detach(&len);
        return;
    }
    constexpr char blanks[] = " \t\r\n";
    std::string_view text(value.text(), value.length());
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    text.remove_suffix(text.size() - (text.find_last_not_of(blanks) + 1));
    MemoryBuffer out;
    if (rtlDecodeHex(text, static_cast<byte *>(out.reserve(text.size() / 2))) * 2 != text.size())
        throwErrorf(errorDataValue, "Failed to retrieve data value %s.  [it has to be pairs of hexadecimal digits]",
                    name);
    data = out.detach(&len);
}

void CQuirnContextBase::getResultDecimal(unsigned tlen, int precision, bool isSigned, void *target, const char *name,
                                         unsigned sequence)
{
    memset(target, 0, tlen);
    const StoredValue value(*this, name, sequence);
    if (value.isBinary()) {
        REQUIRE_AS(value.length() == tlen, "m.length() == tlen");
        memcpy(target, value.text(), tlen);
    } else if (value.exists()) {
        rtlTextToDecimal(target, tlen, precision, isSigned, value.length(), value.text());
    }
}

// ---- Sets and datasets as bytes ------------------------------------------------------------------------------------

/// Turns an exception of `work` into 1409 with the name of the value, unless the exception has another cause: to
/// compute a shared value, agents may be needed, and an access rule may refuse rows.
template <class F> static auto explainFailure(const char *what, const char *name, const char *quote, F work)
{
    StringBuffer reason;
    try {
        return work();
    } catch (...) {
        Owned<IException> failure(takeCaught(errorDataValue, ""));
        if (mayPass(*failure) || failure->errorCode() == errorAccessDenied)
            throw failure.detach();
        StringBuffer text;
        if (!failure->errorMessage(text).isEmpty())
            reason.append(".  [").append(text.text()).append(']');
    }
    throwErrorf(errorDataValue, "Failed to retrieve %s %s%s%s%s", what, quote, name ? name : "(null)", quote,
                reason.text());
}

/// Returns the number of the rows that the run has kept under that name. The number is read from the tree, so numbers
/// from a client are refused.
int CQuirnContextBase::deserializedId(const IPropertyTree &element, const char *name, unsigned sequence) const
{
    if (isClients(name, sequence))
        throwInternalError();
    return element.readInt("@id", -1);
}

void CQuirnContextBase::extractRaw(unsigned &len, void *&data, const IPropertyTree *element, const char *name,
                                   unsigned sequence, IXmlToRowTransformer *xml, ICsvToRowTransformer *csv,
                                   bool isDataset)
{
    Variable2IDataVal out(&len, &data); // empty to start with
    if (!element)
        return;
    if (element->isBinary(nullptr)) {
        MemoryBuffer bytes;
        element->readBinary(nullptr, bytes);
        if (isClients(name, sequence)) {
            IOutputMetaData *format = rtlFormatOfWholeRows(xml, bytes.length(), bytes.toByteArray());
            if (!format)
                throwError(errorBadData, "The data does not have the format of the rows");
            checkClientsRows(*format, format->isGrouped(),
                             {static_cast<const char *>(bytes.current()), bytes.length()});
        }
        data = bytes.detach(&len);
        return;
    }
    const char *format = element->queryAttribute("@format");
    if (!format || strcmp(format, "xml") == 0) {
        REQUIRE_AS(xml, "xmlTransformer");
        CXmlToRawTransformer(*xml, xmlStoredDatasetReadFlags).transformTree(out, *element, isDataset);
    } else if (strcmp(format, "deserialized") == 0) {
        useResultStore(sequence).serialize(len, data, deserializedId(*element, name, sequence), this);
    } else if (strcmp(format, "csv") == 0) {
        REQUIRE_AS(csv, "csvTransformer");
        MemoryBuffer text;
        element->readBinary(nullptr, text);
        CCsvToRawTransformer(*csv).transform(out, text.length(), text.toByteArray(), isDataset);
    } else {
        throwError(errorUnimplemented, "no transform function available");
    }
}

/// Returns the first element of a client's dataset or set whose rows or items may be elements with the name of the
/// dataset or set itself. Otherwise returns null.
static const IPropertyTree *queryPlain(const IPropertyTree &values, const char *name, const char *wrapped)
{
    const IPropertyTree *first = values.queryChildNamed(name);
    return !first || first->queryAttribute("@format") || first->queryAttribute("@id") ||
                   first->queryAttribute("@isAll") || first->isBinary(nullptr) || first->queryChildNamed(wrapped)
               ? nullptr
               : first;
}

static bool isBlank(const IPropertyTree &element)
{
    const char *text = element.queryText(nullptr);
    return !text || !text[strspn(text, " \t\r\n")];
}

static bool areSeveral(const IPropertyTree &values, const char *name)
{
    unsigned count = 0;
    for (const IPropertyTree &element : eachMatch(values, "*"))
        if (equalNoCase(element.queryName(), name) && ++count > 1)
            return true;
    return false;
}

/// Throws if a client sent a single value instead of a row of that dataset. An empty element can be a row.
static void checkRow(const IPropertyTree &element, const char *name)
{
    const IPropertyTree *field = element.queryChild("*");
    if (field ? isNamelessJSON(field->queryName()) : !isBlank(element))
        throwErrorf(MSGAUD_user, errorDataValue, "%s is a dataset: send a list of objects by POST, [{...}]", name);
}

/// Returns whether each element of that name is a row of a client's dataset, rather than the dataset with its rows.
static bool areRows(const IPropertyTree &values, const char *name)
{
    const IPropertyTree *first = queryPlain(values, name, "Row");
    if (!first)
        return false;
    checkRow(*first, name);
    return first->queryChild("*") || areSeveral(values, name);
}

/// Returns the element of a client's set, with an "Item" for each of its items. Null if the client sent no element of
/// that name.
static Owned<const IPropertyTree> gatherItems(const IPropertyTree &values, const char *name)
{
    const IPropertyTree *first = queryPlain(values, name, "Item");
    const auto refuseObject = [name](const IPropertyTree &item) {
        if (isBlank(item) && isObject(item))
            throwErrorf(MSGAUD_user, errorDataValue, "%s is a set: each of its items has to be a single value", name);
    };
    if (first && first->queryChild("*"))
        refuseObject(*first);
    if (!first || (isBlank(*first) && !areSeveral(values, name)))
        return Owned<const IPropertyTree>(linked(values.queryChildNamed(name)));
    Owned<IPropertyTree> set(createPTree(name, ipt_caseInsensitive | ipt_fast));
    for (const IPropertyTree &element : eachMatch(values, "*"))
        if (equalNoCase(element.queryName(), name)) {
            refuseObject(element);
            set->addChild(nullptr, createPTree("Item", ipt_fast))->writeText(nullptr, element.queryText(nullptr));
        }
    return Owned<const IPropertyTree>(set.detach());
}

/// Returns the element of a client's dataset, with a "Row" for each of its rows. Null if the client sent no element of
/// that name.
static Owned<const IPropertyTree> gatherRows(const IPropertyTree &values, const char *name)
{
    if (!areRows(values, name))
        return Owned<const IPropertyTree>(linked(values.queryChildNamed(name)));
    Owned<IPropertyTree> dataset(createPTree(name, ipt_caseInsensitive | ipt_fast));
    for (const IPropertyTree &element : eachMatch(values, "*"))
        if (equalNoCase(element.queryName(), name)) {
            checkRow(element, name);
            IPropertyTree *row = dataset->addChild(nullptr, createPTree("Row", ipt_caseInsensitive | ipt_fast));
            for (IPropertyTree &field : eachMatch(element, "*"))
                row->addChild(nullptr, linked(&field));
        }
    return Owned<const IPropertyTree>(dataset.detach());
}

Owned<const IPropertyTree> CQuirnContextBase::getDataset(const char *name, unsigned sequence)
{
    const IPropertyTree &values = useValue(name, sequence);
    return isClients(name, sequence) ? gatherRows(values, name)
                                     : Owned<const IPropertyTree>(linked(values.queryChild(name)));
}

void CQuirnContextBase::getResultRaw(unsigned &len, void *&data, const char *name, unsigned sequence,
                                     IXmlToRowTransformer *xml, ICsvToRowTransformer *csv)
{
    explainFailure("data value", name, "\"", [&] {
        LockScope block(contextCrit);
        extractRaw(len, data, getDataset(name, sequence).get(), name, sequence, xml, csv, true);
    });
}

void CQuirnContextBase::getResultSet(bool &isAll, unsigned &len, void *&data, const char *name, unsigned sequence,
                                     IXmlToRowTransformer *xml, ICsvToRowTransformer *csv)
{
    explainFailure("set", name, "\"", [&] {
        LockScope block(contextCrit);
        const IPropertyTree &values = useValue(name, sequence);
        const Owned<const IPropertyTree> element = isClients(name, sequence)
                                                       ? gatherItems(values, name)
                                                       : Owned<const IPropertyTree>(linked(values.queryChild(name)));
        isAll = element && element->readBool("@isAll");
        extractRaw(len, data, element.get(), name, sequence, xml, csv, false);
    });
}

// ---- Datasets as rows ----------------------------------------------------------------------------------------------

void CQuirnContextBase::getResultRowset(size32_t &count, const byte **&rows, const char *name, unsigned sequence,
                                        IEngineRowAllocator *allocator, bool isGrouped, IXmlToRowTransformer *xml,
                                        ICsvToRowTransformer *)
{
    explainFailure("data value", name, "\"", [&] {
        Owned<IWorkUnitRowReader> reader(getWorkunitRowReader(nullptr, name, sequence, xml, allocator, isGrouped));
        reader->getResultRowset(count, rows);
    });
}

void CQuirnContextBase::getResultDictionary(size32_t &count, const byte **&rows, IEngineRowAllocator *allocator,
                                            const char *name, unsigned sequence, IXmlToRowTransformer *xml,
                                            ICsvToRowTransformer *csv, IHVundHashLookupInfo *)
{
    getResultRowset(count, rows, name, sequence, allocator, false, xml, csv);
}

IWorkUnitRowReader *CQuirnContextBase::getWorkunitRowReader(const char *wuid, const char *name, unsigned sequence,
                                                            IXmlToRowTransformer *xmlTransformer,
                                                            IEngineRowAllocator *rowAllocator, bool isGrouped)
{
    IWorkUnitRowReader *reader = explainFailure("data value", name, "", [&]() -> IWorkUnitRowReader * {
        if (wuid)
            return createReaderOfWorkUnit(wuid, name, sequence, xmlTransformer, rowAllocator, isGrouped);
        LockScope block(contextCrit);
        const IPropertyTree &values = useValue(name, sequence);
        if (xmlTransformer && isClients(name, sequence) && areRows(values, name))
            return createInlineXmlReader(rowAllocator, &values, name, xmlTransformer);
        Owned<const IPropertyTree> element = getDataset(name, sequence);
        if (!element && isClients(name, sequence))
            throwError(MSGAUD_user, errorDataValue, "the request does not have it. To send no rows, send []");
        return element ? createReaderOf(*element, name, sequence, xmlTransformer, rowAllocator, isGrouped) : nullptr;
    });
    if (!reader)
        throwErrorf(errorDataValue, "Failed to retrieve data value %s", name);
    return reader;
}

/// Returns null if the rows are XML and there is nothing to transform them.
IWorkUnitRowReader *CQuirnContextBase::createReaderOf(const IPropertyTree &element, const char *name, unsigned sequence,
                                                      IXmlToRowTransformer *xmlTransformer,
                                                      IEngineRowAllocator *rowAllocator, bool isGrouped)
{
    const char *id = element.queryAttribute("@id");
    const char *format = element.queryAttribute("@format");
    const bool isRaw = format && strcmp(format, "raw") == 0;
    if (id) {
        if (!format || isRaw)
            return createStreamedRawRowReader(rowAllocator, isGrouped, id);
        if (strcmp(format, "deserialized") == 0) {
            const IDeserializedResultStore &store = useResultStore(sequence);
            int entry = deserializedId(element, name, sequence);
            if (!rtlSameRows(store.queryMeta(entry), rowAllocator->queryOutputMeta()))
                throwError(errorBadData, "The rows do not have the expected format");
            return store.createDeserializedReader(entry);
        }
    } else if (isRaw) {
        if (isClients(name, sequence))
            checkClientsRows(*rowAllocator->queryOutputMeta(), isGrouped, viewValue(element, nullptr).text);
        return createInlineRawReader(this, rowAllocator, isGrouped, &element);
    } else if (!format || strcmp(format, "xml") == 0) {
        return xmlTransformer ? createInlineXmlReader(rowAllocator, &element, "Row", xmlTransformer) : nullptr;
    }
    throwInternalError();
}

IWorkUnitRowReader *CQuirnContextBase::createReaderOfWorkUnit(const char *wuid, const char *name, unsigned sequence,
                                                              IXmlToRowTransformer *xmlTransformer,
                                                              IEngineRowAllocator *rowAllocator, bool isGrouped)
{
    Owned<IQuirnPilkHelper> pilk(connectToPilk(0));
    if (!pilk->connected())
        throwError(errorPilk, "WorkUnit read: no pilk connection available");
    Owned<IConstWorkUnit> wu(pilk->attachWorkunit(wuid));
    if (!wu)
        throwErrorf(errorFile, "Failed to open workunit %s", wuid);
    wu->checkAccess(queryUserDescriptor(), false);
    Owned<IWorkUnitResult> result(getWorkUnitResult(wu.get(), name, int(sequence)));
    if (!result)
        throwErrorf(errorFile, "Failed to find value %s:%d in workunit %s", name ? name : "(null)", int(sequence),
                    wuid);
    return createWorkUnitResultReader(this, rowAllocator, isGrouped, result.get(), xmlTransformer);
}
