// A connection to a database, and its statements. Both stores use this interface.
#pragma once
#include "platform/core/buffer.h"
#include "platform/core/text.h"
#include <memory>
#include <string_view>
#include <vector>

/// Parameters are $1, $2 ... in the text, numbered in the order in which they first appear.
class SqlStatement
{
public:
    virtual ~SqlStatement() = default;
    virtual void bindText(int parameter, std::string_view text) = 0;
    virtual void bindBytes(int parameter, std::string_view bytes) = 0;
    virtual void bindNumber(int parameter, int64_t value) = 0;
    virtual bool next() = 0;
    // A distant database sends these together with the next statement whose answer is needed.
    virtual void ask() {}     // reads; the rows are fetched later
    virtual void run() = 0;   // runs the statement to its end
    virtual bool holds() = 0; // runs the statement; see SqlQuery::holds

    virtual int64_t answer() = 0;                 // the first number in the answer
    virtual int64_t number(int column) const = 0; // 0 for null
    virtual std::string_view bytes(int column) const = 0;
    virtual void reset() = 0;

    bool isInUse = false;
};

/// Only one thread at a time may use it. Failures throw IPilkClient_Exception.
class SqlDb
{
public:
    SqlDb() = default;
    virtual ~SqlDb() = default;
    SqlDb(const SqlDb &) = delete;
    SqlDb &operator=(const SqlDb &) = delete;

    virtual void execute(const char *sql) = 0; // the text may have several statements
    virtual bool isLost() const { return false; }

    std::unique_ptr<SqlDb> next; // in the list of idle connections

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

/// One run of a statement. Returned values are valid until the next step. Bound texts have to live longer than the
/// query.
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

    bool next() { return statement.next(); } // false: there are no more rows
    /// If several queries are asked before the first row is fetched, they only take one round trip to the database.
    SqlQuery &ask()
    {
        statement.ask();
        return *this;
    }
    /// Runs a statement within a transaction, if its answer is not needed at once. If it fails, the error may be thrown
    /// by a later call, at the latest by the commit.
    void run() { statement.run(); }
    /// Returns the number in the answer of the statement. After the commit, this needs no further round trip.
    int64_t answer() { return statement.answer(); }
    /// Checks a condition of the transaction, with a statement that returns one number: "SELECT 1/count(*) ...". If
    /// there is no row, or a division by zero, the condition is not met. Then this returns false, or a later call
    /// throws IStoreConflict, at the latest the commit.
    bool holds() { return statement.holds(); }
    int64_t number(int column) const { return statement.number(column); }
    std::string_view bytes(int column) const { return statement.bytes(column); }
    std::string text(int column) const { return std::string(bytes(column)); }

private:
    SqlStatement &statement;
    int bound = 0;
};
