#pragma once

#include "platform/web/httphelper.h"
#include "platform/web/unfinishedrequest.h"

#include <string_view>

class SocketInput;

/// Refuses a request with only a status, because its sender may have meant something different from what this node
/// reads.
struct HttpRefusal
{
    const char *status;
    const char *field = ""; // a field for the head, with its line end
};

/// Reads what is left of a body, or of its chunk.
void readRequestBody(SocketInput &input, UnfinishedRequest &body);

/// Reads an HTTP request into its helper. `text` must be empty, and gets the body, or the unchanged target of a GET.
/// Only the safe socket uses this.
class HttpRequestReader
{
public:
    HttpRequestReader(SocketInput &input, KnownFields &known, HttpHelper &request, StringBuffer &text,
                      UnfinishedRequest &body, unsigned maxBody)
        : input(input), known(known), request(request), text(text), body(body), maxBody(maxBody)
    {
    }

    void readHead();
    bool expectsContinue() const { return isContinueExpected && (isChunked || contentLength); }
    bool beginBody(); ///< returns false if another object has begun it
    void readBody();

private:
    std::string_view readLine();
    void readRequestLine(std::string_view line);
    void readTarget(std::string_view target);
    void readFields();
    void readFraming(const NameValueSet &headers);
    void readChunks();
    uint64_t readChunkSize();

    SocketInput &input;
    KnownFields &known;
    StringBuffer gathered; // a line that arrived in several pieces
    HttpHelper &request;
    StringBuffer &text;
    UnfinishedRequest &body;
    const uint64_t maxBody;
    unsigned headLeft = 65536; // how many more bytes the head may have
    uint64_t contentLength = 0;
    bool isChunked = false, isContinueExpected = false;
};
