#pragma once

#include "kzn/kzn/settings.h"
#include "platform/runtime/activities/disk.h"
#include "platform/tree/xml.h"
#include "tests/kit/errors.h"
#include "tests/kit/fileagent.h"
#include "tests/kit/helpers.h"
#include "tests/kit/memoryfile.h"
#include "tests/kit/rows.h"

#include <gmock/gmock.h>

class AgentActivities : public testing::Test, protected FileAgent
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
            addPart(toBytes(text.substr(from, end - from), grouped));
            from = end + 1;
        }
    }
    void storeText(std::vector<std::string> parts)
    {
        stored.layout.take(createRecordMeta("string line"));
        stored.parts.clear();
        for (const std::string &part : parts)
            addPart(part);
    }
    void addPart(const std::string &bytes)
    {
        stored.parts.push_back([bytes] { return new MemoryFile(bytes); });
    }
    std::string toBytes(const std::string &text, bool grouped);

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
    std::string describe(IMessageResult &reply, IOutputMetaData &meta);
};
