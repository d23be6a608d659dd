#pragma once

#include "platform/core/caught.h"
#include "platform/core/types.h"
#include "platform/tree/builder.h"
#include "platform/tree/reader.h"

#include <exception>
#include <string>
#include <string_view>

// The common parts of the XML reader and the JSON reader: the input, the receivers of what they find, and their errors.

constexpr std::string_view binaryAttribute = "__binary__"; // marks content that is written as base64
constexpr std::string_view binaryEncoding = "base64";

void appendBase64(std::string_view bytes, StringBuffer &out);
/// Replaces `out` and skips blanks; returns false if the text is not base64.
bool decodeBase64(std::string_view text, std::string &out);

// Returns whether the non-ASCII characters of a name are legal by the tables of the XML reader. The ASCII characters
// have to be legal.
bool parsesAsXMLName(std::string_view name);

struct MarkupPosition
{
    offset_t offset = 0;
    uint64_t line = 1;
    uint64_t column = 1;
};
enum MarkupError : int
{
    errorXML = 3010,
    errorJSON = 3011
};
[[noreturn]] void throwReadError(MarkupError kind, const MarkupPosition &at, const char *reason);
[[noreturn]] void throwTooDeep(const MarkupPosition &at);

// The input of a reader, which is a text in memory or a stream.
class MarkupInput
{
public:
    MarkupInput(size32_t len, const char *text);
    explicit MarkupInput(ISimpleReadStream *source) : source(source) {}

    // Returns at most `atMost` of the next bytes, or an empty text at the end. A text in memory is returned as a whole
    // if `atMost` is large enough. The result is valid until the next call.
    std::string_view next(size_t atMost);
    bool isInMemory() const { return !source; } // all results stay valid

private:
    std::string_view left;
    Linked<ISimpleReadStream> source;
    std::string buffer;
};

// Receives the elements in document order. The texts are only valid during the call.
class MarkupTarget
{
public:
    virtual void begin(std::string_view name) = 0;
    virtual void attribute(std::string_view bareName, std::string_view value) = 0;
    virtual void beginContent() = 0; // in JSON, further attributes may follow later
    virtual void end(std::string_view content, bool binary) = 0;
    /// Tells that the element that ends next is a JSON object without members.
    virtual void emptyObject() {}
    virtual void emptyArray(std::string_view /*name*/) {} // of a member

    /// Returns whether an element with this name may be passed to `record`, if all its children have only a text.
    virtual bool takesRecords(std::string_view) const { return false; }
    virtual void record(std::string_view, std::span<const NamedText>, bool /*sameNames*/) {}

protected:
    ~MarkupTarget() = default;
};

class MarkupReader
{
public:
    virtual ~MarkupReader() = default;
    virtual bool advance() = 0; // reads on and passes what it finds to the target; returns false at the end
    // These can be called while the reader calls the target. They return where the element or its end tag begins and
    // ends.
    virtual offset_t startOffset() const = 0;
    virtual offset_t endOffset() const = 0;
};

// Builds a tree from what a reader finds.
class TreeTarget final : public MarkupTarget
{
public:
    TreeTarget(unsigned flags, PTreeReaderOptions options) : builder(options & ptr_packRows), flags(flags) {}
    void begin(std::string_view name) override { builder.begin(name); }
    void attribute(std::string_view bareName, std::string_view value) override { builder.attribute(bareName, value); }
    void beginContent() override {}
    void end(std::string_view content, bool binary) override { builder.end(content, binary, flags); }
    void emptyObject() override { builder.emptyObject(); }
    bool takesRecords(std::string_view name) const override { return builder.packs(name); }
    void record(std::string_view name, std::span<const NamedText> children, bool sameNames) override
    {
        builder.addRecord(name, children, sameNames);
    }

    PTree *detachRoot() { return builder.detachRoot(); }

private:
    TreeBuilder builder;
    unsigned flags;
};

// Stores what a reader finds until the caller requests it.
class EventQueue final : public MarkupTarget
{
public:
    void watch(const MarkupReader &reader) { this->reader = &reader; }
    bool isEmpty() const { return taken == events.size(); }
    void deliver(IPTreeNotifyEvent &to); // passes on the oldest event
    offset_t lastOffset() const { return last; }

    void begin(std::string_view name) override;
    void attribute(std::string_view bareName, std::string_view value) override;
    void beginContent() override;
    void end(std::string_view content, bool binary) override;
    void emptyArray(std::string_view name) override
    {
        add(kindEmptyArray, keep(name), {}, false, reader->startOffset());
    }

private:
    enum Kind : uint8_t
    {
        kindBegin,
        kindAttribute,
        kindContent,
        kindEnd,
        kindEmptyArray
    };
    struct Event
    {
        Kind kind;
        bool binary;
        size_t name; // its offset in `texts`
        size_t value;
        size_t valueLength;
        offset_t offset;
    };
    size_t keep(std::string_view text);
    void add(Kind kind, size_t name, std::string_view value, bool binary, offset_t offset);

    const MarkupReader *reader = nullptr;
    std::vector<Event> events;
    size_t taken = 0;
    std::string texts;     // the texts of the waiting events, each with a zero byte
    std::string openNames; // the names of the open elements, each with a zero byte
    std::vector<size_t> open;
    offset_t last = 0;
};

template <class Reader> class PullReader final : public CInterfaceOf<IPTreePullReader>
{
public:
    PullReader(MarkupInput input, IPTreeNotifyEvent &to, PTreeReaderOptions options)
        : to(to), reader(std::move(input), queue, options)
    {
        queue.watch(reader);
    }

    ~PullReader() override
    {
        try {
            throwFailure(); // nobody has requested the failure
        } catch (...) {
            dropCaught();
        }
    }

    bool next() override
    {
        while (queue.isEmpty()) {
            throwFailure();
            if (ended)
                return false;
            try {
                ended = !reader.advance();
            } catch (...) {
                failure = std::current_exception(); // the events before the failure are delivered first
                ended = true;
            }
        }
        queue.deliver(to);
        return true;
    }
    offset_t queryOffset() const override { return queue.lastOffset(); }

private:
    /// Throws the failure only once, because whoever catches the exception releases it.
    void throwFailure()
    {
        if (failure)
            std::rethrow_exception(std::exchange(failure, nullptr));
    }

    IPTreeNotifyEvent &to;
    EventQueue queue;
    Reader reader;
    std::exception_ptr failure;
    bool ended = false;
};
