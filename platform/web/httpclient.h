#pragma once

#include "platform/core/text.h"

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

class ClientCertificate;
using CURLM = void;

struct WebRequest
{
    std::string url;
    bool isGet = false;
    std::string body;
    std::vector<std::string> headers;    // "Name: value"
    unsigned connectMs = 0, totalMs = 0; // 0 = no limit of its own
    ClientCertificate *certificate = nullptr;
};

struct WebResponse
{
    unsigned status = 0; // 0: none came
    std::string contentType;
    std::string failure; // why none came
    bool couldConnect = true;
    uint64_t lookupNs = 0, connectNs = 0;
};

/// Where a response goes as it comes.
using BodySink = std::function<void(size_t length, const char *bytes)>;

/// One thread's connections, kept open between calls. Only wakeUp comes from others.
class HttpClient
{
public:
    HttpClient();
    ~HttpClient();
    HttpClient(const HttpClient &) = delete;
    HttpClient &operator=(const HttpClient &) = delete;

    /// `check` is asked at least every 500 ms and ends the call by throwing; so does the sink.
    WebResponse call(const WebRequest &request, const BodySink &sink, const std::function<void()> &check);
    void wakeUp(); // the next check comes at once

private:
    CURLM *const connections;
};

/// What of a URL may be shown: no user, password or parameters.
std::string shownUrl(const std::string &url);
/// "host:port"; "" for what is no http or https URL.
std::string hostOfUrl(const std::string &url, bool &isSecure);
