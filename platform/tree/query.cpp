/*
 * Walks the tree along a parsed path and builds the reading and writing methods of PTree on that
 * walk. `select` calls a visitor for the matches in document order until it returns true, using
 * nested loops for simple paths and DeepSelection for those with "//". Readers go through `value`,
 * which yields the first match, and then convert its text. Writers go through elementToWrite,
 * which finds the element to change or creates the steps that do not exist yet. A ParsedPath has
 * views into the path's text, so that text must outlive it.
 */
#include "platform/tree/element.h"
#include "platform/tree/path.h"

#include <charconv>
#include <deque>
#include <limits>

// Finds the elements that match a path, and converts values to numbers and texts.

namespace {

// Tests one child against one step. `positions` has a counter for each predicate of the step and
// may be null if none of them is a position. As the counters advance here, a search must pass each
// candidate once and in document order.
bool matches(const ParsedPath &path, const PathStep &step, const PTree &element, bool ignoreCase, unsigned *positions)
{
    if (!step.name.empty() && !sameName(step.name, element.nameView(), ignoreCase))
        return false;
    for (unsigned i = step.firstPredicate; i < step.endPredicate; ++i) {
        const PathPredicate &test = path.predicates[i];
        if (test.kind == PathPredicate::position) {
            // The counter rises only for elements that passed the predicates before it. So
            // a[@x='1'][2] is the second of those with x=1, while a[2][@x='1'] is the second "a",
            // if its x is 1.
            if (++positions[i - step.firstPredicate] != test.number)
                return false;
        } else if (test.kind == PathPredicate::text) {
            if (element.contentView() != test.value)
                return false;
        } else {
            const Attribute *attribute = element.findAttribute(test.name);
            if (!attribute || attribute->valueView() != test.value)
                return false;
        }
    }
    return true;
}

bool countsPositions(const ParsedPath &path, const PathStep &step)
{
    for (unsigned i = step.firstPredicate; i < step.endPredicate; ++i)
        if (path.predicates[i].kind == PathPredicate::position)
            return true;
    return false;
}

// There is a slot for each predicate, not just for positions, so that `matches` can index it by
// the predicate's offset. An empty result means that the step does not count, which
// DeepSelection::carry relies on.
std::vector<unsigned> makePositions(const ParsedPath &path, const PathStep &step)
{
    return std::vector<unsigned>(countsPositions(path, step) ? step.endPredicate - step.firstPredicate : 0);
}

// Handles paths without "//". Nested loops visit the matches in document order.
template <class F> bool selectSteps(const PTree &parent, const ParsedPath &path, unsigned from, unsigned end, F &visit)
{
    const PathStep &step = path.steps[from];
    // The counters are new for each parent, so a/b[2] finds the second "b" of each "a".
    std::vector<unsigned> positions = makePositions(path, step);
    auto found = [&](PTree &child) {
        if (!matches(path, step, child, parent.ignoresCase(), positions.data()))
            return false;
        // A true result from the visitor passes up through all levels and ends the loops.
        return from + 1 == end ? visit(child, parent) : selectSteps(child, path, from + 1, end, visit);
    };
    return step.name.empty() ? parent.forEachChild(found) : parent.forEachNamed(step.name, found);
}

// Handles paths with "//" in one walk over the tree in document order. `active` has the steps that the children of the
// current element may match. Each step has its own position counts, which start at the element that began the search.
template <class F> class DeepSelection
{
public:
    DeepSelection(const ParsedPath &path, unsigned end, F &visit) : path(path), end(end), visit(visit) {}

    // The first step is searched for among the root's children, so the first level is the single
    // entry 0 of `active`.
    bool run(const PTree &root)
    {
        start(0, 0);
        return below(root, 0, 1);
    }

private:
    // One step being looked for, with the counters that belong to the element where the search
    // began.
    struct Search
    {
        unsigned step;
        std::vector<unsigned> positions;
    };

    // Adds a search to the level that is being built, whose entries begin at `from`. Entries
    // before that belong to levels that are still being walked. Searches with positions are all
    // kept, because they began at different elements and their counts differ.
    void carry(Search *search, size_t from)
    {
        // If there are no positions, a second search for the same step would find the same elements. So only one is
        // kept, or nested matches would multiply the searches.
        if (search->positions.empty())
            for (size_t i = from; i < active.size(); ++i)
                if (active[i]->step == search->step)
                    return;
        active.push_back(search);
    }
    void start(unsigned step, size_t from)
    {
        searches.push_back({step, makePositions(path, path.steps[step])});
        carry(&searches.back(), from);
    }

    // Entries `from` to `to` of `active` are the searches for the children of `parent`; those for
    // the grandchildren are put behind them. For "//a/b" the first level is {a}. A child "a"
    // carries that search on and starts one for "b", so its own children are tested against {a,
    // b}.
    bool below(const PTree &parent, size_t from, size_t to)
    {
        return parent.forEachChild([&](PTree &child) {
            size_t searchesBefore = searches.size();
            // Several searches may match the same child, for example in //a//b[1] with nested "a"
            // elements. The flag makes sure that the child is visited once.
            bool matched = false;
            for (size_t i = from; i < to; ++i) {
                // The entry is fetched by index because `carry` and `start` may reallocate
                // `active`. The Search it points to does not move.
                Search *search = active[i];
                const PathStep &step = path.steps[search->step];
                // The step goes on to deeper levels whether or not this child matches. The same
                // Search object is carried, so its counters run on: //b[2] is the second "b" in
                // the whole walk, not the second in each parent.
                if (step.anyDepth)
                    carry(search, to);
                if (!matches(path, step, child, parent.ignoresCase(), search->positions.data()))
                    continue;
                if (search->step + 1 == end)
                    matched = true;
                else
                    start(search->step + 1, to);
            }
            // The child is visited before its descendants, which gives document order. Without
            // searches for the next level, the subtree is skipped.
            bool stop = (matched && visit(child, parent)) || (active.size() > to && below(child, to, active.size()));
            // Drops what was added for this child's subtree, so the next sibling sees the same
            // level again. The new pointers go together with the searches that they refer to.
            active.resize(to);
            searches.resize(searchesBefore);
            return stop;
        });
    }

    const ParsedPath &path;
    unsigned end;
    F &visit;
    std::deque<Search> searches; // a deque, because the addresses of its entries do not change
    std::vector<Search *> active;
};

// Calls visit(element, its parent) in document order for each element that matches the first `end` steps, until `visit`
// returns true.
template <class F> bool select(const PTree &root, const ParsedPath &path, unsigned end, F visit)
{
    // A path without steps means the root itself, which is then also passed as its own parent.
    if (end == 0)
        return visit(const_cast<PTree &>(root), root);
    // Only the first `end` steps decide, so a prefix without "//" still gets the simple loops.
    for (unsigned i = 0; i < end; ++i)
        if (path.steps[i].anyDepth)
            return DeepSelection<F>(path, end, visit).run(root);
    return selectSteps(root, path, 0, end, visit);
}

// Returns null if nothing matches. With `end` at 0 the result is the root, so it is not null.
PTree *firstMatch(const PTree &root, const ParsedPath &path, unsigned end)
{
    PTree *first = nullptr;
    select(root, path, end, [&first](PTree &element, const PTree &) {
        first = &element;
        return true;
    });
    return first;
}

void requireElementPath(const ParsedPath &parsed, const char *path)
{
    if (!parsed.attribute.empty())
        throwInvalidPath(path);
}

// Null, "" and "." all mean the element itself. Callers test this first, so that they may read
// path[0] afterwards.
bool isOwnContent(const char *path) { return !path || !*path || (path[0] == '.' && !path[1]); }

// ---- Values --------------------------------------------------------------------------------------------------------

bool isWord(std::string_view text, const char *word) { return sameName(text, word, true); }

// The value of a trimmed text. Values that do not fit in 64 bits become the largest number.
struct Whole
{
    // The sign is kept apart from the magnitude, so that readInt and readInt64 can each apply
    // their own limits.
    bool negative = false;
    uint64_t digits = 0;
};
// Reads up to the first character that is not a digit: "12abc" gives 12, and a text without digits
// gives 0.
Whole parseWhole(std::string_view text)
{
    Whole number;
    size_t at = 0;
    if (!text.empty() && (text[0] == '-' || text[0] == '+'))
        number.negative = text[at++] == '-';
    for (; at < text.size() && text[at] >= '0' && text[at] <= '9'; ++at) {
        unsigned digit = unsigned(text[at] - '0');
        // Tests for overflow before multiplying. After 1844674407370955161 a digit 5 still fits
        // and gives exactly UINT64_MAX, but a 6 lowers the limit to ...160 and the number is
        // capped.
        if (number.digits > (UINT64_MAX - digit) / 10) {
            number.digits = UINT64_MAX;
            break;
        }
        number.digits = number.digits * 10 + digit;
    }
    if (at == 0 && isWord(text, "true"))
        number.digits = 1; // options that are written as bools may be read as numbers
    return number;
}

double parseReal(std::string_view text)
{
    if (isWord(text, "true"))
        return 1;
    // from_chars does not accept a leading plus sign.
    if (!text.empty() && text[0] == '+')
        text.remove_prefix(1);
    // Stays 0 if the text does not begin with a number.
    double value = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error == std::errc::result_out_of_range) {
        // The value is too large or too small. The sign of the exponent tells which, or else whether there are digits
        // before the point.
        std::string_view number(text.data(), size_t(end - text.data()));
        size_t exponent = number.find_first_of("eE");
        // "1e-400" has a minus after the "e" and becomes 0, while "1e400" becomes infinity.
        // Without an exponent, a first nonzero digit behind the point means too small. If there is
        // no point, find returns npos, so the comparison is false and the value counts as too
        // large.
        bool tiny = exponent != std::string_view::npos ? number[exponent + 1] == '-'
                                                       : number.find_first_of("123456789") > number.find('.');
        value = tiny ? 0 : std::numeric_limits<double>::infinity();
        return number[0] == '-' ? -value : value;
    }
    return value;
}

