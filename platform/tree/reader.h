#pragma once

#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/tree/tree.h"

#include <functional>

/// What the readers of XML and JSON have in common.

/// Every reader's error: 3010 (XML), 3011 (JSON), 3013 (nested too deeply or too large). The message tells the position
/// and never quotes the input, which may be confidential.
class IPTreeReadException : public IException
{
public:
    virtual offset_t queryOffset() const = 0; // bytes before the error
    virtual unsigned queryLine() const = 0;   // from 1
};

/// Receives what a pull reader finds. The texts are borrowed for the time of the call.
class IPTreeNotifyEvent : public IInterface
{
public:
    virtual void beginNode(const char *tag, offset_t startOffset) = 0;
    virtual void newAttribute(const char *name, const char *value) = 0; // name with its "@"
    virtual void beginNodeContent(const char *tag) = 0; // attributes are known now; JSON may bring more of them later
    virtual void endNode(const char *tag, size32_t len, const void *content, bool binary, offset_t endOffset) = 0;
};

class IPTreePullReader : public IInterface
{
public:
    virtual bool next() = 0;                  // delivers one event; false at the end. The caller may stop at any time
    virtual offset_t queryOffset() const = 0; // of the latest event; behind the last element when next() gave false
};

/// As long as it lives, large trees that its thread makes ask it for each further piece of memory. It may throw.
class TreeMemoryWatch
{
public:
    explicit TreeMemoryWatch(std::function<void(size_t)> notePiece);
    ~TreeMemoryWatch();
    TreeMemoryWatch(const TreeMemoryWatch &) = delete;
    TreeMemoryWatch &operator=(const TreeMemoryWatch &) = delete;

    const std::function<void(size_t)> notePiece;

private:
    TreeMemoryWatch *const outer;
};
