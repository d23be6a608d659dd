#pragma once

#include "platform/web/httphelper.h"
#include "platform/web/unfinishedrequest.h"

#include <string_view>

class SocketInput;

/// A request that is answered with this status and no more: whoever sent it may mean something else than we read.
struct HttpRefusal
{
    const char *status;
    const char *field = ""; // of the head, with its line end
};

/// Begins a body of so many bytes, or goes on with one that was begun elsewhere.
void readRequestBody(SocketInput &input, RequestRoom &room, uint64_t length, UnfinishedRequest::Body &body);

/// Reads one HTTP request into its helper, and its body, of a GET the target as sent, into `text`, which is empty. Used
/// by the safe socket alone.
class HttpRequestReader
{
public:
    HttpRequestReader(SocketInput &input, HttpHelper &request, StringBuffer &text, UnfinishedRequest::Body &body,
                      unsigned maxBody)
        : input(input), request(request), text(text), body(body), maxBody(maxBody)
    {
    }

    void readHead();
    bool expectsContinue() const { return isContinueExpected && (isChunked || contentLength); }
    void readBody();

private:
    std::string_view readPiece();
    std::string_view readLine();
    void readRequestLine(std::string_view line);
    void readTarget(std::string_view target);
    void addField(std::string_view line);
    void readFraming();
    void readChunks();
    uint64_t readChunkSize();

    SocketInput &input;
    StringBuffer gathered; // a line of which more than one piece came
    HttpHelper &request;
    StringBuffer &text;
    UnfinishedRequest::Body &body;
    const uint64_t maxBody;
    unsigned headLeft = 65536; // bytes that the head may still have
    uint64_t contentLength = 0;
    bool isChunked = false, isContinueExpected = false;
};
