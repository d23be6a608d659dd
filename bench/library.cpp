// What a library asks of its catalogue: books by several words, in pages and with their numbers by subject and year,
// what readers of a book borrowed, too, books that nobody has borrowed, authors by the beginnings of their names, the
// subjects above another one, and fees; and three queries about the buses that go there. Beside PostgreSQL with
// prepared statements and beside SQLite behind a small HTTP server with a connection for each client. All are asked by
// TCP, have all in memory, and share the machine with their clients.
//
// What counts is the processor time that a server needs for a request of one client: with 16 of them PostgreSQL needs
// some times as much in virtual machines where a change of processes takes long, which says nothing of others.
// The server and this client run on the same processor. Otherwise, the server sometimes has to wake a sleeping
// processor for its client, which takes 6 us in a virtual machine: a quarter of what the quickest queries need.
//
// library [thousand books]

#include "bench/lookupnode.h"
#include "bench/timetable.h"
#include "platform/core/clock.h"

#include <array>
#include <atomic>
#include <functional>
#include <numeric>
#include <sqlite3.h>

namespace {

// Not constant, because main can replace it before the catalogue is written. It must not be below
// requestsOfKind: numBooks / requestsOfKind is a divisor in writeCatalogue and would become 0.
unsigned numBooks = 200000;
// requestsOfKind has to be a multiple of numPieces: 500 / 10 gives pieces of 50 requests. A
// remainder would never be measured, though cpuMicroseconds divides by the full number.
constexpr unsigned loansOfBook = 4, numHeadings = 80000, numClients = 16, rounds = 3, requestsOfKind = 500,
                   numPieces = 10;
constexpr std::chrono::milliseconds roundTime(300);

// ---- The catalogue -------------------------------------------------------------------------------------------------

std::string dayAt(uint64_t i) // of ten years
{
    char day[32];
    // A year has 12 months of 28 days here, 336 in all, so each date exists in a real calendar.
    // Day 3359 becomes 2015 + 9, month 119 % 12 + 1 and day 27 + 1: 2024-12-28.
    snprintf(day, sizeof(day), "%04u-%02u-%02u", unsigned(2015 + i / 336), unsigned(i / 28 % 12 + 1),
             unsigned(i % 28 + 1));
    return day;
}

std::string beginningOf(const std::string &name) // whole letters
{
    // Takes three bytes and then goes on while the next byte has the form 10xxxxxx, which
    // continues a letter in UTF-8. If the third byte begins a letter of two bytes, the result has
    // four. A cut within a letter would be no valid text for PostgreSQL.
    size_t end = 3;
    while (end < name.size() && (name[end] & 0xC0) == 0x80)
        ++end;
    return name.substr(0, end);
}

/// Writes books.csv and loans.csv, and chooses requests that find something.
Requests writeCatalogue(const Directory &directory)
{
    const std::vector<std::string> words = makeNames(12000), people = makeNames(30000), subjects = makeNames(300);
    Requests requests;
    std::string text = "id,title,author,subject,year,words\n";
    for (unsigned id = 1; id <= numBooks; ++id) {
        // The set drops words drawn twice and sorts the rest, so a title can have fewer words than
        // were drawn, but none of them twice.
        std::set<std::string> ofTitle;
        for (uint64_t left = 2 + below(6); left--;)
            ofTitle.insert(words[skewed(words.size(), 0.8)]);
        std::string title;
        for (const std::string &word : ofTitle)
            title.append(title.empty() ? "" : " ").append(word);
        const std::string &author = people[skewed(people.size(), 0.5)], &subject = subjects[skewed(300, 0.8)];
        // Nothing is quoted, so names must not contain commas. The title is written a second time
        // as the column `words`, which both databases search.
        text.append(std::to_string(id)).append(",").append(title).append(",").append(author).append(",");
        text.append(subject).append(",").append(std::to_string(2025 - skewed(226, 0.7))).append(",");
        text.append(title).append("\n");
        // With 200000 books, each 400th one gives a request of each kind below, made from its own
        // title, subject and author. If the division leaves a remainder there can be more than
        // requestsOfKind: 1200 books give 600 requests, of which measureProcessorTime takes the
        // first 500.
        if (id % (numBooks / requestsOfKind))
            continue;
        std::string some;
        // The first word is always taken, each later one by chance, until two spaces show that
        // there are three. The request therefore has one to three words, and this book has them
        // all.
        for (auto word = ofTitle.begin(); word != ofTitle.end() && std::count(some.begin(), some.end(), ' ') < 2;
             ++word)
            if (some.empty() || below(2))
                some.append(some.empty() ? "" : " ").append(*word);
        requests["search"].push_back({{{"q", some}}});
        requests["facets"].push_back({{{"q", some}}});
        // The order of the values matters, not their names: the first becomes parameter 1 of the
        // statements, the second parameter 2. `skip` is a multiple of 20, the length of a page.
        requests["page"].push_back({{{"subject", subject}, {"skip", std::to_string(20 * skewed(250, 1))}}});
        requests["unread"].push_back({{{"subject", subject}}});
        requests["authors"].push_back({{{"name", beginningOf(author)}}});
        const uint64_t day = below(3300);
        requests["fees"].push_back({{{"from", dayAt(day)}, {"to", dayAt(day + below(14))}}});
    }
    directory.write("books.csv", text);

    text = "reader,book,day,fee\n";
    for (unsigned i = 0; i < numBooks * loansOfBook; ++i) {
        const uint64_t reader = 1 + skewed(numBooks / 5, 0.35);
        // The factor scatters the popular books over the ids, and the summand gives readers with
        // the same remainder by 50 the same favourites. With 200000 books, draw 1 of reader 3 is 1
        // + 7919 + 39 = 7959.
        const uint64_t book = 1 + (skewed(numBooks, 0.4) * 7919 + reader % 50 * 13) % numBooks;
        char line[100];
        snprintf(line, sizeof(line), "%u,%u,%s,%u.%02u\n", unsigned(reader), unsigned(book), dayAt(below(3360)).c_str(),
                 unsigned(skewed(900, 1.5)), unsigned(below(100)));
        text += line;
        // With 800000 loans each 1600th one gives a request. As the book comes from a loan, it has
        // at least one reader.
        if (i % (numBooks * loansOfBook / requestsOfKind) == 0)
            requests["also"].push_back({{{"book", std::to_string(book)}}});
    }
    directory.write("loans.csv", text);

    // One in eight stands below two others. The top is seven steps away on average.
    text = "id,above,name\n";
    const std::vector<std::string> names = makeNames(numHeadings);
    for (unsigned id = 2; id <= numHeadings; ++id) {
        std::set<uint64_t> above;
        // The bound (id + 1) / 2 is below id for each id from 2, so a heading stands below smaller
        // ones and no path can form a circle: heading 2 can only get 1, heading 3 gets 1 or 2. Two
        // equal draws count once.
        for (uint64_t left = below(8) ? 1 : 2; left--;)
            above.insert(1 + below((id + 1) / 2));
        // The line carries the name of the upper heading, not that of `id`. So the recursive query
        // gets the names from the same rows as the steps and needs no further join.
        for (const uint64_t each : above)
            text += std::to_string(id) + "," + std::to_string(each) + "," + names[each - 1] + "\n";
        if (id % (numHeadings / requestsOfKind) == 0)
            requests["broader"].push_back({{{"id", std::to_string(id)}}});
    }
    directory.write("broader.csv", text);
    return requests;
}

// Both databases understand this.
constexpr char walk[] =
    "WITH RECURSIVE up(id, steps, name) AS (SELECT CAST($1 AS int), 0, '' UNION SELECT b.above, steps + 1, b.name FROM "
    "up JOIN broader b ON b.id = up.id) SELECT id, min(steps), name FROM up GROUP BY id, name ORDER BY 2, 1";

// ---- PostgreSQL ----------------------------------------------------------------------------------------------------

#define HITS                                                                                                           \
    "WITH h AS MATERIALIZED (SELECT id, year, subject FROM books WHERE string_to_array(words, ' ') @> "                \
    "string_to_array($1, ' ')) "
// The keys are the kinds of the requests, and $1 and $2 follow the order of their values. Several
// statements first choose the few rows to show by narrow columns and then join books for the rest.
// They sort again outside, since a join promises no order. `authors` finds a beginning as a range
// that ends at the same text with the highest code point, U+10FFFF, behind it.
const std::map<std::string, const char *> statements = {
    {"search", HITS "SELECT (SELECT count(*) FROM h), b.id, b.title, b.author, b.year FROM (SELECT id, year FROM h "
                    "ORDER BY year DESC, id LIMIT 20) t JOIN books b USING (id) ORDER BY t.year DESC, b.id"},
    {"facets", HITS "(SELECT subject, count(*) FROM h GROUP BY 1 ORDER BY 2 DESC, 1 LIMIT 10) UNION ALL "
                    "(SELECT year::text, count(*) FROM h GROUP BY 1, year ORDER BY 2 DESC, year LIMIT 10)"},
    {"also", "SELECT t.book, t.n, b.title, b.author FROM (SELECT l.book, count(DISTINCT l.reader) n FROM (SELECT "
             "DISTINCT reader FROM loans WHERE book = $1::int) r JOIN loans l USING (reader) WHERE l.book <> $1::int "
             "GROUP BY l.book ORDER BY 2 DESC, 1 LIMIT 10) t JOIN books b ON b.id = t.book ORDER BY t.n DESC, t.book"},
    {"broader", walk},
    {"page", "SELECT b.id, b.title, b.author, b.year FROM (SELECT id, title FROM books WHERE subject = $1 ORDER BY "
             "title, id LIMIT 20 OFFSET $2::int) t JOIN books b USING (id) ORDER BY t.title, t.id"},
    {"unread",
     "SELECT id, title FROM books WHERE subject = $1 AND NOT EXISTS (SELECT 1 FROM loans WHERE book = id) ORDER "
     "BY title, id LIMIT 50"},
    {"authors", "SELECT author, books FROM authors WHERE author >= $1 AND author < $1 || U&'\\+10FFFF' ORDER BY author "
                "LIMIT 10"},
    {"fees", "SELECT reader, sum(fee), count(*) FROM loans WHERE day BETWEEN $1::date AND $2::date GROUP BY reader "
             "ORDER BY 2 DESC, 1 LIMIT 20"},
    {"departures", timetable::departures},
    {"direct", timetable::direct},
    {"nearby", timetable::nearby}};

// A connection together with the names of the statements already prepared on it. PostgreSQL keeps
// prepared statements for each session, so this set must not be shared between connections.
class CatalogueDatabase : public Database
{
public:
    using Database::Database;
    void load(const Directory &directory)
    {
        const std::string folder = directory.place;
        run("SET maintenance_work_mem = '512MB'");
        run("CREATE TABLE books(id int PRIMARY KEY, title text, author text, subject text, year int, words text)");
        run("CREATE TABLE loans(reader int, book int, day date, fee numeric(7,2))");
        run("CREATE TABLE broader(id int, above int, name text)");
        run(timetable::tables);
        // The server itself opens these files, so it needs access to the folder. The tables are
        // filled before most of the indexes exist, because building an index once is cheaper than
        // extending it for each row.
        for (const std::string table : {"books", "loans", "broader", "stops", "trips", "calls"})
            run(("COPY " + table + " FROM '" + folder + "/" + table + ".csv' (FORMAT csv, HEADER)").c_str());
        run(timetable::indexes);
        // The expression has to stay the same as the one in HITS, or PostgreSQL can't use this
        // index for the search.
        run("CREATE INDEX ON books USING gin (string_to_array(words, ' ')) WITH (fastupdate = off)");
        run("CREATE INDEX ON books(subject, title, id)");
        // Counts the books as they are now, so it has to come after the COPY of books. Nothing
        // updates it later.
        run("CREATE TABLE authors AS SELECT author, count(*)::int AS books FROM books GROUP BY author");
        run("CREATE UNIQUE INDEX ON authors(author) INCLUDE (books)");
        run("CREATE INDEX ON broader(id) INCLUDE (above, name)");
        run("CREATE INDEX ON loans(book, reader)");
        run("CREATE INDEX ON loans(reader, book)");
        run("CREATE INDEX ON loans(day) INCLUDE (reader, fee)");
        // Besides collecting statistics for the planner, this marks the pages as visible to
        // everyone. Without that, scans of the indexes with INCLUDE would still have to look into
        // the tables.
        run("VACUUM ANALYZE");
    }
    std::string ask(const std::string &kind, const Request &request)
    {
        // Prepares at the first request of a kind. The result is not looked at here: if preparing
        // fails, the execution below fails, too, and reports it. No types are given, so the server
        // derives them from the statement, which is why numbers and dates are cast there.
        if (prepared.insert(kind).second)
            PQclear(PQprepare(connection, kind.c_str(), statements.at(kind), 0, nullptr));
        // Room for three parameters, which no request may exceed. The pointers lead into
        // `request`, which outlives the call.
        const char *values[3] = {};
        for (size_t i = 0; i < request.values.size(); ++i)
            values[i] = request.values[i].second.c_str();
        std::unique_ptr<PGresult, void (*)(PGresult *)> result(
            PQexecPrepared(connection, kind.c_str(), int(request.values.size()), values, nullptr, nullptr, 0), PQclear);
        // A query that finds no rows has this status as well, so an empty answer is no error.
        if (PQresultStatus(result.get()) != PGRES_TUPLES_OK)
            fail();
        std::string text;
        // The space behind each value keeps neighbouring numbers apart, which numbersOf relies on:
        // 12 and 5 must not become 125.
        for (int row = 0; row < PQntuples(result.get()); ++row)
            for (int column = 0; column < PQnfields(result.get()); ++column)
                text.append(PQgetvalue(result.get(), row, column)).append(" ");
        return text;
    }

private:
    std::set<std::string> prepared;
};

// ---- SQLite, in a process of its own -------------------------------------------------------------------------------

#define FOUND                                                                                                          \
    "WITH h AS MATERIALIZED (SELECT b.id, b.year, b.subject FROM found f JOIN books b ON b.id = f.rowid WHERE found "  \
    "MATCH ?1) "
// The same questions under the same keys as in `statements`. Values arrive as text, so `+ 0` turns
// them into numbers where a column without a type or a LIMIT needs them. CROSS JOIN makes SQLite
// keep the order of the tables: first the readers, then their loans. Fees are summed as whole
// cents and printed with two digits, 1234 as 12.34, to match numeric(7,2). In `walk`, $1 is a
// named parameter that gets number 1.
const std::map<std::string, const char *> statementsOfSqlite = {
    {"search", FOUND "SELECT t.n, b.id, b.title, b.author, b.year FROM (SELECT id, year, count(*) OVER () n FROM h "
                     "ORDER BY year DESC, id LIMIT 20) t JOIN books b ON b.id = t.id ORDER BY t.year DESC, b.id"},
    {"facets", FOUND "SELECT * FROM (SELECT subject, count(*) FROM h GROUP BY 1 ORDER BY 2 DESC, 1 LIMIT 10) UNION ALL "
                     "SELECT * FROM (SELECT year, count(*) FROM h GROUP BY 1 ORDER BY 2 DESC, 1 LIMIT 10)"},
    {"also", "SELECT t.book, t.n, b.title, b.author FROM (SELECT l.book, count(DISTINCT l.reader) n FROM (SELECT "
             "DISTINCT reader FROM loans WHERE book = ?1 + 0) r CROSS JOIN loans l ON l.reader = r.reader WHERE l.book "
             "<> ?1 + 0 GROUP BY l.book ORDER BY 2 DESC, 1 LIMIT 10) t JOIN books b ON b.id = t.book ORDER BY t.n "
             "DESC, t.book"},
    {"broader", walk},
    {"page", "SELECT b.id, b.title, b.author, b.year FROM (SELECT id, title FROM books WHERE subject = ?1 ORDER BY "
             "title, id LIMIT 20 OFFSET ?2 + 0) t JOIN books b ON b.id = t.id ORDER BY t.title, t.id"},
    {"unread",
     "SELECT id, title FROM books WHERE subject = ?1 AND NOT EXISTS (SELECT 1 FROM loans WHERE book = id) ORDER "
     "BY title, id LIMIT 50"},
    {"authors", "SELECT author, books FROM authors WHERE author >= ?1 AND author < ?1 || char(1114111) ORDER BY author "
                "LIMIT 10"},
    {"fees", "SELECT reader, printf('%d.%02d', c / 100, c % 100), n FROM (SELECT reader, sum(cents) c, count(*) n FROM "
             "loans WHERE day BETWEEN ?1 AND ?2 GROUP BY reader ORDER BY 2 DESC, 1 LIMIT 20)"},
    {"departures", timetable::departures},
    {"direct", timetable::direct},
    {"nearby", timetable::nearby}};

// A connection that owns its database handle and keeps a prepared statement for each kind asked.
// Each thread of the server has its own, so `prepared` needs no lock.
class Sqlite
{
public:
    explicit Sqlite(const std::string &file)
    {
        if (sqlite3_open(file.c_str(), &database) != SQLITE_OK)
            fail();
    }
    ~Sqlite()
    {
        for (const auto &each : prepared)
            sqlite3_finalize(each.second);
        sqlite3_close(database);
    }
    // A copy would finalize the same statements and close the same handle a second time.
    Sqlite(const Sqlite &) = delete;
    Sqlite &operator=(const Sqlite &) = delete;

