/*
 * Keeps a tree element in one block that holds the object, its child list, attributes, name and
 * content, and gives a part memory of its own when it is changed later or is too large for the
 * block. Attributes are found by a binary search in a table of pointers sorted by name. With
 * ipt_liveAttributes, writers take one lock and publish new attributes or tables atomically, and
 * the old ones are kept until the element dies, because readers take no lock. Children are a list
 * of slots, and a long list gets an index that chains equal names; removals then leave empty slots
 * until renewIndex closes them. Some children may stay packed: a method that needs the full list
 * calls unpack first, and one that can do without them holds the lock of keepPacked.
 */
#include "platform/tree/element.h"

#include "platform/core/containers.h"
#include "platform/core/hash.h"
#include "platform/core/longblock.h"
#include "platform/threads/sharedcount.h"
#include "platform/tree/builder.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <memory>
#include <string>

// How an element stores its attributes, content and children. Paths and values are in query.cpp.

namespace {

// Larger contents are allocated separately, so that replacing a content frees its memory.
constexpr size_t contentInBlock = 1024;
// The index appears when the list has this many used slots: 31 children are searched one by one,
// 32 are indexed. A renewal that finds fewer drops the index again.
constexpr unsigned indexFrom = 32;

void *allocate(size_t size)
{
    // Callers use the result without a test, because a failure ends in throwOutOfMemory. The
    // memory is released with freePart.
    void *block = reallocBlock(nullptr, 0, size);
    if (!block)
        throwOutOfMemory(size);
    return block;
}

// Folds only the ASCII letters, whatever the locale is: 'A' is 0x41, and the bit 0x20 makes it
// 0x61, 'a'. The bytes of UTF-8 sequences beyond ASCII stay as they are.
char lowerCase(char c) { return c >= 'A' && c <= 'Z' ? char(c | 0x20) : c; }

// With `ignoreCase`, names that differ only in case have the same hash. The index relies on this,
// because it compares hashes before names. The seed differs from process to process, so a hash
// must not be stored or sent.
unsigned hashName(std::string_view name, bool ignoreCase)
{
    // Names come from requests. The random seed prevents clients from choosing names that collide.
    static const hash64_t seed = [] {
        hash64_t value;
        secureRandom(sizeof(value), &value);
        return value;
    }();
    if (!ignoreCase)
        return unsigned(hashBytes64(name.size(), name.data(), seed));
    // The name is folded in pieces, so that a long one needs no allocation, and the hash of a
    // piece is the seed of the next. A name of 100 bytes is hashed as 64 and then 36 bytes. An
    // empty name gives the seed itself.
    char folded[64];
    hash64_t hash = seed;
    for (size_t from = 0; from < name.size(); from += sizeof(folded)) {
        std::string_view piece = name.substr(from, sizeof(folded));
        std::transform(piece.begin(), piece.end(), folded, lowerCase);
        hash = hashBytes64(piece.size(), folded, hash);
    }
    return unsigned(hash);
}

/// How many elements exist. The log shows it once, so it does not matter if threads that share a core lose a change.
ByCore<OwnCount> localElements, atomElements;

// `change` is 1 or -1. The casts turn -1 into the largest uint64_t, and adding that wraps around,
// which subtracts one.
void countElement(unsigned flags, int change)
{
    (flags & ipt_lowmem ? atomElements : localElements).own() += uint64_t(int64_t(change));
}

unsigned sumOf(const ByCore<OwnCount> &counts)
{
    // An element may be made on one core and released on another, so a single part can wrap below
    // zero. The sum is still right, because it wraps in the same way: 5 + (2^64 - 2) is 3.
    uint64_t sum = 0;
    for (const OwnCount &part : counts)
        sum += part;
    return unsigned(sum);
}

// Increases when an indexed element is renamed. An element does not know its parents, so this tells all indexes that
// they may be out of date. Until a writer renews an index, look-ups search the list instead.
std::atomic<unsigned> indexedRenames{0};

// One lock for the writers of all elements that have ipt_liveAttributes. Readers do not take it.
Mutex liveWriters;
BriefMutex unpacking; // held while packed children are read or turned into elements

} // namespace

// Returns a negative number, zero or a positive number. If one name is the beginning of the other,
// the shorter one comes first: "ab" is before "abc". The tables of attributes are sorted in this
// order, so a table must be searched with the same `ignoreCase` with which it was sorted.
int compareNames(std::string_view left, std::string_view right, bool ignoreCase)
{
    if (!ignoreCase)
        return left.compare(right);
    size_t common = std::min(left.size(), right.size());
    // The casts matter where char is signed: 0xC3 has to count as 195, not as -61, so that such
    // bytes come after ASCII, as they do in string_view::compare.
    for (size_t i = 0; i < common; ++i)
        if (int difference = int(uint8_t(lowerCase(left[i]))) - int(uint8_t(lowerCase(right[i]))))
            return difference;
    return left.size() < right.size() ? -1 : left.size() > right.size();
}

// Folding is needed only for names of equal length whose bytes differ; the cheaper tests come
// first.
bool sameName(std::string_view left, std::string_view right, bool ignoreCase)
{
    return left.size() == right.size() && (left == right || (ignoreCase && compareNames(left, right, true) == 0));
}

