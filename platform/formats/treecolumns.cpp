#include "platform/formats/treecolumns.h"
#include "platform/core/misspelt.h"
#include "platform/core/text.h"
#include "platform/tree/builder.h"
#include "platform/tree/json.h"
#include "platform/tree/xml.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace {

/// What a reader has found in the rows of a list. Rows may leave out any field, so this only tells whether the names of
/// all fields are unknown.
struct Found
{
    void noteField(const char *path) { isKnown |= *path && *path != '*'; }
    void noteMissing(const char *path)
    {
        if (!isKnown && *path && !missing.contains(path))
            missing.insert(path);
    }
    template <class Names> void noteSent(const Names &names) // of the fields of a row
    {
        constexpr size_t enough = 20;
        if (sent.empty())
            for (auto name = names.begin(); name != names.end() && sent.size() < enough; ++name)
                sent.emplace_back(*name);
    }
    UnknownField findUnknown() const
    {
        UnknownField unknown;
        if (!isKnown && !sent.empty()) {
            unknown.name = sent.front();
            for (const std::string &name : sent) {
                MeantName meant(name);
                for (const std::string &asked : missing)
                    meant.compare(asked);
                if (!meant.queryMeant().empty())
                    return {name, std::string(meant.queryMeant())};
            }
        }
        for (const auto &[path, list] : lists)
            if (UnknownField inner = list.findUnknown(); !inner.name.empty() && unknown.name.empty())
                unknown = {path + "/" + inner.name, inner.meant};
        return unknown;
    }

    bool isKnown = false;                       // whether a row had a field that was asked for
    std::set<std::string, std::less<>> missing; // the fields that were asked for, until one was there
    std::vector<std::string> sent;              // the names in the first row that had any
    std::map<std::string, Found> lists;         // within the rows, by their paths
};

class TreeColumns : public CInterfaceOf<ITreeColumnProvider>
{
public:
    explicit TreeColumns(const IPropertyTree *row = nullptr, Found *found = nullptr) : found(found) { setRow(row); }

    void setRow(const IPropertyTree *newRow) override
    {
        row.link(PTree::of(const_cast<IPropertyTree *>(newRow)));
        matchedPath.clear();
        matches.clear();
        contents.clear();
        if (found && row && found->sent.empty()) {
            std::vector<std::string_view> names;
            row->forEachChild([&](PTree &field) {
                names.push_back(field.nameView());
                return false;
            });
            found->noteSent(names);
        }
    }

    bool queryText(const char *path, std::string_view &text) override
    {
        std::string_view steps(path), attribute;
        if (size_t at = steps.rfind('@'); at != std::string_view::npos && (at == 0 || steps[at - 1] == '/')) {
            attribute = steps.substr(at);
            steps = steps.substr(0, at ? at - 1 : 0);
        }
        const bool isThere = walk(*row, steps, [&](PTree &element) {
            if (attribute.empty())
                text = element.contentView();
            else if (const Attribute *value = element.findAttribute(attribute))
                text = value->valueView();
            else
                return false;
            return true;
        });
        if (found)
            isThere ? found->noteField(path) : found->noteMissing(path);
        return isThere;
    }
    bool queryContents(const char *path, std::string_view &markup) override
    {
        return walk(*row, path, [&](PTree &element) {
            StringBuffer text;
            std::string_view content = element.contentView();
            encodeXML(content.size(), content.data(), text);
            element.forEachChild([&](PTree &child) {
                toXML(&child, text, 0, 0);
                return false;
            });
            contents.emplace_back(text.text(), text.length());
            markup = contents.back();
            return true;
        });
    }
    unsigned count(const char *path) override
    {
        const size_t number = match(path).size();
        if (found)
            number ? found->noteField(path) : found->noteMissing(path);
        return unsigned(number);
    }
    IColumnProvider *getChild(const char *path, unsigned i) override
    {
        auto &children = match(path);
        return i < children.size() ? new TreeColumns(children[i], found ? &found->lists[path] : nullptr) : nullptr;
    }
    bool isObject(const char *path) override
    {
        return walk(*row, path, [](PTree &element) { return ::isObject(element); });
    }

private:
    /// Visits all matches in order. If `visit` returns true, the walk stops and returns true.
    template <class F> static bool walk(PTree &from, std::string_view path, const F &visit)
    {
        if (path.empty())
            return visit(from);
        size_t slash = std::min(path.find('/'), path.size());
        std::string_view rest = path.substr(std::min(slash + 1, path.size()));
        const std::string_view name = path.substr(0, slash);
        auto follow = [&](PTree &child) { return walk(child, rest, visit); };
        return name == "*" ? from.forEachChild(follow) : from.forEachNamed(name, follow);
    }
    /// Returns the elements that match the path. Children are requested one after another, so the matches of the last
    /// path are kept.
    const std::vector<PTree *> &match(const char *path)
    {
        if (matches.empty() || matchedPath != path) {
            matches.clear();
            matchedPath = path;
            walk(*row, matchedPath, [&](PTree &element) {
                matches.push_back(&element);
                return false;
            });
        }
        return matches;
    }

    Found *const found; // null: nobody asks for it
    Owned<PTree> row;
    std::string matchedPath;
    std::vector<PTree *> matches;     // borrowed from the row
    std::deque<std::string> contents; // a deque, because callers have views of these texts, which must not move
};

