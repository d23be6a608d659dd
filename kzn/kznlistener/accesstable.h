#pragma once

#include "platform/core/text.h"
#include "platform/threads/lock.h"
#include <atomic>
#include <memory>

class IRequestText;
class IpAddress;

/// The rules of a listener about who may run what. Rules are only ever appended, so requests read the table without a
/// lock.
class AccessTable
{
public:
    AccessTable() = default;
    ~AccessTable();
    AccessTable(const AccessTable &) = delete;
    AccessTable &operator=(const AccessTable &) = delete;

    /// Null texts are left out. An `errorCode` of -1 means that there is none.
    void add(bool allow, bool allowBlind, const char *ip, const char *mask, const char *query, const char *errorMsg,
             int errorCode);
    /// Throws if the last matching rule refuses the request. A rule that allows matches the query's name, and a rule
    /// that refuses matches the name or the text. The error quotes the text unless it must not be logged.
    void check(const IpAddress &peer, const char *queryName, const IRequestText &queryText, bool isBlind,
               bool quotesText) const;
    bool isEmpty() const { return !first.load(std::memory_order_acquire); }
    void report(StringBuffer &info) const;

private:
    struct Rule;
    std::atomic<Rule *> first{nullptr};
    Mutex adding;
};
