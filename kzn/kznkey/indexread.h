// What all reads of an index have in common, on the server and on agents.
#pragma once

#include "kzn/kznfile/filecache.h"
#include "kzn/kznfile/translatorset.h"
#include "platform/index/keyindex.h"
#include "platform/runtime/transform.h"

#include <algorithm>

class IResolvedFile;
struct IHVundIndexReadBaseArg;

/// Describes the rows of an index: how the query expects them to be stored, and in which format it wants them.
struct IndexFormat
{
    IndexFormat(IOutputMetaData *projected, unsigned projectedCrc, IOutputMetaData *expected, unsigned expectedCrc)
        : projected(&rtlNeedMeta(projected)), expected(&rtlNeedMeta(expected)), projectedCrc(projectedCrc),
          expectedCrc(expectedCrc), record(this->projected->queryRecordAccessor(true))
    {
    }
    explicit IndexFormat(IHVundIndexReadBaseArg &helper);

    /// The format that the helper gets, and the one that it expects in the file.
    const Linked<IOutputMetaData> projected, expected;
    const unsigned projectedCrc, expectedCrc;
    const RtlRecord &record; // for the helper's rows and conditions
};

/// The keys of an index, and the translators that turn their rows into those that a query wants. Both are null if there
/// is no such file.
struct ReadIndex
{
    Linked<IKeyArray> keySet;
    Linked<ITranslatorSet> translators;
    Linked<IKeyIndexSet> allKeys; // keys of all parts and subfiles; set by joinKeys
    /// The keys to which the top-level keys lead, if they are read in this process. Null if agents read them.
    Linked<IKeyArray> parts;
    unsigned numParts = 0; // in the largest subfile; includes the top-level key

    void open(const IResolvedFile &file, const IndexFormat &format, RecordTranslationMode mode, bool isOpt,
              unsigned channel, const char *queryName);
    void openParts(const IResolvedFile &file); ///< sets `parts` if the index is small and on this machine
    void clear();
    /// Throws error 1417 if the rows have several layouts, because a merger cannot distinguish them.
    void checkMerging() const;
    void joinKeys(bool isStepped); ///< fills allKeys; throws error 1417 like checkMerging
    bool isEmpty() const { return !keySet || !keySet->length(); }
    IKeyIndex *queryOnlyKey() const; // null if there are several, or none
    /// Whether all rows are in files that this process can read one after another, or merge. Their rows have one
    /// layout.
    bool areWholeFilesHere() const;
    bool areKeysHere() const; // whether everything is read in this process
    /// Whether agents have to be asked for all that this process would otherwise read, because a copy is faulty.
    bool isLeftAlone() const { return faultyCopiesFound.load(std::memory_order_acquire) && isAnyLeftAlone(); }
    /// Calls visit(part, key) for a part of a subfile, or for all of them if `partNo` is 0, until it returns false.
    /// Returns the last result.
    template <class Visit> bool visitParts(unsigned partNo, unsigned subFile, Visit visit) const
    {
        const unsigned end = partNo ? partNo + 1 : parts->length();
        for (unsigned part = std::max(partNo, 1u); part < end; ++part)
            if (IKeyIndexSet *keys = parts->querySet(part))
                if (IKeyIndex *key = keys->queryKey(subFile); key && !visit(part, *key))
                    return false;
        return true;
    }
    const IDynamicTransform *queryTranslator(unsigned subFile) const
    {
        return translators ? translators->queryTranslator(subFile) : nullptr;
    }

private:
    bool isAnyLeftAlone() const;
};

/// Replaces the conditions of an earlier run.
void applyFilter(IKeyManager &manager, IHVundIndexReadBaseArg &helper);

/// Provides transforms with the blobs of the row that they work on.
class CIndexTransformCallback : public IVundIndexCallback
{
public:
    const byte *lookupBlob(uint64_t id) override;
    void finishedRow()
    {
        if (cleanupRequired)
            dropBlobs();
    }
    void setManager(IKeyManager *borrowed, const IContextLogger *logger) // null if there is no current row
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
