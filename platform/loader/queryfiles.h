#pragma once

// Helpers that read and write files and indexes. Most queries can use them without code of their own; a lookup adds its
// conditions. This file is part of querylib.h.
//
// Names of members end in _ because the class of a query sees them before the query's own names: in KeyedJoin(left,
// ...), `left` has to be the query's format of that name.

#include "platform/core/buffer.h"
#include "platform/loader/querysteps.h"
#include "platform/loader/queryvalues.h"
#include "platform/runtime/fieldranges.h"
#include "platform/runtime/hints.h"
#include "platform/runtime/kinds.h"
#include "platform/runtime/rowcopier.h"
#include "platform/runtime/runtime.h"

#include <algorithm>
#include <charconv>
#include <optional>

std::string findHeldFile(const char *path); // see platform/io/heldfiles.h

// Returns the path at which a data program's own code has to open an input file:
// std::ifstream(inputFile("prices.txt")). All programs that `./run` starts then read the same version, and it notices
// when the file has changed.
inline std::string inputFile(const char *path) { return findHeldFile(path); }

// Refuses a name of a parameter or result that begins or ends with a blank, because requests would use another one.
inline const char *rtlCheckName(const char *name)
{
    if (name && *name && (*name == ' ' || name[strlen(name) - 1] == ' '))
        throwErrorf(MSGAUD_user, RtlErrBadLayout, "Leave out the blank at the beginning or end of the name \"%s\"",
                    name);
    return name;
}

// Refuses to fill an argument or a variable of the constructor, which is gone when a request comes. It hides a member
// of the same name.
[[gnu::noinline]] inline void rtlCheckMember(const char *name, const void *member, const void *helper)
{
    const auto *here = static_cast<const char *>(__builtin_frame_address(0));
    const auto isOfCaller = [here](const void *at) { return size_t(static_cast<const char *>(at) - here) < 4096; };
    if (isOfCaller(member) && !isOfCaller(helper))
        throwErrorf(MSGAUD_user, RtlErrBadLayout,
                    "fromRequest(\"%s\") has to fill a member of the helper, but the constructor has an argument or a "
                    "variable of the same name. Rename it",
                    name);
}

// Refuses a negative number of rows or lines, which the engine would take for a very large one.
inline uint64_t rtlCheckCount(int64_t count)
{
    if (count < 0)
        throwErrorf(MSGAUD_user, RtlErrBadLayout, "The number of rows or lines cannot be %lld", (long long)count);
    return uint64_t(count);
}

// A helper that uses values of the request. Call `fromRequest("name", name)` in its constructor, and the member `name`
// is filled at each start. A uint64_t refuses negative numbers. Reads of files and indexes also run on agents, which do
// not know the request, so these values are sent along.
template <class I> class CTakesValues : public CVundArgOf<I>
{
public:
    using CVundArgOf<I>::CVundArgOf;
    void serializeStartContext(MemoryBuffer &out) override
    {
        for (const RequestMember &value : values_)
            value.write(out);
    }

protected:
    void takeValues(const byte *extract, MemoryBuffer *extra) override
    {
        CVundArgOf<I>::takeValues(extract, extra);
        for (RequestMember &value : values_)
            extra ? value.read(*extra) : value.ask(this->ctx);
        areTaken_ = true;
    }
    template <class T> void fromRequest(const char *name, T &member, const char *constructor = __builtin_FUNCTION())
    {
        constexpr bool isPossible = std::is_constructible_v<RequestMember::Target, T *>;
        static_assert(isPossible, "fromRequest can only fill a std::string, an int64_t, a uint64_t, an RtlDecimal, a "
                                  "double or a bool");
        if constexpr (isPossible) { // without this test the compiler would report many more errors
            if (areTaken_)
                throwError(MSGAUD_user, RtlErrBadLayout,
                           "Call fromRequest in the constructor. Later, the members already have their values");
            rtlCheckMember(name, &member, this);
            if (values_.empty())
                values_.reserve(4);
            values_.emplace_back(rtlCheckName(name), &member, constructor);
            for (const RequestMember &earlier : values_)
                earlier.checkIsOther(values_.back());
            if (__builtin_expect(rtlEarlyRequest != nullptr, 0))
                values_.back().ask(rtlEarlyRequest);
        }
    }

private:
    std::vector<RequestMember> values_;
    bool areTaken_ = false;
};

