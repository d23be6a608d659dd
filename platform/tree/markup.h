#pragma once

#include "platform/core/types.h"
#include "platform/tree/builder.h"
#include "platform/tree/reader.h"

#include <exception>
#include <string>
#include <string_view>

// What the readers of XML and JSON share: where the text comes from, who takes what they find, and their errors.

constexpr std::string_view binaryAttribute = "__binary__"; // marks content that is written as base64
constexpr std::string_view binaryEncoding = "base64";

void appendBase64(std::string_view bytes, StringBuffer &out);
bool decodeBase64(std::string_view text, std::string &out); // replaces `out`; blanks are skipped; false: no base64

// Of a name whose ASCII characters are legal: whether the others are too, by the tables of the XML reader.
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

// A text in memory, or a stream.
class MarkupInput
{
public:
    MarkupInput(size32_t len, const char *text);
    explicit MarkupInput(ISimpleReadStream *source) : source(source) {}

    // The next bytes, at most that many (all of a text in memory when asked for enough); empty at the end. They are
    // valid until the next call.
    std::string_view next(size_t atMost);

private:
    std::string_view left;
    Linked<ISimpleReadStream> source;
    std::string buffer;
};

// Takes the elements in document order. The views last for the call.
class MarkupTarget
{
public:
    virtual void begin(std::string_view name) = 0;
    virtual void attribute(std::string_view bareName, std::string_view value) = 0;
    virtual void beginContent() = 0; // JSON may bring further attributes later
    virtual void end(std::string_view content, bool binary) = 0;
    /// The element that ends next is a JSON object without members.
    virtual void emptyObject() {}

    /// Whether an element of this name may come as a record when it is one: children with nothing but a text each.
    virtual bool takesRecords(std::string_view) const { return false; }
    virtual void record(std::string_view, std::span<const NamedText>, bool /*sameNames*/) {}

protected:
    ~MarkupTarget() = default;
};

class MarkupReader
{
public:
    virtual ~MarkupReader() = default;
    virtual bool advance() = 0; // reads on and tells the target what it finds; false at the end
    // While the target is called: where the element or its end begins, and where it ends.
    virtual offset_t startOffset() const = 0;
    virtual offset_t endOffset() const = 0;
};

// Builds a tree of what a reader finds.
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

// Keeps what a reader finds until the caller asks for it.
class EventQueue final : public MarkupTarget
{
public:
    void watch(const MarkupReader &reader) { this->reader = &reader; }
    bool isEmpty() const { return taken == events.size(); }
    void deliver(IPTreeNotifyEvent &to); // the oldest
    offset_t lastOffset() const { return last; }

    void begin(std::string_view name) override;
    void attribute(std::string_view bareName, std::string_view value) override;
    void beginContent() override;
    void end(std::string_view content, bool binary) override;

private:
    enum Kind : uint8_t
    {
        kindBegin,
        kindAttribute,
        kindContent,
        kindEnd
    };
    struct Event
    {
        Kind kind;
        bool binary;
        size_t name; // in `texts`
        size_t value;
        size_t valueLength;
        offset_t offset;
    };
    size_t keep(std::string_view text);
    void add(Kind kind, size_t name, std::string_view value, bool binary, offset_t offset);

    const MarkupReader *reader = nullptr;
    std::vector<Event> events;
    size_t taken = 0;
    std::string texts;     // of the waiting events, each with a zero byte
    std::string openNames; // of the open elements, each with a zero byte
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
            throwFailure(); // nobody has asked for it
        } catch (IException *e) {
            e->Release();
        } catch (...) {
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
                failure = std::current_exception(); // what was found before it comes first
                ended = true;
            }
        }
        queue.deliver(to);
        return true;
    }
    offset_t queryOffset() const override { return queue.lastOffset(); }

private:
    /// Once: whoever catches an exception releases it.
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
