#pragma once

#include "platform/threads/lock.h"
#include "platform/tree/tree.h"

#include <atomic>
#include <cstdlib>
#include <new>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class PackedElements;
class ParsedPath;

// These compare names exactly, or ignore the case of ASCII letters.
int compareNames(std::string_view left, std::string_view right, bool ignoreCase);
bool sameName(std::string_view left, std::string_view right, bool ignoreCase);

// An attribute is one block with "@name\0value\0", which never changes.
struct Attribute
{
    uint32_t nameLength; // includes the "@"
    uint32_t valueLength;

    char *chars() { return reinterpret_cast<char *>(this + 1); }
    const char *name() const { return reinterpret_cast<const char *>(this + 1); }
    const char *value() const { return name() + nameLength + 1; }
    std::string_view nameView() const { return {name(), nameLength}; }
    std::string_view valueView() const { return {value(), valueLength}; }

    // Rounds up, so that successive attributes stay aligned.
    static size_t sizeFor(size_t nameLength, size_t valueLength)
    {
        return (sizeof(Attribute) + nameLength + valueLength + 2 + 3) & ~size_t(3);
    }
    size_t size() const { return sizeFor(nameLength, valueLength); }
    // `bareName` has no "@".
    static Attribute *fill(void *place, std::string_view bareName, std::string_view value);
    static void append(std::string &blocks, std::string_view bareName, std::string_view value);
};

class PTree;

// Provides memory for the many small elements of one large text. If a single element lives longer than the others, it
// keeps its whole piece of memory. So small trees, which may exist for a long time, do not use this.
class ElementRoom
{
public:
    ElementRoom() = default;
    ElementRoom(const ElementRoom &) = delete;
    ElementRoom &operator=(const ElementRoom &) = delete;
    ~ElementRoom() { leave(); }

    // Returns null if the element needs a block of its own. `offset` is the distance from the start of the piece, in
    // units of 8 bytes.
    void *take(size_t size, unsigned flags, uint16_t &offset);
    static void giveBack(void *element, uint16_t offset);

private:
    struct Piece;
    void leave();

    Piece *piece = nullptr;
    uint32_t used = 0; // in bytes
    uint32_t given = 0;
    uint32_t seen = 0; // how many elements came before the first piece
};

// What a reader knows about an element when the element ends. It then becomes one block of memory.
struct ElementParts
{
    std::string_view name;
    std::string_view attributes{}; // successive Attribute blocks, in any order
    unsigned attributeCount = 0;
    std::string_view content{};
    bool binary = false;
    std::span<PTree *const> children{}; // references that the new element takes over
    // Further children, which come after the first `packedAt` of the others; the element links them.
    const PackedElements *packed = nullptr;
    size_t packedAt = 0;
    bool isEmptyObject = false;
};

// The only class that implements IPropertyTree.
//
// An element that a reader has made is one block: the object is followed by its list of children, its attributes, its
// name and its content. Parts that are written later are allocated separately. `inBlock` distinguishes the two.
//
// Attributes are in a table that is sorted by name. With ipt_liveAttributes, readers need no lock: a writer replaces a
// slot or the whole table by one atomic store. The replaced parts are kept until the element is destroyed.
class PTree final : public CInterfaceOf<IPropertyTree>
{
public:
    static PTree *create(const ElementParts &parts, unsigned flags, ElementRoom *room = nullptr);
    static void operator delete(PTree *element, std::destroying_delete_t);
    ~PTree() override;

    // This is safe because every tree in this process consists of this class.
    static PTree *of(IPropertyTree *tree) { return static_cast<PTree *>(tree); }
    static const PTree *of(const IPropertyTree *tree) { return static_cast<const PTree *>(tree); }

    std::string_view nameView() const { return {name, nameLength}; }
    std::string_view contentView() const { return {content, contentLength}; }
    bool holdsBinary() const { return binary; }
    bool isEmptyObject() const { return isMarked(markEmptyObject); } // set only for JSON in requests
    bool ignoresCase() const { return flags & ipt_caseInsensitive; }

    const Attribute *findAttribute(std::string_view name) const;
    // Calls visit(const Attribute &) in order of name.
    template <class F> void forEachAttribute(F visit) const
    {
        if (const AttributeTable *table = attributes.load(std::memory_order_acquire))
            for (unsigned i = 0; i < table->count; ++i)
                visit(*table->slots()[i].load(std::memory_order_acquire));
    }
    unsigned attributeCount() const;
    // `name` has its "@". If the attribute exists, the letters of its name do not change.
    void putAttribute(std::string_view name, std::string_view value);
    bool removeAttribute(std::string_view name);

