/*
 * Walks through an XML or JSON stream and hands the elements at a given path to an `IXMLSelect`.
 * The pull reader reports nodes to `Events`, which notes in `open` how many steps of the path
 * match, and builds a tree only from a selected element on. When that element ends, `deliver`
 * calls `foundRow` and then `match`, and sets `found`, which ends the loop in `next`. If contents
 * are to be kept, a `Recorder` sits between the stream and the reader, so that the text between
 * two offsets can be passed on as it was written.
 */
#include "platform/formats/markupparse.h"
#include "platform/core/runscope.h"
#include "platform/formats/treecolumns.h"
#include "platform/tree/builder.h"
#include "platform/tree/json.h"
#include "platform/tree/reader.h"
#include "platform/tree/xml.h"

#include <string>
#include <vector>

namespace {

enum class Markup
{
    xml,
    json
};

/// Returns the inside of an element, without its tags or brackets.
std::string_view insideOf(std::string_view element, Markup markup)
{
    if (markup == Markup::json) {
        size_t open = element.find_first_of("{["), close = element.find_last_of("}]");
        // `npos` is larger than any `open`, so it needs its own test. A value without brackets,
        // such as 42, is returned whole.
        return open < close && close != std::string_view::npos ? element.substr(open + 1, close - open - 1) : element;
    }
    size_t at = element.find('<');
    char quote = 0;
    // Looks for the end of the start tag. A ">" in the quoted value of an attribute does not end
    // it, so quotes are followed.
    for (; at < element.size() && (quote || element[at] != '>'); ++at) {
        if (quote)
            quote = element[at] == quote ? 0 : quote;
        else if (element[at] == '"' || element[at] == '\'')
            quote = element[at];
    }
    size_t close = element.rfind("</");
    // An element that closes itself has no end tag, and its inside is empty.
    if (close == std::string_view::npos || at >= close)
        return {};
    return element.substr(at + 1, close - at - 1);
}

/// Passes on the bytes of a stream, and keeps the bytes that a selected element may still need.
class Recorder : public CInterfaceOf<ISimpleReadStream>
{
public:
    explicit Recorder(ISimpleReadStream *source) : source(source) {}
    size_t read(size_t length, void *data) override
    {
        size_t got = source->read(length, data);
        kept.append(static_cast<const char *>(data), got);
        return got;
    }
    std::string_view slice(offset_t from, offset_t to) const
    {
        // A range that is not wholly kept gives an empty text, and `SelectedColumns` then asks the
        // tree instead. The result points into `kept`, so it holds only until the next `read`,
        // `forget` or `reset`.
        if (from < start || to > start + kept.size() || from > to)
            return {};
        return std::string_view(kept).substr(size_t(from - start), size_t(to - from));
    }
    /// Drops earlier bytes, which are no longer needed.
    void forget(offset_t upTo)
    {
        static constexpr size_t worthMoving = 0x10000;
        // Erasing moves the rest of the text, so small pieces wait until 64 KB can go. The test
        // also keeps the subtraction below from going under 0.
        if (upTo < start + worthMoving)
            return;
        size_t dropped = size_t(std::min<offset_t>(upTo - start, kept.size()));
        kept.erase(0, dropped);
        // Keeps the rule that `kept[0]` is the byte at offset `start`: if `start` is 70000, offset
        // 70010 is `kept[10]`.
        start += dropped;
    }
    void reset()
    {
        kept.clear();
        start = 0;
    }

private:
    Linked<ISimpleReadStream> source;
    std::string kept;
    offset_t start = 0;
};

/// A stream that reads a text without copying it first.
class TextStream : public CInterfaceOf<ISimpleReadStream>
{
public:
    explicit TextStream(std::string_view text) : text(text) {}
    size_t read(size_t length, void *data) override
    {
        size_t taken = text.copy(static_cast<char *>(data), length);
        text.remove_prefix(taken);
        return taken;
    }

private:
    std::string_view text;
};

/// Provides the fields of a selected element, and its markup.
class SelectedColumns : public CInterfaceOf<IColumnProvider>
{
public:
    SelectedColumns(IPropertyTree *element, std::string_view written, Markup markup)
        : columns(createTreeColumnProvider()), written(written), markup(markup)
    {
        columns->setRow(element);
    }
    bool queryText(const char *path, std::string_view &text) override { return columns->queryText(path, text); }
    bool queryContents(const char *path, std::string_view &contents) override
    {
        // The empty path is the element itself. Other paths, and elements whose text was not kept,
        // are answered from the tree.
        if (*path || written.empty())
            return columns->queryContents(path, contents);
        contents = insideOf(written, markup);
        return true;
    }
    unsigned count(const char *path) override { return columns->count(path); }
    IColumnProvider *getChild(const char *path, unsigned i) override { return columns->getChild(path, i); }
    bool isObject(const char *path) override { return columns->isObject(path); }

private:
    Owned<ITreeColumnProvider> columns;
    // A copy, because `Recorder` may drop the bytes while somebody still holds these columns.
    const std::string written;
    const Markup markup;
};

class MarkupParse : public CInterfaceOf<IXMLParse>
{
public:
    MarkupParse(Markup markup, ISimpleReadStream *in, const char *path, IXMLSelect &select, PTreeReaderOptions options,
                bool keepContents)
        : markup(markup), in(in), select(select), options(options), recorder(keepContents ? new Recorder(in) : nullptr)
    {
        // "/Dataset/Row" becomes the steps "Dataset" and "Row". Empty names are left out, so null,
        // "" and "/" give no steps.
        for (std::string_view rest(path ? path : ""); !rest.empty();) {
            size_t end = std::min(rest.find('/'), rest.size());
            if (end)
                steps.emplace_back(rest.substr(0, end));
            rest.remove_prefix(std::min(end + 1, rest.size()));
        }
        reset();
    }

