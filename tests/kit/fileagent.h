/*
 * Lets a test describe a file by its layout, its parts and its properties, and run agent
 * activities on it. The test fills the StoredFile of a FileAgent, whose constructor has already
 * put a DataFile that refers to it into the package. A factory's query gets this package and so
 * finds the file under its name. DataFile looks into the store at each call, so the store must be
 * filled before a factory or activity asks for it.
 */
#pragma once

// Activities of agents that read one file, and get their requests as from a server.

#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznfile/fileioarray.h"
#include "kzn/kznfile/indexmanager.h"
#include "kzn/kznfile/translatorset.h"
#include "platform/tree/tree.h"
#include "tests/kit/agents.h"
#include "tests/kit/file.h"
#include "tests/kit/package.h"

struct StoredFile
{
    Owned<IOutputMetaData> layout;
    std::vector<std::function<IFileIO *()>> parts; // each function opens a part
    Owned<IPropertyTree> properties;
};

class DataFile final : public TestFile
{
public:
    explicit DataFile(const StoredFile &stored) : TestFile("a::file", 1), stored(stored) {}

    ITranslatorSet *getTranslators(int projectedCrc, IOutputMetaData *projected, int expectedCrc,
                                   IOutputMetaData *expected, RecordTranslationMode mode, FileFormatMode fileMode,
                                   const char *queryName, const IKeyArray *) const override
    {
        // The file counts as its own single subfile. Its stored layout, with the checksum computed
        // from it, is set against the projected and expected layouts of the caller.
        IOutputMetaData *layout = stored.layout.get();
        return createTranslatorSet({{"a::file", true, fileMode, int(rtlFormatCrc(layout)), layout}},
                                   {projectedCrc, projected, expectedCrc, expected, mode, fileMode, queryName});
    }
    IInMemoryIndexManager *getIndexManager(bool isOpt, unsigned channel, IOutputMetaData *layout,
                                           bool preload) const override
    {
        // Each part is opened, even one that belongs to another channel, because its size is
        // needed for the offsets of the parts after it.
        Owned<CFileIOArray> files(new CFileIOArray);
        offset_t base = 0;
        for (unsigned i = 0; i < stored.parts.size(); ++i) {
            // Parts are dealt to the channels in turn. With three channels, channel 2 would have
            // the parts 1, 4 and 7, counted from 0.
            const bool isHere = !channel || i % numChannels == channel - 1; // channel 0: a server reads
            Owned<IFileIO> part(stored.parts[i]());
            // A part of another channel is added as null, so that numbers and offsets agree in all
            // channels. Parts of 10 and 20 bytes get the bases 0 and 10 everywhere.
            files->addFile(isHere ? part.getLink() : nullptr, base, 0, "a::file", 0);
            base += part->size();
        }
        Owned<IInMemoryIndexManager> manager(
            createInMemoryIndexManager(layout->queryRecordAccessor(true), isOpt, "a::file"));
        manager->load(files.get(), preload);
        return manager.detach();
    }
    const IPropertyTree *queryProperties() const override { return stored.properties.get(); }
    unsigned getNumParts() const override { return unsigned(stored.parts.size()); }

private:
    // Not a copy: the store must outlive this file, and later changes to it show at the next call.
    const StoredFile &stored;
};

class DataQuery final : public CQueryFactory
{
public:
    DataQuery(const IQuirnPackage &package, unsigned channel)
        : CQueryFactory({"test", nullptr, package, 4712, channel, false})
    {
    }
    IQuirnAgentContext *createAgentContext(const AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                                           bool hasChildren) const override
    {
        return ::createAgentContext(this, logctx, packet, hasChildren);
    }
    IConstWorkUnit *queryWorkUnit() const override { return nullptr; }

private:
    // There is no graph to load, as FileAgent makes the factory of its activity directly.
    ActivityArray *loadGraph(const IPropertyTree &) override { return nullptr; }
};

/// An agent in the process that has the file "a::file".
class FileAgent
{
public:
    FileAgent()
    {
        package->files["a::file"].set(Owned<DataFile>(new DataFile(stored)).get());
        package->translation = RecordTranslationMode::Payload;
    }
    /// Makes the factory of activity 7. `more` has further elements of its node.
    Owned<IAgentActivityFactory> createFactory(VundActivityKind kind, HelperFactory helper,
                                               const std::string &more = "", unsigned channel = 1);
    /// Returns the reply to one packet, or null. `before` gets the activity before it runs.
    Owned<IMessageResult> serve(const IAgentActivityFactory &factory, const std::string &continuation = "",
                                unsigned channel = 1, const std::function<void(IQuirnAgentActivity &)> &before = {});

    // Declared before the package, so it is destroyed after the package that holds the file
    // referring to it.
    StoredFile stored;
    std::string context = std::string(4, '\0'); // of the packets: an empty parent extract
    AgentContextLogger logctx;
    Owned<IPropertyTree> tree;
    Owned<DataQuery> query;

protected:
    const Owned<TestPackage> package{new TestPackage};
    LocalAgents agents{[](TestActivity &) -> IMessagePacker * { return nullptr; }};
    Request request;
};
