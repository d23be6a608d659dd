#pragma once

#include "platform/core/buffer.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"

#include <cstdint>
#include <string_view>
#include <vector>

/// A property tree: named elements with attributes, text or binary content, and ordered children.
///
/// An element may stand below several parents at once, so it knows no parent and is counted. Any number of threads may
/// read a tree; whoever writes excludes the readers, but for attributes of elements made with ipt_liveAttributes.

enum ipt_flags : unsigned // of one element, combined with |
{
    ipt_none = 0,
    ipt_caseInsensitive = 1, // names of this element's attributes and children match without regard to ASCII case
    ipt_fast = 2,            // hint: speed before memory
    ipt_lowmem = 4,          // hint: memory before speed; counted apart by countPTrees
    ipt_liveAttributes = 8,  // attributes may be written while other threads read
};

enum PTreeReaderOptions : unsigned
{
    ptr_none = 0,
    ptr_ignoreWhiteSpace = 1,
    /// Above 0xFF: reader options are also handed to XML writers as writer flags, whose low bits mean something else.
    ptr_ignoreNameSpaces = 0x100, // an element's prefix is dropped; attributes keep theirs
    ptr_noRoot = 0x200,           // several top elements one after another; for pull readers only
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
    ptw_format = 1,     // each child element on a line of its own
    ptw_hideValues = 8, // element texts, and attributes below the root, show as "***"
    ptw_oneLine = 32,   // wins over ptw_format
};

/// Readers refuse deeper trees: writing, copying and releasing a tree recurse. Nothing may build a deeper one by hand.
constexpr unsigned maxPTreeDepth = 1000;

class IPTreeIterator;
class IPTreeAttributeIterator;

/// Paths:
///   path      = [ "./" | "/" | ".//" | "//" ] step { ( "/" | "//" ) step } [ "/" attribute ]  |  attribute  |  "."
///   step      = ( name | "*" ) { "[" predicate "]" }
///   attribute = "@" name
///   predicate = number                  position among the matches so far, from 1
///             | "@" name "=" literal    the attribute has exactly this value
///             | "." "=" literal         the element's text is exactly this
///   literal   = pieces in single or double quotes; pieces that touch are joined
/// "//" means at any depth below; a leading "/" is the same as "./". The first match is the first COMPLETE match in
/// document order. Anything else is error 3012. Values from outside never go into a path by formatting: use findChild,
/// or appendPathValue for a path that is kept.
class IPropertyTree : public IInterface
{
public:
    virtual const char *queryName() const = 0; // never null
    virtual void rename(const char *name) = 0;
    virtual unsigned queryFlags() const = 0;

    /// Reading a value: the path of an attribute or an element; null, "" or "." is this element's own content. An
    /// element without content has the value "". A borrowed text lives until that value is changed or its element dies.
    virtual bool exists(const char *path) const = 0;                      // an empty value exists
    virtual const char *queryText(const char *path) const = 0;            // borrowed; null when nothing matches
    virtual bool readText(const char *path, StringBuffer &out) const = 0; // appends; false when nothing matches
    /// Numbers and bools: an absent or empty value gives the default, any other text that is no number gives 0. True
    /// are "true", "yes", "on" in any case, and numbers other than 0.
    virtual bool readBool(const char *path, bool dft = false) const = 0;
    virtual int readInt(const char *path, int dft = 0) const = 0; // keeps the low 32 bits of an unsigned value
    virtual int64_t readInt64(const char *path, int64_t dft = 0) const = 0;
    virtual double readReal(const char *path, double dft = 0) const = 0;
    virtual bool isBinary(const char *path) const = 0;
    virtual bool readBinary(const char *path, MemoryBuffer &out) const = 0; // appends the bytes, also those of a text

    /// Writing a value: the first complete match is changed. When there is none, plain steps are made below the first
    /// match of what exists; a missing step with a predicate, "*" or "//" is error 3012.
    virtual void writeText(const char *path, const char *text) = 0; // null removes an attribute, empties an element
    virtual void writeText(const char *path, size32_t len, const char *text) = 0;
    virtual void writeBool(const char *path, bool value) = 0; // "true" or "false"
    virtual void writeInt(const char *path, int value) = 0;
    virtual void writeInt64(const char *path, int64_t value) = 0;
    virtual void writeReal(const char *path, double value) = 0; // the shortest text that reads back equal
    virtual void writeBinary(const char *path, size32_t len, const void *data) = 0;
    virtual void appendBinary(const char *path, size32_t len, const void *data) = 0;