// Names the formats of the rows that a helper gets. If the query gives it other rows, it is refused. Add this to a
// helper of your own that returns other rows than it reads:
//
// struct Greet : CTakesValues<IHVundProjectArg>, Reads { Greet() : CTakesValues(greeting), Reads(person) {} ... };
class Reads : public IKnowsInputs
{
public:
    explicit Reads(GivenFormat first, GivenFormat second = nullptr) : inputs_{first, second} {}
    IOutputMetaData *queryInputMeta(unsigned input) override
    {
        return input < std::size(inputs_) ? inputs_[input] : nullptr;
    }

private:
    IOutputMetaData *const inputs_[2];
};

// True if a query did not replace the transform of a short form. Then the output can only have fields that its rows
// have.
template <class Short, class T>
concept hasTransformOf = std::is_same_v<decltype(&T::transform), decltype(&Short::transform)>;
// True if a query replaced neither transform of a join. The second one makes one row of a whole group.
template <class Short, class T>
concept joinsAsIn =
    hasTransformOf<Short, T> && std::is_same_v<decltype(&T::transformGroup), decltype(&Short::transformGroup)>;

// ---- Reading -----------------------------------------------------------------------------------------------------

// The conditions of a read, by the names of the stored fields. Conditions on the leading fields of an index are fast.
class Conditions
{
public:
    explicit Conditions(const RtlRecord &record) : record(record) {}

    template <class N>
    requires std::is_arithmetic_v<N> Conditions &equals(const char *field, N value)
    {
        if constexpr (std::is_integral_v<N>)
            if (isInt(value) && ranges.addIntegers(record, field, int64_t(value), int64_t(value)))
                return *this; // the usual case in a join
        return between(field, value, value);
    }
    Conditions &equals(const char *field, std::string_view text) { return between(field, text, text); }
    Conditions &beginsWith(const char *field, std::string_view text)
    {
        if (!ranges.addPrefix(record, field, text))
            filters.emplace_back(createPrefixFilter(record, field, text));
        return *this;
    }
    // Both ends are included, and texts may be shorter than the field: between("day", "2020-03", "2020-03-31")
    template <class From, class To>
    requires std::is_arithmetic_v<std::common_type_t<From, To>> Conditions &between(const char *field, From from, To to)
    {
        if constexpr (std::is_integral_v<From> && std::is_integral_v<To>)
            if (isInt(from) && isInt(to)) {
                if (ranges.addIntegers(record, field, int64_t(from), int64_t(to)) || addReals(field, from, to))
                    return *this;
                if (int64_t(from) != int64_t(to))
                    checkComparesNumbers(field, textOf(from), textOf(to));
                filters.emplace_back(createIntegerFilter(record, field, int64_t(from), int64_t(to)));
                return *this;
            }
        if (addReals(field, from, to))
            return *this;
        const std::string low = textOf(from), high = textOf(to);
        checkComparesNumbers(field, low, high);
        return where(field, low == high ? low : low + ".." + high);
    }
    Conditions &between(const char *field, std::string_view from, std::string_view to)
    {
        if (!ranges.addTexts(record, field, from, to))
            filters.emplace_back(createTextFilter(record, field, from, to));
        return *this;
    }
    // Finds each of the values in a list such as "AT,DE". The list may come from the request: each item is taken as a
    // value, whatever characters it has. An empty list finds nothing.
    Conditions &anyOf(const char *field, std::string_view list)
    {
        std::string_view others = list;
        const std::string_view first = takeItem(others, ',');
        if (others.empty() && !first.empty())
            return equals(field, first);
        std::string quoted;
        for (std::string_view rest = list; !rest.empty();) {
            const std::string_view item = takeItem(rest, ',');
            if (item.empty())
                continue;
            quoted += quoted.empty() ? "'" : ",'";
            for (char c : item)
                quoted.append(c == '\'' ? 2 : 1, c);
            quoted += '\'';
        }
        return where(field, quoted);
    }
    // Takes values and ranges: "5,10..20,(30..40)", "'m'..". Never put text of the request in here, because it could
    // then find more than it should. Use anyOf for that.
    Conditions &where(const char *field, const std::string &ranges)
    {
        IFieldFilter *filter = parse(std::string(field) + "=" + ranges);
        if (!this->ranges.add(record, *filter))
            filters.emplace_back(linked(filter));
        return *this;
    }
    void clear()
    {
        filters.clear();
        ranges.clear();
        numParsed = 0;
    }
    void handOver(IIndexReadContext &out)
    {
        out.append(record, ranges);
        // Only in this order, all of them limit which keys of an index are read.
        std::sort(filters.begin(), filters.end(),
                  [](auto &left, auto &right) { return left->getField() < right->getField(); });
        for (Owned<IFieldFilter> &filter : filters)
            out.append(FFnone, filter.detach());
        filters.clear();
    }

private:
    struct Parsed
    {
        std::string text;
        Owned<IFieldFilter> filter;
    };
    /// Keeps what was parsed, because a join mostly has the same text for its next row.
    IFieldFilter *parse(std::string &&text)
    {
        if (numParsed == parsed.size())
            parsed.emplace_back();
        Parsed &next = parsed[numParsed++];
        if (!next.filter || next.text != text) {
            next.filter.take(createFieldFilter(record, text.c_str()));
            next.text = std::move(text);
        }
        return next.filter.get();
    }

