#pragma once

#include "kzn/kznfile/directreader.h"
#include "platform/runtime/filter.h"

class IFileIOArray;
class IPropertyTree;
class IQuirnContextLogger;
class ITranslatorSet;

/// Conditions that can say how well an index suits them.
class ScoredRowFilter : public RowFilter
{
public:
    unsigned scoreKey(const UnsignedArray &sortFields) const; // counts fields up to the first one without a condition
    unsigned getMaxScore() const;                             // the score of an index over all fields with conditions
};

/// The parts of a flat file that belong to a channel. They are on disk or, if they were preloaded, in memory, where
/// they may be indexed. Any thread may use it.
///
/// Filters are those of the helper, for the fields of the rows that the query wants. They are copied, and the readers
/// translate them to what each subfile contains. If there are no translators, because the file is optional and does not
/// exist, there are no rows.
class IInMemoryIndexManager : public IInterface
{
public:
    /// Sets the parts; later calls do not replace them. `preload` reads them into memory, unless that was done before.
    virtual void load(IFileIOArray *files, bool preload) = 0;
    /// Adds the new indexes of a "MemIndex" element. It contains "FieldSet" elements, which consist of "Field" elements
    /// with "@name". Loads the file into memory. If the file cannot be indexed, this is logged, and there are no
    /// indexes.
    virtual void setKeyInfo(const IPropertyTree &indexInfo) = 0;

    // These return new readers
    /// Reads in the order of the index that suits the filter best. Returns null if there is none.
    virtual IDirectReader *selectKey(const ScoredRowFilter &filter, const ITranslatorSet *translators,
                                     const IQuirnContextLogger &logctx) const = 0;
    /// Continues from the position that a keyed reader has serialized, possibly on another agent.
    virtual IDirectReader *selectKey(MemoryBuffer &serializedPos, const ScoredRowFilter &filter,
                                     const ITranslatorSet *translators) const = 0;
    /// Reads all rows from `readPos` on, or the share `partNo` (from 0) of `numParts` readers that read in parallel. A
    /// file with groups can also be read without the ends of its groups.
    virtual IDirectReader *createReader(const RowFilter &filter, bool returnsGroups, offset_t readPos, unsigned partNo,
                                        unsigned numParts, const ITranslatorSet *translators) const = 0;
};

/// Returns a new manager. It has no rows until it is loaded. `recInfo` describes the stored rows.
IInMemoryIndexManager *createInMemoryIndexManager(const RtlRecord &recInfo, bool isOpt, const char *fileName);
