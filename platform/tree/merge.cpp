/*
 * Copies, merges and stores whole trees by recursion over their elements. Copies are rebuilt
 * through a TreeBuilder, which gets the begin of an element, its attributes, its children and its
 * end in this order; reading the binary form feeds it the same way. A merge changes the target in
 * place and finds matching children through a MergeTarget, which compares binary forms where
 * elements have no key. The writer and the reader of that form have to agree field by field, so
 * serializeElement and deserializeElement must change together.
 */
#include "platform/tree/builder.h"

#include <algorithm>
#include <string>
#include <unordered_map>
#include <unordered_set>

// Functions for whole trees: creating, copying and merging them, and their binary form.

namespace {

constexpr int errorTooDeep = 3013;
// The first byte of a stored tree. Nothing follows formNull, so a null tree takes one byte and
// comes back as null.
enum : byte
{
    formNull = 0,
    formTree = 1
};
// The order counts: deserializeElement refuses kinds above contentBinary, so a further kind has to
// raise that limit.
enum ContentKind : byte
{
    contentNone = 0,
    contentText = 1,
    contentBinary = 2
};

// Tests only the end of the name, so "db_password" and "@token" match, but "passwordhint" does
// not.
bool isSecret(std::string_view name)
{
    for (std::string_view ending : {"password", "passphrase", "secret", "privatekey", "apikey", "token"})
        if (name.size() >= ending.size() && sameName(name.substr(name.size() - ending.size()), ending, true))
            return true;
    return false;
}

/// Returns whether the value contains connection settings with a secret, such as "user=x password=y" or
/// "postgresql://x:y@host".
bool holdsSecret(std::string_view value)
{
    auto isSpace = [](char c) { return c == ' ' || c == '\t'; };
    // Tests the text before each equals sign. In "user=x password = y", the second one leaves
    // "user=x password" after the blank is dropped. This needs no splitting into words, because
    // isSecret looks at the end.
    for (size_t at = value.find('='); at != value.npos; at = value.find('=', at + 1)) {
        size_t end = at;
        while (end && isSpace(value[end - 1]))
            --end;
        if (isSecret(value.substr(0, end)))
            return true;
    }
    const size_t user = value.find("://");
    if (user == value.npos)
        return false;
    const std::string_view host = value.substr(user + 3, value.find_first_of("/?#", user + 3) - user - 3);
    return host.substr(0, host.rfind('@') + 1).find(':') != host.npos;
}

void copyInto(TreeBuilder &copy, const PTree &from, bool withSecrets)
{
    copy.begin(from.nameView());
    bool namesSecret = false; // for elements such as <variable name="..." value="..."/>
    // This takes a pass of its own, because "@value" may come before "@name", and the copying
    // below has to know already whether to hide it.
    if (!withSecrets)
        from.forEachAttribute([&](const Attribute &attribute) {
            namesSecret |= sameName(attribute.nameView(), "@name", true) && isSecret(attribute.valueView());
        });
    from.forEachAttribute([&](const Attribute &attribute) {
        bool hidden = !withSecrets && (isSecret(attribute.nameView()) || holdsSecret(attribute.valueView()) ||
                                       (namesSecret && sameName(attribute.nameView(), "@value", true)));
        // Drops the '@', because the builder takes bare names. A hidden value is passed on as an
        // empty text.
        copy.attribute(attribute.nameView().substr(1), hidden ? std::string_view() : attribute.valueView());
    });
    from.forEachChild([&](PTree &child) {
        copyInto(copy, child, withSecrets);
        return false;
    });
    // The content can also be what "@name" names, as in <variable name="apikey">x</variable>.
    bool hidden = !withSecrets && (namesSecret || isSecret(from.nameView()) || holdsSecret(from.contentView()));
    copy.end(hidden ? std::string_view() : from.contentView(), from.holdsBinary(), from.queryFlags());
}

void serializeElement(const PTree &element, MemoryBuffer &out)
{
    std::string_view content = element.contentView();
    out.append(element.queryName());
    // Binary content is tested first, so that it stays marked as binary even if it is empty.
    out.append(byte(element.holdsBinary() ? contentBinary : content.empty() ? contentNone : contentText));
    out.append(uint32_t(content.size())).append(content.size(), static_cast<const void *>(content.data()));
    // The number of attributes is known only after the walk, so a zero keeps its place until
    // writeAt replaces it. The place is an offset and not a pointer, because appending may move
    // the buffer.
    unsigned countAt = out.length();
    uint32_t count = 0;
    out.append(count);
    element.forEachAttribute([&](const Attribute &attribute) {
        out.append(attribute.name()).append(attribute.value());
        ++count;
    });
    out.writeAt(countAt, count);
    out.append(uint32_t(element.childCount()));
    element.forEachChild([&out](PTree &child) {
        serializeElement(child, out);
        return false;
    });
}

// The numbers of items need no check, because each item takes some bytes, and reading beyond the end throws.
void deserializeElement(TreeBuilder &tree, MemoryBuffer &in, unsigned flags, unsigned depth)
{
    // Checked before anything is read, so that damaged bytes cannot drive the recursion until the
    // stack is used up. The outermost element has depth 1.
    if (depth > maxPTreeDepth)
        throwError(errorTooDeep, "Tree nested too deeply or too large");
    const char *name, *value;
    byte kind;
    uint32_t length, attributeCount, childCount;
    in.read(name).read(kind).read(length);
    // This view is used again after the children have been read, so the bytes behind it must stay
    // in place until then.
    std::string_view content(static_cast<const char *>(in.take(length)), length);
    // Only binary content may contain zero bytes.
    if (kind > contentBinary || (kind != contentBinary && content.find('\0') != std::string_view::npos))
        throwError(errorBadData, "Damaged tree content");
    tree.begin(name);
    for (in.read(attributeCount); attributeCount; --attributeCount) {
        in.read(name).read(value);
        // Requires an '@' and at least one character after it. If the name is empty, the first
        // test already succeeds on its zero byte, and name[1] is not read.
        if (name[0] != '@' || !name[1])
            throwError(errorBadData, "Damaged tree attribute");
        tree.attribute(name + 1, value);
    }
    for (in.read(childCount); childCount; --childCount)
        deserializeElement(tree, in, flags, depth + 1);
    tree.end(content, kind == contentBinary, flags);
}

// Finds the children of the target of a merge by name and key, or by their whole content.
class MergeTarget
{
public:
    explicit MergeTarget(PTree &target) : target(target) {}