    template <class N> static bool isInt(N value) { return value <= N(0) || uint64_t(value) <= uint64_t(INT64_MAX); }
    template <class N> static bool isReal(N value) // whether a double holds it exactly
    {
        return std::is_floating_point_v<N> || (value >= N(0) ? uint64_t(value) : ~uint64_t(value)) < uint64_t(1) << 53;
    }
    template <class From, class To> bool addReals(const char *field, From from, To to)
    {
        return isReal(from) && isReal(to) && ranges.addReals(record, field, double(from), double(to));
    }
    /// Refuses a range in a field of texts: as a text, 9 is not between 5 and 20. Only if all have the same length, as
    /// years do, texts have the order of numbers.
    void checkComparesNumbers(const char *name, const std::string &low, const std::string &high) const
    {
        const unsigned field = record.findField(name);
        if (field == NotFound || !record.typeOf(field).isText() || low == high)
            return;
        const size_t size = record.typeOf(field).size;
        if (low.size() != size || high.size() != size)
            throwErrorf(MSGAUD_user, RtlErrBadLayout,
                        "Field %s is a text, so it has no range of numbers from %s to %s: store it as a number", name,
                        low.c_str(), high.c_str());
    }
    /// Returns the shortest text that is read as the same number.
    template <class N> static std::string textOf(N value)
    {
        if constexpr (std::is_integral_v<N>)
            return std::to_string(value);
        char text[32];
        return {text, std::to_chars(text, std::end(text), double(value)).ptr};
    }

    const RtlRecord &record;
    FieldRanges ranges;                       // most conditions
    std::vector<Owned<IFieldFilter>> filters; // conditions that `ranges` cannot hold
    std::vector<Parsed> parsed; // what `where` parsed; the first `numParsed` are in use, the others are kept for reuse
    size_t numParsed = 0;
};

// Files store the rows of a `dataset` field inline, one after the other. If a query's own code handles stored rows, it
// has to give a format that says so.
inline void rtlCheckSeesRows(IOutputMetaData *given)
{
    if (given->queryTypeInfo()->hasDatasets())
        throwErrorf(
            MSGAUD_user, RtlErrBadLayout,
            "Your own transform or test gets rows in the format of the file: pass the format \"%s\" to the read",
            rtlDiskForm(given)->queryTypeInfo()->queryLayout());
}

