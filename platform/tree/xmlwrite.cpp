#include "platform/core/plainbytes.h"
#include "platform/tree/builder.h"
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
    XMLWriter(StringBuffer &out, unsigned flags, size_t enough)
        : out(out), format((flags & ptw_format) && !(flags & ptw_oneLine)), hide(flags & ptw_hideValues),
          plain(flags & ptw_plainValues), enough(enough), noted(out.length()), due(noted + longPiece)
    {
    }

    using Taker = std::function<bool(std::string_view)>;
    void writePieces(const PTree &root, size_t keptOfPiece, const Taker &taker)
    {
        overlap = keptOfPiece;
        take = &taker;
        writeRoot(root, 0);
        if (wantsMore())
            taker({out.text(), out.length()});
    }

    void writeRoot(const PTree &root, unsigned indent)
    {
        if (root.nameView() != "__object__" && root.nameView() != "__array__") {
            write(root, indent, true);
            return;
        }
        forEachChild(root, [this, indent](const PTree &child) { write(child, indent, false); });
    }

    /// Returns false if the text is long enough.
    bool wantsMore()
    {
        if (out.length() >= due)
            endPiece();
        return out.length() <= enough;
    }

private:
    /// The text may be many times longer than what the tree was read from, so its memory is noted as it grows. The
    /// watch is also asked if it does not grow, because the request may have ended meanwhile.
    void endPiece()
    {
        const size_t most = std::max<size_t>(noted, out.length());
        TreeMemoryWatch::note(most - std::exchange(noted, most));
        if (take && out.length() / 2 >= overlap) {
            if ((*take)({out.text(), out.length()})) {
                passed += out.length();
                const StringBuffer kept(overlap, out.text() + out.length() - overlap);
                out.clear();
                out.append(kept);
                if (passed > mostPassed)
                    noted = out.length();
            } else {
                take = nullptr;
                enough = 0;
            }
        }
        due = out.length() + longPiece;
    }

    /// Writes a short element that needs no escaping, as most elements of requests are. Returns false if the element is
    /// different.
    bool writePlain(const PTree &element)
    {
        char text[160];
        const std::string_view name = element.nameView(), content = element.contentView();
        if (2 * name.size() + content.size() + 5 > sizeof(text) || content.empty() || element.holdsBinary() ||
            element.attributeCount() || hasChildren(element) || !isName(name) ||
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
        if (!wantsMore())
            return;
        if (!format && !hide && writePlain(element))
            return;
        std::string_view content = element.contentView();
        bool asBase64 = element.holdsBinary() && !hide && !take;
        if (format)
            startLine(indent);
        out.append('<');
        name(element.nameView());
        if (asBase64)
            out.append(" __binary__=\"base64\"");
        element.forEachAttribute([this, isRoot](const Attribute &attribute) {
            out.append(' ');
            name(attribute.nameView().substr(1));
            out.append(2, "=\"");
            value(attribute.valueView(), hide && !isRoot);
            out.append('"');
        });
        if (content.empty() && !hasChildren(element)) {
            out.append(2, "/>");
        } else {
            out.append('>');
            if (asBase64)
                base64(content);
            else if (!content.empty())
                value(content, hide);
            const bool hasLines = format && hasChildren(element);
            if (hasLines)
                out.append('\n');
            forEachChild(element, [this, indent](const PTree &child) { write(child, indent + 2, false); });
            if (hasLines)
                startLine(indent);
            out.append(2, "</");
            name(element.nameView());
            out.append('>');
        }
        if (format)
            out.append('\n');
    }

    static bool hasChildren(const PTree &element) { return element.hasPacked() || element.childCount(); }

    /// Packed children stay packed, because the text is often all that is needed of most of them.
    template <class F> void forEachChild(const PTree &element, F visit)
    {
        if (!element.hasPacked()) {
            element.forEachChild([&visit](const PTree &child) {
                visit(child);
                return false;
            });
            return;
        }
        std::vector<Linked<PTree>> made;
        size_t packedAt = 0;
        const Linked<const PackedElements> packed = element.getChildren(made, packedAt);
        for (size_t i = 0; i <= made.size(); ++i) {
            if (packed && i == packedAt) {
                TreeBuilder tree;
                for (PackedElements::Reader reader(*packed); !reader.atEnd() && wantsMore();)
                    visit(*Owned<PTree>(reader.takeElement(tree, ipt_lowmem))); // it is released at once
            }
            if (i < made.size())
                visit(*made[i]);
        }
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

    void base64(std::string_view bytes)
    {
        constexpr size_t mostAtOnce = longPiece / 4 * 3;
        for (; bytes.size() > mostAtOnce && wantsMore(); bytes.remove_prefix(mostAtOnce))
            appendBase64(bytes.substr(0, mostAtOnce), out);
        if (wantsMore())
            appendBase64(bytes, out);
    }

    void value(std::string_view text, bool hidden)
    {
        if (hidden)
            text = "***";
        auto add = [this](size_t length, const char *from) {
            if (plain)
                out.append(length, from);
            else
                encodeXML(length, from, out);
        };
        while (text.size() > longPiece && wantsMore()) {
            size_t length = longPiece;
            while (length > longPiece - 4 && (text[length] & 0xC0) == 0x80) // within a character
                --length;
            add(length, text.data());
            text.remove_prefix(length);
        }
        if (wantsMore())
            add(text.size(), text.data());
    }

    static constexpr size_t longPiece = 0x10000;
    /// A text that is longer counts as if all of it was kept, because it takes long to read. So it has a limit, too.
    static constexpr size_t mostPassed = 0x4000000;

    StringBuffer &out;
    const bool format;
    const bool hide;
    const bool plain;
    size_t enough;
    size_t noted; // the length that the watch of the thread knows
    size_t due;   // the length at which the present piece ends
    // These are only for a text that is passed on in pieces.
    size_t overlap = 0, passed = 0;
    const Taker *take = nullptr;
};

} // namespace

StringBuffer &toXML(const IPropertyTree *tree, StringBuffer &out, unsigned indent, unsigned flags, size_t enough)
{
    XMLWriter writer(out, flags, enough);
    writer.writeRoot(*PTree::of(tree), indent);
    writer.wantsMore(); // notes the last piece
    return out;
}

void writeXMLPieces(const IPropertyTree *tree, unsigned flags, size_t overlap,
                    const std::function<bool(std::string_view)> &take)
{
    StringBuffer piece;
    constexpr unsigned roomForMost = 250;
    piece.ensureCapacity(roomForMost);
    XMLWriter writer(piece, flags, SIZE_MAX);
    writer.writePieces(*PTree::of(tree), overlap, take);
}
