// Translates the rows of a resolved file to the rows that a query reads.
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

/// Has the stored format of each subfile, and the translators to the rows that are wanted. It never changes, and any
/// thread may use it.
///
/// Stored rows and wanted rows are in their disk form. Everything that is borrowed lives as long as the set.
class ITranslatorSet : public IInterface
{
public:
    // These return null if the rows or conditions fit as they are, and for a number beyond the last subfile
    virtual const IDynamicTransform *queryTranslator(unsigned subFile) const = 0;
    /// Translates conditions from the fields of the wanted rows, which helpers use, to the stored fields.
    virtual const IKeyTranslator *queryKeyTranslator(unsigned subFile) const = 0;

    [[nodiscard]] virtual ISourceRowPrefetcher *getPrefetcher(unsigned subFile) const = 0; // new reference
    /// Never returns null. For a superfile without members, 0 returns the layout that the query expects.
    virtual IOutputMetaData *queryActualLayout(unsigned subFile) const = 0;
    /// Whether a byte after each stored row says if its group ends.
    virtual bool isGrouped(unsigned subFile) const = 0;
    virtual int queryTargetFormatCrc() const = 0; // for the wanted rows
    /// The format that the query was compiled to find in the file.
    virtual const RtlRecord &queryTargetFormat() const = 0;
    virtual bool isTranslating() const = 0;            // whether any subfile is translated
    virtual bool isTranslatingKeyed() const = 0;       // whether fields that order an index are changed
    virtual bool hasConsistentTranslation() const = 0; // whether all subfiles are translated in the same way
};

/// What is known about the rows of a subfile.
struct StoredRows
{
    const char *fileName;
    bool isPresent; // whether this node knows where its parts are
    FileFormatMode fileMode;
    int formatCrc;           // 0 if unknown
    IOutputMetaData *layout; // null if unknown
};

/// The rows that a query wants.
struct WantedRows
{
    int projectedFormatCrc; // 0 for no translation, as for text formats
    IOutputMetaData *projected;
    int expectedFormatCrc; // 0 if unknown
    IOutputMetaData *expected;
    RecordTranslationMode mode;
    FileFormatMode fileMode;
    const char *queryName;
};

/// Returns a new reference. Throws error 1411, or an error of the translation library, if a subfile cannot be
/// translated to the wanted rows.
[[nodiscard]] ITranslatorSet *createTranslatorSet(const std::vector<StoredRows> &subFiles, const WantedRows &wanted);