    void run(const char *sql)
    {
        if (sqlite3_exec(database, sql, nullptr, nullptr, nullptr) != SQLITE_OK)
            fail();
    }
    void copy(const std::filesystem::path &csv, const char *insert) // no value is quoted
    {
        sqlite3_stmt *row = prepare(insert);
        std::ifstream lines(csv);
        std::string line;
        // The first getline skips the header. The reset runs after each row and before the next
        // line is read, since the statement can neither be bound nor run anew without it, and its
        // values point into `line`.
        for (std::getline(lines, line); std::getline(lines, line); sqlite3_reset(row)) {
            int column = 0;
            // `<=` also binds an empty last field: in "a," the second field begins at 2, the size
            // of the line. Without a further comma, `end` becomes the size and the loop ends.
            // Everything is bound as text, and the types of the columns turn it into numbers.
            for (size_t at = 0, end; at <= line.size(); at = end + 1) {
                end = std::min(line.find(',', at), line.size());
                sqlite3_bind_text(row, ++column, line.data() + at, int(end - at), SQLITE_STATIC);
            }
            if (sqlite3_step(row) != SQLITE_DONE)
                fail();
        }
    }
    void load(const Directory &directory)
    {
        // The settings for the journal come before BEGIN because they can't change within a
        // transaction, which then lasts until the COMMIT at the end of load. Without a journal a
        // failed load can't be rolled back, so the file must be a new one. `found` stores neither
        // the texts nor the places of the words: it yields only the rowid, by which FOUND joins
        // books, and it can't search for phrases.
        run("PRAGMA journal_mode = off; PRAGMA synchronous = off; PRAGMA cache_size = -1000000; PRAGMA threads = 4;"
            "PRAGMA temp_store = memory; BEGIN;"
            "CREATE TABLE books(id integer PRIMARY KEY, title text, author text, subject text, year int, words text);"
            "CREATE TABLE loans(reader int, book int, day text, cents int);"
            "CREATE TABLE broader(id int, above int, name text);"
            "CREATE VIRTUAL TABLE found USING fts5(words, content='', detail=none, "
            "tokenize='unicode61 remove_diacritics 0');");
        copy(directory.place / "books.csv", "INSERT INTO books VALUES(?,?,?,?,?,?)");
        // Stores the fee as whole cents: 12.34 becomes 1234. The rounding is needed because the
        // product is a binary fraction that can lie just beside the whole number.
        copy(directory.place / "loans.csv", "INSERT INTO loans VALUES(?,?,?,round(?*100))");
        copy(directory.place / "broader.csv", "INSERT INTO broader VALUES(?,?,?)");
        run(timetable::tables);
        copy(directory.place / "stops.csv", "INSERT INTO stops VALUES(?,?,?,?)");
        copy(directory.place / "trips.csv", "INSERT INTO trips VALUES(?,?,?)");
        copy(directory.place / "calls.csv", "INSERT INTO calls VALUES(?,?,?,?,?)");
        run(timetable::indexes);
        // The rowid in `found` has to be the id of the book, as FOUND joins by it. 'optimize' is a
        // command to FTS5 that merges its index into one piece. ANALYZE comes last so that it sees
        // the new indexes.
        run("INSERT INTO found(rowid, words) SELECT id, words FROM books; INSERT INTO found(found) VALUES('optimize');"
            "CREATE INDEX by_subject ON books(subject, title, id);"
            "CREATE TABLE authors(author text PRIMARY KEY, books int) WITHOUT ROWID;"
            "INSERT INTO authors SELECT author, count(*) FROM books GROUP BY author;"
            "CREATE INDEX broader_id ON broader(id, above, name);"
            "CREATE INDEX loans_book ON loans(book, reader); CREATE INDEX loans_reader ON loans(reader, book);"
            "CREATE INDEX loans_day ON loans(day, reader, cents); ANALYZE; COMMIT");
    }
    std::string ask(const std::string &kind, std::vector<std::string> values)
    {
        if (kind == "search" || kind == "facets") { // "a" "b": both
            // Each space becomes `" "`, and `at` moves on by three to pass the space just written,
            // which would otherwise be found again without end. `a b` turns into `a" "b` and gets
            // its outer quotes below. One pair of quotes around everything would ask for a phrase.
            for (size_t at = 0; (at = values[0].find(' ', at)) != std::string::npos; at += 3)
                values[0].replace(at, 1, "\" \"");
            values[0] = '"' + values[0] + '"';
        }
        // A reference into the map, so the statement prepared below is kept for later requests of
        // this kind.
        sqlite3_stmt *&rows = prepared[kind];
        if (!rows)
            rows = prepare(statementsOfSqlite.at(kind));
        // SQLite counts parameters from 1. It doesn't copy the texts, which is why they have to
        // stay unchanged in `values` until the last step.
        for (size_t i = 0; i < values.size(); ++i)
            sqlite3_bind_text(rows, int(i + 1), values[i].data(), int(values[i].size()), SQLITE_STATIC);
        std::string json = "[";
        int state;
        while ((state = sqlite3_step(rows)) == SQLITE_ROW) {
            json += json.size() > 1 ? ",[" : "[";
            for (int i = 0; i < sqlite3_column_count(rows); ++i) {
                // Has to be asked before sqlite3_column_text, which may convert the value so that
                // its type is no longer defined. Text is written without escapes, so names must
                // not contain quotes or backslashes.
                const bool isText = sqlite3_column_type(rows, i) == SQLITE_TEXT;
                json.append(i ? "," : "").append(isText ? "\"" : "");
                json.append(reinterpret_cast<const char *>(sqlite3_column_text(rows, i))).append(isText ? "\"" : "");
            }
            json += ']';
        }
        if (state != SQLITE_DONE)
            fail();
        // Ends the reading transaction and makes the statement ready for the next request of its
        // kind.
        sqlite3_reset(rows);
        return json + "]";
    }

private:
    [[noreturn]] void fail() { throw std::runtime_error(sqlite3_errmsg(database)); }
    sqlite3_stmt *prepare(const char *sql)
    {
        sqlite3_stmt *statement = nullptr;
        if (sqlite3_prepare_v2(database, sql, -1, &statement, nullptr) != SQLITE_OK)
            fail();
        return statement;
    }

