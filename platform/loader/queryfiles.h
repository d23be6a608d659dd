#pragma once

// Helpers that read and write files and indexes: what they do for most queries without code of their own, and what a
// lookup adds. Part of querylib.h. Their members end in _, since a class of a query sees them before the query's own
// names: a format called `left` has to stay that format in KeyedJoin(left, ...).

#include "platform/core/buffer.h"
#include "platform/loader/queryvalues.h"
#include "platform/runtime/fieldranges.h"
#include "platform/runtime/rowcopier.h"
#include "platform/runtime/runtime.h"

#include <algorithm>
#include <charconv>
#include <optional>

// A helper with values of the request: `fromRequest("name", name)` in its constructor has the member `name` filled at
// each start. Reads of files and indexes run on agents, too, which do not know the request: these values go with them.
template <class I> class CTakesValues : public CVundArgOf<I>
{
public:
    using CVundArgOf<I>::CVundArgOf;
    void onStart(const byte *extract, MemoryBuffer *extra) override
    {
        CVundArgOf<I>::onStart(extract, extra);
        for (RequestMember &value : values_)
            extra ? value.read(*extra) : value.ask(this->ctx);
    }
    void serializeStartContext(MemoryBuffer &out) override
    {
        for (const RequestMember &value : values_)
            value.write(out);
    }

protected:
    template <class T> void fromRequest(const char *name, T &member)
    {
        constexpr bool isPossible = std::is_same_v<T, std::string> || std::is_same_v<T, int64_t> ||
                                    std::is_same_v<T, double> || std::is_same_v<T, bool>;
        static_assert(isPossible, "What fromRequest fills must be a std::string, an int64_t, a double or a bool");
        if constexpr (isPossible) { // else the compiler would say much more
            if (values_.empty())
                values_.reserve(4);
            values_.push_back({name, &member});
        }
    }

private:
    std::vector<RequestMember> values_;
};

// Whether a query left the transform of a short form as it is. Then the output has no fields but those of its rows.
template <class Short, class T>
concept hasTransformOf = std::is_same_v<decltype(&T::transform), decltype(&Short::transform)>;
// A join that makes one row of a whole group is asked for another.
template <class Short, class T>
concept joinsAsIn =
    hasTransformOf<Short, T> && std::is_same_v<decltype(&T::transformGroup), decltype(&Short::transformGroup)>;

// ---- Reading -----------------------------------------------------------------------------------------------------

// What a read looks for, by the names of the stored fields. Conditions on the leading fields of an index are fast.
class Conditions
{
public:
    explicit Conditions(const RtlRecord &record) : record(record) {}

    template <class N>
    requires std::is_arithmetic_v<N> Conditions &equals(const char *field, N value)
    {
        if constexpr (std::is_integral_v<N>)
            if (isInt(value) && ranges.addIntegers(record, field, int64_t(value), int64_t(value)))
                return *this; // as for most rows of a join
        return between(field, value, value);
    }
    Conditions &equals(const char *field, const std::string &text) { return between(field, text, text); }
    Conditions &beginsWith(const char *field, const std::string &text)
    {
        if (!ranges.addPrefix(record, field, text))
            filters.emplace_back(createPrefixFilter(record, field, text));
        return *this;
    }
    // Both ends are in it, and texts may be shorter than the field: between("day", "2020-03", "2020-03-31")
    template <class From, class To>
    requires std::is_arithmetic_v<std::common_type_t<From, To>> Conditions &between(const char *field, From from, To to)
    {
        if constexpr (std::is_integral_v<From> && std::is_integral_v<To>)
            if (isInt(from) && isInt(to)) {
                if (!ranges.addIntegers(record, field, int64_t(from), int64_t(to)) && !addReals(field, from, to))
                    filters.emplace_back(createIntegerFilter(record, field, int64_t(from), int64_t(to)));
                return *this;
            }
        if (addReals(field, from, to))
            return *this;
        const std::string low = textOf(from), high = textOf(to);
        return where(field, low == high ? low : low + ".." + high);
    }
    Conditions &between(const char *field, const std::string &from, const std::string &to)
    {
        if (!ranges.addTexts(record, field, from, to))
            filters.emplace_back(createTextFilter(record, field, from, to));
        return *this;
    }
    // One of the values in a list such as "AT,DE". The list may come from the request: each item is a value, whatever
    // it looks like. An empty list finds nothing.
    Conditions &anyOf(const char *field, const std::string &list)
    {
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
    // Values and ranges: "5,10..20,(30..40)", "'m'..". Put no text of the request in here, as it could find more than
    // it may: use anyOf.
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
        // In the order of their fields: nodes of earlier builds would read the whole index else
        const unsigned numRanges = ranges.count();
        const auto isAmongRanges = [&](auto &filter) {
            return numRanges && filter->getField() <= ranges.fieldOf(numRanges - 1);
        };
        const bool areMixed = std::any_of(filters.begin(), filters.end(), isAmongRanges);
        for (unsigned i = 0; areMixed && i < numRanges; ++i)
            filters.emplace_back(ranges.createFilter(record, i));
        if (!areMixed)
            out.append(record, ranges);
        if (filters.size() > 1)
            std::stable_sort(filters.begin(), filters.end(),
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
    /// A join mostly has the same text for its next row.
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
    template <class N> static bool isReal(N value) // exactly
    {
        return std::is_floating_point_v<N> || (value >= N(0) ? uint64_t(value) : ~uint64_t(value)) < uint64_t(1) << 53;
    }
    template <class From, class To> bool addReals(const char *field, From from, To to)
    {
        return isReal(from) && isReal(to) && ranges.addReals(record, field, double(from), double(to));
    }
    /// The shortest one that is read as the same number.
    template <class N> static std::string textOf(N value)
    {
        if constexpr (std::is_integral_v<N>)
            return std::to_string(value);
        char text[32];
        return {text, std::to_chars(text, std::end(text), double(value)).ptr};
    }

    const RtlRecord &record;
    FieldRanges ranges;                       // conditions of the usual kind
    std::vector<Owned<IFieldFilter>> filters; // others
    std::vector<Parsed> parsed;               // those of `where`, since the last `clear` or from before
    size_t numParsed = 0;
};

// Files hold the rows of a `dataset` one behind the other, as `inline`. Code of a query that has such rows in its hands
// needs a format that says so.
inline void rtlCheckSeesRows(IOutputMetaData *given)
{
    if (given->queryTypeInfo()->hasDatasets())
        throwErrorf(MSGAUD_user, RtlErrBadLayout,
                    "A transform or test of the query's own has rows as the file holds them, \"%s\": give that format",
                    rtlDiskForm(given)->queryTypeInfo()->queryLayout());
}

// Any kind of read: CReadOf<IHVundIndexCountArg>("people", key, number)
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
    virtual void choose(Conditions &) {} // all rows

protected:
    const char *const file_;
    IOutputMetaData *const given_, *const stored_;
};

// indexread: rows of the output format, whose fields have the names that they have in the index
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
    bool copies_ = false;    // else the query's own transform makes the rows
    bool keepsRows_ = false; // rows can be passed over without a look
    bool seesRows_ = false;  // the query's own code does
};

