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

// How names compare below an element: exactly, or without regard to ASCII case.
int compareNames(std::string_view left, std::string_view right, bool ignoreCase);
bool sameName(std::string_view left, std::string_view right, bool ignoreCase);

// "@name\0value\0" in one block, never changed after it was made.
struct Attribute
{
    uint32_t nameLength; // with the "@"
    uint32_t valueLength;

    char *chars() { return reinterpret_cast<char *>(this + 1); }
    const char *name() const { return reinterpret_cast<const char *>(this + 1); }
    const char *value() const { return name() + nameLength + 1; }
    std::string_view nameView() const { return {name(), nameLength}; }
    std::string_view valueView() const { return {value(), valueLength}; }

    // Blocks of attributes that follow each other keep their alignment.
    static size_t sizeFor(size_t nameLength, size_t valueLength)
    {
        return (sizeof(Attribute) + nameLength + valueLength + 2 + 3) & ~size_t(3);
    }
    size_t size() const { return sizeFor(nameLength, valueLength); }
    // `bareName`: without the "@".
    static Attribute *fill(void *place, std::string_view bareName, std::string_view value);
    static void append(std::string &blocks, std::string_view bareName, std::string_view value);
};

class PTree;

// Room for the many small elements of one large text. An element that outlives the others keeps its piece of the room,
// so small trees, which may stay for long, do without.
class ElementRoom
{
public:
    ElementRoom() = default;
    ElementRoom(const ElementRoom &) = delete;
    ElementRoom &operator=(const ElementRoom &) = delete;
    ~ElementRoom() { leave(); }

    // Null: the element needs a block of its own. `offset` leads back to the piece, in units of 8 bytes.
    void *take(size_t size, unsigned flags, uint16_t &offset);
    static void giveBack(void *element, uint16_t offset);

private:
    struct Piece;
    void leave();

    Piece *piece = nullptr;
    uint32_t used = 0; // bytes
    uint32_t given = 0;
    uint32_t seen = 0; // elements before the first piece
};

// What a reader knows of an element at its end; it then becomes one block of memory.
struct ElementParts
{
    std::string_view name;
    std::string_view attributes{}; // Attribute blocks that follow each other, in any order
    unsigned attributeCount = 0;
    std::string_view content{};
    bool binary = false;
    std::span<PTree *const> children{};     // references taken over
    const PackedElements *packed = nullptr; // further children, behind the first `packedAt` of the others; linked
    size_t packedAt = 0;
    bool isEmptyObject = false;
};

// The one class behind IPropertyTree.
//
// An element that a reader made is one block: name, content, attributes and the list of children stand behind the
// object. What is written later is allocated on its own, and `inBlock` tells the two apart.
//
// Attributes are a table in order of name. With ipt_liveAttributes readers need no lock: a writer replaces a slot, or
// the whole table, by one atomic store, and what it replaced is kept until the element dies.
class PTree final : public CInterfaceOf<IPropertyTree>
{
public:
    static PTree *create(const ElementParts &parts, unsigned flags, ElementRoom *room = nullptr);
    static void operator delete(PTree *element, std::destroying_delete_t);
    ~PTree() override;

    // Every tree in this process is made of this class.
    static PTree *of(IPropertyTree *tree) { return static_cast<PTree *>(tree); }
    static const PTree *of(const IPropertyTree *tree) { return static_cast<const PTree *>(tree); }

    std::string_view nameView() const { return {name, nameLength}; }
    std::string_view contentView() const { return {content, contentLength}; }
    bool holdsBinary() const { return binary; }
    bool isEmptyObject() const { return isMarked(markEmptyObject); } // of JSON, when a request was read
    bool ignoresCase() const { return flags & ipt_caseInsensitive; }

    const Attribute *findAttribute(std::string_view name) const;
    // visit(const Attribute &), in order of name.
    template <class F> void forEachAttribute(F visit) const
    {
        if (const AttributeTable *table = attributes.load(std::memory_order_acquire))
            for (unsigned i = 0; i < table->count; ++i)
                visit(*table->slots()[i].load(std::memory_order_acquire));
    }
    unsigned attributeCount() const;
    // Name with its "@". It keeps the letters with which it was written first.
    void putAttribute(std::string_view name, std::string_view value);
    bool removeAttribute(std::string_view name);

    // visit(PTree &) gives true to stop; so does the result.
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
    // For whoever reads all children once: those that are elements, and what stands behind the first `packedAt` of
    // them, or null.
    Linked<const PackedElements> getChildren(std::vector<Linked<PTree>> &made, size_t &packedAt) const;
    unsigned childCount() const;
    bool anyChildName(bool (*test)(const char *name)) const;