// The base of all reads, also of kinds without a short form: CReadOf<IHVundIndexCountArg>("people", key, number)
template <class I> class CReadOf : public CTakesValues<I>
{
public:
    CReadOf(const char *file, GivenFormat stored, GivenFormat output)
        : CTakesValues<I>(output), file_(file), given_(stored), stored_(rtlDiskForm(stored))
    {
    }
    char *getFileName() override { return rtlCopyText(file_); }
    IOutputMetaData *queryDiskRecordSize() override { return stored_; }
    void createSegmentMonitors(IIndexReadContext *out) override
    {
        Conditions conditions(*this->queryProjectedDiskRecordSize()->queryTypeInfo());
        choose(conditions);
        conditions.handOver(*out);
    }
    virtual void choose(Conditions &) {} // without conditions, all rows are read

protected:
    const char *const file_;
    IOutputMetaData *const given_, *const stored_;
};

// indexread: returns rows of the output format. Its fields have the same names as in the index.
class IndexRead : public CReadOf<IHVundIndexReadArg>
{
public:
    IndexRead(const char *file, GivenFormat stored, GivenFormat output)
        : CReadOf(file, stored, output), sources_(output, stored_)
    {
    }
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        IOutputMetaData *output = queryOutputMeta();
        return output == stored_ ? rtlConvertRow(out, output, stored_, row)
                                 : sources_.convert(out, output, {stored_, row});
    }
    unsigned getFlags() override
    {
        return CReadOf::getFlags() | (keepsRows_ ? unsigned(VIRkeepsrows) : 0) |
               (copies_ && queryOutputMeta() == stored_ ? unsigned(VIRcopiesrows) : 0);
    }
    void checkWhenLoaded() override
    {
        if (copies_)
            RtlFieldSources::check(queryOutputMeta(), stored_);
        if (seesRows_)
            rtlCheckSeesRows(given_);
    }
    template <class T> void noteClass(const T *)
    {
        copies_ = hasTransformOf<IndexRead, T>;
        keepsRows_ = copies_ && requires
        {
            requires std::is_same_v<decltype(&T::canMatch), decltype(&IndexRead::canMatch)>;
        };
        seesRows_ = !keepsRows_;
    }

private:
    RtlFieldSources sources_;
    bool copies_ = false;    // whether the query uses this transform, not its own
    bool keepsRows_ = false; // whether rows can be skipped without a look at them
    bool seesRows_ = false;  // whether the query's own code sees stored rows
};

// indexread for an nwaymergejoin, which matches its rows with those of other inputs by `fields`. In the index, these
// fields have to follow the ones that `choose` sets conditions on, whether for a single value, a list (`anyOf`) or a
// beginning (`beginsWith`). The output has to keep them.
class SteppedRead : public IndexRead
{
public:
    SteppedRead(const char *file, IOutputMetaData *stored, const char *fields)
        : SteppedRead(file, stored, fields, stored)
    {
    }
    SteppedRead(const char *file, IOutputMetaData *stored, const char *fields, IOutputMetaData *output)
        : IndexRead(file, stored, output), stepping_(*stored->queryTypeInfo(), fields)
    {
        if (output != stored)
            kept_.emplace(*stored->queryTypeInfo(), *output->queryTypeInfo(), fields);
    }
    void checkWhenLoaded() override
    {
        IndexRead::checkWhenLoaded();
        stepping_.checkKeys();
        checkAreKeyed();
    }
    ISteppingMeta *queryRawSteppingMeta() override { return &stepping_; }
    ISteppingMeta *queryProjectedSteppingMeta() override { return kept_ && !kept_->isAsInKeys() ? &*kept_ : nullptr; }
    size32_t mapOutputToInput(ARowBuilder &out, const void *row, unsigned numFields) override
    {
        return kept_->writeKey(out.row(), row, numFields);
    }

private:
    void checkAreKeyed()
    {
        const RtlRecord &key = *stored_->queryTypeInfo();
        const unsigned numKeyed = key.countKeyedFields() - (!key.hasPayload() && key.hasTrailingFileposition());
        const unsigned numStepped = stepping_.countFields();
        const SteppedField *last = numStepped ? stepping_.queryFields() + numStepped - 1 : nullptr;
        if (!last || !numKeyed || last->offset >= key.queryField(numKeyed - 1).delta + key.typeOf(numKeyed - 1).size)
            throwErrorf(MSGAUD_user, RtlErrBadLayout,
                        "The fields to match by have to be key fields of the index, \"%s\"", key.queryLayout());
    }

