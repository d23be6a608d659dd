// Where results go: numbered results to the client, special ones to the run's own trees, and all of them to the
// workunit.

#include "kzn/kzncontext/serverrun.h"
#include "kzn/kznprotocol/response.h"
#include "platform/core/buffer.h"
#include "platform/core/caught.h"
#include "platform/runtime/conversions.h"
#include "platform/runtime/datasetbuilder.h"
#include "platform/runtime/xmlwriter.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workunit.h"

// ---- Scalars -------------------------------------------------------------------------------------------------------

/// Replaces the client's value, including its attributes, with the run's own.
void CQuirnServerContext::claimValue(IPropertyTree &tree, const char *name, unsigned sequence)
{
    // The noted pieces give positions in the old value. If they stayed, `forgetItem` would later
    // cut bytes or rows out of the new one. The caller has to hold `contextCrit`, and has to write
    // the new value after this call, because the loop below removes elements of that name.
    keptExtensions.forgetResult(name, sequence);
    if (isClients(name, sequence)) {
        // Each `remove` is repeated until it finds nothing, because the client may have sent
        // several elements of this name.
        while (tree.remove(name))
            ;
        ownStoredValues.insert(name);
    }
}

/// Notes a failed update, because the workunit has the only copy of the results if the run has no client.
void CQuirnServerContext::noteLostUpdate(IException *e)
{
    LockScope block(pilkUpdateCrit);
    // The first failure is kept, and later ones do not replace it.
    if (!results && !lostUpdate)
        lostUpdate.set(e);
}

/// A persist without its value must not be taken for a built one, so a failure ends the item that builds the persist.
/// All other failures are noted for the end of the run.
template <class Update> void CQuirnServerContext::updateResults(unsigned sequence, Update update)
{
    // Without a workunit there is nothing to update, and the callers rely on this instead of
    // testing for it themselves.
    if (!workUnit)
        return;
    try {
        Owned<IWorkUnit> wu(workUnit->lock());
        {
            // `update` runs under `pilkUpdateCrit`, so it may also change `workunitExtensions`.
            // The commit comes after the lock is released, so other threads do not wait for it.
            LockScope block(pilkUpdateCrit);
            update(*wu);
        }
        wu->commit();
    } catch (...) {
        Owned<IException> failure(takeCaught(errorInternal, "Unknown exception trying to update pilk"));
        StringBuffer message;
        CTXLOG("Error trying to update pilk: %s", failure->errorMessage(message).text());
        // The sequence comes in unsigned, while the special ones are compared as signed numbers.
        // For a persist the exception goes on to the caller and is not noted as a lost update.
        if (int(sequence) == ResultSequencePersist)
            throw failure.detach();
        noteLostUpdate(failure.get());
    }
}

/// `keep` writes the value into the tree of a special sequence, `send` to the client and to the workunit.
template <class Keep, class Send>
void CQuirnServerContext::setResult(const char *name, unsigned sequence, Keep keep, Send send)
{
    // A special sequence goes into a tree of the run, and any other goes to the client if there is
    // one. Both then go to the workunit. `send` is called with two different types, so it has to
    // be a generic lambda. `contextCrit` is released before the workunit is updated, so a slow
    // store does not block readers of the tree.
    if (isSpecialResultSequence(sequence)) {
        LockScope block(contextCrit);
        IPropertyTree &tree = useContext(sequence);
        // This comes before `keep`, because it may remove the element that `keep` writes.
        claimValue(tree, name, sequence);
        keep(tree);
    } else if (results) {
        send(*results);
    }
    updateResults(sequence, [&](IWorkUnit &wu) { send(wu); });
}

void CQuirnServerContext::setResultBool(const char *name, unsigned sequence, bool value)
{
    setResult(
        name, sequence, [&](IPropertyTree &tree) { tree.writeBool(name, value); },
        [&](auto &to) { to.setResultBool(name, sequence, value); });
}

void CQuirnServerContext::setResultData(const char *name, unsigned sequence, int len, const void *data)
{
    setResult(
        name, sequence,
        [&](IPropertyTree &tree) { tree.writeText(name, StringBuffer().appendHex(size_t(len), data, true).text()); },
        [&](auto &to) { to.setResultData(name, sequence, len, data); });
}

