#pragma once

// A web server for tests of outgoing calls.

#include "platform/web/httpreply.h"
#include "platform/web/safesocket.h"

#include <atomic>
#include <functional>
#include <string>
#include <thread>

/// Answers each request with the result of `answer`.
class WebServer
{
public:
    WebServer()
        : listener(createListenSocket(0, 10, &loopback)), port(listener->queryPort()), thread([this] { serve(); })
    {
    }
    ~WebServer()
    {
        listener->close();
        thread.join();
    }
    std::string url(const char *path) const { return "http://user:secret@127.0.0.1:" + std::to_string(port) + path; }

    std::function<std::string(const std::string &body, const HttpHelper &http)> answer;
    std::atomic<unsigned> requests{0};

private:
    void serve()
    {
        while (ISocket *accepted = listener->accept()) {
            Owned<SafeSocket> socket(new SafeSocket(accepted));
            StringBuffer body;
            bool more, isStatus;
            try {
                for (;;) {
                    HttpHelper http;
                    if (!socket->readBlocktms(body, 5000, &http, more, isStatus, 100000))
                        break;
                    ++requests;
                    std::string reply = answer(body.text(), http);
                    socket->queryReply().passThrough();
                    socket->write(reply.data(), unsigned(reply.size()));
                    break;
                }
            } catch (IException *e) {
                e->Release();
            }
        }
    }
    IpAddress loopback{"127.0.0.1"};
    Owned<IListenSocket> listener;
    const uint16_t port;
    std::thread thread;
};

inline std::string http(const char *status, const char *type, const std::string &body)
{
    return std::string("HTTP/1.1 ") + status + "\r\nContent-Type: " + type +
           "\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}