    RtlSteppingMeta stepping_;
    std::optional<RtlKeptStepping> kept_;
};

// diskread: returns the rows of a flat file, as IndexRead does for an index. The output format may add virtual fields.
class DiskRead : public CReadOf<IHVundDiskReadArg>
{
public:
    using CReadOf::CReadOf;
    IOutputMetaData *queryProjectedDiskRecordSize() override
    {
        IOutputMetaData *output = queryOutputMeta();
        return output->queryTypeInfo()->hasVirtualFields() ? rtlDiskForm(output) : stored_;
    }
    bool needTransform() override { return true; }
    void checkWhenLoaded() override
    {
        for (const RtlField &field : queryOutputMeta()->queryTypeInfo()->queryFields())
            if (copies_ && field.virtualKind == RtlVirtual::none)
                RtlFieldSources::checkField(field, stored_);
        if (seesRows_)
            rtlCheckSeesRows(given_);
    }
    template <class T> void noteClass(const T *)
    {
        copies_ = hasTransformOf<DiskRead, T>;
        seesRows_ = !copies_ || !std::is_same_v<decltype(&T::canMatch), decltype(&DiskRead::canMatch)>;
    }

private:
    bool copies_ = false;
    bool seesRows_ = false; // whether the query's own code sees stored rows
};

// Refuses a position where it is not known, or would be one in another file than the one that is written.
inline void rtlCheckHasNoPosition(IOutputMetaData *format)
{
    for (const RtlField &field : format->queryTypeInfo()->queryFields())
        if (field.virtualKind == RtlVirtual::fileposition || field.virtualKind == RtlVirtual::localfileposition)
            throwErrorf(MSGAUD_user, RtlErrBadLayout,
                        "The field %s is a position, which only a DiskRead knows, and only in the file that it reads. "
                        "Use a format without this field here",
                        field.name.c_str());
}

// csvread: column i becomes field i, and further columns are ignored. Name a file outside the cluster store by its
// path.
class CsvRead : public CVundArgOf<IHVundCsvReadArg>, private ICsvParameters
{
public:
    CsvRead(const char *file, const char *separator, int headerLines, GivenFormat format)
        : CVundArgOf(format), file_(file), separator_(separator), headerLines_(unsigned(rtlCheckCount(headerLines)))
    {
    }
    char *getFileName() override { return rtlCopyText(file_); }
    ICsvParameters *queryCsvParameters() override { return this; }
    unsigned getFlags() override { return inOrder_ ? VDRcolumnsinorder : 0; }
    void checkWhenLoaded() override { rtlCheckHasNoPosition(queryOutputMeta()); }
    template <class T> void noteClass(const T *) { inOrder_ = hasTransformOf<CsvRead, T>; }

private:
    unsigned getHeaderLines() override { return headerLines_; }
    const char *separatorAt(unsigned i) override { return i ? nullptr : separator_; }

    const char *const file_, *const separator_;
    const unsigned headerLines_;
    bool inOrder_ = false;
};

// xmlread, jsonread: each element at `path` becomes a row. Its child elements fill the fields of the same names. The
// path begins with the outermost element, "/Dataset/Row"; in JSON it begins with a member of the outermost object,
// "/people".
class XmlRead : public CVundArgOf<IHVundXmlReadArg>
{
public:
    XmlRead(const char *file, const char *path, IOutputMetaData *format) : CVundArgOf(format), file_(file), path_(path)
    {
    }
    char *getFileName() override { return rtlCopyText(file_); }
    char *getIteratorPath() override { return rtlCopyText(path_); }
    void checkWhenLoaded() override { rtlCheckHasNoPosition(queryOutputMeta()); }

private:
    const char *const file_, *const path_;
};
struct JsonRead : XmlRead
{
    using XmlRead::XmlRead;
    static constexpr auto kind = VAKjsonread;
};