    // Two equal elements without a key end up as one, even if both come from the source.
    void add(PTree &source)
    {
        std::string key = keyOf(source);
        if (key.empty())
            addUnlessThere(source);
        else
            mergeByKey(source, std::move(key));
    }

private:
    // Returns the name and the key of an element, or an empty text if it has no key.
    std::string keyOf(const PTree &element) const
    {
        // "@id" takes precedence; "@name" counts only if there is no "@id".
        const Attribute *id = element.findAttribute("@id");
        if (!id)
            id = element.findAttribute("@name");
        if (!id)
            return {};
        // <Plane name="a"/> gives "Plane", a zero byte and "@name=a". As the attribute's name is
        // included, an id "a" does not match a name "a". If the target ignores case, the ASCII
        // letters of the element's name become small ones: 'P' is 0x50, and 0x50 | 0x20 is 'p'.
        // The value keeps its case.
        std::string key(element.nameView());
        if (target.ignoresCase())
            std::transform(key.begin(), key.end(), key.begin(),
                           [](char c) { return c >= 'A' && c <= 'Z' ? char(c | 0x20) : c; });
        return key.append(1, '\0').append(id->nameView()).append(1, '=').append(id->valueView());
    }

    void mergeByKey(PTree &source, std::string key)
    {
        // The index is built when the first source with a key arrives. If several children have
        // the same key, emplace keeps the first, which then receives the merges.
        if (!keysKnown) {
            keysKnown = true;
            target.forEachChild([this](PTree &child) {
                if (std::string known = keyOf(child); !known.empty())
                    byKey.emplace(std::move(known), &child);
                return false;
            });
        }
        // A new source is entered too, so that a later one with the same key is merged into it. If
        // the target already holds this very element, there is nothing to do.
        auto [entry, isNew] = byKey.emplace(std::move(key), &source);
        if (isNew) {
            target.addChild(nullptr, linked(&source));
        } else if (entry->second != &source) {
            // The child may be shared with another tree, for example if it was linked from the
            // source above. The map has to take over the returned pointer, or the next merge would
            // change an element that is no longer in the target.
            entry->second = target.unshareChild(entry->second);
            mergePTree(entry->second, &source);
        }
    }