// `bareName` comes without the "@", but nameLength counts it. The name "id" with the value "7"
// gives the lengths 3 and 1, and the bytes "@id", null, "7", null. `place` must have sizeFor(3, 1)
// bytes for this.
Attribute *Attribute::fill(void *place, std::string_view bareName, std::string_view value)
{
    auto *attribute = static_cast<Attribute *>(place);
    attribute->nameLength = uint32_t(bareName.size() + 1);
    attribute->valueLength = uint32_t(value.size());
    char *to = attribute->chars();
    *to++ = '@';
    to = std::copy(bareName.begin(), bareName.end(), to);
    *to++ = 0;
    to = std::copy(value.begin(), value.end(), to);
    *to = 0;
    return attribute;
}

void Attribute::append(std::string &blocks, std::string_view bareName, std::string_view value)
{
    // An offset is kept instead of a pointer, because resize may move the buffer. The attributes
    // follow each other without a gap, as fillTable expects when it steps from one to the next.
    const size_t at = blocks.size();
    blocks.resize(at + sizeFor(bareName.size() + 1, value.size()));
    fill(blocks.data() + at, bareName, value);
}

void countPTrees(unsigned &local, unsigned &atom)
{
    local = sumOf(localElements);
    atom = sumOf(atomElements);
}

// ---- Making and releasing ------------------------------------------------------------------------------------------

void PTree::operator delete(PTree *element, std::destroying_delete_t)
{
    // A destroying delete has to call the destructor itself. What is needed to release the block
    // is therefore read while the object still exists. An offset of 0 means that the block came
    // from operator new and not from a room.
    const uint16_t offset = element->roomOffset;
    const uint32_t size = element->blockSize;
    element->~PTree();
    if (offset)
        ElementRoom::giveBack(element, offset);
    else
        ::operator delete(static_cast<void *>(element), size);
}

// The offsets of the parts in an element's block. The order is: the object, the list of children, the table of
// attributes, the attributes, the name, the content.
struct PTree::BlockLayout
{
    // Each part begins where the one before it ends, and an absent list or table takes no space.
    // Name and content have one more byte for a null: 4 bytes of name and 10 of content take 5 +
    // 11. A content that is too long leaves just the one byte.
    explicit BlockLayout(const ElementParts &parts)
        : hasContent(parts.content.size() <= contentInBlock),
          table(sizeof(PTree) +
                (parts.children.empty() ? 0 : sizeof(ChildList) + parts.children.size() * sizeof(PTree *))),
          attributes(table + (parts.attributeCount
                                  ? sizeof(AttributeTable) + parts.attributeCount * sizeof(std::atomic<Attribute *>)
                                  : 0)),
          name(attributes + parts.attributes.size()), content(name + parts.name.size() + 1),
          size(content + (hasContent ? parts.content.size() + 1 : 1))
    {
    }
    const bool hasContent; // false: the content is too long and is allocated separately
    // The order of these declarations matters: members are initialised in it, and each one is
    // computed from the one before.
    const size_t table, attributes, name, content, size;
};

// Takes over the references in parts.children, also if it fails: they are then released here or by
// the destructor of the unfinished element. Texts and attributes are copied. Without a room, or if
// the room gives nothing, the block comes from the heap.
PTree *PTree::create(const ElementParts &parts, unsigned flags, ElementRoom *room)
{
    const BlockLayout layout(parts);
    uint16_t roomOffset = 0;
    void *place = room ? room->take(layout.size, flags, roomOffset) : nullptr;
    // blockSize has 32 bits, so a larger block is treated like a failed allocation.
    if (!place && layout.size <= INT32_MAX)
        place = ::operator new(layout.size, std::nothrow);
    if (!place) {
        for (PTree *child : parts.children)
            child->Release();
        throwOutOfMemory(layout.size);
    }
    PTree *element = new (place) PTree(flags, uint32_t(layout.size), roomOffset);
    char *block = static_cast<char *>(place);
    block[layout.size - 1] = 0;
    if (!parts.children.empty()) {
        // The slots begin in the block and have no spare room, so the first appendChild moves them
        // to memory of their own.
        auto *list = reinterpret_cast<ChildList *>(block + sizeof(PTree));
        auto **slots = reinterpret_cast<PTree **>(list + 1);
        auto count = uint32_t(parts.children.size());
        *list = {slots, count, count, nullptr};
        std::copy(parts.children.begin(), parts.children.end(), slots);
        element->children = list;
    }
    std::copy(parts.name.begin(), parts.name.end(), block + layout.name);
    block[layout.name + parts.name.size()] = 0;
    element->name = block + layout.name;
    element->nameLength = uint32_t(parts.name.size());
    // Remains until `complete` sets a content that is too long for the block.
    element->content = element->emptyText();
    element->binary = parts.binary;
    if (parts.isEmptyObject)
        element->mark(markEmptyObject);
    if (parts.attributeCount) {
        // The attributes are copied before the table is filled, because its slots point to these
        // copies.
        memcpy(block + layout.attributes, parts.attributes.data(), parts.attributes.size());
        auto *table = new (block + layout.table) AttributeTable{0, parts.attributeCount, nullptr};
        element->attributes.store(table, std::memory_order_relaxed);
        element->fillTable(table, block + layout.attributes, parts.attributeCount);
    }
    if (layout.hasContent) {
        std::copy(parts.content.begin(), parts.content.end(), block + layout.content);
        element->content = block + layout.content;
        element->contentLength = uint32_t(parts.content.size());
    }
    // Counted before `complete`, because if that fails, the destructor counts the element down
    // again.
    countElement(flags, 1);
    const bool isComplete = layout.hasContent && !parts.packed && parts.children.size() < indexFrom;
    return isComplete ? element : complete(element, parts);
}

