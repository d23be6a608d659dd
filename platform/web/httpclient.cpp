#include "platform/web/httpclient.h"
#include "platform/core/error.h"
#include "platform/core/text.h"
#include "platform/web/websettings.h"

#include <algorithm>
#include <curl/curl.h>
#include <exception>
#include <mutex>

static constexpr int checkEveryMs = 500;

HttpClient::HttpClient()
    : connections([] {
          static std::once_flag once;
          std::call_once(once, [] { curl_global_init(CURL_GLOBAL_DEFAULT); });
          return curl_multi_init();
      }())
{
    if (!connections)
        throwOutOfMemory(0);
}

HttpClient::~HttpClient() { curl_multi_cleanup(connections); }

void HttpClient::wakeUp() { curl_multi_wakeup(connections); }

namespace {

struct Receiver
{
    const BodySink &sink;
    std::exception_ptr failure;

    static size_t receive(char *bytes, size_t size, size_t count, void *self)
    {
        auto &receiver = *static_cast<Receiver *>(self);
        try {
            receiver.sink(size * count, bytes);
            return size * count;
        } catch (...) { // exceptions must not pass through the functions of the library
            receiver.failure = std::current_exception();
            return 0;
        }
    }
};

struct Transfer
{
    Transfer(CURLM *connections, CURL *easy) : connections(connections), easy(easy)
    {
        curl_multi_add_handle(connections, easy);
    }
    ~Transfer() { curl_multi_remove_handle(connections, easy); }
    CURLM *connections;
    CURL *easy;
};

void setOptions(CURL *easy, const WebRequest &request)
{
    curl_easy_setopt(easy, CURLOPT_URL, request.url.c_str());
    curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(easy, CURLOPT_FOLLOWLOCATION, 0L);
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS, long(request.connectMs));
    curl_easy_setopt(easy, CURLOPT_TIMEOUT_MS, long(request.totalMs));
    if (!request.isGet) {
        curl_easy_setopt(easy, CURLOPT_POSTFIELDS, request.body.data());
        curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
    }
    if (request.certificate) {
        curl_easy_setopt(easy, CURLOPT_SSLCERT, request.certificate->certificate.get());
        curl_easy_setopt(easy, CURLOPT_SSLKEY, request.certificate->privateKey.get());
        curl_easy_setopt(easy, CURLOPT_KEYPASSWD, request.certificate->passphrase.get());
    }
}

WebResponse finish(CURLM *connections, CURL *easy, const char *reason)
{
    WebResponse response;
    CURLcode result = CURLE_OK;
    int left;
    while (CURLMsg *message = curl_multi_info_read(connections, &left))
        if (message->msg == CURLMSG_DONE)
            result = message->data.result;
    curl_off_t lookup = 0, connected = 0;
    curl_easy_getinfo(easy, CURLINFO_NAMELOOKUP_TIME_T, &lookup);
    curl_easy_getinfo(easy, CURLINFO_CONNECT_TIME_T, &connected);
    response.lookupNs = uint64_t(lookup) * 1000;
    response.connectNs = connected > lookup ? uint64_t(connected - lookup) * 1000 : 0;
    if (result != CURLE_OK) {
        response.failure = *reason ? reason : curl_easy_strerror(result);
        long port = 0; // a connection that is used again has no time
        curl_easy_getinfo(easy, CURLINFO_PRIMARY_PORT, &port);
        response.couldConnect = port > 0;
        return response;
    }
    long status = 0;
    const char *type = nullptr;
    curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
    curl_easy_getinfo(easy, CURLINFO_CONTENT_TYPE, &type);
    response.status = unsigned(status);
    response.contentType = type ? type : "";
    return response;
}

} // namespace

WebResponse HttpClient::call(const WebRequest &request, const BodySink &sink, const std::function<void()> &check)
{
    std::unique_ptr<CURL, void (*)(CURL *)> handle(curl_easy_init(), curl_easy_cleanup);
    if (!handle)
        throwOutOfMemory(0);
    CURL *easy = handle.get();
    Receiver receiver{sink, nullptr};
    char reason[CURL_ERROR_SIZE] = "";
    std::unique_ptr<curl_slist, void (*)(curl_slist *)> headers(nullptr, curl_slist_free_all);
    for (const std::string &header : request.headers)
        headers.reset(curl_slist_append(headers.release(), header.c_str()));
    headers.reset(curl_slist_append(headers.release(), "Expect:")); // sends the body without asking first
    // Compressed responses are always accepted, but only requested if the caller's headers do so.
    curl_easy_setopt(easy, CURLOPT_ACCEPT_ENCODING, "gzip, deflate");
    auto asksForCoding = [](const std::string &header) { return beginsWithNoCase(header.c_str(), "Accept-Encoding:"); };
    if (std::none_of(request.headers.begin(), request.headers.end(), asksForCoding))
        headers.reset(curl_slist_append(headers.release(), "Accept-Encoding:"));

    setOptions(easy, request);
    curl_easy_setopt(easy, CURLOPT_ERRORBUFFER, reason);
    curl_easy_setopt(easy, CURLOPT_HTTPHEADER, headers.get());
    curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, Receiver::receive);
    curl_easy_setopt(easy, CURLOPT_WRITEDATA, &receiver);

    Transfer transfer(connections, easy);
    int running = 1;
    for (;;) {
        check();
        curl_multi_perform(connections, &running);
        if (!running)
            break;
        curl_multi_poll(connections, nullptr, 0, checkEveryMs, nullptr);
    }
    if (receiver.failure)
        std::rethrow_exception(receiver.failure);

    return finish(connections, easy, reason);
}

// ---- URLs ------------------------------------------------------------------------------------------------------

namespace {
class Url
{
public:
    explicit Url(const std::string &text) : url(curl_url(), curl_url_cleanup)
    {
        isValid = url && curl_url_set(url.get(), CURLUPART_URL, text.c_str(), CURLU_NON_SUPPORT_SCHEME) == CURLUE_OK;
    }
    std::string part(CURLUPart which) const
    {
        char *found = nullptr;
        if (!isValid || curl_url_get(url.get(), which, &found, CURLU_DEFAULT_PORT) != CURLUE_OK || !found)
            return "";
        std::string text(found);
        curl_free(found);
        return text;
    }

private:
    std::unique_ptr<CURLU, void (*)(CURLU *)> url;
    bool isValid;
};
} // namespace

std::string shownUrl(const std::string &text)
{
    Url url(text);
    std::string host = url.part(CURLUPART_HOST);
    return host.empty()
               ? "(no URL)"
               : url.part(CURLUPART_SCHEME) + "://" + host + ":" + url.part(CURLUPART_PORT) + url.part(CURLUPART_PATH);
}

std::string hostOfUrl(const std::string &text, bool &isSecure)
{
    Url url(text);
    std::string scheme = url.part(CURLUPART_SCHEME);
    isSecure = scheme == "https";
    if (!isSecure && scheme != "http")
        return "";
    return url.part(CURLUPART_HOST) + ":" + url.part(CURLUPART_PORT);
}
