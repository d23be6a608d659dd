#pragma once

#include "platform/core/buffer.h"
#include "platform/web/httphelper.h"
#include "platform/web/memoryroom.h"

#include <memory>
#include <vector>

/// An HTTP reply until it is sent: nothing leaves before its end, so a failure can still replace it and its length is
/// known. Its members stand one behind the other, as they will be sent. Not locked.
class HttpReply
{
public:
    HttpReply() {} // not defaulted: reset would clear all of it first
    void reset()
    {
        StringBuffer room;
        if (text.length() < firstRoom)
            room = std::move(text); // the next reply finds it
        std::destroy_at(this);
        std::construct_at(this);
        room.clear();
        text = std::move(room);
    }
    void begin(const HttpHelper &http) // after reset; not HTTP: inactive
    {
        active = http.isHttp();
        headAlone = http.wantsHeadAlone();
    }
    /// False: what is written goes out as it is.
    bool isActive() const { return active; }
    void passThrough() { active = false; }

    void setMode(const char *queryName, bool isArray, const HttpHelper &http);
    bool hasMode() const { return modeSet; }
    void setKeepAlive(bool on) { keepAlive = on; }
    void setStatus(const char *line) { status = line; } // code and phrase; a literal
    void setAdaptiveRoot(bool on) { adaptiveRoot = on; }

    /// Gives its text, which may be written to until its end.
    StringBuffer &startMember(TextMarkupFormat memberMarkup, bool isError = false);
    void endMember(bool keep); // needs no memory, for destructors call it
    void append(unsigned length, const void *data);
    void append(MemoryBuffer &&taken);
    void fail(IException *e, bool isClientsFault, int member); // member of an array, or -1: the whole request

    /// Ends the reply, which is inactive afterwards. `out` gets its head and the beginning of its body; the rest
    /// follows in the parts. Returns the length of the body.
    uint64_t end(StringBuffer &out);
    std::vector<MemoryBuffer> takeParts();
    template <class F> void forEachPart(F visit) const
    {
        for (const MemoryBuffer &part : full)
            visit(part.length(), reinterpret_cast<const char *>(part.toByteArray()));
        visit(text.length(), text.text());
    }

private:
    // Enough for most replies. The heap is slower to give pieces of more than 4 KiB.
    static constexpr unsigned firstRoom = 0x0F00;

    bool isSoap() const { return envelope; }
    bool isJson() const { return modeSet && sent == MarkupFmt_JSON; }
    StringBuffer encodedName() const; // of the query, for the markup
    void keepText();
    void clear();
    void enclose(StringBuffer &before);
    void writeXmlError(IException *e, int member, StringBuffer &out) const;
    void writeFault(IException *e, StringBuffer &out) const;
    void writeJsonError(IException *e, int member, StringBuffer &out) const;

    ReplyRoom room; // goes last
    bool headAlone = false;
    bool active = false, modeSet = false, isArray = false, keepAlive = false, adaptiveRoot = false;
    bool envelope = false, isSoap12 = false;
    TextMarkupFormat markup = MarkupFmt_Unknown;
    TextMarkupFormat sent = MarkupFmt_Unknown; // the same, unless a single member has its own
    StringBuffer queryName;
    const char *status = "200 OK";

    std::vector<MemoryBuffer> full; // what does not grow any more, in front of the text
    StringBuffer text;
    const char *closing = ""; // of the last member that has ended; still to be written
    bool hasMembers = false;  // that have ended
    // The present member
    bool memberOpen = false;
    bool isWrapped = false; // JSON: in braces of its own
    // Where it starts
    size_t fullBefore = 0;
    unsigned textBefore = 0, textStart = 0; // with and without what stands before its own text
};

/// Ends the status line of a reply that is sent now, and adds its "Date" field.
void appendDate(StringBuffer &out);
/// <Exception><Source>..</Source><Code>..</Code><Message>..</Message></Exception>
StringBuffer &appendExceptionElement(StringBuffer &out, const char *source, int code, const char *message);
/// The start tag of a query's response, whatever its name is; the number of a member when it is not below 0.
StringBuffer &appendResponseTag(StringBuffer &out, const char *queryName, int sequence);
/// The code that clients see.
int queryClientErrorCode(const IException *e);