// Adds the parts that need memory of their own.
PTree *PTree::complete(PTree *taken, const ElementParts &parts)
{
    // Owns the element while the steps below may throw, so that a failure releases it together
    // with its children.
    Owned<PTree> element(taken);
    if (parts.content.size() > contentInBlock)
        element->setContent(parts.content, parts.binary);
    if (parts.children.size() >= indexFrom)
        element->renewIndex();
    // This has to come last. The index keeps the packed children, and renewIndex would delete them
    // with the old index.
    if (parts.packed)
        element->addPacked(*parts.packed, parts.packedAt);
    return element.detach();
}

// Sorts the attributes by name. If several names are equal here, the last one is kept, as if they had been written one
// after another.
void PTree::fillTable(AttributeTable *table, char *blocks, unsigned blockCount)
{
    std::atomic<Attribute *> *slots = table->slots();
    bool ignoreCase = ignoresCase();
    auto at = [slots](unsigned i) { return slots[i].load(std::memory_order_relaxed); };
    auto *next = reinterpret_cast<Attribute *>(blocks);
    bool sorted = true;
    for (unsigned i = 0; i < blockCount; ++i) {
        new (slots + i) std::atomic<Attribute *>(next);
        // Equal neighbours count as unsorted, so that duplicates go through the code below, which
        // drops them.
        sorted = sorted && (i == 0 || compareNames(at(i - 1)->nameView(), next->nameView(), ignoreCase) < 0);
        next = reinterpret_cast<Attribute *>(reinterpret_cast<char *>(next) + next->size());
    }
    table->count = blockCount;
    if (sorted)
        return;

    std::vector<Attribute *> order;
    for (unsigned i = 0; i < blockCount; ++i)
        order.push_back(at(i));
    // The sort has to be stable: equal names stay in the order in which they came, and the last
    // one wins.
    std::stable_sort(order.begin(), order.end(), [ignoreCase](const Attribute *left, const Attribute *right) {
        return compareNames(left->nameView(), right->nameView(), ignoreCase) < 0;
    });
    unsigned kept = 0;
    for (Attribute *attribute : order) {
        // With b=1, a=2, B=3 and ignored case, the order is a=2, b=1, B=3. B=3 then takes the slot
        // of b=1, and two attributes remain. The bytes of b=1 stay unused in the block of the
        // element.
        if (kept && sameName(at(kept - 1)->nameView(), attribute->nameView(), ignoreCase))
            --kept;
        slots[kept++].store(attribute, std::memory_order_relaxed);
    }
    table->count = kept;
}

// An old attribute or table that a reader without a lock may still be using. The list hangs on the
// current table, moves on to each new one, and is freed with the element.
struct PTree::Retired
{
    Retired *next;
    Attribute *attribute;  // may be null
    AttributeTable *table; // may be null
};

// Links each slot to the next one with the same name.
struct PTree::NameIndex
{
    // One name, with its first and last slot. The slots between them are linked through `next`.
    struct Chain
    {
        unsigned hash = 0;
        unsigned head = NotFound; // an existing child; NotFound: the last child with this name was removed
        unsigned tail = NotFound; // NotFound: the chain is free
    };
    unsigned renames; // the value of `indexedRenames` when this index was made
    unsigned holes = 0;
    // All slots before it are empty, so that removing children from the front does not search them again and again.
    unsigned first = 0;
    unsigned usedChains = 0;
    unsigned hash = 0;          // of the name that was added last
    std::vector<uint32_t> next; // has an entry for each slot, and as much room as the list
    std::vector<Chain> chains;  // their number is a power of two
    // Used while markPacked is set. The packed children belong before this slot, and have the same name as the child
    // before them.
    size_t packedAt = 0;
    Linked<const PackedElements> packed;

    Chain *find(const ChildList &list, std::string_view name, unsigned hash, bool ignoreCase)
    {
        // As the number of chains is a power of two, the mask gives the remainder: with 16 chains,
        // the hash 0x35 starts at 5. The loop ends because `add` leaves at least a quarter of the
        // chains free.
        size_t mask = chains.size() - 1;
        for (size_t i = hash & mask;; i = (i + 1) & mask) {
            Chain &chain = chains[i];
            // Only a chain that was never used ends the search. One whose children are gone keeps
            // its tail, so that the search goes on to names that were placed behind it.
            if (chain.tail == NotFound)
                return nullptr;
            if (chain.hash == hash && chain.head != NotFound &&
                sameName(list.slots[chain.head]->nameView(), name, ignoreCase))
                return &chain;
        }
    }
    // Returns false if the table is full and a larger one is needed.
    bool add(const ChildList &list, unsigned position, bool ignoreCase)
    {
        // The new entry is at `position` only if slots are added in order and without gaps. It is
        // added even if the result is false; the caller then builds a new index.
        next.push_back(NotFound);
        std::string_view name = list.slots[position]->nameView();
        const PTree *before = position ? list.slots[position - 1] : nullptr;
        if (!before || before->nameView() != name) // successive children often have the same name
            hash = hashName(name, ignoreCase);
        // The tail may be a slot that is empty by now. Its entry in `next` still leads on to the
        // new child, so the chain does not break.
        if (Chain *chain = find(list, name, hash, ignoreCase)) {
            next[chain->tail] = position;
            chain->tail = position;
            return true;
        }
        // Of 16 chains 12 can be used, and names whose children are gone count too. The thirteenth
        // needs a larger table.
        if (usedChains >= chains.size() / 4 * 3)
            return false;
        size_t mask = chains.size() - 1;
        size_t i = hash & mask;
        while (chains[i].tail != NotFound)
            i = (i + 1) & mask;
        chains[i] = {hash, position, position};
        ++usedChains;
        return true;
    }
    // Empty slots stay linked and are passed over. If the slots 3, 7 and 9 have the same name and
    // 7 was removed, 3 still leads to 7 and 7 to 9, so the result for 3 is 9.
    unsigned following(const ChildList &list, unsigned position) const
    {
        do
            position = next[position];
        while (position != NotFound && !list.slots[position]);
        return position;
    }
};

