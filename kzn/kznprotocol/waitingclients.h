#pragma once

#include "kzn/kznprotocol/idleclients.h"

#include <algorithm>
#include <map>
#include <unordered_map>

/// Clients that have sent something and wait for a worker. Each client gets one worker in a turn, so one with many
/// connections makes others wait no longer than one with a single connection.
class WaitingClients
{
public:
    size_t size() const { return sessions.size(); }
    void add(std::unique_ptr<ClientSession> session)
    {
        uint64_t &latest = latestTurns[keyOfClient(*session->socket)];
        latest = std::max(latest + 1, turn);
        sessions.emplace(latest, std::move(session));
    }
    std::unique_ptr<ClientSession> takeNext() // call it only if there is one
    {
        const auto next = sessions.extract(sessions.begin());
        turn = next.key();
        const auto latest = latestTurns.find(keyOfClient(*next.mapped()->socket));
        if (latest->second == turn)
            latestTurns.erase(latest);
        return std::move(next.mapped());
    }
    void clear()
    {
        sessions.clear();
        latestTurns.clear();
    }

private:
    std::multimap<uint64_t, std::unique_ptr<ClientSession>> sessions; // by their turn
    std::unordered_map<uint64_t, uint64_t> latestTurns;               // of each client that is waiting
    uint64_t turn = 0;                                                // of the latest that was taken
};
