#pragma once

#include "platform/core/buffer.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

/// A property tree consists of named elements with attributes, text or binary content, and ordered children.
///
/// An element may be a child of several parents at once, so it does not know its parents, and it has a reference count.
/// Any number of threads may read a tree. Nobody may read it while a thread writes, except for attributes of elements
/// that were created with ipt_liveAttributes.

enum ipt_flags : unsigned // flags of a single element, to be combined with |
{
    ipt_none = 0,
    ipt_caseInsensitive = 1, // names of attributes and children match regardless of the case of ASCII letters
    ipt_fast = 2,            // a hint: prefer speed to memory
    ipt_lowmem = 4,          // a hint: prefer memory to speed; countPTrees counts these elements separately
    ipt_liveAttributes = 8,  // other threads may read the attributes while one thread writes them
};

enum PTreeReaderOptions : unsigned
{
    ptr_none = 0,
    ptr_ignoreWhiteSpace = 1,
    /// Must be above 0xFF, because reader options are also passed to XML writers as writer flags, whose low bits have a
    /// different meaning.
    ptr_ignoreNameSpaces = 0x100, // removes the prefixes of elements; attributes keep theirs
    ptr_noRoot = 0x200,           // allows several top elements, one after another; only for pull readers
};
constexpr PTreeReaderOptions operator|(PTreeReaderOptions a, PTreeReaderOptions b)
{
    return PTreeReaderOptions(unsigned(a) | unsigned(b));
}
constexpr PTreeReaderOptions operator&(PTreeReaderOptions a, PTreeReaderOptions b)
{
    return PTreeReaderOptions(unsigned(a) & unsigned(b));
}
constexpr PTreeReaderOptions operator~(PTreeReaderOptions a) { return PTreeReaderOptions(~unsigned(a)); }
constexpr PTreeReaderOptions &operator|=(PTreeReaderOptions &a, PTreeReaderOptions b) { return a = a | b; }
constexpr PTreeReaderOptions &operator&=(PTreeReaderOptions &a, PTreeReaderOptions b) { return a = a & b; }

enum PTreeWriterFlags : unsigned // other bits are ignored
{
    ptw_format = 1,       // writes each child element on a line of its own
    ptw_hideValues = 8,   // writes "***" instead of element texts, and of attributes below the root
    ptw_oneLine = 32,     // overrides ptw_format
    ptw_plainValues = 64, // does not encode values, so the text may be no XML
};

/// Readers refuse deeper trees, because writing, copying and releasing a tree are recursive. Code must not build deeper
/// trees, either.
constexpr unsigned maxPTreeDepth = 1000;

class IPTreeIterator;
class IPTreeAttributeIterator;

/// The form of paths:
///   path      = [ "./" | "/" | ".//" | "//" ] step { ( "/" | "//" ) step } [ "/" attribute ]  |  attribute  |  "."
///   step      = ( name | "*" ) { "[" predicate "]" }
///   attribute = "@" name
///   predicate = number                  position among the matches so far, from 1
///             | "@" name "=" literal    the attribute has exactly this value
///             | "." "=" literal         the element's text is exactly this
///   literal   = pieces in single or double quotes; pieces that touch are joined
/// "//" means any depth below, and a leading "/" is the same as "./". The first match is the first COMPLETE match in
/// document order. Any other path causes error 3012. Never format a value from outside into a path. Use findChild, or
/// appendPathValue if you need to keep the path.
class IPropertyTree : public IInterface
{
public:
    virtual const char *queryName() const = 0; // never returns null
    virtual void rename(const char *name) = 0;
    virtual unsigned queryFlags() const = 0;