    /// Elements; an attribute in these paths is error 3012, but in remove.
    virtual IPropertyTree *queryChild(const char *path) const = 0;                // first match, borrowed, or null
    [[nodiscard]] virtual IPTreeIterator *getMatches(const char *path) const = 0; // new, never null; "*" = all children
    virtual unsigned countMatches(const char *path) const = 0;
    /// Takes the child over and adds it behind all others: the last step is always a new element, earlier ones are
    /// found or made; a null path means its own name. A child that others hold too is copied one level before it is
    /// renamed. Returns the element that is now in the tree, borrowed.
    virtual IPropertyTree *addChild(const char *path, IPropertyTree *taken) = 0;
    /// Takes the child over and puts it in place of the first child of that name; the others of that name go.
    virtual IPropertyTree *replaceChild(const char *name, IPropertyTree *taken) = 0;
    virtual bool remove(const char *path) = 0;                                // first match, element or attribute
    virtual bool removeChild(const IPropertyTree *child) = 0;                 // by identity, direct children only
    [[nodiscard]] virtual IPTreeAttributeIterator *getAttributes() const = 0; // new, never null; in order of name

    /// By plain name, never parsed as a path: for names and values that come from outside.
    virtual const char *queryAttribute(const char *name) const = 0;     // name with its "@"
    virtual void setAttribute(const char *name, const char *value) = 0; // null removes it
    virtual IPropertyTree *queryChildNamed(const char *name) const = 0; // first of that name, borrowed, or null
    virtual IPropertyTree *ensureChild(const char *name) = 0;           // the same, made when missing
    /// The first child of that name whose attribute (name with its "@") has exactly this value; borrowed, or null.
    virtual IPropertyTree *findChild(const char *childName, const char *attribute, const char *value) const = 0;
};

/// Holds references to what matched when it was made, so that the tree may change meanwhile. Starts invalid.
class IPTreeIterator : public IInterface
{
public:
    virtual bool first() = 0;
    virtual bool next() = 0;
    virtual bool isValid() const = 0;
    virtual IPropertyTree &query() const = 0; // borrowed
};

class IPTreeAttributeIterator : public IInterface // over a copy of the attributes
{
public:
    virtual bool first() = 0;
    virtual bool next() = 0;
    virtual bool isValid() const = 0;
    virtual const char *queryName() const = 0; // with its "@"
    virtual const char *queryValue() const = 0;
};

/// for (IPropertyTree &access : eachMatch(acl, "Access")) ...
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

/// The text or the bytes of an element or attribute, where they are: only until that changes.
struct PTreeValue
{
    std::string_view text; // with a zero byte behind
    bool found = false;
    bool binary = false;
};
PTreeValue viewValue(const IPropertyTree &tree, const char *path);

/// Whether the name of an attribute (with its "@") or of a direct child passes the test. Costs less than iterators.
bool anyName(const IPropertyTree &tree, bool (*test)(const char *name));

// ---- Paths -----------------------------------------------------------------------------------------------------

StringBuffer &appendPathValue(StringBuffer &path, const char *value); // as a literal, whatever quotes it holds
bool isPTreeName(const char *name);                                   // may stand as a step of a path

struct PTreePredicate
{
    enum Kind
    {
        position,
        attribute,
        text
    } kind = position;
    unsigned number = 0; // position, from 1
    StringAttr name;     // attribute, with its "@"
    StringAttr value;
};
struct PTreePathStep
{
    bool anyDepth = false;
    StringAttr name; // "*" = any
    std::vector<PTreePredicate> predicates;
};
struct PTreePath
{
    std::vector<PTreePathStep> steps; // none: the element itself
    StringAttr attribute;             // with its "@"; null when the path ends in an element
};
void parsePTreePath(PTreePath &out, const char *path); // 3012 when it is none

// ---- Making, copying, merging ------------------------------------------------------------------------------------

IPropertyTree *createPTree(const char *name, unsigned flags = ipt_none);
IPropertyTree *copyPTree(const IPropertyTree *tree); // deep; keeps the flags

/// Attributes and content of the source win. A child with "@id" (else "@name") merges into the target's child of the
/// same name and key; any other child is added, shared, unless an equal one is there. The source stays as it is, and so
/// do elements of the target that others hold too: they are copied before they change.
void mergePTree(IPropertyTree *target, const IPropertyTree *source);

/// A copy for reports and logs, in which secrets are empty: what is called "password", "passphrase", "secret",
/// "privatekey", "apikey" or "token", or ends so, and settings of connections that contain one.
IPropertyTree *copyPTreeWithoutSecrets(const IPropertyTree *tree);

void serializePTree(const IPropertyTree *tree, MemoryBuffer &out);            // null allowed
IPropertyTree *deserializePTree(MemoryBuffer &in, unsigned flags = ipt_none); // null when null was written

void countPTrees(unsigned &local, unsigned &atom); // living elements without and with ipt_lowmem