    sqlite3 *database = nullptr;
    std::map<std::string, sqlite3_stmt *> prepared;
};

/// "/kind?name=value&..." with all bytes of the values as codes.
std::string answerOfSqlite(Sqlite &database, const std::string &path)
{
    std::vector<std::string> values;
    // Names are skipped and values taken in their order. "/page?subject=%41%42&skip=%30" gives
    // "AB" and "0" for the kind "page". As each byte of a value is a code, neither `=` nor `&` can
    // occur within one, and the first byte that isn't `%` ends it.
    for (size_t at = path.find('='); at != std::string::npos; at = path.find('=', at)) {
        values.emplace_back();
        for (++at; at < path.size() && path[at] == '%'; at += 3)
            values.back() += char(std::stoi(path.substr(at + 1, 2), nullptr, 16));
    }
    return database.ask(path.substr(1, path.find('?') - 1), values);
}

void serveSqlite(const char *file, uint16_t port)
{
    // Has to come before any other call of SQLite, which refuses the setting once it is
    // initialized.
    sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0); // a lock that all threads would take
    Owned<IListenSocket> listener(createListenSocket(port, numClients * 2));
    for (;;)
        std::thread([file, client = Owned<ISocket>(listener->accept())] {
            // Opened within the thread, so that each client has a connection and prepared
            // statements of its own and waits for no other client's.
            Sqlite database(file);
            // The threads share the pages of the mapped file through the system, so the cache of
            // each connection can stay small.
            database.run("PRAGMA mmap_size = 4000000000; PRAGMA cache_size = -20000; PRAGMA temp_store = memory");
            char room[8192];
            // Reading gives 0 when the client has closed the connection. The loop then ends, and
            // with it the thread and its database.
            while (const size_t got = read(client->queryHandle(), room, sizeof(room))) {
                const std::string request(room, got); // clients send one at a time
                // The path begins behind the four characters of "GET " and reaches to the next
                // space.
                const std::string body = answerOfSqlite(database, request.substr(4, request.find(' ', 4) - 4));
                // The connection stays open after a reply, so the client needs the length to know
                // where the body ends.
                const std::string reply = "HTTP/1.1 200 OK\r\nContent-Type: application/json\r\nContent-Length: " +
                                          std::to_string(body.size()) + "\r\n\r\n" + body;
                client->write(size32_t(reply.size()), reply.data());
            }
        }).detach();
}

