#pragma once

#include "platform/core/text.h"
#include "platform/threads/lock.h"
#include <atomic>
#include <memory>

class IRequestText;
class IpAddress;

/// Who may run what on a listener. Rules are only ever appended, so requests read the table without a lock.
class AccessTable
{
public:
    AccessTable() = default;
    ~AccessTable();
    AccessTable(const AccessTable &) = delete;
    AccessTable &operator=(const AccessTable &) = delete;

    /// Null texts are left out; `errorCode` -1 is none.
    void add(bool allow, bool allowBlind, const char *ip, const char *mask, const char *query, const char *errorMsg,
             int errorCode);
    /// The last rule that fits decides: one that allows by the query's name, one that refuses by its name or text.
    /// throws when it refuses. The error quotes the text unless it has to be hidden from the log.
    void check(const IpAddress &peer, const char *queryName, const IRequestText &queryText, bool isBlind,
               bool quotesText) const;
    bool isEmpty() const { return !first.load(std::memory_order_acquire); }
    void report(StringBuffer &info) const;

private:
    struct Rule;
    std::atomic<Rule *> first{nullptr};
    Mutex adding;
};