    /// These functions read a value. The path is that of an attribute or an element. Null, "" and "." mean the content
    /// of this element. An element without content has the value "". A borrowed text is valid until the value changes
    /// or its element is destroyed.
    virtual bool exists(const char *path) const = 0;           // also returns true for an empty value
    virtual const char *queryText(const char *path) const = 0; // returns a borrowed text, or null if nothing matches
    /// Appends the text; returns false if nothing matches.
    virtual bool readText(const char *path, StringBuffer &out) const = 0;
    /// These functions read numbers and bools. If the value is missing or empty, they return the default. Any other
    /// text that is not a number counts as 0. True values are "true", "yes" and "on" in upper or lower case, and all
    /// numbers except 0.
    virtual bool readBool(const char *path, bool dft = false) const = 0;
    virtual int readInt(const char *path, int dft = 0) const = 0; // keeps the low 32 bits of an unsigned value
    virtual int64_t readInt64(const char *path, int64_t dft = 0) const = 0;
    virtual double readReal(const char *path, double dft = 0) const = 0;
    virtual bool isBinary(const char *path) const = 0;
    virtual bool readBinary(const char *path, MemoryBuffer &out) const = 0; // appends the bytes; also works for a text

    /// These functions write a value. They change the first complete match. If there is none, they create the missing
    /// steps below the first match of the existing steps. A missing step with a predicate, "*" or "//" causes error
    /// 3012.
    /// Null removes an attribute, or the content of an element.
    virtual void writeText(const char *path, const char *text) = 0;
    virtual void writeText(const char *path, size32_t len, const char *text) = 0;
    virtual void writeBool(const char *path, bool value) = 0; // writes "true" or "false"
    virtual void writeInt(const char *path, int value) = 0;
    virtual void writeInt64(const char *path, int64_t value) = 0;
    /// Writes the shortest text that is read back as the same number.
    virtual void writeReal(const char *path, double value) = 0;
    virtual void writeBinary(const char *path, size32_t len, const void *data) = 0;
    virtual void appendBinary(const char *path, size32_t len, const void *data) = 0;

    /// These functions work with elements. A path with an attribute causes error 3012, except in `remove`.
    virtual IPropertyTree *queryChild(const char *path) const = 0; // returns the first match, borrowed, or null
    /// new, never null; "*" matches all children.
    [[nodiscard]] virtual IPTreeIterator *getMatches(const char *path) const = 0;
    virtual unsigned countMatches(const char *path) const = 0;
    /// Takes over the child and adds it after all other children. The last step of the path is always a new element.
    /// Earlier steps are found or created. A null path means the name of the child. If the child is shared, one level
    /// of it is copied before it is renamed. Returns the element that is now in the tree, borrowed.
    virtual IPropertyTree *addChild(const char *path, IPropertyTree *taken) = 0;
    /// Takes over the child and puts it in place of the first child with this name. All other children with this name
    /// are removed.
    virtual IPropertyTree *replaceChild(const char *name, IPropertyTree *taken) = 0;
    virtual bool remove(const char *path) = 0; // removes the first match, which may be an element or an attribute
    virtual bool removeChild(const IPropertyTree *child) = 0; // removes exactly this child; it must be a direct child
    [[nodiscard]] virtual IPTreeAttributeIterator *getAttributes() const = 0; // new, never null; sorted by name

    /// These functions use plain names and never parse them as paths. So they are safe for names and values from
    /// outside.
    virtual const char *queryAttribute(const char *name) const = 0;     // `name` has its "@"
    virtual void setAttribute(const char *name, const char *value) = 0; // null removes the attribute
    /// Returns the first child with this name, borrowed, or null.
    virtual IPropertyTree *queryChildNamed(const char *name) const = 0;
    virtual IPropertyTree *ensureChild(const char *name) = 0; // does the same, but creates the child if there is none
    /// Returns the first child with this name whose attribute has exactly this value, borrowed, or null. `attribute` is
    /// a name with its "@".
    virtual IPropertyTree *findChild(const char *childName, const char *attribute, const char *value) const = 0;
};

/// Holds references to the elements that matched when it was created, so the tree may change in the meantime. It has no
/// current element before `first` is called.
class IPTreeIterator : public IInterface
{
public:
    virtual bool first() = 0;
    virtual bool next() = 0;
    virtual bool isValid() const = 0;
    virtual IPropertyTree &query() const = 0; // returns a borrowed element
};

