#pragma once

#include "platform/core/buffer.h"
#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/tree/tree.h"

#include <functional>

/// The common interfaces of the XML reader and the JSON reader.

/// The error of every reader. The codes are 3010 (XML), 3011 (JSON) and 3013 (nested too deeply or too large). The
/// message contains the position but never quotes the input, because that may be confidential.
class IPTreeReadException : public IException
{
public:
    virtual offset_t queryOffset() const = 0; // the number of bytes before the error
    virtual unsigned queryLine() const = 0;   // counted from 1
};

/// Receives what a pull reader finds. The texts are only valid during the call.
class IPTreeNotifyEvent : public IInterface
{
public:
    virtual void beginNode(const char *tag, offset_t startOffset) = 0;
    virtual void newAttribute(const char *name, const char *value) = 0; // `name` has its "@"
    /// The attributes are complete now, but in JSON further ones may follow.
    virtual void beginNodeContent(const char *tag) = 0;
    virtual void endNode(const char *tag, size32_t len, const void *content, bool binary, offset_t endOffset) = 0;
    virtual void emptyArray(const char *tag) {} // a member in JSON that has no items, so that there are no nodes for it
};

class IPTreePullReader : public IInterface
{
public:
    virtual bool next() = 0; // delivers one event, or returns false at the end; the caller may stop at any time
    /// Returns the offset of the latest event, or the end of the last element if next() returned false.
    virtual offset_t queryOffset() const = 0;
};

/// While this object exists, it is called for each further piece of memory that large trees of its thread need, and
/// their texts. `notePiece` may throw.
class TreeMemoryWatch
{
public:
    explicit TreeMemoryWatch(std::function<void(size_t)> notePiece);
    ~TreeMemoryWatch();
    TreeMemoryWatch(const TreeMemoryWatch &) = delete;
    TreeMemoryWatch &operator=(const TreeMemoryWatch &) = delete;
    static void note(size_t bytes); ///< calls the watch of this thread, if there is one

    const std::function<void(size_t)> notePiece;

private:
    TreeMemoryWatch *const outer;
};
