// What every read of an index does alike, on the server and on agents.
#pragma once

#include "kzn/kznfile/translatorset.h"
#include "platform/index/keyindex.h"
#include "platform/runtime/transform.h"

class IResolvedFile;
class KeptConditions;
struct IHVundIndexReadBaseArg;

/// How the rows of an index are stored, as far as the query knows, and how it wants them.
struct IndexFormat
{
    IndexFormat(IOutputMetaData *projected, unsigned projectedCrc, IOutputMetaData *expected, unsigned expectedCrc)
        : projected(&rtlNeedMeta(projected)), expected(&rtlNeedMeta(expected)), projectedCrc(projectedCrc),
          expectedCrc(expectedCrc), record(this->projected->queryRecordAccessor(true))
    {
    }
    explicit IndexFormat(IHVundIndexReadBaseArg &helper);

    const Linked<IOutputMetaData> projected, expected; // what the helper gets, and thinks to find in the file
    const unsigned projectedCrc, expectedCrc;
    const RtlRecord &record; // of the helper's rows and conditions
};

/// The keys of an index, and what makes the rows that a query wants of theirs. Both null: there is no such file.
struct ReadIndex
{
    Linked<IKeyArray> keySet;
    Linked<ITranslatorSet> translators;
    Linked<IKeyIndexSet> allKeys; // once joinKeys has run: of all parts and sub files

    void open(const IResolvedFile &file, const IndexFormat &format, RecordTranslationMode mode, bool isOpt,
              unsigned channel, const char *queryName);
    void clear();
    /// 1417 when their rows are of several layouts, which a merger cannot tell apart.
    void checkMerging() const;
    void joinKeys(bool isStepped); ///< for those who read them in one go. 1417 as above
    bool isEmpty() const { return !keySet || !keySet->length(); }
    IKeyIndex *queryOnlyKey() const; // null: there are several, or none
    bool isOneKeyHere() const        // with all rows
    {
        IKeyIndex *key = queryOnlyKey();
        return key && !key->isTopLevelKey();
    }
    bool areKeysHere() const; // of all sub files, with all rows
    const IDynamicTransform *queryTranslator(unsigned subFile) const
    {
        return translators ? translators->queryTranslator(subFile) : nullptr;
    }
};

// In place of the conditions of an earlier run.
void applyFilter(IKeyManager &manager, IHVundIndexReadBaseArg &helper);
void applyFilter(IKeyManager &manager, const KeptConditions &kept);

/// Gives transforms the blobs of the row that they work on.
class CIndexTransformCallback : public IVundIndexCallback
{
public:
    const byte *lookupBlob(uint64_t id) override;
    void finishedRow()
    {
        if (cleanupRequired)
            dropBlobs();
    }
    void setManager(IKeyManager *borrowed, const IContextLogger *logger) // null: no row
    {
        finishedRow();
        keyManager = borrowed;
        ctx = logger;
    }

private:
    void dropBlobs();

    IKeyManager *keyManager = nullptr;
    const IContextLogger *ctx = nullptr;
    bool cleanupRequired = false;
};

class TransformCallbackAssociation
{
public:
    TransformCallbackAssociation(CIndexTransformCallback &callback, IKeyManager *manager, const IContextLogger *logger)
        : callback(callback)
    {
        callback.setManager(manager, logger);
    }
    ~TransformCallbackAssociation() { callback.setManager(nullptr, nullptr); }
    TransformCallbackAssociation(const TransformCallbackAssociation &) = delete;
    TransformCallbackAssociation &operator=(const TransformCallbackAssociation &) = delete;

private:
    CIndexTransformCallback &callback;
};