PTree::~PTree()
{
    if (children) {
        for (unsigned i = 0; i < children->used; ++i)
            if (children->slots[i])
                children->slots[i]->Release();
        delete children->index;
        // The slots, the list, the table, the attributes and the texts may lie in the element's
        // own block or have memory of their own; freePart is called for both kinds.
        freePart(children->slots);
        freePart(children);
    }
    if (AttributeTable *table = attributes.load(std::memory_order_relaxed)) {
        for (unsigned i = 0; i < table->count; ++i)
            freePart(table->slots()[i].load(std::memory_order_relaxed));
        // Of a retired table only its own memory is freed. The attributes in its slots are also in
        // the current table or have an entry of their own, so following the slots would free them
        // twice.
        for (Retired *old = table->retired; old;) {
            if (old->attribute)
                freePart(old->attribute);
            if (old->table)
                freePart(old->table);
            delete std::exchange(old, old->next);
        }
        freePart(table);
    }
    freePart(name);
    freePart(content);
    countElement(flags, -1);
}

// Copies name, attributes and content, but shares the children: each gets one more reference and
// has to be unshared before it is changed. Packed children are passed on packed, and the lock
// keeps other threads from unpacking them meanwhile.
PTree *PTree::copyOneLevel(std::string_view newName) const
{
    const auto block = keepPacked();
    std::vector<PTree *> references;
    if (children)
        for (PTree *child : std::span(children->slots, children->used))
            if (child)
                references.push_back(linked(child));
    std::string blocks;
    unsigned count = 0;
    forEachAttribute([&](const Attribute &attribute) {
        blocks.append(reinterpret_cast<const char *>(&attribute), attribute.size());
        ++count;
    });
    ElementParts parts{newName, blocks, count, contentView(), holdsBinary(), references};
    if (isMarked(markPacked)) {
        parts.packed = children->index->packed.get();
        parts.packedAt = children->index->packedAt;
    }
    parts.isEmptyObject = isEmptyObject();
    return create(parts, flags);
}

void PTree::renameTo(std::string_view newName)
{
    // The new name is copied before the old one is freed, because `newName` may be part of it.
    char *fresh = static_cast<char *>(allocate(newName.size() + 1));
    *std::copy(newName.begin(), newName.end(), fresh) = 0;
    freePart(std::exchange(name, fresh));
    nameLength = uint32_t(newName.size());
    // An element that was never in an index cannot make one wrong. Renaming it leaves the indexes
    // valid and look-ups fast.
    if (isMarked(markIndexed))
        indexedRenames.fetch_add(1, std::memory_order_release);
}

void PTree::setContent(std::string_view bytes, bool asBinary)
{
    // Length and null together must fit in 32 bits.
    if (bytes.size() >= UINT32_MAX)
        throwOutOfMemory(bytes.size());
    char *fresh = emptyText();
    // An empty content needs no memory. Its room of 0 makes a later extendContent allocate.
    uint32_t room = 0;
    if (!bytes.empty()) {
        room = uint32_t(bytes.size() + 1);
        fresh = static_cast<char *>(allocate(room));
        memcpy(fresh, bytes.data(), bytes.size());
        fresh[bytes.size()] = 0;
    }
    freePart(std::exchange(content, fresh)); // this comes last, because `bytes` may be part of the old content
    contentRoom = room;
    contentLength = uint32_t(bytes.size());
    binary = asBinary;
}

void PTree::extendContent(std::string_view bytes)
{
    uint64_t wanted = uint64_t(contentLength) + bytes.size() + 1;
    if (wanted > UINT32_MAX)
        throwOutOfMemory(wanted);
    char *old = nullptr;
    if (wanted > contentRoom) {
        // Doubling keeps many small additions cheap. With a room of 100 and 90 bytes in use, 20
        // more bytes want 111 with the null, and the room becomes 200.
        uint64_t room = std::min<uint64_t>(std::max<uint64_t>(wanted, uint64_t(contentRoom) * 2), UINT32_MAX);
        char *fresh = static_cast<char *>(allocate(room));
        memcpy(fresh, content, contentLength);
        old = std::exchange(content, fresh);
        contentRoom = uint32_t(room);
    }
    if (!bytes.empty())
        memmove(content + contentLength, bytes.data(), bytes.size());
    contentLength = uint32_t(wanted - 1);
    content[contentLength] = 0;
    // Applies even if the content was text before.
    binary = true;
    // Freed only now, because `bytes` may be part of the old content.
    if (old)
        freePart(old);
}

