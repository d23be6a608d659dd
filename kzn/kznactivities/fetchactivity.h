#pragma once

#include "kzn/kznactivities/factory.h"
#include "kzn/kznfile/fileioarray.h"
#include "kzn/kznfile/translatorset.h"
#include "platform/io/stream.h"
#include "platform/runtime/activities/fetch.h"

/// What a channel has of a data file. Both null: there is no such file.
struct FetchedFile
{
    Linked<ITranslatorSet> translators;
    Linked<IFileIOArray> parts;
};

/// Of the activities that read records of a data file at given positions.
class FetchActivityFactory : public CAgentActivityFactory
{
public:
    FetchActivityFactory(const ActivityNode &node, const char *name, IHVundFetchContext &context);

    FetchedFile openFile(const IResolvedFile &file, IHVundFetchContext &context, unsigned channel) const;
    const FetchedFile &queryFile() const { return file; }

private:
    FetchedFile file; // of a fixed name
};

/// Answers all entries of a request in one reply. Each begins with its part, behind which the records are read until an
/// entry names another one.
class FetchActivity : public CQuirnAgentActivity
{
public:
    FetchActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet, const FetchActivityFactory &factory)
        : CQuirnAgentActivity(logctx, packet, factory), factory(factory), file(factory.queryFile())
    {
    }

protected:
    virtual IHVundFetchContext &queryFetchContext() const = 0; // the helper's

    void setPartNo(bool fileChanged) override;
    RtlText queryDynamicFileName() const override { return RtlText(queryFetchContext().getFileName()); }
    void setVariableFileInfo() override
    {
        file = factory.openFile(*varFileInfo, queryFetchContext(), queryHeader().channel);
    }

    bool nextEntry(); // reads its part
    /// Of parts that an optional file lacks there is nothing to read.
    bool isPartMissing() const { return !stream; }
    /// To the place that a position means within the open part. Answers it.
    offset_t seek(uint64_t position);
    /// The stored record there, as the query wants it. Valid until the next call.
    const byte *readRecord(uint64_t position);
    /// Makes a row of the text there. A value that does not fit its field is told with its place.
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
    Owned<ISerialInputStream> stream; // over the open part

private:
    [[noreturn]] void failRecord(const IException &failure, uint64_t position) const;

    offset_t base = 0; // of the open part within its file
    CVundContiguousRowBuffer record;
    Owned<ISourceRowPrefetcher> prefetcher;
    MemoryBuffer translated;
};