// ---- Measuring -----------------------------------------------------------------------------------------------------

using Ask = std::function<std::string(const std::string &kind, const Request &)>; // of one client

/// Keeps all threads of a server on the processor of this thread.
class SharedProcessor
{
public:
    explicit SharedProcessor(pid_t server) : server(server)
    {
        // The processors allowed so far are saved before use() narrows them, because the
        // destructor gives them back. It gives this set to the threads of the server as well,
        // whatever they had before.
        sched_getaffinity(0, sizeof(all), &all);
        cpu_set_t one;
        CPU_ZERO(&one);
        CPU_SET(sched_getcpu(), &one);
        use(one);
    }
    ~SharedProcessor() { use(all); }
    SharedProcessor(const SharedProcessor &) = delete;
    SharedProcessor &operator=(const SharedProcessor &) = delete;

private:
    void use(const cpu_set_t &processors) const
    {
        sched_setaffinity(0, sizeof(processors), &processors);
        // Linux keeps the allowed processors for each thread, so setting them for the process id
        // alone would reach just its main thread. Threads started later inherit them from the one
        // that starts them.
        for (const auto &thread : std::filesystem::directory_iterator("/proc/" + std::to_string(server) + "/task"))
            sched_setaffinity(std::stoi(thread.path().filename()), sizeof(processors), &processors);
    }

