/*
 * Reads one input row at a time, opens a parser on its text and turns matches into output rows
 * until that parser has no more. The parser calls match(), which keeps the element in lastMatch;
 * transformMatch then takes it out and gives it to the helper. The text may lie inside the input
 * row, so endText has to drop element, parser and text before `in` is replaced.
 */
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/activity.h"
#include "kzn/kznserver/groups.h"
#include "platform/formats/markupparse.h"
#include "platform/runtime/activities/result.h"
#include "platform/runtime/rowbuilder.h"

// PARSE for XML: returns a row for each selected element of a text in each input row.

namespace {

class CQuirnServerXmlParseActivity : public CQuirnServerActivity, public IXMLSelect
{
public:
    using CQuirnServerActivity::CQuirnServerActivity;
    ~CQuirnServerXmlParseActivity() override { endText(); }

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        for (;;) {
            // A call of next() can end without a match, and the transform can drop a match. Either
            // way transformMatch returns null, and the loop reads on in the same text.
            while (parser && wrapped([&] { return parser->next(); }))
                if (const void *row = transformMatch())
                    return row;
            endText();
            in = groups.next(*inputStream);
            if (!in)
                return nullptr;
            beginText();
        }
    }
    void match(IColumnProvider &entry, offset_t, offset_t) override { lastMatch.link(&entry); }
    void reset() override
    {
        CQuirnServerActivity::reset();
        endText();
        in.clear();
    }

protected:
    bool needsAllocator() const override { return true; }
    void begin() override
    {
        groups.start();
        mustFreeText = helper.mustFreeSearchText();
    }

private:
    /// Returns null if there is no match, or if the transform drops it.
    const void *transformMatch()
    {
        // Moving empties lastMatch, so a later next() that finds nothing cannot deliver this
        // element again.
        Owned<IColumnProvider> element(std::move(lastMatch));
        if (!element)
            return nullptr;
        RtlDynamicRowBuilder out(rowAllocator.get());
        const size32_t size = wrapped([&] { return helper.transform(out, in.get(), element.get()); });
        if (!size)
            return nullptr;
        groups.keep();
        ++processed;
        return out.finish(size);
    }
    void beginText()
    {
        size32_t length = 0;
        wrapped([&] { helper.getSearchText(length, searchText, in.get()); });
        const RtlText path(helper.getIteratorPath());
        constexpr bool keepContents = true;
        parser.take(createXMLParse(searchText, length, path.get(), *this, ptr_none, keepContents));
    }
    void endText()
    {
        // Also runs when no text is open, as before the first row; element, parser and text are
        // null then.
        lastMatch.clear();
        parser.clear(); // clear it first, because it reads the text
        if (mustFreeText)
            rtlFree(searchText);
        // Keeps the next endText from freeing the same text again.
        searchText = nullptr;
    }

    IHVundXmlParseArg &helper = helperOf<IHVundXmlParseArg>();
    bool mustFreeText = false;
    KeptGroups groups;
    quirnmem::OwnedRow in;
    char *searchText = nullptr; // text of `in`
    Owned<IXMLParse> parser;    // null between texts
    Owned<IColumnProvider> lastMatch;
};

} // namespace

ServerActivityCreator *const createQuirnServerXmlParseActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerXmlParseActivity>>;