// ---- Attributes ----------------------------------------------------------------------------------------------------

unsigned PTree::lowerBound(const AttributeTable *table, std::string_view wanted, bool &found) const
{
    // Names before `low` are smaller than `wanted`, and those from `high` on are larger. Without a
    // match, the result is the place to insert: for "@d" in "@a", "@c", "@e" it is 2.
    unsigned low = 0, high = table->count;
    while (low < high) {
        unsigned middle = (low + high) / 2;
        const Attribute *attribute = table->slots()[middle].load(std::memory_order_acquire);
        int order = compareNames(attribute->nameView(), wanted, ignoresCase());
        if (order == 0) {
            found = true;
            return middle;
        }
        (order < 0 ? low : high) = order < 0 ? middle + 1 : middle;
    }
    found = false;
    return low;
}

// Takes no lock. The acquiring loads pair with the releasing stores of the writers, so a reader
// sees complete tables and texts. With ipt_liveAttributes the result stays readable as long as the
// element exists; otherwise only until this attribute is changed or removed.
const Attribute *PTree::findAttribute(std::string_view wanted) const
{
    const AttributeTable *table = attributes.load(std::memory_order_acquire);
    if (!table)
        return nullptr;
    bool found;
    unsigned position = lowerBound(table, wanted, found);
    return found ? table->slots()[position].load(std::memory_order_acquire) : nullptr;
}

unsigned PTree::attributeCount() const
{
    const AttributeTable *table = attributes.load(std::memory_order_acquire);
    return table ? table->count : 0;
}

PTree::AttributeTable *PTree::makeTable(unsigned room)
{
    // The slots are still raw memory. The caller has to create each one, with copySlot or
    // placement new, and then set `count`.
    void *place = allocate(sizeof(AttributeTable) + room * sizeof(std::atomic<Attribute *>));
    return new (place) AttributeTable{0, room, nullptr};
}

// `wanted` begins with "@". Without ipt_liveAttributes nothing is locked here, and the old
// attribute is freed at once, so no other thread may be using the element.
void PTree::putAttribute(std::string_view wanted, std::string_view value)
{
    if (wanted.size() + value.size() > INT32_MAX)
        throwOutOfMemory(wanted.size() + value.size());
    std::optional<LockScope<Mutex>> lock;
    const bool live = flags & ipt_liveAttributes;
    if (live)
        lock.emplace(liveWriters);

    AttributeTable *table = attributes.load(std::memory_order_relaxed);
    bool found = false;
    const unsigned position = table ? lowerBound(table, wanted, found) : 0;
    if (!found)
        return insertAttribute(position, makeAttribute(wanted, value), live);
    std::atomic<Attribute *> &slot = table->slots()[position];
    Attribute *old = slot.load(std::memory_order_relaxed);
    // An equal value changes nothing, so pointers to the old attribute stay valid.
    if (old->valueView() == value)
        return;
    if (live)
        return replaceLive(*table, slot, value);
    // The name keeps its first spelling: if case is ignored, writing "@ID" over "@id" leaves
    // "@id". The old attribute is freed only after its name has been copied.
    slot.store(makeAttribute(old->nameView(), value), std::memory_order_relaxed);
    freePart(old);
}

Attribute *PTree::makeAttribute(std::string_view name, std::string_view value)
{
    // `name` begins with "@", which `fill` writes by itself. The size is computed with it, the
    // text is passed without it.
    return Attribute::fill(allocate(Attribute::sizeFor(name.size(), value.size())), name.substr(1), value);
}

/// Replaces a value while other threads may be reading the old one, which is therefore kept. If an old value is set
/// again, it is reused. So switching an option back and forth needs no further memory.
void PTree::replaceLive(AttributeTable &table, std::atomic<Attribute *> &slot, std::string_view value)
{
    Attribute *old = slot.load(std::memory_order_relaxed);
    for (Retired *entry = table.retired; entry; entry = entry->next) {
        Attribute *earlier = entry->attribute;
        if (earlier && earlier->nameView() == old->nameView() && earlier->valueView() == value) {
            // The two attributes change places. If "@a" goes from 1 to 2, an entry keeps 1; back
            // at 1, the same entry keeps 2.
            entry->attribute = old;
            return slot.store(earlier, std::memory_order_release);
        }
    }
    Attribute *fresh = makeAttribute(old->nameView(), value);
    table.retired = new Retired{table.retired, old, nullptr};
    slot.store(fresh, std::memory_order_release);
}

void PTree::insertAttribute(unsigned position, Attribute *fresh, bool live)
{
    AttributeTable *table = attributes.load(std::memory_order_relaxed);
    unsigned count = table ? table->count : 0;
    AttributeTable *target = table;
    // A live table is never changed in place, because readers would see its slots move. It gets no
    // spare room either, since the next insertion makes a new table anyway. Other tables double: a
    // full one of 3 grows to 6.
    if (live || !table || count == table->room) {
        target = makeTable(live ? count + 1 : std::max(4u, count * 2));
        for (unsigned i = 0; i < position; ++i)
            copySlot(target, i, table, i);
    }
    // Goes from the end down, because `target` may be the same table, and a slot has to be read
    // before it is overwritten. Inserting at 1 moves 2 to 3 first, and then 1 to 2.
    for (unsigned i = count; i > position; --i)
        copySlot(target, i, table, i - 1);
    new (target->slots() + position) std::atomic<Attribute *>(fresh);
    target->count = count + 1;
    replaceTable(target, live);
}