    const pid_t server;
    cpu_set_t all;
};

struct Contender
{
    /// A new connection to PostgreSQL takes seconds to map its buffers: all of them are made once.
    Contender(const char *name, const std::function<Ask()> &connect, const std::function<pid_t()> &findServer)
        : name(name)
    {
        // The clients come first because findServer may depend on them: for PostgreSQL it asks the
        // first connection for its process.
        for (unsigned i = 0; i < numClients; ++i)
            clients.push_back(connect());
        server = findServer();
    }
    const char *const name;
    // PostgreSQL serves each connection by a process of its own. Processor time is therefore
    // measured with clients[0] alone, as the others' work wouldn't show up here.
    pid_t server; // of the first client
    std::vector<Ask> clients;
    struct Figures // of its best rounds
    {
        // A start value above any real time, so that the first measurement replaces it as the
        // minimum.
        Figures() { cpuOfPieces.fill(1e9); }
        /// For a request of one client.
        double cpuMicroseconds() const
        {
            // Adds the best time of each piece, even if they come from different passes. Ten
            // pieces of 0.005 s make 0.05 s for 500 requests, thus 100 microseconds each.
            return std::accumulate(cpuOfPieces.begin(), cpuOfPieces.end(), 0.0) * 1e6 / requestsOfKind;
        }
        double requestsPerSecond = 0;                // of all clients
        std::array<double, numPieces> cpuOfPieces{}; // seconds, for equal parts of the requests
    };
    std::map<std::string, Figures> figures; // by the name of the query
};