class IPTreeAttributeIterator : public IInterface // iterates over a copy of the attributes
{
public:
    virtual bool first() = 0;
    virtual bool next() = 0;
    virtual bool isValid() const = 0;
    virtual const char *queryName() const = 0; // includes the "@"
    virtual const char *queryValue() const = 0;
};

/// Makes this loop possible: for (IPropertyTree &access : eachMatch(acl, "Access")) ...
class PTreeMatches
{
public:
    PTreeMatches(const IPropertyTree &tree, const char *path) : matches(tree.getMatches(path)) {}

    struct End
    {
    };
    class Position
    {
    public:
        explicit Position(IPTreeIterator &at) : at(at) { at.first(); }
        IPropertyTree &operator*() const { return at.query(); }
        void operator++() { at.next(); }
        bool operator!=(End) const { return at.isValid(); }

    private:
        IPTreeIterator &at;
    };
    Position begin() const { return Position(*matches); }
    End end() const { return {}; }

private:
    Owned<IPTreeIterator> matches;
};
inline PTreeMatches eachMatch(const IPropertyTree &tree, const char *path) { return {tree, path}; }
inline PTreeMatches eachMatch(const IPropertyTree *tree, const char *path) { return {*tree, path}; }

/// A view of the text or the bytes of an element or attribute. It is valid until the value changes.
struct PTreeValue
{
    std::string_view text; // followed by a zero byte
    bool found = false;
    bool binary = false;
};
PTreeValue viewValue(const IPropertyTree &tree, const char *path);

/// Returns whether `test` returns true for the name of an attribute (with its "@") or of a direct child. This costs
/// less than iterators.
bool anyName(const IPropertyTree &tree, const std::function<bool(const char *name)> &test);

// ---- Paths -----------------------------------------------------------------------------------------------------

/// Appends the value as a literal, whatever quotes it contains.
StringBuffer &appendPathValue(StringBuffer &path, const char *value);
bool isPTreeName(const char *name); // returns whether the name can be a step of a path

struct PTreePredicate
{
    enum Kind
    {
        position,
        attribute,
        text
    } kind = position;
    unsigned number = 0; // for positions, counted from 1
    StringAttr name;     // for attributes, including the "@"
    StringAttr value;
};
struct PTreePathStep
{
    bool anyDepth = false;
    StringAttr name; // "*": any name
    std::vector<PTreePredicate> predicates;
};
struct PTreePath
{
    std::vector<PTreePathStep> steps; // empty: the element itself
    StringAttr attribute;             // includes the "@"; null if the path ends with an element
};
void parsePTreePath(PTreePath &out, const char *path); // throws error 3012 if the path is not valid

// ---- Making, copying, merging ------------------------------------------------------------------------------------

IPropertyTree *createPTree(const char *name, unsigned flags = ipt_none);
IPropertyTree *copyElement(const IPropertyTree &element, const char *name); // shares the children
IPropertyTree *copyPTree(const IPropertyTree *tree);                        // copies all levels and keeps the flags

/// Merges `source` into `target`. Attributes and content of the source override those of the target. A child with
/// "@id", or else with "@name", is merged into the target's child with the same name and key. Any other child is added,
/// and shared with the source, unless the target has an equal one. The source does not change. Elements of the target
/// that are shared with other trees are copied before they change.
void mergePTree(IPropertyTree *target, const IPropertyTree *source);

/// Returns a copy for reports and logs, in which secrets are empty. Secrets are values whose name ends with "password",
/// "passphrase", "secret", "privatekey", "apikey" or "token", and connection settings that contain one.
IPropertyTree *copyPTreeWithoutSecrets(const IPropertyTree *tree);

void serializePTree(const IPropertyTree *tree, MemoryBuffer &out);            // `tree` may be null
std::string serializePTree(const IPropertyTree *tree);                        // returns the same bytes
IPropertyTree *deserializePTree(MemoryBuffer &in, unsigned flags = ipt_none); // returns null if null was written

void countPTrees(unsigned &local, unsigned &atom); // counts the existing elements without and with ipt_lowmem
