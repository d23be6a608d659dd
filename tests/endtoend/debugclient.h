/*
 * Drives one debugged query run over HTTP. The query is sent from a thread of its own to the port
 * 10 above the given one, and its answer waits in a future; commands go to the given port. Both
 * carry the same uid, which ties them together. The order is start, wait for a stop, give
 * commands, run, and only then read the future.
 */
#pragma once

#include "tests/endtoend/node.h"

#include <chrono>
#include <future>
#include <gmock/gmock.h>
#include <thread>

/// A user of the query debugger, with one run.
class DebugClient
{
public:
    explicit DebugClient(unsigned short port, const std::string &host = "127.0.0.1", const std::string &uid = "d1")
        : port(port), host(host), uid(uid), client(port, host)
    {
    }

    std::string ask(const std::string &body) { return client.post("", "text/xml", body).body; }
    /// For example "run until='edge'".
    std::string command(const std::string &text) { return ask("<debug:" + text + " uid='" + uid + "'/>"); }

    std::string request(const std::string &query) const { return "<" + query + " debug='1' uid='" + uid + "'/>"; }
    std::future<std::string> start(const std::string &query)
    {
        // The thread gets copies instead of this, so it needs nothing of the client. The future's
        // destructor waits for the request to end.
        return std::async(std::launch::async, [port = port, host = host, text = request(query)] {
            return HttpClient(port + 10, host).post("examples", "text/xml", text).body;
        });
    }
    std::string waitForStop()
    {
        std::string status;
        return waitUntil([&] { return (status = command("status")).find("running=\"false\"") != status.npos; })
                   ? status
                   : "never stopped: " + status;
    }
    std::string runUntilStop(const std::string &how = "")
    {
        command("run " + how);
        return waitForStop();
    }
    void waitForEndOfSession()
    {
        EXPECT_TRUE(waitUntil([&] { return ask("<control:activeQueries/>").find(uid) == std::string::npos; }));
        EXPECT_THAT(command("status"), testing::HasSubstr("No active query matching context " + uid + " found"));
    }

private:
    template <class Condition> static bool waitUntil(Condition isMet)
    {
        // 4000 pauses of 5 ms are 20 seconds, plus the time that the checks take.
        for (int i = 0; i < 4000; ++i) {
            if (isMet())
                return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        return false;
    }

    const unsigned short port;
    const std::string host, uid;
    HttpClient client;
};