Ask connectTo(uint16_t port, const std::string &prefix, const std::string &suffix)
{
    // The connection is held by a shared pointer because std::function requires something that can
    // be copied. Copies of the function use the same connection, so two threads must not call them
    // at once.
    return [=, connection = std::make_shared<Connection>(port)](const std::string &kind, const Request &request) {
        connection->send(prefix + kind + suffix + request.query());
        return std::string(connection->receiveLong());
    };
}

/// Names have none. The numbers tell whether two answers are the same, however they are written.
std::set<uint64_t> numbersOf(const std::string &answer)
{
    std::set<uint64_t> numbers;
    // strcspn moves `at` to the next digit or to the final zero, which ends the loop, and strtoull
    // moves it behind the number. "7 12.34" gives 7, 12 and 34. In a set, neither order nor
    // repetition counts.
    for (const char *at = answer.c_str(); *(at += strcspn(at, "0123456789"));)
        numbers.insert(strtoull(at, const_cast<char **>(&at), 10));
    numbers.erase(0); // stands in what the node says of the request
    return numbers;
}

void compareAnswers(const std::vector<Contender> &contenders, const Requests &requests)
{
    for (const auto &[kind, all] : requests)
        for (const Request &request : all) {
            // The answer of the first contender is the measure for the others. The first
            // difference ends the program's measurements with both answers in the message.
            const std::string expected = contenders[0].clients[0](kind, request);
            for (size_t i = 1; i < contenders.size(); ++i)
                if (const std::string other = contenders[i].clients[0](kind, request);
                    numbersOf(other) != numbersOf(expected))
                    throw std::runtime_error(kind + request.query() + ": " + expected + "\n" + contenders[i].name +
                                             " finds " + other);
        }
}