bool PTree::removeAttribute(std::string_view wanted)
{
    std::optional<LockScope<Mutex>> lock;
    bool live = flags & ipt_liveAttributes;
    if (live)
        lock.emplace(liveWriters);

    AttributeTable *table = attributes.load(std::memory_order_relaxed);
    bool found = false;
    unsigned position = table ? lowerBound(table, wanted, found) : 0;
    if (!found)
        return false;
    Attribute *old = table->slots()[position].load(std::memory_order_relaxed);
    AttributeTable *target = table;
    if (live) {
        target = makeTable(table->count);
        // The attribute goes into the list of the old table, which replaceTable then passes on to
        // the new one. So this has to happen before that call.
        table->retired = new Retired{table->retired, old, nullptr};
        for (unsigned i = 0; i < position; ++i)
            copySlot(target, i, table, i);
    }
    // Goes upwards, unlike an insertion, because the slots move down and `target` may be the same
    // table.
    for (unsigned i = position + 1; i < table->count; ++i)
        copySlot(target, i - 1, table, i);
    target->count = table->count - 1;
    replaceTable(target, live);
    if (!live)
        freePart(old);
    return true;
}

void PTree::copySlot(AttributeTable *to, unsigned toPosition, const AttributeTable *from, unsigned fromPosition)
{
    new (to->slots() + toPosition)
        std::atomic<Attribute *>(from->slots()[fromPosition].load(std::memory_order_relaxed));
}

void PTree::replaceTable(AttributeTable *target, bool live)
{
    AttributeTable *old = attributes.load(std::memory_order_relaxed);
    // The table was changed in place, so there is nothing to publish or free.
    if (old == target)
        return;
    if (old && live)
        target->retired = new Retired{old->retired, nullptr, old};
    // The release makes the slots and the count visible to readers before the pointer to them.
    attributes.store(target, std::memory_order_release);
    if (old && !live)
        freePart(old);
}

// ---- Children ------------------------------------------------------------------------------------------------------

bool PTree::indexHolds() const
{
    // `children` must not be null. One rename of an indexed element anywhere in the process makes
    // this false, until the index is renewed.
    return children->index && children->index->renames == indexedRenames.load(std::memory_order_acquire);
}

unsigned PTree::firstSlotOfIndex() const { return children->index->first; }

unsigned PTree::firstNamed(std::string_view wanted) const
{
    // Slots behind packed children shift when those become elements. Unpacking first keeps the
    // returned position valid for nextNamed.
    unpack();
    return findNamed(wanted);
}

// Does not unpack. The caller has unpacked already or holds the lock of keepPacked.
unsigned PTree::findNamed(std::string_view wanted) const
{
    if (!children)
        return NotFound;
    if (indexHolds()) {
        auto *chain = children->index->find(*children, wanted, hashName(wanted, ignoresCase()), ignoresCase());
        return chain ? chain->head : NotFound;
    }
    return scanNamed(0, wanted);
}

unsigned PTree::nextNamed(unsigned position, std::string_view wanted) const
{
    // The index follows the chain of `position` and does not look at `wanted`, so the child there
    // must have this name.
    return indexHolds() ? children->index->following(*children, position) : scanNamed(position + 1, wanted);
}

unsigned PTree::scanNamed(unsigned from, std::string_view wanted) const
{
    for (unsigned i = from; i < children->used; ++i)
        if (children->slots[i] && sameName(children->slots[i]->nameView(), wanted, ignoresCase()))
            return i;
    return NotFound;
}

PTree *PTree::firstChildNamed(std::string_view wanted) const
{
    const auto block = keepPacked(); // packed children are never the first ones with their name
    const unsigned position = findNamed(wanted);
    return position == NotFound ? nullptr : children->slots[position];
}

unsigned PTree::childCount() const
{
    unpack();
    // `used` includes empty slots: 40 used slots with 3 holes are 37 children. Without an index
    // there are no holes, because takeOut then closes the gap at once.
    return children ? children->used - (children->index ? children->index->holes : 0) : 0;
}

// Removes the empty slots, and creates an index if the list is long enough. If there is no memory for an index,
// look-ups search the list. This must not fail, because the change of the list has already succeeded.
void PTree::renewIndex()
{
    // The old index is deleted at the end, together with packed children that it may keep. They
    // must have been taken out of it before.
    const std::unique_ptr<NameIndex> old(std::exchange(children->index, nullptr));
    if (old && old->holes)
        children->used =
            uint32_t(std::remove(children->slots, children->slots + children->used, nullptr) - children->slots);
    if (children->used < indexFrom)
        return;
    try {
        children->index = makeIndex();
    } catch (const std::bad_alloc &) {
    }
}