void CQuirnServerContext::setResultDecimal(const char *name, unsigned sequence, int len, int precision, bool isSigned,
                                           const void *value)
{
    // The tree gets only the bytes of the decimal. Its precision and sign are not kept there, so
    // whoever reads it back has to know them.
    setResult(
        name, sequence, [&](IPropertyTree &tree) { tree.writeBinary(name, len, value); },
        [&](auto &to) { to.setResultDecimal(name, sequence, len, precision, isSigned, value); });
}

void CQuirnServerContext::setResultInt(const char *name, unsigned sequence, int64_t value, unsigned size)
{
    // The workunit's method takes no size, while the client's does. `if constexpr` drops the call
    // that would not compile for the type at hand. `to` is declared as `auto &`, so its type is a
    // reference and has to be compared with one.
    auto send = [&](auto &to) {
        if constexpr (std::is_same_v<decltype(to), IWorkUnit &>)
            to.setResultInt(name, sequence, value);
        else
            to.setResultInt(name, sequence, value, size);
    };
    setResult(
        name, sequence, [&](IPropertyTree &tree) { tree.writeInt64(name, value); }, send);
}

void CQuirnServerContext::setResultUInt(const char *name, unsigned sequence, uint64_t value, unsigned size)
{
    auto send = [&](auto &to) {
        if constexpr (std::is_same_v<decltype(to), IWorkUnit &>)
            to.setResultUInt(name, sequence, value);
        else
            to.setResultUInt(name, sequence, value, size);
    };
    // The tree has the number as a signed one with the same bits: 18446744073709551615 is kept as
    // -1, and a cast back to unsigned gives the first number again.
    setResult(
        name, sequence, [&](IPropertyTree &tree) { tree.writeInt64(name, int64_t(value)); }, send);
}

void CQuirnServerContext::setResultReal(const char *name, unsigned sequence, double value)
{
    // The tree holds the bytes of the double, so no digits are lost on the way through text.
    setResult(
        name, sequence, [&](IPropertyTree &tree) { tree.writeBinary(name, sizeof(value), &value); },
        [&](auto &to) { to.setResultReal(name, sequence, value); });
}

/// Marks the bytes of the element as rows.
static IPropertyTree &markRaw(IPropertyTree &tree, const char *name)
{
    // The element has to exist, so the value is written before this is called.
    IPropertyTree &element = *tree.queryChild(name);
    element.setAttribute("@format", "raw");
    // The element may have held deserialized rows before, and their id must not stay with raw
    // bytes. `cutKeptResult` goes by the format to decide whether a value lies in the tree or in
    // the store.
    element.setAttribute("@id", nullptr);
    return element;
}

static IPropertyTree &writeRaw(IPropertyTree &tree, const char *name, size32_t len, const void *data)
{
    tree.writeBinary(name, len, data);
    return markRaw(tree, name);
}

void CQuirnServerContext::setResultRaw(const char *name, unsigned sequence, int len, const void *data)
{
    setResult(
        name, sequence, [&](IPropertyTree &tree) { writeRaw(tree, name, len, data); },
        [&](auto &to) { to.setResultRaw(name, sequence, len, data); });
}

void CQuirnServerContext::setResultSet(const char *name, unsigned sequence, bool isAll, unsigned len, const void *data,
                                       ISetToXmlTransformer *transformer)
{
    // Whether the set is ALL is kept as an attribute beside the bytes. The transformer matters
    // only to the client and the workunit.
    setResult(
        name, sequence, [&](IPropertyTree &tree) { writeRaw(tree, name, len, data).writeBool("@isAll", isAll); },
        [&](auto &to) { to.setResultSet(name, sequence, isAll, len, data, transformer); });
}

void CQuirnServerContext::setResultString(const char *name, unsigned sequence, int len, const char *text)
{
    setResult(
        name, sequence, [&](IPropertyTree &tree) { tree.writeBinary(name, len, text); },
        [&](auto &to) { to.setResultString(name, sequence, len, text); });
}

