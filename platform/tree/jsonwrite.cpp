/*
 * Turns a property tree into JSON text. writeValue decides by attributes, content and children
 * whether an element becomes a string, an object or an array. For the last two it hands over to
 * writeObject or writeItems, which come back to it for nested elements, so the output grows depth
 * first. Children that share a name are gathered into one member with an array as its value. Texts
 * are quoted whatever they hold, so a number in the tree comes out as a string. Everything is
 * appended to the caller's buffer.
 */
#include "platform/tree/json.h"
#include "platform/tree/markup.h"

#include <unordered_map>

// The JSON reader gives these names to elements for which the text has no name, so the writer must
// not write them as members.
bool isNamelessJSON(std::string_view name) { return name == "__object__" || name == "__array__" || name == "__item__"; }

namespace {

class JSONWriter
{
public:
    JSONWriter(StringBuffer &out, unsigned flags)
        : out(out), format((flags & ptw_format) && !(flags & ptw_oneLine)), hide(flags & ptw_hideValues)
    {
    }

    // The caller has already moved to the place where the value begins. So `indent` only matters
    // for the lines after the first one, such as that of the closing bracket.
    void writeValue(const PTree &element, unsigned indent)
    {
        std::vector<const PTree *> children;
        children.reserve(element.childCount());
        element.forEachChild([&children](PTree &child) {
            children.push_back(&child);
            return false;
        });
        // An empty element becomes [] if it is named __array__, {} if it is named __object__, and
        // "" otherwise. Binary content always needs an object, even without attributes or
        // children, because its marker is a member.
        if (isArray(element))
            writeItems(children, indent);
        else if (isPlain(element) && children.empty() && element.nameView() == "__object__")
            out.append("{}");
        else if (!element.attributeCount() && children.empty() && !element.holdsBinary())
            writeText(element.contentView());
        else
            writeObject(element, children, indent);
    }

private:
    static bool isPlain(const PTree &element)
    {
        return !element.attributeCount() && !element.holdsBinary() && element.contentView().empty();
    }
    static bool isArray(const PTree &element)
    {
        if (!isPlain(element))
            return false;
        // The first child's name decides for the whole element: if it is a nameless one, all
        // children are written as items and lose their names. Without children, the element's own
        // name decides.
        std::string_view decisive = element.nameView();
        bool hasChildren = element.forEachChild([&decisive](PTree &first) {
            decisive = first.nameView();
            return true;
        });
        return hasChildren ? isNamelessJSON(decisive) : decisive == "__array__";
    }

    void writeItems(std::span<const PTree *const> items, unsigned indent)
    {
        out.append('[');
        for (const PTree *item : items) {
            if (item != items[0])
                out.append(',');
            startLine(indent + 2);
            writeValue(*item, indent + 2);
        }
        if (!items.empty())
            startLine(indent);
        out.append(']');
    }

    void writeObject(const PTree &element, const std::vector<const PTree *> &children, unsigned indent)
    {
        bool first = true;
        auto member = [&](std::string_view name) {
            if (!std::exchange(first, false))
                out.append(',');
            startLine(indent + 2);
            writeString(name);
            out.append(2, ": ");
        };

        out.append('{');
        // With hidden values the marker is left out, because the content is then written as ***
        // and is not base64.
        if (element.holdsBinary() && !hide) {
            member("@__binary__");
            writeString(binaryEncoding);
        }
        element.forEachAttribute([&](const Attribute &attribute) {
            member(attribute.nameView());
            writeText(attribute.valueView());
        });
        if (!element.contentView().empty()) {
            member("#value");
            if (element.holdsBinary() && !hide) {
                out.append('"');
                appendBase64(element.contentView(), out);
                out.append('"');
            } else {
                writeText(element.contentView());
            }
        }
        if (isSimpleRecord(children, element.ignoresCase())) {
            for (const PTree *child : children) {
                member(child->nameView());
                writeMember({&child, 1}, indent + 2);
            }
        } else {
            for (const std::vector<const PTree *> &group : groupByName(children, element.ignoresCase())) {
                // If case is ignored, the names in a group may be spelled differently. The
                // spelling of the first child is used.
                member(group[0]->nameView());
                writeMember(group, indent + 2);
            }
        }
        startLine(indent);
        out.append('}');
    }

    // Writes all children with the same name. A single child that is an array is written within another array, because
    // otherwise its items would get the name.
    void writeMember(std::span<const PTree *const> group, unsigned indent)
    {
        // For example, if the only child x is an array of 1 and 2, this gives "x": [["1","2"]].
        // With single brackets the reader would create two elements named x.
        if (group.size() == 1 && !isArray(*group[0]))
            writeValue(*group[0], indent);
        else
            writeItems(group, indent);
    }

    // Returns whether there are only a few children, all with different names. Most elements are like this, and need no
    // grouping.
    static bool isSimpleRecord(const std::vector<const PTree *> &children, bool ignoreCase)
    {
        // Comparing every pair is cheap only for short lists: 12 children need at most 66
        // comparisons.
        if (children.size() > 12)
            return false;
        for (size_t i = 1; i < children.size(); ++i)
            for (size_t j = 0; j < i; ++j)
                if (sameName(children[i]->nameView(), children[j]->nameView(), ignoreCase))
                    return false;
        return true;
    }

    // Groups are in the order in which their names first appear, and children keep their order
    // within a group. For example, a, b, a gives the groups (a, a) and (b), so the place of the
    // second a relative to b is lost.
    static std::vector<std::vector<const PTree *>> groupByName(const std::vector<const PTree *> &children,
                                                               bool ignoreCase)
    {
        std::vector<std::vector<const PTree *>> groups;
        std::unordered_map<std::string, size_t> places;
        size_t latest = 0;
        for (const PTree *child : children) {
            std::string_view name = child->nameView();
            // A run of children with the same name stays in the latest group without building a
            // key or searching the map.
            if (groups.empty() || groups[latest][0]->nameView() != name) {
                std::string key(name);
                for (char &c : key)
                    if (ignoreCase && c >= 'A' && c <= 'Z')
                        c = char(c | 0x20);
                // A new name is stored with the index of the group about to be added, while a
                // known name returns its earlier index. So only a new name makes `latest` equal to
                // the number of groups.
                latest = places.emplace(std::move(key), groups.size()).first->second;
                if (latest == groups.size())
                    groups.emplace_back();
            }
            groups[latest].push_back(child);
        }
        return groups;
    }

    // An empty text stays empty even if values are hidden, so the output still shows which values
    // are missing.
    void writeText(std::string_view text) { writeString(hide && !text.empty() ? "***" : text); }
    void writeString(std::string_view text)
    {
        out.append('"');
        encodeJSON(text.size(), text.data(), out);
        out.append('"');
    }
    void startLine(unsigned indent)
    {
        if (!format)
            return;
        out.append('\n');
        for (unsigned i = 0; i < indent; ++i)
            out.append(' ');
    }

    StringBuffer &out;
    const bool format;
    const bool hide;
};

} // namespace

StringBuffer &toJSON(const IPropertyTree *tree, StringBuffer &out, unsigned indent, unsigned flags)
{
    JSONWriter(out, flags).writeValue(*PTree::of(tree), indent);
    return out;
}