    PTree *appendChild(Owned<PTree> child); // borrowed
    // Puts an unshared copy of the child (its attributes, and references to its children) in its place.
    PTree *unshareChild(PTree *child);
    PTree *copyOneLevel() const;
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
        Retired *retired; // live attributes: what was replaced; for writers alone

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
        PTree **slots; // null: a child that was removed; only with an index
        uint32_t used;
        uint32_t room;
        NameIndex *index; // of long lists; made and kept by writers
    };

    PTree(unsigned flags, uint32_t blockSize, uint16_t roomOffset)
        : flags(uint8_t(flags & 0x7F)), binary(false), roomOffset(roomOffset), blockSize(blockSize)
    {
    }
    static void *operator new(size_t, void *place) { return place; }
    static void operator delete(void *, void *) {}

    bool inBlock(const void *part) const
    {
        return uintptr_t(part) - uintptr_t(this) < blockSize; // a lower address wraps round
    }
    void freePart(void *part)
    {
        if (!inBlock(part))
            free(part);
    }

    char *emptyText() { return reinterpret_cast<char *>(this) + blockSize - 1; } // the block ends in a zero byte
    void extendContent(std::string_view bytes);

    static PTreeValue valueOf(const PTree &element) { return {element.contentView(), true, element.holdsBinary()}; }
    static PTreeValue valueOf(const Attribute *attribute);
    void write(const char *path, std::string_view text, bool asBinary);
    // The element that a write of this path changes, made when missing; `attribute` stays empty for its content.
    PTree &elementToWrite(const char *path, std::string_view &attribute);
    PTree &ensureElement(const char *path, const ParsedPath &parsed, unsigned end);
    Owned<PTree> makeChild(std::string_view childName) const;

    unsigned lowerBound(const AttributeTable *table, std::string_view wanted, bool &found) const;
    static AttributeTable *makeTable(unsigned room);
    static void copySlot(AttributeTable *to, unsigned toPosition, const AttributeTable *from, unsigned fromPosition);
    static PTree *complete(PTree *taken, const ElementParts &parts);
    void fillTable(AttributeTable *table, char *blocks, unsigned blockCount);
    static Attribute *makeAttribute(std::string_view name, std::string_view value); // name with its "@"
    void insertAttribute(unsigned position, Attribute *fresh, bool live);
    static void replaceLive(AttributeTable &table, std::atomic<Attribute *> &slot, std::string_view value);
    void replaceTable(AttributeTable *target, bool live);

    // What stands packed becomes elements with the first access that is not among those made for it.
    void unpack() const
    {
        if (marks.load(std::memory_order_acquire) & markPacked)
            const_cast<PTree *>(this)->unpackAll();
    }
    void unpackAll();
    std::optional<LockScope<Mutex>> keepPacked() const; // for access to those that are elements alone
    void addPacked(const PackedElements &packed, size_t position);
    void useSlots(size_t room);
    unsigned findNamed(std::string_view wanted) const; // among those that are elements

    unsigned firstNamed(std::string_view wanted) const;
    unsigned nextNamed(unsigned position, std::string_view wanted) const;
    unsigned scanNamed(unsigned from, std::string_view wanted) const;
    bool indexHolds() const;
    unsigned firstSlot() const { return children->index ? firstSlotOfIndex() : 0; } // all before it are removed
    unsigned firstSlotOfIndex() const;
    void renewIndex();
    NameIndex *makeIndex() const;
    Owned<PTree> takeOut(unsigned position);
    unsigned positionOf(const PTree *child) const;
    void putInPlace(unsigned position, Owned<PTree> child); // its name is that of the child there
    bool holds(const PTree *element) const;                 // as itself or anywhere below
    void checkNoCycle(const PTree *child) const;
    static Owned<PTree> withName(Owned<PTree> element, std::string_view name);
    void renameTo(std::string_view name);

    // Marks set while the element may be shared between threads.
    enum Mark : uint8_t
    {
        markHasParent = 1,
        markIndexed = 2,
        markPacked = 4, // the index has further children
        markEmptyObject = 8
    };
    void mark(uint8_t marks)
    {
        if ((this->marks.load(std::memory_order_relaxed) & marks) != marks)
            this->marks.fetch_or(marks, std::memory_order_relaxed);
    }
    bool isMarked(Mark mark) const { return marks.load(std::memory_order_relaxed) & mark; }

    // Together with the count and the table pointer, 64 bytes.
    const uint8_t flags : 7;
    uint8_t binary : 1;
    std::atomic<uint8_t> marks{0};
    const uint16_t roomOffset; // 0: a block of its own
    uint32_t blockSize;
    uint32_t nameLength = 0;
    uint32_t contentLength = 0;
    uint32_t contentRoom = 0; // bytes that may be written in place, with the zero byte; 0 while in the block
    char *name = nullptr;
    char *content;
    std::atomic<AttributeTable *> attributes{nullptr};
    ChildList *children = nullptr;
};