void CQuirnServerContext::setResultUnicode(const char *name, unsigned sequence, int len, const UChar *text)
{
    auto keep = [&](IPropertyTree &tree) {
        unsigned size;
        char *utf8;
        rtlUnicodeToUtf8X(size, utf8, len, text);
        // The conversion allocates the text. `owner` frees it at the end of the lambda, also if
        // the write throws.
        RtlText owner(utf8);
        tree.writeBinary(name, size, utf8);
    };
    setResult(name, sequence, keep, [&](auto &to) { to.setResultUnicode(name, sequence, len, text); });
}

void CQuirnServerContext::setResultVarString(const char *name, unsigned sequence, const char *text)
{
    // The length leaves out the terminator, so "abc" is stored as three bytes.
    setResultString(name, sequence, int(strlen(text)), text);
}

void CQuirnServerContext::setResultVarUnicode(const char *name, unsigned sequence, const UChar *text)
{
    setResultUnicode(name, sequence, int(rtlUnicodeStrlen(text)), text);
}

// ---- Datasets ------------------------------------------------------------------------------------------------------

void CQuirnServerContext::appendResultRawContext(const char *name, unsigned sequence, int len, const void *data,
                                                 int numRows, bool extend, bool saveInContext)
{
    // The rows go to the tree if the caller asks for it, and to the workunit if there is one.
    // Unlike the scalars, they are not sent to `results` here.
    if (saveInContext) {
        LockScope block(contextCrit);
        IPropertyTree &tree = useContext(sequence);
        if (extend) {
            tree.appendBinary(name, len, data);
            // Each extension is noted with the item that writes it, its length in bytes and its
            // rows, so that `forgetItem` can cut out just this part if the item fails. A value
            // that is replaced needs no such note, and `claimValue` drops the older ones.
            keptExtensions.add(queryWritingItem(), name, sequence, unsigned(len), unsigned(numRows));
        } else {
            claimValue(tree, name, sequence);
            tree.writeBinary(name, len, data);
        }
        markRaw(tree, name);
    }
    // The workunit has its own list of pieces, guarded by `pilkUpdateCrit`, because its result can
    // differ from the tree's, as when `saveInContext` is false. The piece is noted after the
    // write, so a write that throws leaves no note behind.
    updateResults(sequence, [&](IWorkUnit &wu) NEEDS_LOCK(pilkUpdateCrit) {
        wu.setResultDataset(name, int(sequence), len, data, numRows, extend);
        if (extend)
            workunitExtensions.add(queryWritingItem(), name, sequence, unsigned(len), unsigned(numRows));
        else
            workunitExtensions.forgetResult(name, sequence);
    });
}

void CQuirnServerContext::setResultDataset(const char *name, unsigned sequence, unsigned len, const void *data,
                                           unsigned numRows, bool extend)
{
    appendResultRawContext(name, sequence, int(len), data, int(numRows), extend, true);
}

namespace {
/// Rows that are about to be put into the store.
class TakenRowset
{
public:
    TakenRowset(size32_t count, const byte **taken) : count(count), rows(taken) {}
    // Releases the rows unless `moveTo` has handed them on, so an exception at any step before
    // that does not leak them.
    ~TakenRowset()
    {
        if (rows)
            rtlReleaseRowset(count, rows);
    }
    TakenRowset(const TakenRowset &) = delete;
    TakenRowset &operator=(const TakenRowset &) = delete;

    /// Puts the rows of a stored result before these. The stored rows stay unchanged, because readers may be using
    /// them.
    void putBehind(size32_t storedCount, const byte **stored, IEngineRowAllocator *allocator)
    {
        // With 3 stored rows and 2 new ones, `count` becomes 5 and the stored ones come first. The
        // joined set is built before the old one is released, so if an append throws, the members
        // still describe the rows that the destructor has to release.
        RtlLinkedDatasetBuilder all(allocator);
        all.appendRows(storedCount, stored);
        all.appendRows(count, rows);
        if (rows)
            rtlReleaseRowset(count, rows);
        count = all.count();
        rows = all.linkRows();
    }
    int moveTo(IDeserializedResultStore &store, IOutputMetaData *meta)
    {
        const int id = store.addResult(count, rows, meta);
        // This is cleared only after the store has accepted the rows. From then on they belong to
        // the store, and the destructor leaves them alone.
        rows = nullptr;
        return id;
    }

private:
    size32_t count;
    const byte **rows; // null: there are none
};
} // namespace

