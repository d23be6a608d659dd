#pragma once

// The timetable of the buses that take readers to the library: what leaves a stop, what goes from there to another one,
// and which stops are near a place. Small requests, for which a server's own work counts most.

#include "bench/madedata.h"

namespace timetable {

constexpr unsigned numTowns = 250, stopsOfTown = 20, numLines = 1000, numTrips = 40000;

/// Writes stops.csv, trips.csv and calls.csv. Places are in metres, times in minutes.
inline void write(const Directory &directory, Requests &requests, unsigned requestsOfKind)
{
    const std::vector<std::string> names = makeNames(numTowns * stopsOfTown + numLines);
    std::vector<std::pair<unsigned, unsigned>> places;
    std::string stops = "id,name,y,x\n", trips = "id,line,goal\n", calls = "trip,seq,stop,arrival,minute\n";
    const auto add = [](std::string &csv, const auto &...values) {
        const auto put = [&](const auto &value) {
            if constexpr (std::is_integral_v<std::decay_t<decltype(value)>>)
                csv.append(std::to_string(value)).append(",");
            else
                csv.append(value).append(",");
        };
        (put(values), ...);
        csv.back() = '\n';
    };
    for (unsigned town = 0; town < numTowns; ++town) {
        const unsigned y = 10000 + unsigned(below(400000)), x = 10000 + unsigned(below(400000));
        for (unsigned i = 0; i < stopsOfTown; ++i) {
            places.emplace_back(y + below(2000) + below(2000), x + below(2000) + below(2000));
            add(stops, places.size(), names[places.size() - 1], places.back().first, places.back().second);
        }
    }
    std::vector<std::vector<unsigned>> lines(numLines);
    for (std::vector<unsigned> &line : lines) {
        const unsigned town = unsigned(skewed(numTowns, 0.6));
        for (unsigned i = 1; i <= stopsOfTown; ++i)
            if (i <= 2 || below(3))
                line.push_back(town * stopsOfTown + i);
    }
    for (unsigned trip = 1; trip <= numTrips; ++trip) {
        const uint64_t number = skewed(numLines, 0.5), start = 300 + below(1000);
        const std::vector<unsigned> &line = lines[number];
        add(trips, trip, names[names.size() - 1 - number], names[line.back() - 1]);
        uint64_t minute = start;
        for (size_t seq = 0; seq < line.size(); ++seq) {
            const uint64_t arrival = minute + 1 + below(4);
            minute = arrival + below(2);
            add(calls, trip, seq, line[seq], arrival, minute);
        }
        if (trip % (numTrips / requestsOfKind))
            continue;
        const size_t from = below(line.size() - 1), to = from + 1 + below(line.size() - 1 - from);
        const std::string stop = std::to_string(line[from]), time = std::to_string(start - below(60));
        requests["departures"].push_back({{{"stop", stop}, {"from", time}}});
        requests["direct"].push_back({{{"stop", stop}, {"to", std::to_string(line[to])}, {"from", time}}});
        const auto &[y, x] = places[line[from] - 1];
        requests["nearby"].push_back({{{"y", std::to_string(y + below(500))}, {"x", std::to_string(x + below(500))}}});
    }
    directory.write("stops.csv", stops);
    directory.write("trips.csv", trips);
    directory.write("calls.csv", calls);
}

// Both databases understand all of this.

constexpr char tables[] = "CREATE TABLE stops(id integer PRIMARY KEY, name text, y int, x int);"
                          "CREATE TABLE trips(id integer PRIMARY KEY, line text, goal text);"
                          "CREATE TABLE calls(trip int, seq int, stop int, arrival int, minute int)";
constexpr char indexes[] = "CREATE INDEX stops_place ON stops(y, x, id);"
                           "CREATE INDEX calls_minute ON calls(stop, minute, trip, seq);"
                           "CREATE INDEX calls_trip ON calls(stop, trip, seq, arrival)";

constexpr char departures[] =
    "SELECT c.minute, c.trip, t.line, t.goal FROM (SELECT minute, trip FROM calls WHERE stop = $1 AND minute >= $2 "
    "ORDER BY minute, trip LIMIT 20) c JOIN trips t ON t.id = c.trip ORDER BY c.minute, c.trip";
constexpr char nearby[] =
    "SELECT n.id, n.squares, s.name FROM (SELECT id, (y - $1) * (y - $1) + (x - $2) * (x - $2) AS squares FROM stops "
    "WHERE y BETWEEN $1 - 2000 AND $1 + 2000 AND x BETWEEN $2 - 2000 AND $2 + 2000 ORDER BY 2, 1 LIMIT 10) n "
    "JOIN stops s ON s.id = n.id ORDER BY n.squares, n.id";
constexpr char direct[] =
    "SELECT c.minute, c.arrival, c.trip, t.line, t.goal FROM (SELECT a.minute, b.arrival, a.trip FROM calls a JOIN "
    "calls b ON b.trip = a.trip AND b.seq > a.seq WHERE a.stop = $1 AND b.stop = $2 AND a.minute >= $3 "
    "ORDER BY a.minute, a.trip LIMIT 10) c JOIN trips t ON t.id = c.trip ORDER BY c.minute, c.trip";

} // namespace timetable