/// How many requests all clients have answered within a round.
unsigned askTogether(const Contender &contender, const std::string &kind, const std::vector<Request> &requests)
{
    std::atomic<unsigned> count{0};
    const auto begun = std::chrono::steady_clock::now();
    std::vector<std::jthread> threads;
    for (unsigned i = 0; i < numClients; ++i)
        threads.emplace_back([&, i] {
            // Each client starts at another place, client 4 at 4 * 500 / 16 = 125, so that they
            // don't ask the same at the same time. A request begun within the round is finished
            // and counted even if the time runs out meanwhile.
            for (size_t at = i * requests.size() / numClients; std::chrono::steady_clock::now() - begun < roundTime;
                 ++at, ++count)
                contender.clients[i](kind, requests[at % requests.size()]);
        });
    // Destroying a jthread waits for its end. Without this line the count would be read for the
    // result while the clients are still asking.
    threads.clear();
    return count;
}

void measureProcessorTime(Contender &contender, const std::string &kind, const std::vector<Request> &requests)
{
    // Lasts until the end of this method, so that askTogether can use all processors again.
    SharedProcessor processor(contender.server);
    constexpr unsigned length = requestsOfKind / numPieces;
    constexpr unsigned passes = 3; // the first one finds the caches full of what the others have used
    // Goes through all pieces before repeating one: i = 23 is piece 3 in the last pass, with the
    // requests 150 to 199. Over three rounds each piece is measured nine times.
    for (unsigned i = 0; i < passes * numPieces; ++i) {
        const unsigned piece = i % numPieces;
        const double before = cpuSecondsOf(contender.server);
        for (unsigned at = piece * length; at < (piece + 1) * length; ++at)
            contender.clients[0](kind, requests[at]);
        double &best = contender.figures[kind].cpuOfPieces[piece];
        // The least time counts, since disturbances can only add to it.
        best = std::min(best, cpuSecondsOf(contender.server) - before);
    }
}

void measureRound(Contender &contender, const std::string &kind, const std::vector<Request> &requests)
{
    // Each client asks once, not just the first, because statements are prepared for each
    // connection. Otherwise that work would be part of the figures.
    for (const Ask &client : contender.clients)
        client(kind, requests[0]); // also prepares
    measureProcessorTime(contender, kind, requests);
    double &best = contender.figures[kind].requestsPerSecond;
    const uint64_t begun = nsTick();
    const unsigned count = askTogether(contender, kind, requests);
    // Divides by the time that really passed, not by roundTime, because the last requests end
    // after it.
    best = std::max(best, count * 1e9 / double(nsTick() - begun));
}

double secondsOf(const std::function<void()> &work)
{
    const uint64_t begun = nsTick();
    work();
    return double(nsTick() - begun) / 1e9;
}

void printFigures(std::vector<Contender> &contenders)
{
    // The kinds in the order of printing, each with the least factor by which PostgreSQL and
    // SQLite should need more processor time than the node. A new kind of request has to be added
    // here, or it is measured but not shown.
    static const struct
    {
        const char *kind;
        double byPostgres, bySqlite;
    } bounds[] = {{"search", 4, 5},         {"facets", 4, 5},     {"also", 5, 4},    {"broader", 1.3, 1.5},
                  {"page", 3, 2},           {"unread", 3, 1.2},   {"fees", 5, 4},    {"authors", 1.1, 1.2},
                  {"departures", 1.3, 1.1}, {"nearby", 1.1, 1.2}, {"direct", 3, 1.1}};
    printf("# %-11s microseconds of a processor for a request   requests a second of %u clients\n# %11s", "",
           numClients, "");
    for (int i = 0; i < 2; ++i)
        for (const Contender &contender : contenders)
            printf(" %12s", contender.name);
    for (const auto &bound : bounds) {
        printf("\n# %-11s", bound.kind);
        for (Contender &contender : contenders)
            printf(" %12.0f", contender.figures[bound.kind].cpuMicroseconds());
        for (Contender &contender : contenders)
            printf(" %12.0f", contender.figures[bound.kind].requestsPerSecond);
    }
    printf("\n");
    for (const auto &[kind, byPostgres, bySqlite] : bounds) {
        const std::string name = std::string("library.") + kind;
        // Relies on the order in which measure adds the contenders: node, PostgreSQL, SQLite. If
        // the node needs 20 microseconds and PostgreSQL 90, the factor is 4.5, above the bound of
        // 4 for "search".
        const double ofNode = contenders[0].figures[kind].cpuMicroseconds();
        report((name + "_by_postgresql").c_str(), contenders[1].figures[kind].cpuMicroseconds() / ofNode, atLeast,
               byPostgres);
        report((name + "_by_sqlite").c_str(), contenders[2].figures[kind].cpuMicroseconds() / ofNode, atLeast,
               bySqlite);
    }
}