// The result is a view into `room`, so it is valid only as long as that array. 40 characters are
// enough for the types used here; the longest double in shortest form takes 24.
template <class T> std::string_view formatNumber(char (&room)[40], T value)
{
    return {room, size_t(std::to_chars(room, room + sizeof(room), value).ptr - room)};
}

// The matches are collected before the iteration starts, so adding or removing elements during the
// loop does not change which ones it visits.
class MatchIterator : public CInterfaceOf<IPTreeIterator>
{
public:
    std::vector<Linked<PTree>> found;

    bool first() override
    {
        at = 0;
        return isValid();
    }
    bool next() override
    {
        // Without this test, a call before `first` would wrap the index from its initial value to
        // 0 and make the iterator valid.
        if (isValid())
            ++at;
        return isValid();
    }
    bool isValid() const override { return at < found.size(); }
    IPropertyTree &query() const override
    {
        REQUIRE(isValid());
        return *found[at];
    }

private:
    size_t at = size_t(-1);
};

// Iterates over a copy of the attributes, so changes to the element during the loop do not affect
// it. The blocks have different lengths and lie one behind the other; `at` is a byte offset, not
// an index.
class AttributeIterator : public CInterfaceOf<IPTreeAttributeIterator>
{
public:
    explicit AttributeIterator(const PTree &element)
    {
        element.forEachAttribute([this](const Attribute &attribute) {
            blocks.append(reinterpret_cast<const char *>(&attribute), attribute.size());
        });
    }
    bool first() override
    {
        at = 0;
        return isValid();
    }
    bool next() override
    {
        // The size of the current block leads to the next one.
        if (isValid())
            at += current()->size();
        return isValid();
    }
    bool isValid() const override { return at < blocks.size(); }
    const char *queryName() const override { return current()->name(); }
    const char *queryValue() const override { return current()->value(); }

private:
    const Attribute *current() const
    {
        REQUIRE(isValid());
        return reinterpret_cast<const Attribute *>(blocks.data() + at);
    }

