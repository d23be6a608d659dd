#pragma once

#include "kzn/kznactivities/factory.h"
#include "kzn/kznfile/fileioarray.h"
#include "kzn/kznfile/translatorset.h"
#include "platform/io/stream.h"
#include "platform/runtime/activities/fetch.h"

/// The parts of a data file that a channel has. Both members are null if there is no such file.
struct FetchedFile
{
    Linked<ITranslatorSet> translators;
    Linked<IFileIOArray> parts;
};

/// Base of the factories of activities that read records of a data file at given positions.
class FetchActivityFactory : public CAgentActivityFactory
{
public:
    FetchActivityFactory(const ActivityNode &node, const char *name, IHVundFetchContext &context);

    FetchedFile openFile(const IResolvedFile &file, IHVundFetchContext &context, unsigned channel) const;
    const FetchedFile &queryFile() const { return file; }

private:
    FetchedFile file; // set if the name of the file is fixed
};

/// Base of activities that answer all entries of a request in one reply. Each entry begins with its part. The records
/// of a part are read until an entry names another part.
class FetchActivity : public CQuirnAgentActivity
{
public:
    FetchActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet, const FetchActivityFactory &factory)
        : CQuirnAgentActivity(logctx, packet, factory), factory(factory), file(factory.queryFile())
    {
    }

protected:
    virtual IHVundFetchContext &queryFetchContext() const = 0; // returns the helper

    void setPartNo(bool fileChanged) override;
    RtlText queryDynamicFileName() const override { return RtlText(queryFetchContext().getFileName()); }
    void setVariableFileInfo() override
    {
        file = factory.openFile(*varFileInfo, queryFetchContext(), queryHeader().channel);
    }

    bool nextEntry(); // also reads the entry's part
    /// Whether the file is optional and lacks this part. Then there is nothing to read.
    bool isPartMissing() const { return !stream; }
    /// Moves the stream to the place of this position in the open part, and returns the place.
    offset_t seek(uint64_t position);
    /// Returns the record at this position, in the format that the query wants. It is valid until the next call.
    const byte *readRecord(uint64_t position);
    /// Makes a row from the text at this position. If a value does not fit its field, the failure names the position.
    template <class Transform> size32_t namingRecord(uint64_t position, const Transform &transform) const
    {
        try {
            return transform();
        } catch (IException *e) {
            const Owned<IException> failure(e);
            if (e->errorCode() == errorBadText || e->errorCode() == RtlErrNumberRange)
                failRecord(*failure, position);
            throw failure.getLink();
        }
    }
    void noteStats(unsigned accepted, unsigned rejected);

    const FetchActivityFactory &factory;
    FetchedFile file;
    Owned<ISerialInputStream> stream; // reads the open part

private:
    [[noreturn]] void failRecord(const IException &failure, uint64_t position) const;

    offset_t base = 0; // where the open part begins in its file
    CVundContiguousRowBuffer record;
    Owned<ISourceRowPrefetcher> prefetcher;
    MemoryBuffer translated;
};
