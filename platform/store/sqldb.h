// A connection to a database, and runs of its statements, as both stores use them.
#pragma once
#include "platform/core/buffer.h"
#include "platform/core/text.h"
#include <memory>
#include <string_view>
#include <vector>

/// Parameters stand in the text as $1, $2 ..., numbered in the order in which they first appear.
class SqlStatement
{
public:
    virtual ~SqlStatement() = default;
    virtual void bindText(int parameter, std::string_view text) = 0;
    virtual void bindBytes(int parameter, std::string_view bytes) = 0;
    virtual void bindNumber(int parameter, int64_t value) = 0;
    virtual bool next() = 0;
    // A database that is far away does these with the next that is waited for.
    virtual void ask() {}     // reads; the rows are taken later
    virtual void run() = 0;   // to its end
    virtual bool holds() = 0; // the same; see SqlQuery

    virtual int64_t answer() = 0;                 // the first number of what was run
    virtual int64_t number(int column) const = 0; // 0 for null
    virtual std::string_view bytes(int column) const = 0;
    virtual void reset() = 0;

    bool isInUse = false;
};

/// For one thread at a time. Failures are IPilkClient_Exceptions.
class SqlDb
{
public:
    SqlDb() = default;
    virtual ~SqlDb() = default;
    SqlDb(const SqlDb &) = delete;
    SqlDb &operator=(const SqlDb &) = delete;

    virtual void execute(const char *sql) = 0; // several statements may stand in the text
    virtual bool isLost() const { return false; }

protected:
    friend class SqlQuery;
    virtual std::unique_ptr<SqlStatement> prepare(const char *literal) = 0;

private:
    SqlStatement &find(const char *literal)
    {
        for (const Prepared &entry : prepared)
            if (entry.literal == literal && !entry.statement->isInUse)
                return *entry.statement;
        return *prepared.emplace_back(Prepared{literal, prepare(literal)}).statement;
    }

    struct Prepared
    {
        const char *literal; // found by its address
        std::unique_ptr<SqlStatement> statement;
    };
    std::vector<Prepared> prepared;
};

/// One run of a statement. What it gives is valid until the next step; bound texts must outlive it.
class SqlQuery
{
public:
    SqlQuery(SqlDb &db, const char *literal) : statement(db.find(literal)) { statement.isInUse = true; }
    ~SqlQuery()
    {
        statement.reset();
        statement.isInUse = false;
    }
    SqlQuery(const SqlQuery &) = delete;
    SqlQuery &operator=(const SqlQuery &) = delete;

    SqlQuery &bind(std::string_view text)
    {
        statement.bindText(++bound, text);
        return *this;
    }
    SqlQuery &bind(const char *text) { return bind(std::string_view(text)); }
    SqlQuery &bind(int64_t value)
    {
        statement.bindNumber(++bound, value);
        return *this;
    }
    SqlQuery &bind(const MemoryBuffer &value)
    {
        const void *start = value.toByteArray();
        statement.bindBytes(++bound, {start ? static_cast<const char *>(start) : "", value.length()});
        return *this;
    }

    bool next() { return statement.next(); } // false: no further row
    /// Several that are asked before the first row is taken cost one way to the database and back.
    SqlQuery &ask()
    {
        statement.ask();
        return *this;
    }
    /// For what nobody waits for, inside a transaction: if it fails, a later call may be the one to say so, at the
    /// latest the commit.
    void run() { statement.run(); }
    /// Of what was run; asked for after the commit it costs nothing.
    int64_t answer() { return statement.answer(); }
    /// Runs what gives one number, on which the transaction rests: "SELECT 1/count(*) ...". Nothing or a division by
    /// zero is false, or a later call is an IStoreConflict, at the latest the commit.
    bool holds() { return statement.holds(); }
    int64_t number(int column) const { return statement.number(column); }
    std::string_view bytes(int column) const { return statement.bytes(column); }
    std::string text(int column) const { return std::string(bytes(column)); }

private:
    SqlStatement &statement;
    int bound = 0;
};