// These are true if a query did not replace how a keyed join copies its left rows, or the rows that it finds.
template <class Short, class T>
concept copiesInputOf = std::is_same_v<decltype(&T::extractIndexReadInput), decltype(&Short::extractIndexReadInput)> &&
    std::is_same_v<decltype(&T::queryIndexReadInputMeta), decltype(&Short::queryIndexReadInputMeta)>;
template <class Short, class T>
concept copiesFieldsOf = std::is_same_v<decltype(&T::extractJoinFields), decltype(&Short::extractJoinFields)> &&
    std::is_same_v<decltype(&T::queryJoinFieldsMeta), decltype(&Short::queryJoinFieldsMeta)> &&
    std::is_same_v<decltype(&T::queryProjectedIndexRecordSize), decltype(&Short::queryProjectedIndexRecordSize)>;

// keyedjoin: joins each row with the matching rows of an index, or with the records of a flat file whose positions
// these index rows hold. The output has the fields of both by name; if both have a field, the left row's value is
// taken. If JFleftouter keeps a row without a match, the fields of the right side are empty.
class KeyedJoin : public CTakesValues<IHVundKeyedJoinArg>, public Reads
{
public:
    KeyedJoin(const char *index, GivenFormat key, GivenFormat output) : KeyedJoin(index, key, nullptr, key, output) {}
    KeyedJoin(const char *index, GivenFormat key, const char *file, GivenFormat record, GivenFormat output)
        : KeyedJoin(formatOfInput(), index, key, file, record, output)
    {
    }
    KeyedJoin(GivenFormat left, const char *index, GivenFormat key, GivenFormat output)
        : KeyedJoin(left, index, key, nullptr, key, output)
    {
    }
    KeyedJoin(GivenFormat left, const char *index, GivenFormat key, const char *file, GivenFormat record,
              GivenFormat output)
        : CTakesValues(output), Reads(left), left_(left), key_(rtlDiskForm(key)), record_(rtlDiskForm(record)),
          index_(index), file_(file), givenKey_(key), givenRecord_(record), sources_(output, left, record_),
          conditions_(*key_->queryTypeInfo())
    {
        if (left_->queryTypeInfo()->hasDatasets())
            withoutRows_ = createFormatWithoutRows(*left_->queryTypeInfo());
    }
    // Sets conditions on the fields of the index. Datasets of the left row are empty here.
    virtual void choose(Conditions &, const void *leftRow) = 0;

    char *getIndexFileName() override { return rtlCopyText(index_); }
    IOutputMetaData *queryIndexRecordSize() override { return key_; }
    IOutputMetaData *queryIndexReadInputMeta() override { return withoutRows_ ? withoutRows_.get() : left_; }
    size32_t extractIndexReadInput(ARowBuilder &out, const void *row) override
    {
        if (!withoutRows_)
            return rtlConvertRow(out, left_, left_, row);
        const RtlRecord &left = *left_->queryTypeInfo();
        const RtlDynRow from(left, row);
        RtlRowWriter writer(out, *withoutRows_->queryTypeInfo());
        for (unsigned i = 0; i < left.countFields(); ++i)
            if (left.typeOf(i).kind == RtlTypeKind::dataset)
                writer.skip();
            else
                writer.putField(left.typeOf(i), from.queryField(i));
        return writer.finish();
    }
    void createSegmentMonitors(IIndexReadContext *out, const void *leftRow) override
    {
        conditions_.clear();
        choose(conditions_, leftRow);
        conditions_.handOver(*out);
    }

    bool diskAccessRequired() override { return file_ != nullptr; }
    char *getFileName() override { return rtlCopyText(file_); }
    IOutputMetaData *queryDiskRecordSize() override { return record_; }
    IOutputMetaData *queryFetchInputMeta() override { return queryIndexReadInputMeta(); }
    size32_t extractFetchInput(ARowBuilder &out, const void *row) override { return extractIndexReadInput(out, row); }