void measure()
{
    // Declared first and so destroyed last, after the programs that work with its files.
    Directory directory;
    Requests requests = writeCatalogue(directory);
    // Adds files and requests of its own to the same directory and map, so it has to run before
    // the databases are loaded.
    timetable::write(directory, requests, requestsOfKind);
    PrivatePostgres postgres;
    keepInMemory(postgres, findPort());
    NodeProgram node(directory, numClients);
    const std::string file = directory.place / "library.db";

    const double loadOfNode = secondsOf([&] {
        node.prepare("start_query",
                     {"--resolveLocally=true", "--loadWorkunit=" + NodeProgram::library("benchlibrary_data")});
    });
    const double loadOfPostgres = secondsOf([&] { CatalogueDatabase(postgres.settings()).load(directory); });
    // The temporary object is destroyed within the measured work, so closing the file counts as
    // loading, and the server started later opens a finished database.
    const double loadOfSqlite = secondsOf([&] { Sqlite(file).load(directory); });

    std::vector<std::string> publish = {"--createStore", "--querySet=bench"};
    // One library for each kind of request. The name has to agree with the prefix
    // "/bench/benchlibrary_" by which the clients of the node ask.
    for (const auto &each : requests)
        publish.push_back(NodeProgram::library("benchlibrary_" + each.first));
    node.prepare("quirnpublish", publish);
    node.start();
    const uint16_t port = findPort();
    // Starts this same program again with three arguments, which main recognizes by their number.
    Program sqlite(directory, "sqlite.log",
                   {std::filesystem::read_symlink("/proc/self/exe"), "serve", file, std::to_string(port)});
    // Both servers start on their own time, so nothing may connect before they have answered once.
    askUntilServed(node.port, "/control/queries/json");
    askUntilServed(port, "/authors" + requests.at("authors")[0].query());

    std::vector<std::shared_ptr<CatalogueDatabase>> databases;
    const auto connectToPostgres = [&]() -> Ask {
        databases.push_back(std::make_shared<CatalogueDatabase>(postgres.settings()));
        // The function shares the ownership of its connection. The list exists besides so that the
        // process of the first one can be asked for.
        return [database = databases.back()](const std::string &kind, const Request &request) {
            return database->ask(kind, request);
        };
    };
    std::vector<Contender> contenders;
    contenders.emplace_back(
        "node", [&] { return connectTo(node.port, "/bench/benchlibrary_", "/json"); },
        [&] { return node.server->process(); });
    contenders.emplace_back("PostgreSQL", connectToPostgres, [&] { return databases[0]->queryProcess(); });
    contenders.emplace_back(
        "SQLite", [&] { return connectTo(port, "/", ""); }, [&] { return sqlite.process(); });
    // Before any measurement, so that no figures are taken from contenders that answer
    // differently.
    compareAnswers(contenders, requests);
    // The contenders take turns within each kind, so a slow phase of the machine is likely to hit
    // them alike, and the best of the rounds leaves it out.
    for (unsigned round = 0; round < rounds; ++round)
        for (const auto &[kind, all] : requests)
            for (Contender &contender : contenders)
                measureRound(contender, kind, all);
    printFigures(contenders);
    printf("# Loading takes %.1f s; PostgreSQL %.1f s, SQLite %.1f s\n", loadOfNode, loadOfPostgres, loadOfSqlite);
    // Here the time of the node stands above the line, unlike in printFigures, so smaller is
    // better: 7 s against 14 s gives 0.5.
    report("library.loading_by_postgresql", loadOfNode / loadOfPostgres, atMost, 0.7);
    report("library.loading_by_sqlite", loadOfNode / loadOfSqlite, atMost, 0.3);
}

} // namespace

int main(int argc, char **argv)
{
    // The arguments are a word that isn't looked at, the database file and the port.
    if (argc == 4) { // as measure starts it
        serveSqlite(argv[2], uint16_t(std::atoi(argv[3])));
        return 0;
    }
    // Fractions are allowed: 0.5 means 500 books, the least that the choice of requests permits.
    if (argc > 1)
        numBooks = unsigned(std::atof(argv[1]) * 1000);
    return runMeasure(measure);
}