    std::string blocks;
    size_t at = size_t(-1);
};

} // namespace

// ---- Reading -------------------------------------------------------------------------------------------------------

PTreeValue PTree::valueOf(const Attribute *attribute)
{
    return attribute ? PTreeValue{attribute->valueView(), true, false} : PTreeValue{};
}

// Finds the value of the first match. Single names are looked up directly, and other paths are
// parsed and walked.
PTreeValue PTree::value(const char *path) const
{
    if (isOwnContent(path))
        return valueOf(*this);
    // Most paths are a single name.
    if (path[0] == '@') {
        // The view starts at `path`, not behind the "@", because attribute names include it.
        if (std::string_view name = wholePathName(path + 1); !name.empty())
            return valueOf(findAttribute({path, name.size() + 1}));
    } else if (std::string_view name = wholePathName(path); !name.empty()) {
        const PTree *child = firstChildNamed(name);
        return child ? valueOf(*child) : PTreeValue{};
    }

    ParsedPath parsed(path);
    PTreeValue first;
    select(*this, parsed, unsigned(parsed.steps.size()), [&](PTree &element, const PTree &) {
        first = parsed.attribute.empty() ? valueOf(element) : valueOf(element.findAttribute(parsed.attribute));
        // For an attribute the walk goes on until an element has it. If the first "a" has no x but
        // the second does, a/@x gives the second one's value.
        return first.found;
    });
    return first;
}

