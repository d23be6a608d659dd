#pragma once

// Activities of agents over files in memory, asked as a server asks them.

#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/agentcontext.h"
#include "kzn/kznfile/fileioarray.h"
#include "kzn/kznfile/indexmanager.h"
#include "kzn/kznfile/translatorset.h"
#include "kzn/kznplan/dispatch.h"
#include "kzn/kznstate/packagenode.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/activities/disk.h"
#include "platform/tree/xml.h"
#include "tests/kit/agents.h"
#include "tests/kit/file.h"
#include "tests/kit/memoryfile.h"
#include "tests/kit/rows.h"

#include <gmock/gmock.h>

inline std::string errorOf(const std::function<void()> &call)
{
    try {
        call();
        return "";
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer text;
        return describeError(e, text).text();
    }
}

struct StoredFile
{
    Owned<IOutputMetaData> layout;
    std::vector<std::string> parts;
    Owned<IPropertyTree> properties;
};

class DataFile final : public TestFile
{
public:
    explicit DataFile(const StoredFile &stored) : TestFile("a::file", 1), stored(stored) {}

    ITranslatorSet *getTranslators(int projectedCrc, IOutputMetaData *projected, int expectedCrc,
                                   IOutputMetaData *expected, RecordTranslationMode mode, FileFormatMode fileMode,
                                   const char *queryName) const override
    {
        IOutputMetaData *layout = stored.layout.get();
        return createTranslatorSet({{"a::file", true, fileMode, int(rtlFormatCrc(layout)), layout}},
                                   {projectedCrc, projected, expectedCrc, expected, mode, fileMode, queryName});
    }
    IInMemoryIndexManager *getIndexManager(bool isOpt, unsigned channel, IOutputMetaData *layout,
                                           bool preload) const override
    {
        Owned<CFileIOArray> files(new CFileIOArray);
        offset_t base = 0;
        for (unsigned i = 0; i < stored.parts.size(); ++i) {
            const bool isHere = i % numChannels == channel - 1;
            files->addFile(isHere ? new MemoryFile(stored.parts[i]) : nullptr, base, 0, "a::file", 0);
            base += stored.parts[i].size();
        }
        Owned<IInMemoryIndexManager> manager(
            createInMemoryIndexManager(layout->queryRecordAccessor(true), isOpt, "a::file"));
        manager->load(files.get(), preload);
        return manager.detach();
    }
    const IPropertyTree *queryProperties() const override { return stored.properties.get(); }

private:
    const StoredFile &stored;
};

/// One file, "a::file".
class DataPackageNode : public CPackageNodeOf<IQuirnPackage>
{
public:
    explicit DataPackageNode(const StoredFile &stored) : CPackageNodeOf(nullptr), stored(stored) {}

    const IResolvedFile *lookupFileName(const char *name, bool opt, bool, bool, IConstWorkUnit *, bool,
                                        bool) const override
    {
        if (!strcmp(name, "a::file"))
            return new DataFile(stored);
        if (!opt)
            throwErrorf(1410, "Could not resolve filename %s", name);
        return nullptr;
    }
    IQuirnWriteHandler *createWriteHandler(const char *, bool, bool, const StringArray &, IConstWorkUnit *,
                                           bool) const override
    {
        return nullptr;
    }
    IPTreeIterator *getInMemoryIndexInfo(const IPropertyTree &) const override { return nullptr; }
    void setHash(hash64_t) override {}
    RecordTranslationMode getSysFieldTranslationEnabled() const override { return RecordTranslationMode::Payload; }
    void checkPreload() override {}

private:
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
    ActivityArray *loadGraph(const IPropertyTree &) override { return nullptr; }
};

class AgentActivities : public testing::Test
{
protected:
    /// The file's rows as text, "|" where a group ends, "/" between the parts. Of fields without child rows.
    void store(const char *layout, const std::string &text)
    {
        const bool grouped = text.find('|') != text.npos;
        stored.layout.take(createRecordMeta(layout, grouped));
        stored.parts.clear();
        for (size_t from = 0; from <= text.size();) {
            const size_t end = std::min(text.find('/', from), text.size());
            stored.parts.push_back(toBytes(text.substr(from, end - from), grouped));
            from = end + 1;
        }
    }
    void storeText(std::vector<std::string> parts)
    {
        stored.layout.take(createRecordMeta("string line"));
        stored.parts = std::move(parts);
    }
    std::string toBytes(const std::string &text, bool grouped);

    Owned<IAgentActivityFactory> createFactory(VundActivityKind kind, HelperFactory helper, const char *more = "",
                                               unsigned channel = 1)
    {
        tree.take(createPTreeFromXMLString(("<node id='7'>" + std::string(more) + "</node>").c_str()));
        query.take(new DataQuery(*package, channel));
        return Owned<IAgentActivityFactory>(findAgentActivity(kind)({7, 3, kind, *query, helper, *tree}));
    }
    /// All replies for one channel, with " + " between them.
    std::string ask(VundActivityKind kind, HelperFactory helper, const char *more = "", unsigned channel = 1)
    {
        std::string answer, failure = errorOf([&] { answer = askAll(kind, helper, more, channel); });
        return answer + failure;
    }
    std::string askAll(VundActivityKind kind, HelperFactory helper, const char *more, unsigned channel)
    {
        Owned<IAgentActivityFactory> factory = createFactory(kind, helper, more, channel);
        Owned<IHVundArg> format(helper());
        std::string all, continuation;
        do {
            Owned<IMessageResult> reply = serve(*factory, continuation, channel);
            if (!reply)
                return all + "(nothing)";
            all += (continuation.empty() ? "" : " + ") + describe(*reply, *format->queryOutputMeta());
            unsigned length;
            const void *meta = reply->getMessageMetadata(length);
            continuation.assign(static_cast<const char *>(meta), length);
        } while (!continuation.empty());
        return all;
    }
    Owned<IMessageResult> serve(const IAgentActivityFactory &factory, const std::string &continuation,
                                unsigned channel = 1, const std::function<void(IQuirnAgentActivity &)> &before = {});
    std::string describe(IMessageResult &reply, IOutputMetaData &meta);

    std::string context = std::string(4, '\0'); // an empty parent extract
    StoredFile stored;
    const Owned<const IQuirnPackage> package{new CResolvedPackage<DataPackageNode>(stored)};
    Owned<IPropertyTree> tree;
    Owned<DataQuery> query;
    AgentContextLogger logctx;
    LocalAgents agents{[](TestActivity &) -> IMessagePacker * { return nullptr; }};
    Request request;
};
