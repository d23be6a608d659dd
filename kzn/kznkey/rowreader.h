#pragma once

#include "kzn/kznfile/indexmanager.h"
#include "kzn/kznfile/translatorset.h"
#include "kzn/kznkey/channelfile.h"
#include "platform/core/buffer.h"

struct IDynamicTransform;

/// What readers of a channel's file have in common.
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
    virtual offset_t tellRow() const = 0; // where the stored form of the last row begins
    void useSubFile(unsigned subFile);
    /// Stored rows as the query wants them.
    const byte *translate(const byte *row);

    const Linked<const ChannelFile> file;
    const Linked<const ITranslatorSet> translators;

private:
    const IDynamicTransform *translator = nullptr; // of the sub file in use
    MemoryBuffer translated;                       // the last row
};

/// In the fields of what is stored in that sub file.
void copyFilter(const RowFilter &filter, const ITranslatorSet &translators, unsigned subFile, RowFilter &out);

/// New. All rows of the stream that pass the filter.
[[nodiscard]] IDirectReader *createStreamReader(const ChannelFile &file, ChannelStream *taken, const RowFilter &filter,
                                                bool returnsGroups, const ITranslatorSet *translators);