    void addUnlessThere(PTree &source)
    {
        if (!contentsKnown) {
            contentsKnown = true;
            target.forEachChild([this](PTree &child) {
                // Children with a key are left out, because a source without one cannot equal
                // them.
                if (keyOf(child).empty())
                    contents.insert(serializePTree(&child));
                return false;
            });
        }
        if (contents.insert(serializePTree(&source)).second)
            target.addChild(nullptr, linked(&source));
    }

    PTree &target;
    bool keysKnown = false;
    bool contentsKnown = false;
    // These pointers own nothing; they refer to children of the target.
    std::unordered_map<std::string, PTree *> byKey;
    std::unordered_set<std::string> contents;
};

} // namespace

IPropertyTree *createPTree(const char *name, unsigned flags)
{
    ElementParts parts;
    parts.name = name ? name : "";
    return PTree::create(parts, flags);
}

IPropertyTree *copyElement(const IPropertyTree &element, const char *name)
{
    return PTree::of(&element)->copyOneLevel(name);
}

IPropertyTree *copyPTree(const IPropertyTree *tree)
{
    TreeBuilder copy;
    copyInto(copy, *PTree::of(tree), true);
    return copy.detachRoot();
}

IPropertyTree *copyPTreeWithoutSecrets(const IPropertyTree *tree)
{
    TreeBuilder copy;
    copyInto(copy, *PTree::of(tree), false);
    return copy.detachRoot();
}

void mergePTree(IPropertyTree *target, const IPropertyTree *source)
{
    PTree &to = *PTree::of(target);
    const PTree &from = *PTree::of(source);
    // Otherwise the attributes would be written while they are being walked over.
    if (&to == &from)
        return;
    from.forEachAttribute(
        [&to](const Attribute &attribute) { to.putAttribute(attribute.nameView(), attribute.valueView()); });
    // An empty source element leaves the content of the target as it is.
    if (!from.contentView().empty())
        to.setContent(from.contentView(), from.holdsBinary());
    // One object serves all children, so that its indexes are built at most once for this level.
    MergeTarget children(to);
    from.forEachChild([&children](PTree &child) {
        children.add(child);
        return false;
    });
}

void serializePTree(const IPropertyTree *tree, MemoryBuffer &out)
{
    out.append(byte(tree ? formTree : formNull));
    if (tree)
        serializeElement(*PTree::of(tree), out);
}

std::string serializePTree(const IPropertyTree *tree)
{
    MemoryBuffer bytes;
    serializePTree(tree, bytes);
    // The length is passed because the bytes can include zeros.
    return {reinterpret_cast<const char *>(bytes.toByteArray()), bytes.length()};
}

// The binary form does not hold the flags of the elements, so the caller's `flags` apply to the
// whole tree.
IPropertyTree *deserializePTree(MemoryBuffer &in, unsigned flags)
{
    byte form;
    in.read(form);
    if (form == formNull)
        return nullptr;
    if (form != formTree)
        throwErrorf(errorBadData, "Unknown form of a stored tree: %u", form);
    TreeBuilder tree;
    deserializeElement(tree, in, flags, 1);
    return tree.detachRoot();
}