// indexread whose rows an nwaymergejoin matches with those of others by `fields`: the ones that follow in the index
// behind those for which `choose` gives a single value. The output keeps them.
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
                        "The fields to match by have to be among those by which the index is sorted, \"%s\"",
                        key.queryLayout());
    }

    RtlSteppingMeta stepping_;
    std::optional<RtlKeptStepping> kept_;
};

// diskread: the same of a flat file. The output format may add virtual fields.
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
    bool seesRows_ = false; // the query's own code does
};

// csvread: column i becomes field i; further columns are left out. Files outside the cluster store are named by their
// path.
class CsvRead : public CVundArgOf<IHVundCsvReadArg>, private ICsvParameters
{
public:
    CsvRead(const char *file, const char *separator, unsigned headerLines, GivenFormat format)
        : CVundArgOf(format), file_(file), separator_(separator), headerLines_(headerLines)
    {
    }
    char *getFileName() override { return rtlCopyText(file_); }
    ICsvParameters *queryCsvParameters() override { return this; }

private:
    unsigned getHeaderLines() override { return headerLines_; }
    const char *separatorAt(unsigned i) override { return i ? nullptr : separator_; }

    const char *const file_, *const separator_;
    const unsigned headerLines_;
};

// xmlread, jsonread: each element at `path` gives a row, its elements of the fields' names the values. The path begins
// with the outermost element, "/Dataset/Row"; in JSON with a member of the outermost object, "/people".
class XmlRead : public CVundArgOf<IHVundXmlReadArg>
{
public:
    XmlRead(const char *file, const char *path, IOutputMetaData *format) : CVundArgOf(format), file_(file), path_(path)
    {
    }
    char *getFileName() override { return rtlCopyText(file_); }
    char *getIteratorPath() override { return rtlCopyText(path_); }

private:
    const char *const file_, *const path_;
};
using JsonRead = XmlRead;

// The same of what a keyed join does with whole rows.
template <class Short, class T>
concept copiesInputOf = std::is_same_v<decltype(&T::extractIndexReadInput), decltype(&Short::extractIndexReadInput)> &&
    std::is_same_v<decltype(&T::queryIndexReadInputMeta), decltype(&Short::queryIndexReadInputMeta)>;
template <class Short, class T>
concept copiesFieldsOf = std::is_same_v<decltype(&T::extractJoinFields), decltype(&Short::extractJoinFields)> &&
    std::is_same_v<decltype(&T::queryJoinFieldsMeta), decltype(&Short::queryJoinFieldsMeta)> &&
    std::is_same_v<decltype(&T::queryProjectedIndexRecordSize), decltype(&Short::queryProjectedIndexRecordSize)>;