bool PTree::exists(const char *path) const { return value(path).found; }

const char *PTree::queryText(const char *path) const { return value(path).text.data(); }

// The result tells an empty value from one that does not exist; nothing is appended in either
// case.
bool PTree::readText(const char *path, StringBuffer &out) const
{
    const PTreeValue found = value(path);
    out.append(found.text.size(), found.text.data());
    return found.found;
}

// The default also applies to a value that exists but is blank. Other texts that are neither a
// listed word nor a number, such as "no", are read as 0 and so give false.
bool PTree::readBool(const char *path, bool dft) const
{
    std::string_view text = trimBlanks(value(path).text);
    if (text.empty())
        return dft;
    return isWord(text, "true") || isWord(text, "yes") || isWord(text, "on") || parseReal(text) != 0;
}

int PTree::readInt(const char *path, int dft) const
{
    std::string_view text = trimBlanks(value(path).text);
    if (text.empty())
        return dft;
    Whole number = parseWhole(text);
    // 2147483648 with a minus sign also takes the first branch, which gives exactly INT32_MIN and
    // avoids negating a value that does not fit.
    if (number.negative)
        return number.digits > uint64_t(INT32_MAX) ? INT32_MIN : -int(number.digits);
    // Values up to UINT32_MAX keep their bits, so "4294967295" gives -1. Larger ones are capped,
    // so "4294967296" gives 2147483647.
    return number.digits > UINT32_MAX ? INT32_MAX : int(uint32_t(number.digits));
}

int64_t PTree::readInt64(const char *path, int64_t dft) const
{
    std::string_view text = trimBlanks(value(path).text);
    if (text.empty())
        return dft;
    Whole number = parseWhole(text);
    if (number.negative)
        return number.digits > uint64_t(INT64_MAX) ? INT64_MIN : -int64_t(number.digits);
    return int64_t(number.digits); // an unsigned value keeps its bits
}

double PTree::readReal(const char *path, double dft) const
{
    std::string_view text = trimBlanks(value(path).text);
    return text.empty() ? dft : parseReal(text);
}

bool PTree::isBinary(const char *path) const { return value(path).binary; }

bool PTree::readBinary(const char *path, MemoryBuffer &out) const
{
    const PTreeValue found = value(path);
    out.append(found.text.size(), static_cast<const void *>(found.text.data()));
    return found.found;
}

IPropertyTree *PTree::queryChild(const char *path) const
{
    if (isOwnContent(path))
        return const_cast<PTree *>(this);
    // A single name needs no parsing. Longer paths must end with an element, or they are rejected.
    if (isPathName(path))
        return firstChildNamed(path);
    ParsedPath parsed(path);
    requireElementPath(parsed, path);
    return firstMatch(*this, parsed, unsigned(parsed.steps.size()));
}

// The caller owns the returned iterator. If nothing matches, it is empty rather than null.
IPTreeIterator *PTree::getMatches(const char *path) const
{
    Owned<MatchIterator> matches(new MatchIterator);
    if (path && !strcmp(path, "*")) { // this is the most frequent path
        forEachChild([&matches](PTree &element) {
            matches->found.emplace_back(&element);
            return false;
        });
        return matches.detach();
    }
    // "." parses to a path without steps, so the only match is this element.
    ParsedPath parsed(isOwnContent(path) ? "." : path);
    requireElementPath(parsed, path);
    select(*this, parsed, unsigned(parsed.steps.size()), [&matches](PTree &element, const PTree &) {
        matches->found.emplace_back(&element);
        return false;
    });
    return matches.detach();
}

unsigned PTree::countMatches(const char *path) const
{
    ParsedPath parsed(isOwnContent(path) ? "." : path);
    requireElementPath(parsed, path);
    unsigned count = 0;
    select(*this, parsed, unsigned(parsed.steps.size()), [&count](PTree &, const PTree &) {
        ++count;
        return false;
    });
    return count;
}