    bool next() override
    {
        found = false;
        while (!found) {
            checkStep();
            if (!reader->next())
                return false;
        }
        return true;
    }
    void reset() override
    {
        if (recorder)
            recorder->reset();
        // New events start without open elements or a half-built one from the pass before.
        events.take(new Events(*this));
        ISimpleReadStream *from = recorder ? recorder.get() : in.get();
        reader.take(markup == Markup::xml ? createXMLPullReader(from, *events, options)
                                          : createJSONPullReader(from, *events, options | ptr_allowZeros));
    }

private:
    /// Builds the selected element. For all other elements it only stores how many steps of the path they match.
    class Events : public CInterfaceOf<IPTreeNotifyEvent>
    {
    public:
        explicit Events(MarkupParse &owner) : owner(owner) {}

        void beginNode(const char *tag, offset_t startOffset) override
        {
            // Inside a selected element nothing is matched, so a nested match is just a part of
            // the outer one.
            if (!depth) {
                size_t matched = open.empty() ? 0 : open.back();
                bool isSelected = false;
                open.push_back(matched == dead ? dead : owner.matchStep(tag, matched, isSelected));
                // For XML the parent is already a place: with the steps "Dataset" and "Row",
                // "Dataset" matches 1, and 1 + 1 reaches 2 even if no "Row" follows. For JSON both
                // must match. `dead` is tested first, as adding 1 to it gives 0.
                if (open.back() != dead && open.back() + (owner.markup == Markup::xml) >= owner.steps.size())
                    owner.select.foundPlace();
                if (!isSelected)
                    return;
                started = startOffset;
                builder.reset(new TreeBuilder);
            }
            ++depth;
            builder->begin(tag);
        }
        void newAttribute(const char *name, const char *value) override
        {
            if (depth)
                builder->attribute(name + 1, value);
        }
        void beginNodeContent(const char *) override {}
        void emptyArray(const char *tag) override
        {
            // Nothing is pushed on `open` here. A match of the first steps is enough: for the path
            // "a/b", an empty array "a" is a place.
            bool isSelected = false;
            const size_t matched = open.empty() ? 0 : open.back();
            if (!depth && matched != dead && owner.matchStep(tag, matched, isSelected) != dead)
                owner.select.foundPlace();
        }
        void endNode(const char *, size32_t length, const void *content, bool binary, offset_t endOffset) override
        {
            if (depth) {
                builder->end({static_cast<const char *>(content), length}, binary, ipt_none);
                // `open` has no entries for elements inside the selected one, so they must return
                // before the `pop_back`. This also keeps their bytes recorded until the selected
                // element is delivered.
                if (--depth)
                    return;
                Owned<PTree> element(builder->detachRoot());
                owner.deliver(element.get(), started, endOffset);
            }
            open.pop_back();
            // Comes after `deliver`, which still reads the bytes up to `endOffset`.
            if (owner.recorder)
                owner.recorder->forget(endOffset);
        }