    unsigned getCopies() override
    {
        return (copiesInput_ ? unsigned(KJcopiesinput) : 0) |
               (copiesFields_ && record_ == key_ ? unsigned(KJcopiesfields) : 0) | (acceptsAll_ ? KJacceptsall : 0);
    }
    IOutputMetaData *queryJoinFieldsMeta() override { return record_; }
    size32_t extractJoinFields(ARowBuilder &out, const void *row, IVundIndexCallback *) override
    {
        return rtlConvertRow(out, record_, record_, row);
    }
    size32_t transform(ARowBuilder &out, const void *leftRow, const void *rightRow, uint64_t, unsigned counter) override
    {
        const bool isEmpty = !counter && !hasDefaults_;
        return sources_.convert(out, queryOutputMeta(), {left_, leftRow}, {record_, isEmpty ? nullptr : rightRow});
    }
    void checkWhenLoaded() override
    {
        if (file_ && !key_->queryTypeInfo()->hasTrailingFileposition())
            throwErrorf(MSGAUD_user, RtlErrBadLayout,
                        "The index \"%s\" does not say where the records are. Its last field has to be \"bigunsigned8 "
                        "place @fileposition\"",
                        key_->queryTypeInfo()->queryLayout());
        if (copies_)
            RtlFieldSources::check(queryOutputMeta(), left_, record_);
        if (!acceptsAll_)
            rtlCheckSeesRows(givenKey_);
        if (seesRecords_)
            rtlCheckSeesRows(givenRecord_);
    }
    template <class T> void noteClass(const T *)
    {
        copies_ = joinsAsIn<KeyedJoin, T>;
        acceptsAll_ = std::is_same_v<decltype(&T::indexMatches), decltype(&KeyedJoin::indexMatches)>;
        seesRecords_ = !copies_ || !std::is_same_v<decltype(&T::fetchMatches), decltype(&KeyedJoin::fetchMatches)>;
        copiesInput_ = copiesInputOf<KeyedJoin, T> && !withoutRows_;
        copiesFields_ = copiesFieldsOf<KeyedJoin, T>;
        hasDefaults_ = !std::is_same_v<decltype(&T::createDefaultRight), decltype(&KeyedJoin::createDefaultRight)>;
    }

protected:
    IOutputMetaData *const left_, *const key_, *const record_;
    const char *const index_, *const file_;

private:
    /// Its fields are at the same offsets as in `record`. Rows with datasets cannot be sent to agents.
    static Owned<IOutputMetaData> createFormatWithoutRows(const RtlRecord &record)
    {
        std::string layout;
        for (const RtlField &field : record.queryFields()) {
            const bool hasRows = field.type.kind == RtlTypeKind::dataset;
            layout += (hasRows ? "data" + std::to_string(field.type.size) : field.type.text) + " " + field.name + ";";
        }
        return Owned<IOutputMetaData>(createRecordMeta(layout.c_str()));
    }

    Owned<IOutputMetaData> withoutRows_; // the format that `choose` gets if left rows have datasets
    IOutputMetaData *const givenKey_, *const givenRecord_;
    RtlFieldSources sources_;
    Conditions conditions_; // reused for each left row
    bool copies_ = false, copiesInput_ = false, copiesFields_ = false;
    bool acceptsAll_ = false;  // whether the query has no indexMatches of its own
    bool seesRecords_ = false; // whether the query's own code sees stored records
    bool hasDefaults_ = true;  // whether the query has its own createDefaultRight, for rows without a match
};

// ---- Writing -----------------------------------------------------------------------------------------------------

// diskwrite: writes a flat file, which replaces an existing one of the same name.
class DiskWrite : public CVundArgOf<IHVundDiskWriteArg>
{
public:
    explicit DiskWrite(const char *file, GivenFormat format = formatOfInput()) : CVundArgOf(format), file_(file) {}
    unsigned getFlags() override { return VDWoverwrite; }
    char *getFileName() override { return rtlCopyText(file_); }
    void checkWhenLoaded() override { rtlCheckHasNoPosition(queryOutputMeta()); }

private:
    const char *const file_;
};

