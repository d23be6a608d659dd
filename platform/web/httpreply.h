#pragma once

#include "platform/core/buffer.h"
#include "platform/web/httphelper.h"
#include "platform/web/replyroom.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

/// An HTTP reply until it is sent: nothing leaves before its end, so a failure can still replace it and its length is
/// known. Not locked.
class HttpReply
{
public:
    void reset()
    {
        std::destroy_at(this);
        std::construct_at(this);
    }
    void begin(const HttpHelper &http) // after reset; not HTTP: inactive
    {
        active = http.isHttp();
        headAlone = http.wantsHeadAlone();
    }
    /// False: what is written goes out as it is.
    bool isActive() const { return active; }
    void passThrough() { active = false; }
    bool isHeadAlone() const { return headAlone; } // its length is that of the body which is not sent

    void setMode(const char *queryName, bool isArray, const HttpHelper &http);
    bool hasMode() const { return modeSet; }
    void setKeepAlive(bool on) { keepAlive = on; }
    void setAdaptiveRoot(bool on) { adaptiveRoot = on; }

    void startMember(TextMarkupFormat markup);
    void endMember(bool keep);
    void append(unsigned length, const void *data);
    void append(MemoryBuffer &&taken);
    void fail(IException *e, bool isClientsFault, int member); // member of an array, or -1: the whole request

    /// The whole body in pieces that live until reset. Inactive afterwards.
    std::vector<std::string_view> compose();
    /// After compose, which settles the type.
    void writeHead(uint64_t contentLength, std::string &out) const;

private:
    struct Member
    {
        TextMarkupFormat markup = MarkupFmt_Unknown;
        bool isError = false;
        bool isOwn = false; // the last part grows
        std::vector<MemoryBuffer> parts;
        bool isEmpty() const { return parts.empty(); }
    };
    bool isSoap() const { return envelope; }
    std::string encodedName() const; // of the query, for the markup
    Member &ensureMember();
    void composeJson(std::vector<std::string_view> &out);
    static void addParts(const Member &member, std::vector<std::string_view> &out);
    void writeXmlError(IException *e, int member, StringBuffer &out) const;
    void writeFault(IException *e, StringBuffer &out) const;
    void writeJsonError(IException *e, int member, StringBuffer &out) const;

    ReplyRoom room; // goes last
    bool headAlone = false;
    bool active = false, modeSet = false, isArray = false, keepAlive = false, adaptiveRoot = false;
    bool envelope = false, isSoap12 = false, memberOpen = false;
    TextMarkupFormat markup = MarkupFmt_Unknown;
    std::string queryName;
    const char *status = "200 OK";
    std::vector<Member> members;
    // Of the reply that is sent
    const char *contentType = "";
    std::string before, after;
};

/// <Exception><Source>..</Source><Code>..</Code><Message>..</Message></Exception>
StringBuffer &appendExceptionElement(StringBuffer &out, const char *source, int code, const char *message);
/// The start tag of a query's response, whatever its name is; the number of a member when it is not below 0.
StringBuffer &appendResponseTag(StringBuffer &out, const char *queryName, int sequence);
/// The code that clients see.
int queryClientErrorCode(const IException *e);
