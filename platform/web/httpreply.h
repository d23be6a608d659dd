#pragma once

#include "platform/web/httphelper.h"
#include "platform/web/replypart.h"

#include <memory>
#include <vector>

/// Collects an HTTP reply. Nothing is sent before the reply ends, so a failure can still replace it, and its length is
/// known. Its members are stored one after another, as they will be sent. It has no lock.
class HttpReply
{
public:
    HttpReply() {} // not defaulted: reset would clear all of it first
    void reset()
    {
        StringBuffer room;
        if (text.length() < firstRoom)
            room = std::move(text); // the next reply reuses this memory
        std::destroy_at(this);
        std::construct_at(this);
        room.clear();
        text = std::move(room);
    }
    /// Call it after reset. For a request that is not HTTP, the reply is inactive. `client`: as keyOfClient.
    void begin(const HttpHelper &http, uint64_t client, RunPlace &place)
    {
        this->client = client;
        this->place = &place;
        active = http.isHttp();
        headAlone = http.wantsHeadAlone();
    }
    /// If this is false, everything that is written is sent unchanged.
    bool isActive() const { return active; }
    void passThrough() { active = false; }

    void setMode(const char *queryName, bool isArray, const HttpHelper &http);
    bool hasMode() const { return modeSet; }
    void setKeepAlive(bool on) { keepAlive = on; }
    void setStatus(const char *line) { status = line; } // `line` has the code and the phrase, and must be a literal
    void setAdaptiveRoot(bool on) { adaptiveRoot = on; }

    /// Starts a member and returns its text, which may be written to until the member ends.
    StringBuffer &startMember(TextMarkupFormat memberMarkup, bool isError = false);
    void endMember(bool keep); // needs no memory, because destructors call it
    void append(unsigned length, const void *data);
    void append(ReplyPart &&taken);
    /// `member` is the number in an array. -1: the whole request failed, and the reply gets this status, as in
    /// setStatus.
    void fail(IException *e, const char *newStatus, int member);

    /// Ends the reply, which is inactive afterwards. `out` gets the head and the beginning of the body. The parts have
    /// the rest. Returns the length of all.
    uint64_t end(StringBuffer &out);
    std::vector<ReplyPart> takeParts(StringBuffer &&first);
    void appendTo(StringBuffer &out) const; ///< what takeParts would return after the first

private:
    // Is enough for most replies. The heap is slower for pieces of more than 4 KiB.
    static constexpr unsigned firstRoom = 0x0F00;

    bool isJson() const { return modeSet && sent == MarkupFmt_JSON; }
    StringBuffer encodedName() const; // returns the name of the query, encoded for the markup
    void prepareToAppend();
    uint64_t length() const;
    void clear();
    void enclose(StringBuffer &before);
    void writeXmlError(IException *e, int member, StringBuffer &out) const;
    void writeFault(IException *e, StringBuffer &out) const;
    void writeJsonError(IException *e, int member, StringBuffer &out) const;

    uint64_t client = 0; // as keyOfClient
    RunPlace *place = nullptr;
    bool headAlone = false;
    bool active = false, modeSet = false, isArray = false, keepAlive = false, adaptiveRoot = false;
    bool isSoap = false, isSoap12 = false;
    TextMarkupFormat markup = MarkupFmt_Unknown;
    TextMarkupFormat sent = MarkupFmt_Unknown; // the same as `markup`, unless a single member has its own
    StringBuffer queryName;
    const char *status = "200 OK";

    std::vector<ReplyPart> full; // finished parts, which come before `text`
    StringBuffer text;
    const char *closing = ""; // ends the last member; still to be written
    bool hasMembers = false;  // whether a member has ended
    // These describe the current member.
    bool memberOpen = false;
    bool isWrapped = false; // in JSON: the member has its own braces
    // These tell where it starts.
    size_t fullBefore = 0;
    unsigned textBefore = 0, textStart = 0; // with and without what precedes its own text
};

/// Ends the status line of a reply that is sent now, and adds its "Date" field.
void appendDate(StringBuffer &out);
/// Appends <Exception><Source>..</Source><Code>..</Code><Message>..</Message></Exception>.
StringBuffer &appendExceptionElement(StringBuffer &out, int code, const char *message);
/// Appends the start tag of a query's response, for any query name. `sequence` is the number of a member, or below 0.
StringBuffer &appendResponseTag(StringBuffer &out, const char *queryName, int sequence);
/// Returns the error code that clients see.
int queryClientErrorCode(const IException *e);