// csvwrite: writes the fields as columns. `headings` is the first line, unless it is empty.
class CsvWrite : public CVundArgOf<IHVundCsvWriteArg>, private ICsvParameters
{
public:
    CsvWrite(const char *file, const char *separator, const char *headings, IOutputMetaData *format = formatOfInput())
        : CVundArgOf(format), file_(file), separator_(separator), headings_(headings)
    {
    }
    unsigned getFlags() override { return VDWoverwrite; }
    char *getFileName() override { return rtlCopyText(file_); }
    ICsvParameters *queryCsvParameters() override { return this; }
    void checkWhenLoaded() override
    {
        if (!isPlain_)
            return;
        const RtlRecord &record = *queryOutputMeta()->queryTypeInfo();
        std::string_view rest = headings_;
        bool fit = true;
        for (unsigned column = 0; !rest.empty() || column < record.countFields(); ++column) {
            const size_t end = std::min(rest.find(separator_), rest.size());
            const unsigned field = record.findField(rest.substr(0, end));
            fit &= !rest.empty() && column < record.countFields() && (field == NotFound || field == column);
            rest.remove_prefix(std::min(end + strlen(separator_), rest.size()));
        }
        if (!fit)
            throwErrorf(MSGAUD_user, RtlErrBadLayout, "The headings \"%s\" do not fit the columns \"%s\"", headings_,
                        record.queryLayout());
    }
    template <class T> void noteClass(const T *)
    {
        const bool hasOwnRows = !std::is_same_v<decltype(&T::writeRow), decltype(&CsvWrite::writeRow)>;
        isPlain_ = !hasOwnRows && *separator_ && *headings_ && !strpbrk(headings_, "\"\n");
    }

private:
    char *getHeader() override { return rtlCopyText(headings_); }
    const char *separatorAt(unsigned i) override { return i ? nullptr : separator_; }

    const char *const file_, *const separator_, *const headings_;
    bool isPlain_ = false; // whether column i is field i, and its heading has no quotes
};

// indexwrite: writes an index with the fields of `key`. The rows have to be sorted and to have fields of the same
// names. If the key ends with a file position, it comes from the rows, too.
class IndexWrite : public CVundArgOf<IHVundIndexWriteArg>
{
public:
    IndexWrite(const char *file, GivenFormat key, GivenFormat rows = formatOfInput())
        : CVundArgOf(rows), file_(file), given_(key), key_(rtlDiskForm(key))
    {
    }
    unsigned getFlags() override { return VIWoverwrite; }
    char *getFileName() override { return rtlCopyText(file_); }
    IOutputMetaData *queryDiskRecordSize() override { return key_; }
    size32_t transform(ARowBuilder &out, const void *row, IVundBlobCreator *, uint64_t &filePosition) override
    {
        const RtlRecord &record = *key_->queryTypeInfo();
        keyRow_.clear();
        RtlBufferRowBuilder whole(keyRow_);
        whole.needWholeTexts();
        size32_t size = sources_.convert(whole, key_, {queryOutputMeta(), row});
        if (record.hasTrailingFileposition()) { // the file position is stored apart
            size -= record.typeOf(record.countFields() - 1).size;
            filePosition = record.typeOf(record.countFields() - 1).getUInt(keyRow_.toByteArray() + size);
        }
        memcpy(out.need(size, "key"), keyRow_.toByteArray(), size);
        return size;
    }
    void checkWhenLoaded() override
    {
        if (copies_)
            RtlFieldSources::check(key_, queryOutputMeta());
        if (makesRows_)
            rtlCheckSeesRows(given_);
    }
    template <class T> void noteClass(const T *)
    {
        copies_ = hasTransformOf<IndexWrite, T>;
        makesRows_ = !copies_;
    }

private:
    const char *const file_;
    IOutputMetaData *const given_, *const key_;
    RtlFieldSources sources_;
    MemoryBuffer keyRow_;
    bool copies_ = false;
    bool makesRows_ = false; // whether the query's own code makes stored rows
};
