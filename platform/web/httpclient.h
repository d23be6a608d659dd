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
    unsigned connectMs = 0, totalMs = 0; // 0: no separate limit
    ClientCertificate *certificate = nullptr;
};

struct WebResponse
{
    unsigned status = 0; // 0: there was no response
    std::string contentType;
    std::string failure; // why there was no response
    bool couldConnect = true;
    uint64_t lookupNs = 0, connectNs = 0;
};

/// Receives a response while it arrives.
using BodySink = std::function<void(size_t length, const char *bytes)>;

/// The connections of one thread, which stay open between calls. Other threads may only call wakeUp.
class HttpClient
{
public:
    HttpClient();
    ~HttpClient();
    HttpClient(const HttpClient &) = delete;
    HttpClient &operator=(const HttpClient &) = delete;

    /// Calls `check` at least every 500 ms. `check` and `sink` can end the call by throwing.
    WebResponse call(const WebRequest &request, const BodySink &sink, const std::function<void()> &check);
    void wakeUp(); // makes the next check happen immediately

private:
    CURLM *const connections;
};

/// Returns the parts of a URL that may be shown: no user, password or parameters.
std::string shownUrl(const std::string &url);
/// Returns "host:port", or "" if the text is not an http or https URL.
std::string hostOfUrl(const std::string &url, bool &isSecure);