void CQuirnServerContext::appendResultDeserialized(const char *name, unsigned sequence, size32_t count,
                                                   const byte **takenRowset, bool extend, IOutputMetaData *meta)
{
    // The rows are taken over before anything below can throw. As this is declared before the
    // lock, they are released after the lock is.
    TakenRowset rows(count, takenRowset);
    LockScope block(contextCrit);
    IPropertyTree &tree = useContext(sequence);
    IDeserializedResultStore &store = useResultStore(sequence);
    IPropertyTree *element = tree.queryChild(name);
    // Extending a result that does not exist yet is the same as setting it, so that case goes to
    // the other branch.
    if (element && extend) {
        const char *format = element->queryAttribute("@format");
        // Rows can only be joined with rows. A result that was kept as raw bytes cannot be
        // extended here.
        REQUIRE(format && strcmp(format, "deserialized") == 0);
        size32_t storedCount;
        const byte **stored;
        store.queryResult(deserializedId(*element, name, sequence), storedCount, stored);
        Owned<IEngineRowAllocator> allocator(getRowAllocator(meta, 0));
        rows.putBehind(storedCount, stored, allocator.get());
    } else {
        claimValue(tree, name, sequence);
        // The element is looked up again, because `claimValue` may have removed the one that was
        // found above.
        element = tree.queryChild(name);
        if (!element)
            element = tree.addChild(name, createPTree(name, ipt_fast));
        element->setAttribute("@format", "deserialized");
    }
    // The joined rows are stored as a new result, and the element then points to its id. Readers
    // that still use the rows under the old id are not disturbed.
    element->writeInt("@id", rows.moveTo(store, meta));
    // Lengths of deserialized results count rows, not bytes, so the count is given twice. It is
    // the number of new rows alone: if 2 rows join 3, the piece is 2 long, since `putBehind`
    // changes only the copy in `rows`.
    if (extend)
        keptExtensions.add(queryWritingItem(), name, sequence, count, count);
}

// ---- An item that runs again ---------------------------------------------------------------------------------------

static void cutOut(MemoryBuffer &left, const void *data, size_t length, const ResultExtensions::Piece &piece)
{
    auto *bytes = static_cast<const byte *>(data);
    const size_t end = length - piece.behind;
    left.append(end - piece.length, bytes).append(size_t(piece.behind), bytes + end);
}

/// Removes what a failed attempt of the item has written, because the next attempt writes it again.
void CQuirnServerContext::forgetItem(unsigned item)
{
    // The client's results, the trees and the workunit are cleaned one after the other, each under
    // its own lock. All three have to be done before the item runs again, or its rows would be
    // there twice.
    if (results)
        results->forgetItem(item);
    {
        LockScope block(contextCrit);
        for (const ResultExtensions::Piece &piece : keptExtensions.takeItem(item))
            cutKeptResult(piece);
    }
    // The pieces are taken out under the lock and worked on after it, because `updateResults`
    // takes `pilkUpdateCrit` itself, and only after it has locked the workunit.
    std::vector<ResultExtensions::Piece> inWorkunit;
    {
        LockScope block(pilkUpdateCrit);
        inWorkunit = workunitExtensions.takeItem(item);
    }
    for (const ResultExtensions::Piece &piece : inWorkunit)
        updateResults(piece.sequence, [&](IWorkUnit &wu) {
            Owned<IWorkUnitResult> result(wu.getResult(piece.name.c_str(), int(piece.sequence)));
            unsigned length;
            void *data;
            Variable2IDataVal all(&length, &data);
            // `getRaw` allocates the copy that `data` then points to, and `owner` frees it.
            result->getRaw(all, nullptr);
            const std::unique_ptr<void, decltype(&free)> owner(data, free);
            MemoryBuffer left;
            cutOut(left, data, length, piece);
            // The whole result is written back without the piece: of 10 rows with 4 in the piece,
            // 6 are left. This does not go through `appendResultRawContext`, because that would
            // forget the pieces that other items have added to the same result.
            wu.setResultDataset(piece.name.c_str(), int(piece.sequence), left.length(), left.toByteArray(),
                                result->getTotalRows() - piece.rows, false);
        });
}