    // Calls visit(PTree &) for each child. If `visit` returns true, the loop stops and returns true.
    template <class F> bool forEachChild(F visit) const
    {
        unpack();
        if (children)
            for (unsigned i = firstSlot(); i < children->used; ++i)
                if (PTree *child = children->slots[i]; child && visit(*child))
                    return true;
        return false;
    }
    template <class F> bool forEachNamed(std::string_view wanted, F visit) const
    {
        for (unsigned i = firstNamed(wanted); i != NotFound; i = nextNamed(i, wanted))
            if (visit(*children->slots[i]))
                return true;
        return false;
    }
    PTree *firstChildNamed(std::string_view wanted) const;
    // For code that reads all children once. Adds the children that are elements to `made`. Returns the packed ones,
    // which come after the first `packedAt` children, or null if there are none.
    Linked<const PackedElements> getChildren(std::vector<Linked<PTree>> &made, size_t &packedAt) const;
    bool hasPacked() const { return isMarked(markPacked); }
    unsigned childCount() const;
    bool anyChildName(const std::function<bool(const char *name)> &test) const;

    PTree *appendChild(Owned<PTree> child); // returns a borrowed pointer
    // Replaces the child by a copy that is not shared. The copy has the child's attributes and references to the
    // child's children.
    PTree *unshareChild(PTree *child);
    PTree *copyOneLevel(std::string_view newName) const;
    void setContent(std::string_view bytes, bool asBinary);

    PTreeValue value(const char *path) const;

    const char *queryName() const override { return name; }
    void rename(const char *name) override;
    unsigned queryFlags() const override { return flags; }
    bool exists(const char *path) const override;
    const char *queryText(const char *path) const override;
    bool readText(const char *path, StringBuffer &out) const override;
    bool readBool(const char *path, bool dft) const override;
    int readInt(const char *path, int dft) const override;
    int64_t readInt64(const char *path, int64_t dft) const override;
    double readReal(const char *path, double dft) const override;
    bool isBinary(const char *path) const override;
    bool readBinary(const char *path, MemoryBuffer &out) const override;
    void writeText(const char *path, const char *text) override;
    void writeText(const char *path, size32_t len, const char *text) override;
    void writeBool(const char *path, bool value) override;
    void writeInt(const char *path, int value) override;
    void writeInt64(const char *path, int64_t value) override;
    void writeReal(const char *path, double value) override;
    void writeBinary(const char *path, size32_t len, const void *data) override;
    void appendBinary(const char *path, size32_t len, const void *data) override;
    IPropertyTree *queryChild(const char *path) const override;
    IPTreeIterator *getMatches(const char *path) const override;
    unsigned countMatches(const char *path) const override;
    IPropertyTree *addChild(const char *path, IPropertyTree *taken) override;
    IPropertyTree *replaceChild(const char *name, IPropertyTree *taken) override;
    bool remove(const char *path) override;
    bool removeChild(const IPropertyTree *child) override;
    IPTreeAttributeIterator *getAttributes() const override;
    const char *queryAttribute(const char *name) const override;
    void setAttribute(const char *name, const char *value) override;
    IPropertyTree *queryChildNamed(const char *name) const override;
    IPropertyTree *ensureChild(const char *name) override;
    IPropertyTree *findChild(const char *childName, const char *attribute, const char *value) const override;

private:
    struct Retired;
    struct alignas(8) AttributeTable
    {
        uint32_t count;
        uint32_t room;
        Retired *retired; // for live attributes: the replaced parts; only writers use it

        std::atomic<Attribute *> *slots() { return reinterpret_cast<std::atomic<Attribute *> *>(this + 1); }
        const std::atomic<Attribute *> *slots() const
        {
            return reinterpret_cast<const std::atomic<Attribute *> *>(this + 1);
        }
    };
    struct BlockLayout;
    struct NameIndex;
    struct ChildList
    {
        PTree **slots; // null: a removed child, which is only possible with an index
        uint32_t used;
        uint32_t room;
        NameIndex *index; // only for long lists; writers create and update it
    };

    PTree(unsigned flags, uint32_t blockSize, uint16_t roomOffset)
        : flags(uint8_t(flags & 0x7F)), binary(false), roomOffset(roomOffset), blockSize(blockSize)
    {
    }
    static void *operator new(size_t, void *place) { return place; }
    static void operator delete(void *, void *) {}

