// How the rows of a resolved file become the rows that a query reads.
#pragma once

#include "platform/core/refcount.h"
#include "platform/runtime/fileformat.h"
#include "platform/runtime/translationmode.h"

#include <vector>

class RtlRecord;
struct IDynamicTransform;
struct IKeyTranslator;
struct IOutputMetaData;
struct ISourceRowPrefetcher;

/// For each sub file what is stored there, and what makes the wanted rows of it. Never changes; any thread.
///
/// Stored rows and wanted ones are in their disk form. What is borrowed lives as long as the set.
class ITranslatorSet : public IInterface
{
public:
    // Null: the rows, or the conditions, fit as they are. Also past the last sub file
    virtual const IDynamicTransform *queryTranslator(unsigned subFile) const = 0;
    /// From the fields of the wanted rows, in which helpers give their conditions, to the stored ones.
    virtual const IKeyTranslator *queryKeyTranslator(unsigned subFile) const = 0;

    [[nodiscard]] virtual ISourceRowPrefetcher *getPrefetcher(unsigned subFile) const = 0; // new
    /// Never null. Of a superfile without members, 0 is the layout that the query expects.
    virtual IOutputMetaData *queryActualLayout(unsigned subFile) const = 0;
    virtual bool isGrouped(unsigned subFile) const = 0; // a byte behind each stored row tells whether its group ends
    virtual int queryTargetFormatCrc() const = 0;       // of the wanted rows
    virtual const RtlRecord &queryTargetFormat() const = 0; // what the query was compiled to find in the file
    virtual bool isTranslating() const = 0;                 // any sub file
    virtual bool isTranslatingKeyed() const = 0;            // changes fields that order an index
    virtual bool hasConsistentTranslation() const = 0;      // all sub files alike
};

/// What is known of the rows of a sub file.
struct StoredRows
{
    const char *fileName;
    bool isPresent; // this node knows where its parts lie
    FileFormatMode fileMode;
    int formatCrc;           // 0: unknown
    IOutputMetaData *layout; // null: unknown
};

/// What a query makes of them.
struct WantedRows
{
    int projectedFormatCrc; // 0: no translation, as for text formats
    IOutputMetaData *projected;
    int expectedFormatCrc; // 0: unknown
    IOutputMetaData *expected;
    RecordTranslationMode mode;
    FileFormatMode fileMode;
    const char *queryName;
};

/// New. 1411, or the error of the translation library, when some sub file cannot be read as wanted.
[[nodiscard]] ITranslatorSet *createTranslatorSet(const std::vector<StoredRows> &subFiles, const WantedRows &wanted);
