#include "platform/core/plainbytes.h"
#include "platform/tree/markup.h"
#include "platform/tree/xml.h"

#include <array>

namespace {

enum : uint8_t
{
    nameStart = 1,
    nameRest = 2
};

constexpr std::array<uint8_t, 256> makeCharacters()
{
    std::array<uint8_t, 256> kinds{};
    for (unsigned c = 0; c < 128; ++c) {
        bool letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == ':';
        bool rest = letter || (c >= '0' && c <= '9') || c == '-' || c == '.';
        kinds[c] = uint8_t((letter ? nameStart : 0) | (rest ? nameRest : 0));
    }
    return kinds;
}
constexpr std::array<uint8_t, 256> characters = makeCharacters();

bool is(char c, uint8_t kind) { return characters[uint8_t(c)] & kind; }

class XMLWriter
{
public:
    XMLWriter(StringBuffer &out, unsigned flags)
        : out(out), format((flags & ptw_format) && !(flags & ptw_oneLine)), hide(flags & ptw_hideValues)
    {
    }

    void writeRoot(const PTree &root, unsigned indent)
    {
        if (root.nameView() != "__object__" && root.nameView() != "__array__") {
            write(root, indent, true);
            return;
        }
        root.forEachChild([this, indent](PTree &child) {
            write(child, indent, false);
            return false;
        });
    }

private:
    /// Writes a short element that needs no escaping, as most elements of requests are. Returns false if the element is
    /// different.
    bool writePlain(const PTree &element)
    {
        char text[160];
        const std::string_view name = element.nameView(), content = element.contentView();
        if (2 * name.size() + content.size() + 5 > sizeof(text) || content.empty() || element.holdsBinary() ||
            element.attributeCount() || element.childCount() || !isName(name) ||
            skipPlain<'&', '<', '>', '"', '\''>(content.begin(), content.end()) != content.end())
            return false;
        char *end = text;
        auto add = [&end](std::string_view piece) { end = std::copy(piece.begin(), piece.end(), end); };
        *end++ = '<';
        add(name);
        *end++ = '>';
        add(content);
        *end++ = '<';
        *end++ = '/';
        add(name);
        *end++ = '>';
        out.append(size_t(end - text), text);
        return true;
    }

    void write(const PTree &element, unsigned indent, bool isRoot)
    {
        if (!format && !hide && writePlain(element))
            return;
        std::string_view content = element.contentView();
        bool asBase64 = element.holdsBinary() && !hide;
        if (format)
            startLine(indent);
        out.append('<');
        const unsigned nameAt = out.length();
        name(element.nameView());
        const unsigned nameLength = out.length() - nameAt;
        if (asBase64)
            out.append(" __binary__=\"base64\"");
        element.forEachAttribute([this, isRoot](const Attribute &attribute) {
            out.append(' ');
            name(attribute.nameView().substr(1));
            out.append(2, "=\"");
            value(attribute.valueView(), hide && !isRoot);
            out.append('"');
        });
        if (content.empty() && !element.childCount()) {
            out.append(2, "/>");
        } else {
            out.append('>');
            if (asBase64)
                appendBase64(content, out);
            else if (!content.empty())
                value(content, hide);
            bool hasChildren = false;
            element.forEachChild([&](PTree &child) {
                if (!std::exchange(hasChildren, true) && format)
                    out.append('\n');
                write(child, indent + 2, false);
                return false;
            });
            if (format && hasChildren)
                startLine(indent);
            out.append(2, "</").append(nameLength, out.text() + nameAt).append('>');
        }
        if (format)
            out.append('\n');
    }

    void startLine(unsigned indent)
    {
        static constexpr char blanks[] = "                                ";
        for (; indent >= sizeof(blanks) - 1; indent -= sizeof(blanks) - 1)
            out.append(sizeof(blanks) - 1, blanks);
        out.append(indent, blanks);
    }

    static bool isName(std::string_view text)
    {
        uint8_t common = text.empty() || !is(text[0], nameStart) ? 0 : nameRest;
        for (char c : text)
            common &= characters[uint8_t(c)];
        return common;
    }

    void name(std::string_view text)
    {
        if (isName(text))
            out.append(text.size(), text.data());
        else
            repairName(text);
    }

    void repairName(std::string_view text)
    {
        std::string legal(text);
        bool ascii = true;
        for (char &c : legal) {
            if (uint8_t(c) >= 128)
                ascii = false;
            else if (!is(c, &c == legal.data() ? nameStart : nameRest))
                c = '_';
        }
        if (!ascii && !parsesAsXMLName(legal))
            for (char &c : legal)
                if (uint8_t(c) >= 128)
                    c = '_';
        if (legal.empty())
            legal.push_back('_');
        out.append(legal.size(), legal.data());
    }

    void value(std::string_view text, bool hidden)
    {
        if (hidden)
            out.append(3, "***");
        else
            encodeXML(text.size(), text.data(), out);
    }

    StringBuffer &out;
    const bool format;
    const bool hide;
};

} // namespace

StringBuffer &toXML(const IPropertyTree *tree, StringBuffer &out, unsigned indent, unsigned flags)
{
    XMLWriter(out, flags).writeRoot(*PTree::of(tree), indent);
    return out;
}