PTreeValue viewValue(const IPropertyTree &tree, const char *path) { return PTree::of(&tree)->value(path); }

bool anyName(const IPropertyTree &tree, const std::function<bool(const char *name)> &test)
{
    const PTree &element = *PTree::of(&tree);
    bool found = false;
    // This loop cannot be stopped, so `found` keeps `test` from being called again after a hit.
    // Children are asked only if no attribute passed.
    element.forEachAttribute([&](const Attribute &attribute) { found = found || test(attribute.name()); });
    return found || element.anyChildName(test);
}

IPTreeAttributeIterator *PTree::getAttributes() const { return new AttributeIterator(*this); }

const char *PTree::queryAttribute(const char *wanted) const
{
    const Attribute *attribute = wanted ? findAttribute(wanted) : nullptr;
    return attribute ? attribute->value() : nullptr;
}

IPropertyTree *PTree::queryChildNamed(const char *wanted) const { return firstChildNamed(wanted ? wanted : ""); }

// Returns the first child with that name whose attribute has exactly this value. A null `value`
// matches nothing, even if the attribute does not exist.
IPropertyTree *PTree::findChild(const char *childName, const char *attribute, const char *value) const
{
    IPropertyTree *found = nullptr;
    forEachNamed(childName, [&](PTree &child) {
        const Attribute *has = child.findAttribute(attribute);
        if (has && value && has->valueView() == value)
            found = &child;
        return found != nullptr;
    });
    return found;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

// Returns the element for the first `end` steps. Missing steps are created below the first match of the existing ones.
PTree &PTree::ensureElement(const char *path, const ParsedPath &parsed, unsigned end)
{
    // Tries ever shorter prefixes until one matches. If a/b/c is wanted and just "a" exists,
    // lengths 3 and 2 fail, 1 matches, and then "b" and "c" are created. Length 0 is this element,
    // so the loop ends.
    unsigned existing = end;
    PTree *element = firstMatch(*this, parsed, existing);
    while (!element) {
        // A step with a predicate, a wildcard or "//" does not say what to create. All steps to be
        // created are checked here before the first one is added, so a rejected path leaves the
        // tree as it was.
        if (!parsed.steps[--existing].isPlain())
            throwInvalidPath(path);
        element = firstMatch(*this, parsed, existing);
    }
    for (; existing < end; ++existing)
        element = element->appendChild(makeChild(parsed.steps[existing].name));
    return *element;
}

Owned<PTree> PTree::makeChild(std::string_view childName) const
{
    ElementParts parts;
    parts.name = childName;
    // The new element gets the flags of this one.
    return Owned<PTree>(create(parts, flags));
}

// Returns the element that a write has to change and sets `attribute` to the name to write there,
// or to an empty text for the element's content. Missing plain steps are created on the way.
PTree &PTree::elementToWrite(const char *path, std::string_view &attribute)
{
    attribute = {};
    if (isOwnContent(path))
        return *this;
    if (path[0] == '@' && isPathName(path + 1)) {
        attribute = path;
        return *this;
    }
    if (isPathName(path)) {
        PTree *child = firstChildNamed(path);
        return child ? *child : *appendChild(makeChild(path));
    }
    ParsedPath parsed(path);
    auto steps = unsigned(parsed.steps.size());
    if (parsed.attribute.empty())
        return ensureElement(path, parsed, steps);
    // The attribute's name is part of `path`, so it is valid longer than the parsed path.
    attribute = parsed.attribute;
    // An element that already has the attribute comes first, because `value` reads from that one.
    // If just the second "a" has x, a write to a/@x must change the second, or the new value would
    // hide the old one.
    PTree *withAttribute = nullptr;
    select(*this, parsed, steps, [&](PTree &element, const PTree &) {
        if (element.findAttribute(attribute))
            withAttribute = &element;
        return withAttribute != nullptr;
    });
    return withAttribute ? *withAttribute : ensureElement(path, parsed, steps);
}

void PTree::write(const char *path, std::string_view text, bool asBinary)
{
    std::string_view attribute;
    PTree &element = elementToWrite(path, attribute);
    if (attribute.empty())
        element.setContent(text, asBinary);
    else if (asBinary)
        throwInvalidPath(path); // attributes cannot be binary
    else
        element.putAttribute(attribute, text);
}

void PTree::writeText(const char *path, const char *text)
{
    if (text) {
        write(path, text, false);
        return;
    }
    // elementToWrite would create missing steps, and clearing a value must not do that.
    if (!exists(path))
        return;
    std::string_view attribute;
    PTree &element = elementToWrite(path, attribute);
    // A null text empties an element but leaves it in the tree, while an attribute is removed.
    if (attribute.empty())
        element.setContent({}, false);
    else
        element.removeAttribute(attribute);
}

void PTree::writeText(const char *path, size32_t len, const char *text)
{
    // With a length of 0, `text` is not read and may be null.
    write(path, {text, len ? strnlen(text, len) : 0}, false); // texts end at their first zero byte
}

void PTree::writeBool(const char *path, bool value) { write(path, value ? "true" : "false", false); }

void PTree::writeInt(const char *path, int value)
{
    char room[40];
    write(path, formatNumber(room, value), false);
}

void PTree::writeInt64(const char *path, int64_t value)
{
    char room[40];
    write(path, formatNumber(room, value), false);
}

// Writes the shortest text that gives the same double again when parsed.
void PTree::writeReal(const char *path, double value)
{
    char room[40];
    write(path, formatNumber(room, value), false);
}

void PTree::writeBinary(const char *path, size32_t len, const void *data)
{
    write(path, {static_cast<const char *>(data), len}, true);
}

void PTree::appendBinary(const char *path, size32_t len, const void *data)
{
    std::string_view attribute;
    PTree &element = elementToWrite(path, attribute);
    if (!attribute.empty())
        throwInvalidPath(path);
    element.extendContent({static_cast<const char *>(data), len});
}

// The name must include the "@" and at least one character after it. A null value removes the
// attribute.
void PTree::setAttribute(const char *wanted, const char *value)
{
    REQUIRE(wanted && wanted[0] == '@' && wanted[1]);
    if (value)
        putAttribute(wanted, value);
    else
        removeAttribute(wanted);
}

void PTree::rename(const char *newName) { renameTo(newName ? newName : ""); }

// Takes a name, not a path: the text is compared and used for the new child as it stands.
IPropertyTree *PTree::ensureChild(const char *wanted)
{
    std::string_view childName = wanted ? wanted : "";
    PTree *child = firstChildNamed(childName);
    return child ? child : appendChild(makeChild(childName));
}

IPropertyTree *PTree::addChild(const char *path, IPropertyTree *taken)
{
    // Takes over the caller's reference first, so the child is released if anything below throws.
    Owned<PTree> child(of(taken));
    REQUIRE(taken);
    PTree *parent = this;
    if (path && !isPathName(path)) {
        ParsedPath parsed(path);
        // The last step names the new child, so it must be a plain name.
        if (!parsed.attribute.empty() || parsed.steps.empty() || !parsed.steps.back().isPlain())
            throwInvalidPath(path);
        auto steps = unsigned(parsed.steps.size());
        // For a/b/c this finds or creates a/b. The child is then added as "c" even if there is a
        // "c" already. With a null path it keeps its own name and goes directly below this
        // element.
        parent = &ensureElement(path, parsed, steps - 1);
        child = withName(std::move(child), parsed.steps.back().name);
    } else if (path) {
        child = withName(std::move(child), path);
    }
    // Has to come before the child is linked in, because a walk down a cycle would not end.
    parent->checkNoCycle(child.get());
    return parent->appendChild(std::move(child));
}

bool PTree::remove(const char *path)
{
    // An element does not know here which parent holds it, so it cannot remove itself.
    if (isOwnContent(path))
        throwInvalidPath(path ? path : "");
    ParsedPath parsed(path);
    auto steps = unsigned(parsed.steps.size());
    if (!parsed.attribute.empty())
        return select(*this, parsed, steps,
                      [&parsed](PTree &element, const PTree &) { return element.removeAttribute(parsed.attribute); });
    // The walk just records the match, and the removal follows when it is over, so the list of
    // children does not change while it is being visited.
    PTree *found = nullptr;
    PTree *parent = nullptr; // one of the element's parents, as it may have several
    select(*this, parsed, steps, [&](PTree &element, const PTree &holder) {
        found = &element;
        parent = const_cast<PTree *>(&holder);
        return true;
    });
    return found && parent->removeChild(found);
}
