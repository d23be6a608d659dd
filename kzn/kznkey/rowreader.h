#pragma once

#include "kzn/kznfile/indexmanager.h"
#include "kzn/kznfile/translatorset.h"
#include "kzn/kznkey/channelfile.h"
#include "platform/core/buffer.h"

struct IDynamicTransform;

/// Base of the readers of a channel's file.
class ChannelReader : public CInterfaceOf<IDirectReader>
{
public:
    ChannelReader(const ChannelFile &file, const ITranslatorSet *translators) : file(&file), translators(translators) {}

    uint64_t getFilePosition(const void *) override { return file->toFilePosition(tellRow()); }
    uint64_t getLocalFilePosition(const void *) override { return file->toLocalPosition(tellRow()); }
    const char *queryLogicalFilename(const void *) override
    {
        return file->queryLogicalName(file->findPart(tellRow()));
    }
    const byte *lookupBlob(uint64_t id) override;

protected:
    virtual offset_t tellRow() const = 0; // returns where the stored form of the last row begins
    void useSubFile(unsigned subFile);
    /// Returns a stored row in the format that the query wants.
    const byte *translate(const byte *row);

    const Linked<const ChannelFile> file;
    const Linked<const ITranslatorSet> translators;

private:
    const IDynamicTransform *translator = nullptr; // for the current subfile
    MemoryBuffer translated;                       // the last row
};

/// Translates the filter to the fields that are stored in this subfile.
void copyFilter(const RowFilter &filter, const ITranslatorSet &translators, unsigned subFile, RowFilter &out);

/// Returns a new reader for all rows of the stream that pass the filter.
[[nodiscard]] IDirectReader *createStreamReader(const ChannelFile &file, ChannelStream *taken, const RowFilter &filter,
                                                bool returnsGroups, const ITranslatorSet *translators);