// keyedjoin: each row with the rows of an index that belong to it, or with the records of a flat file that these lead
// to by their position. The output has the fields of both by name, the left row's first. Those of a row that
// JFleftouter keeps without a match are empty.
class KeyedJoin : public CTakesValues<IHVundKeyedJoinArg>
{
public:
    KeyedJoin(GivenFormat left, const char *index, GivenFormat key, GivenFormat output)
        : KeyedJoin(left, index, key, nullptr, key, output)
    {
    }
    KeyedJoin(GivenFormat left, const char *index, GivenFormat key, const char *file, GivenFormat record,
              GivenFormat output)
        : CTakesValues(output), left_(left), key_(rtlDiskForm(key)), record_(rtlDiskForm(record)), index_(index),
          file_(file), givenKey_(key), givenRecord_(record), sources_(output, left, record_),
          conditions_(*key_->queryTypeInfo())
    {
        if (left_->queryTypeInfo()->hasDatasets())
            withoutRows_ = createFormatWithoutRows(*left_->queryTypeInfo());
    }
    // On the fields of the index. Datasets of the left row are empty here.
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
               (copiesFields_ && record_ == key_ ? unsigned(KJcopiesfields) : 0);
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
        if (copies_)
            RtlFieldSources::check(queryOutputMeta(), left_, record_);
        if (seesKeys_)
            rtlCheckSeesRows(givenKey_);
        if (seesRecords_)
            rtlCheckSeesRows(givenRecord_);
    }
    template <class T> void noteClass(const T *)
    {
        copies_ = joinsAsIn<KeyedJoin, T>;
        seesKeys_ = !std::is_same_v<decltype(&T::indexMatches), decltype(&KeyedJoin::indexMatches)>;
        seesRecords_ = !copies_ || !std::is_same_v<decltype(&T::fetchMatches), decltype(&KeyedJoin::fetchMatches)>;
        copiesInput_ = copiesInputOf<KeyedJoin, T> && !withoutRows_;
        copiesFields_ = copiesFieldsOf<KeyedJoin, T>;
        hasDefaults_ = !std::is_same_v<decltype(&T::createDefaultRight), decltype(&KeyedJoin::createDefaultRight)>;
    }

protected:
    IOutputMetaData *const left_, *const key_, *const record_;
    const char *const index_, *const file_;

private:
    /// Its fields lie where those of the record do. Rows with datasets cannot be sent to agents.
    static Owned<IOutputMetaData> createFormatWithoutRows(const RtlRecord &record)
    {
        std::string layout;
        for (const RtlField &field : record.queryFields()) {
            const bool hasRows = field.type.kind == RtlTypeKind::dataset;
            layout += (hasRows ? "data" + std::to_string(field.type.size) : field.type.text) + " " + field.name + ";";
        }
        return Owned<IOutputMetaData>(createRecordMeta(layout.c_str()));
    }

    Owned<IOutputMetaData> withoutRows_; // of left rows that have datasets, for `choose`
    IOutputMetaData *const givenKey_, *const givenRecord_;
    RtlFieldSources sources_;
    Conditions conditions_; // of one row after another
    bool copies_ = false, copiesInput_ = false, copiesFields_ = false;
    bool seesKeys_ = false, seesRecords_ = false; // the query's own code does
    bool hasDefaults_ = true; // of its own, for rows without a match
};

// ---- Writing -----------------------------------------------------------------------------------------------------

// diskwrite: a flat file, which takes the place of the one that had the name
class DiskWrite : public CVundArgOf<IHVundDiskWriteArg>
{
public:
    DiskWrite(const char *file, GivenFormat format) : CVundArgOf(format), file_(file) {}
    unsigned getFlags() override { return VDWoverwrite; }
    char *getFileName() override { return rtlCopyText(file_); }

private:
    const char *const file_;
};

// csvwrite: the fields as columns, below a line of `headings` if there is one
class CsvWrite : public CVundArgOf<IHVundCsvWriteArg>, private ICsvParameters
{
public:
    CsvWrite(const char *file, const char *separator, const char *headings, IOutputMetaData *format)
        : CVundArgOf(format), file_(file), separator_(separator), headings_(headings)
    {
    }
    unsigned getFlags() override { return VDWoverwrite; }
    char *getFileName() override { return rtlCopyText(file_); }
    ICsvParameters *queryCsvParameters() override { return this; }

private:
    char *getHeader() override { return rtlCopyText(headings_); }
    const char *separatorAt(unsigned i) override { return i ? nullptr : separator_; }

    const char *const file_, *const separator_, *const headings_;
};

// indexwrite: an index with the fields of `key`, which the sorted rows have under the same names. A file position at
// its end comes from the rows, too.
class IndexWrite : public CVundArgOf<IHVundIndexWriteArg>
{
public:
    IndexWrite(const char *file, GivenFormat key, GivenFormat rows)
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
        if (record.hasTrailingFileposition()) { // which is stored apart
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
    bool makesRows_ = false; // the query's own code does
};