PTree::NameIndex *PTree::makeIndex() const
{
    // The list must have no empty slots here, since each one is read without a test.
    std::unique_ptr<NameIndex> index(new NameIndex);
    index->renames = indexedRenames.load(std::memory_order_acquire);
    // With room for the whole list, push_back in `add` does not allocate. This matters in
    // appendChild, where the child is already in the list at that point.
    index->next.reserve(children->room);
    // Marked before the names are read, so that a later rename is counted and puts this index out
    // of date.
    for (unsigned i = 0; i < children->used; ++i)
        children->slots[i]->mark(markIndexed);
    // The table is not much smaller than the list. Names that come and go use up its chains, and each renewal has to
    // read the whole list.
    for (size_t size = std::max<size_t>(16, std::bit_ceil(children->used / 4));; size *= 4) {
        // For 32 children the first table has 16 chains, enough for 12 different names. If there
        // are more, the next one has 64 chains, enough for 48.
        index->chains.assign(size, {});
        index->usedChains = 0;
        index->next.clear();
        unsigned added = 0;
        while (added < children->used && index->add(*children, added, ignoresCase()))
            ++added;
        if (added == children->used)
            return index.release();
    }
}

std::optional<LockScope<BriefMutex>> PTree::keepPacked() const
{
    using Block = std::optional<LockScope<BriefMutex>>;
    // An element without packed children costs only one atomic load. Another thread may unpack
    // between this load and the lock, so callers that use the packed children test the mark again.
    return marks.load(std::memory_order_acquire) & markPacked ? Block(std::in_place, unpacking) : Block();
}

bool PTree::anyChildName(const std::function<bool(const char *name)> &test) const
{
    const auto block = keepPacked(); // packed children are never the first ones with their name
    return children && std::any_of(children->slots, children->slots + children->used,
                                   [&test](const PTree *child) { return child && test(child->name); });
}

// Returns the packed children as they are, so that they can be read without making elements.
// `packedAt` is set only if the result is not null.
Linked<const PackedElements> PTree::getChildren(std::vector<Linked<PTree>> &made, size_t &packedAt) const
{
    const auto block = keepPacked();
    if (children)
        for (unsigned i = 0; i < children->used; ++i)
            if (children->slots[i])
                made.emplace_back(children->slots[i]);
    if (!isMarked(markPacked))
        return {};
    packedAt = children->index->packedAt;
    return children->index->packed;
}

void PTree::addPacked(const PackedElements &packed, size_t position)
{
    REQUIRE(children);
    // An index is made even for a short list, because it is the place where packed children are
    // kept. So a lack of memory is not ignored here, as it is in renewIndex.
    if (!children->index) // the list is short, or there was no memory for an index
        children->index = makeIndex();
    children->index->packed.set(&packed);
    children->index->packedAt = position;
    mark(markPacked);
}

void PTree::unpackAll()
{
    // Several threads may find the mark set. The first one unpacks, and the others see under the
    // lock that it is gone.
    LockScope block(unpacking);
    if (!isMarked(markPacked))
        return;
    PackedElements::Reader reader(*children->index->packed);
    TreeBuilder tree;
    // The elements are made before the list is touched. If this fails, the children are still
    // packed and complete.
    std::vector<Owned<PTree>> elements;
    while (!reader.atEnd())
        elements.emplace_back(reader.takeElement(tree, flags));
    useSlots(children->used + elements.size());
    PTree **to = children->slots + children->index->packedAt;
    // With 3 used slots, packedAt 2 and 4 new elements, slot 2 moves to 6, the new ones fill 2 to
    // 5, and 7 are used. The copy runs backwards because the ranges may overlap.
    std::copy_backward(to, children->slots + children->used, children->slots + children->used + elements.size());
    for (Owned<PTree> &element : elements) {
        element->mark(markHasParent);
        *to++ = element.detach();
    }
    children->used += uint32_t(elements.size());
    // The slots have new numbers, so the old index is useless. It goes away together with the
    // packed children.
    renewIndex();
    // Cleared last: a thread that no longer sees the mark reads the list without the lock, and
    // must find it finished.
    marks.fetch_and(uint8_t(~markPacked), std::memory_order_release);
}

void PTree::useSlots(size_t room)
{
    // Both allocations come before the first change of the list, so that a failure leaves it as it
    // was.
    if (children->index)
        children->index->next.reserve(room);
    auto **slots = static_cast<PTree **>(allocate(room * sizeof(PTree *)));
    std::copy(children->slots, children->slots + children->used, slots);
    if (PTree **old = std::exchange(children->slots, slots))
        freePart(old);
    children->room = uint32_t(room);
}

PTree *PTree::appendChild(Owned<PTree> child)
{
    // The new child belongs behind the packed ones, so these become elements first.
    unpack();
    if (!children) {
        auto *list = static_cast<ChildList *>(allocate(sizeof(ChildList)));
        *list = {nullptr, 0, 0, nullptr};
        children = list;
    }
    // The room is made while `child` still owns the element, which is then released if there is no
    // memory.
    if (children->used == children->room)
        useSlots(std::max(4u, children->room * 2));
    PTree *added = child.detach();
    bool indexed = indexHolds();
    added->mark(indexed ? markHasParent | markIndexed : markHasParent);
    children->slots[children->used++] = added;
    // A valid index takes in the new child, and is rebuilt if its table is full. If there is no
    // valid index, a list that is long enough gets a new one.
    if (indexed ? !children->index->add(*children, children->used - 1, ignoresCase()) : children->used >= indexFrom)
        renewIndex();
    return added;
}