    bool inBlock(const void *part) const
    {
        // If the address is lower than the object's, the difference wraps to a large number.
        return uintptr_t(part) - uintptr_t(this) < blockSize;
    }
    void freePart(void *part)
    {
        if (!inBlock(part))
            free(part);
    }

    char *emptyText() { return reinterpret_cast<char *>(this) + blockSize - 1; } // the block ends with a zero byte
    void extendContent(std::string_view bytes);

    static PTreeValue valueOf(const PTree &element) { return {element.contentView(), true, element.holdsBinary()}; }
    static PTreeValue valueOf(const Attribute *attribute);
    void write(const char *path, std::string_view text, bool asBinary);
    // Returns the element that a write to this path changes, and creates it if it does not exist. `attribute` stays
    // empty if the write changes the element's content.
    PTree &elementToWrite(const char *path, std::string_view &attribute);
    PTree &ensureElement(const char *path, const ParsedPath &parsed, unsigned end);
    Owned<PTree> makeChild(std::string_view childName) const;

    unsigned lowerBound(const AttributeTable *table, std::string_view wanted, bool &found) const;
    static AttributeTable *makeTable(unsigned room);
    static void copySlot(AttributeTable *to, unsigned toPosition, const AttributeTable *from, unsigned fromPosition);
    static PTree *complete(PTree *taken, const ElementParts &parts);
    void fillTable(AttributeTable *table, char *blocks, unsigned blockCount);
    static Attribute *makeAttribute(std::string_view name, std::string_view value); // `name` has its "@"
    void insertAttribute(unsigned position, Attribute *fresh, bool live);
    static void replaceLive(AttributeTable &table, std::atomic<Attribute *> &slot, std::string_view value);
    void replaceTable(AttributeTable *target, bool live);

    // Turns packed children into elements. Every access calls this, except those that can read packed children.
    void unpack() const
    {
        if (marks.load(std::memory_order_acquire) & markPacked)
            const_cast<PTree *>(this)->unpackAll();
    }
    void unpackAll();
    // A lock for accesses that need only the children that are elements.
    std::optional<LockScope<BriefMutex>> keepPacked() const;
    void addPacked(const PackedElements &packed, size_t position);
    void useSlots(size_t room);
    unsigned findNamed(std::string_view wanted) const; // searches only the children that are elements

    unsigned firstNamed(std::string_view wanted) const;
    unsigned nextNamed(unsigned position, std::string_view wanted) const;
    unsigned scanNamed(unsigned from, std::string_view wanted) const;
    bool indexHolds() const;
    unsigned firstSlot() const { return children->index ? firstSlotOfIndex() : 0; } // all slots before it are empty
    unsigned firstSlotOfIndex() const;
    void renewIndex();
    NameIndex *makeIndex() const;
    Owned<PTree> takeOut(unsigned position);
    unsigned positionOf(const PTree *child) const;
    void putInPlace(unsigned position, Owned<PTree> child); // `child` must have the same name as the replaced child
    bool holds(const PTree *element) const; // returns whether `element` is this element or anywhere below it
    void checkNoCycle(const PTree *child) const;
    static Owned<PTree> withName(Owned<PTree> element, std::string_view name);
    void renameTo(std::string_view name);

    // These marks can be set while several threads share the element.
    enum Mark : uint8_t
    {
        markHasParent = 1,
        markIndexed = 2,
        markPacked = 4, // the index has packed children
        markEmptyObject = 8
    };
    void mark(uint8_t marks)
    {
        if ((this->marks.load(std::memory_order_relaxed) & marks) != marks)
            this->marks.fetch_or(marks, std::memory_order_relaxed);
    }
    bool isMarked(Mark mark) const { return marks.load(std::memory_order_relaxed) & mark; }

    // These members have 64 bytes, together with the reference count and the pointer to the virtual functions.
    const uint8_t flags : 7;
    uint8_t binary : 1;
    std::atomic<uint8_t> marks{0};
    const uint16_t roomOffset; // 0: the element has a block of its own
    uint32_t blockSize;
    uint32_t nameLength = 0;
    uint32_t contentLength = 0;
    // How many bytes can be written in place, including the zero byte; 0 while the content is in the block.
    uint32_t contentRoom = 0;
    char *name = nullptr;
    char *content;
    std::atomic<AttributeTable *> attributes{nullptr};
    ChildList *children = nullptr;
};
