#include "platform/formats/treecolumns.h"
#include "platform/core/text.h"
#include "platform/tree/element.h"
#include "platform/tree/xml.h"

#include <deque>
#include <string>
#include <vector>

namespace {

class TreeColumns : public CInterfaceOf<ITreeColumnProvider>
{
public:
    explicit TreeColumns(const IPropertyTree *row = nullptr) { setRow(row); }

    void setRow(const IPropertyTree *newRow) override
    {
        row.link(PTree::of(const_cast<IPropertyTree *>(newRow)));
        matchedPath.clear();
        matches.clear();
        contents.clear();
    }

    bool queryText(const char *path, std::string_view &text) override
    {
        std::string_view steps(path), attribute;
        if (size_t at = steps.rfind('@'); at != std::string_view::npos && (at == 0 || steps[at - 1] == '/')) {
            attribute = steps.substr(at);
            steps = steps.substr(0, at ? at - 1 : 0);
        }
        bool found = false;
        walk(*row, steps, [&](PTree &element) {
            if (attribute.empty())
                text = element.contentView();
            else if (const Attribute *value = element.findAttribute(attribute))
                text = value->valueView();
            else
                return false;
            return found = true;
        });
        return found;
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
    unsigned count(const char *path) override { return unsigned(match(path).size()); }
    IColumnProvider *getChild(const char *path, unsigned i) override
    {
        auto &found = match(path);
        return i < found.size() ? new TreeColumns(found[i]) : nullptr;
    }

private:
    /// Visits what matches, in order, until a visit gives true; so does the result then.
    template <class F> static bool walk(PTree &from, std::string_view path, const F &visit)
    {
        if (path.empty())
            return visit(from);
        size_t slash = std::min(path.find('/'), path.size());
        std::string_view rest = path.substr(std::min(slash + 1, path.size()));
        return from.forEachNamed(path.substr(0, slash), [&](PTree &child) { return walk(child, rest, visit); });
    }
    /// Children are asked for one after another, so the matches of the last path are kept.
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

    Owned<PTree> row;
    std::string matchedPath;
    std::vector<PTree *> matches;     // elements of the row
    std::deque<std::string> contents; // handed out: they stay where they are
};

} // namespace

ITreeColumnProvider *createTreeColumnProvider() { return new TreeColumns; }
