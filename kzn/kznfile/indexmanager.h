#pragma once

#include "kzn/kznfile/directreader.h"
#include "platform/runtime/filter.h"

class IFileIOArray;
class IPropertyTree;
class IQuirnContextLogger;
class ITranslatorSet;

/// Conditions that tell how well an index serves them.
class ScoredRowFilter : public RowFilter
{
public:
    unsigned scoreKey(const UnsignedArray &sortFields) const; // up to the first field without a condition
    unsigned getMaxScore() const;                             // of an index over all of them
};

/// A channel's share of a flat file: on disk or, when preloaded, in memory, where it may be indexed. Any thread.
///
/// Filters are given as the helper made them, in the fields of the rows that the query wants, and are copied: the
/// readers translate them to what each sub file holds. Without translators (an optional file that does not exist)
/// there are no rows.
class IInMemoryIndexManager : public IInterface
{
public:
    /// The parts of the first call stay; `preload` reads them into memory, once.
    virtual void load(IFileIOArray *files, bool preload) = 0;
    /// Adds the indexes of a "MemIndex" element, those that are new: "FieldSet" elements of "Field" with "@name".
    /// Loads the file into memory. One that cannot be indexed stays without; that is logged.
    virtual void setKeyInfo(const IPropertyTree &indexInfo) = 0;

    // New readers
    /// In the order of the index that suits the filter best; null when none does.
    virtual IDirectReader *selectKey(const ScoredRowFilter &filter, const ITranslatorSet *translators,
                                     const IQuirnContextLogger &logctx) const = 0;
    /// Goes on where a keyed reader, maybe another agent's, has serialized its position.
    virtual IDirectReader *selectKey(MemoryBuffer &serializedPos, const ScoredRowFilter &filter,
                                     const ITranslatorSet *translators) const = 0;
    /// All rows, from `readPos` on, or the share `partNo` (from 0) of `numParts` readers that read side by side. A file
    /// in groups can also be read without their ends.
    virtual IDirectReader *createReader(const RowFilter &filter, bool returnsGroups, offset_t readPos, unsigned partNo,
                                        unsigned numParts, const ITranslatorSet *translators) const = 0;
};

/// New, with no rows until it is loaded. `recInfo`: the stored rows.
IInMemoryIndexManager *createInMemoryIndexManager(const RtlRecord &recInfo, bool isOpt, const char *fileName);