unsigned PTree::positionOf(const PTree *child) const
{
    unpack();
    if (!children)
        return NotFound;
    PTree **end = children->slots + children->used;
    // Compares addresses, not names, and starts behind the empty slots at the front.
    PTree **found = std::find(children->slots + firstSlot(), end, child);
    return found == end ? NotFound : unsigned(found - children->slots);
}

Owned<PTree> PTree::takeOut(unsigned position)
{
    // An index that is out of date cannot find the chain of the child. Renewing it closes empty
    // slots, which may move the child, so its position is looked up again.
    if (children->index && !indexHolds()) {
        PTree *child = children->slots[position];
        renewIndex();
        position = positionOf(child);
    }
    Owned<PTree> child(children->slots[position]);
    NameIndex *index = children->index;
    if (!index) {
        std::copy(children->slots + position + 1, children->slots + children->used, children->slots + position);
        --children->used;
        return child;
    }
    auto *chain = index->find(*children, child->nameView(), hashName(child->nameView(), ignoresCase()), ignoresCase());
    // `find` reads the name of the child at the head, so the head must never be an empty slot. If
    // 3 is removed from the chain 3, 7, the head becomes 7; after the last child it is NotFound.
    if (chain && chain->head == position)
        chain->head = index->following(*children, position);
    children->slots[position] = nullptr;
    while (index->first < children->used && !children->slots[index->first])
        ++index->first;
    // Of 100 used slots, the removal that makes 51 empty closes them all. The cost of a renewal is
    // so spread over many removals.
    if (++index->holes > children->used / 2)
        renewIndex();
    return child;
}

void PTree::putInPlace(unsigned position, Owned<PTree> child)
{
    // The chains of the index are not changed here, so the new child needs the same name as the
    // old one, apart from case if that is ignored.
    child->mark(children->index ? markHasParent | markIndexed : markHasParent);
    Owned<PTree> old(std::exchange(children->slots[position], child.detach()));
}

// Returns a child that may be changed without other owners seeing it; the caller goes on with the
// result instead of `child`. The copy has one level, so the children below are now shared and need
// the same step in turn.
PTree *PTree::unshareChild(PTree *child)
{
    if (!child->IsShared())
        return child;
    unsigned position = positionOf(child);
    putInPlace(position, Owned<PTree>(child->copyOneLevel(child->nameView())));
    return children->slots[position];
}

bool PTree::holds(const PTree *element) const
{
    // Visits the whole subtree if the element is not found, so the cost grows with the size of the
    // tree.
    return this == element || forEachChild([element](PTree &child) { return child.holds(element); });
}

void PTree::checkNoCycle(const PTree *child) const
{
    // This element can be below `child` only if it was put below another one. The mark therefore
    // saves the search while a new tree is built from the top.
    if (child == this || (isMarked(markHasParent) && child->holds(this)))
        throwUnexpected("tree element added below itself");
}

bool PTree::removeChild(const IPropertyTree *child)
{
    unsigned position = positionOf(of(child));
    if (position == NotFound)
        return false;
    Owned<PTree> gone = takeOut(position); // released at the end, when the list is consistent again
    return true;
}

// The new child takes the place of the first one with this name, and further ones are removed; if
// there is none, it is appended. The reference is taken over. The result may be a copy, if `taken`
// is shared and has another name.
IPropertyTree *PTree::replaceChild(const char *wanted, IPropertyTree *taken)
{
    REQUIRE(taken);
    // If `wanted` is null, this view points into the name of `taken`. It stays valid, because
    // withName returns an element unchanged if its name is equal.
    std::string_view childName = wanted ? wanted : taken->queryName();
    Owned<PTree> child = withName(Owned<PTree>(of(taken)), childName);
    checkNoCycle(child.get());
    PTree *placed = child.get();
    unsigned position = firstNamed(childName);
    if (position == NotFound)
        return appendChild(std::move(child));

    IArrayOf<PTree> old; // released at the end, when the list is consistent again
    // Reserved now, so that no append below can fail while the list is half rebuilt.
    old.reserve(children->used);
    // The additional reference delays the release, because putInPlace drops that of the list at
    // once.
    old.append(linked(children->slots[position]));
    putInPlace(position, std::move(child));
    if (nextNamed(position, childName) == NotFound)
        return placed;
    // Moves the remaining children together in their order: a, b, a, c becomes the new a, b, c,
    // with 3 used slots.
    uint32_t kept = 0;
    for (unsigned i = 0; i < children->used; ++i) {
        PTree *each = children->slots[i];
        if (each && each != placed && sameName(each->nameView(), childName, ignoresCase()))
            old.append(each);
        else if (each)
            children->slots[kept++] = each;
    }
    children->used = kept;
    // The loop has closed the empty slots too, so renewIndex has none to remove. It is still
    // needed, because the slots have new numbers.
    if (children->index)
        children->index->holes = 0;
    renewIndex();
    return placed;
}

Owned<PTree> PTree::withName(Owned<PTree> element, std::string_view newName)
{
    if (element->nameView() == newName)
        return element;
    // Other owners of a shared element must not see a new name, so a copy gets it. The comparison
    // above is exact, so a change of case alone also counts as a new name.
    if (element->IsShared())
        return Owned<PTree>(element->copyOneLevel(newName));
    element->renameTo(newName);
    return element;
}