    private:
        MarkupParse &owner;
        std::vector<size_t> open; // how many steps match, for each open element down to the selected one
        std::unique_ptr<TreeBuilder> builder;
        unsigned depth = 0; // how many elements are open, from the selected one on
        offset_t started = 0;
    };

    static constexpr size_t dead = SIZE_MAX; // marks an element below which nothing can match

    // Returns how many steps match with this tag, or `dead`. With the steps "a" and "*", the tag
    // "a" gives 1, and below it any name gives 2 and is selected.
    size_t matchStep(std::string_view tag, size_t matched, bool &isSelected) const
    {
        // Values without a name do not count as a step of the path. Arrays are never selected themselves, but their
        // items can be.
        bool isArray = markup == Markup::json && tag == "__array__";
        bool isUnnamed = isArray || (markup == Markup::json && (tag == "__object__" || tag == "__item__"));
        if (isUnnamed) {
            // With the path "/" there are no steps, so an unnamed object at the top is selected at
            // once.
            isSelected = !isArray && matched == steps.size();
            return matched;
        }
        if (matched < steps.size()) {
            if (steps[matched] != "*" && steps[matched] != tag)
                return dead;
            ++matched;
        }
        isSelected = matched == steps.size();
        return matched;
    }
    void deliver(IPropertyTree *element, offset_t start, offset_t end)
    {
        found = true;
        std::string_view written = recorder ? recorder->slice(start, end) : std::string_view();
        select.foundRow(*element);
        Owned<IColumnProvider> entry(new SelectedColumns(element, written, markup));
        select.match(*entry, start, end);
    }

    const Markup markup;
    Linked<ISimpleReadStream> in;
    IXMLSelect &select;
    const PTreeReaderOptions options;
    Owned<Recorder> recorder; // null: the contents are not kept
    std::vector<std::string> steps;
    Owned<Events> events;
    Owned<IPTreePullReader> reader;
    bool found = false;
};

IXMLParse *parseText(Markup markup, const char *text, unsigned length, const char *path, IXMLSelect &select,
                     PTreeReaderOptions options, bool keepContents)
{
    Owned<ISimpleReadStream> in(new TextStream({text, length}));
    // The parse links the stream, so the stream outlives `in`. The text itself is not copied and
    // must stay until the parse is gone.
    return new MarkupParse(markup, in.get(), path, select, options, keepContents);
}

} // namespace

IXMLParse *createXMLParse(ISimpleReadStream *in, const char *path, IXMLSelect &select, PTreeReaderOptions options,
                          bool keepContents)
{
    return new MarkupParse(Markup::xml, in, path, select, options, keepContents);
}

IXMLParse *createXMLParse(const char *text, unsigned length, const char *path, IXMLSelect &select,
                          PTreeReaderOptions options, bool keepContents)
{
    return parseText(Markup::xml, text, length, path, select, options, keepContents);
}

IXMLParse *createJSONParse(ISimpleReadStream *in, const char *path, IXMLSelect &select, PTreeReaderOptions options,
                           bool keepContents)
{
    return new MarkupParse(Markup::json, in, path, select, options, keepContents);
}

IXMLParse *createJSONParse(const char *text, unsigned length, const char *path, IXMLSelect &select,
                           PTreeReaderOptions options, bool keepContents)
{
    return parseText(Markup::json, text, length, path, select, options, keepContents);
}