// The caller has to hold `contextCrit`. A noted piece means that the element is there, so neither
// it nor its format is tested for null. As in the workunit, the value is written without
// `claimValue`, so that the pieces of other items stay noted.
void CQuirnServerContext::cutKeptResult(const ResultExtensions::Piece &piece)
{
    const char *name = piece.name.c_str();
    IPropertyTree &tree = useContext(piece.sequence), &element = *tree.queryChild(name);
    // For raw results the piece is measured in bytes, and for deserialized ones, further down, in
    // rows.
    if (strcmp(element.queryAttribute("@format"), "raw") == 0) {
        MemoryBuffer all, left;
        tree.readBinary(name, all);
        cutOut(left, all.toByteArray(), all.length(), piece);
        writeRaw(tree, name, left.length(), left.toByteArray());
        return;
    }
    IDeserializedResultStore &store = useResultStore(piece.sequence);
    const int id = deserializedId(element, name, piece.sequence);
    size32_t count;
    const byte **stored;
    store.queryResult(id, count, stored);
    Owned<IEngineRowAllocator> allocator(getRowAllocator(store.queryMeta(id), 0));
    RtlLinkedDatasetBuilder left(allocator.get());
    // The same cut as in `cutOut`, but in rows: of 10 rows with a piece of 3 and 2 behind it,
    // `end` is 8, so rows 0 to 4 and 8 to 9 stay.
    const auto end = size32_t(count - piece.behind);
    left.appendRows(size32_t(end - piece.length), stored);
    left.appendRows(size32_t(piece.behind), stored + end);
    TakenRowset rows(left.count(), left.linkRows());
    // What is left gets a new id with the meta of the old one, and the stored rows are not changed
    // in place.
    element.writeInt("@id", rows.moveTo(store, store.queryMeta(id)));
}

void CQuirnServerContext::setResultXml(const char *name, unsigned sequence, const char *xml)
{
    // The text is parsed before the lock is taken and before the old value is touched, so if
    // parsing throws, the old value is still there.
    Owned<IPropertyTree> value(createPTreeFromXMLString(xml, ipt_caseInsensitive | ipt_fast, ptr_ignoreWhiteSpace));
    LockScope block(contextCrit);
    IPropertyTree &tree = useContext(sequence);
    claimValue(tree, name, sequence);
    // The value goes only into the run's tree, not to the client or the workunit. The tree takes
    // over the reference.
    tree.replaceChild(name, value.detach());
}

void CQuirnServerContext::beginGraph()
{
    CQuirnContextBase::beginGraph();
    // Remembers the item that is running when the graph starts.
    graphItem = runningItem;
    if (results)
        results->beginGraph();
}

bool CQuirnServerContext::isResult(const char *name, unsigned sequence)
{
    // The tree may be changed by other threads that set results, so even this test needs the lock.
    LockScope block(contextCrit);
    return useValue(name, sequence).exists(name);
}

// ---- For those who write results -----------------------------------------------------------------------------------

void CQuirnServerContext::printResults(IXmlWriter *output, const char *name, unsigned sequence)
{
    LockScope block(contextCrit);
    // Without a name, the whole tree of the sequence is written as XML. With a name, it is just
    // the text of that value, and nothing at all if there is none.
    const IPropertyTree &tree = name ? useValue(name, sequence) : useContext(sequence);
    StringBuffer text;
    if (!name) {
        toXML(&tree, text);
        output->outputString(0, nullptr, nullptr);
        output->outputQuoted(text.text());
    } else if (tree.readText(name, text)) {
        output->outputString(text.length(), text.text(), name);
    }
}

unsigned CQuirnServerContext::getXmlFlags() const
{
    // `&` and `|` bind more tightly than `?:`, so the result is either both `XWFtrim` and
    // `XWFopt`, or `XWFexpandempty` alone.
    return protocolFlags & ProtocolFlag_Trim ? XWFtrim | XWFopt : XWFexpandempty;
}