/// Provides a row that was never an element, because each of its fields has only a text.
class RecordColumns : public CInterfaceOf<IColumnProvider>
{
public:
    RecordColumns(bool ignoreCase, Found &found) : ignoreCase(ignoreCase), found(found) {}
    bool take(PackedElements::Reader &rows)
    {
        element.clear();
        next = 0;
        fields = rows.takeRecord();
        if (fields && found.sent.empty()) {
            std::vector<std::string_view> names;
            for (const NamedText &field : *fields)
                names.push_back(field.name);
            found.noteSent(names);
        }
        if (!rows.hasSameNames())
            asked.clear();
        return fields;
    }

    bool queryText(const char *path, std::string_view &text) override
    {
        // The same paths are usually requested in the same order for each row.
        if (next == asked.size() || asked[next].path != path) {
            asked.resize(next);
            asked.push_back({path, find(path)});
        }
        const size_t field = asked[next++].field;
        field != notFound ? found.noteField(path) : found.noteMissing(path);
        text = field == notFound ? std::string_view() : (*fields)[field].text;
        return field != notFound || !*path;
    }
    bool queryContents(const char *path, std::string_view &markup) override
    {
        return needElement().queryContents(path, markup);
    }
    unsigned count(const char *path) override
    {
        if (hasSteps(path))
            return 0;
        auto matches = [&](const NamedText &field) { return *path == '*' || sameName(field.name, path, ignoreCase); };
        const unsigned number = *path ? unsigned(std::count_if(fields->begin(), fields->end(), matches)) : 1;
        number ? found.noteField(path) : found.noteMissing(path);
        return number;
    }
    IColumnProvider *getChild(const char *path, unsigned i) override { return needElement().getChild(path, i); }

private:
    struct Asked
    {
        std::string path;
        size_t field;
    };
    static constexpr size_t notFound = SIZE_MAX;

    size_t find(const char *path) const
    {
        for (size_t i = 0; i < fields->size(); ++i)
            if (sameName((*fields)[i].name, path, ignoreCase) && !hasSteps(path))
                return i;
        return notFound;
    }
    static bool hasSteps(const char *path) { return strpbrk(path, "/@"); }
    IColumnProvider &needElement()
    {
        if (!element) {
            const unsigned flags = ignoreCase ? ipt_caseInsensitive : ipt_none;
            TreeBuilder tree;
            tree.begin("Row");
            for (const NamedText &field : *fields) {
                tree.begin(field.name);
                tree.end(field.text, false, flags);
            }
            tree.end({}, false, flags);
            element.take(new TreeColumns(Owned<PTree>(tree.detachRoot()).get(), &found));
        }
        return *element;
    }

    const bool ignoreCase;
    Found &found;
    const std::vector<NamedText> *fields = nullptr;
    std::vector<Asked> asked;   // the paths that were requested for rows with these names
    size_t next = 0;            // the index of the next entry in `asked`
    Owned<TreeColumns> element; // created when something other than a text is requested
};

class TreeRows : public CInterfaceOf<ITreeRows>
{
public:
    TreeRows(const PTree &dataset, const char *rowName)
        : rowName(rowName), flags(dataset.queryFlags()), packed(dataset.getChildren(made, packedAt)),
          row(nullptr, &found), record(dataset.ignoresCase(), found)
    {
        if (packed && isRow(packed->queryName()))
            rest.emplace(*packed);
    }

    IColumnProvider *queryNext() override
    {
        if (next == packedAt && rest && !rest->atEnd()) {
            if (record.take(*rest))
                return &record;
            return give(*Owned<PTree>(rest->takeElement(builder, flags)));
        }
        while (next < made.size())
            if (PTree &element = *made[next++]; isRow(element.nameView()))
                return give(element);
        return nullptr;
    }

    UnknownField findUnknown() const override { return found.findUnknown(); }

private:
    /// Returns the element as a row. Throws if it is a single value or an array, because that would become a row of
    /// default values.
    IColumnProvider *give(PTree &element)
    {
        bool hasFields = false, isArray = false;
        element.forEachChild([&](PTree &field) {
            isArray = isNamelessJSON(field.nameView());
            return hasFields = true;
        });
        if (isArray || (!hasFields && !trimBlanks(element.contentView()).empty()))
            throwError(MSGAUD_user, errorBadText,
                       "it is a dataset, but one of its values is not a row: send a list of objects, [{...}]");
        row.setRow(&element);
        if (found.sent.empty())
            if (const Owned<IPTreeAttributeIterator> attribute(element.getAttributes()); attribute->first())
                found.sent.emplace_back(attribute->queryName());
        return &row;
    }
    bool isRow(std::string_view name) const { return sameName(name, rowName, flags & ipt_caseInsensitive); }

    const std::string rowName;
    const unsigned flags;
    std::vector<Linked<PTree>> made;
    size_t next = 0;     // the index of the next entry in `made`
    size_t packedAt = 0; // the packed rows come before this index
    const Linked<const PackedElements> packed;
    std::optional<PackedElements::Reader> rest;
    TreeBuilder builder;
    Found found;
    TreeColumns row;
    RecordColumns record;
};

} // namespace

ITreeColumnProvider *createTreeColumnProvider() { return new TreeColumns; }

ITreeRows *createTreeRows(const IPropertyTree &dataset, const char *rowName)
{
    return new TreeRows(*PTree::of(&dataset), rowName);
}
