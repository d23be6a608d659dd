/*
 * Creates, finds, clears and copies the elements that hold results, and wraps one of them as an
 * IWorkUnitResult. The wrapper keeps the name, type, namespace and sequence from its construction,
 * but reads status, value, row count and hash from the element at each call, under a
 * WorkUnitReading. The free functions take no lock of their own.
 */
#include "platform/workunit/results.h"
#include "platform/core/buffer.h"
#include "platform/core/hash.h"
#include "platform/formats/rawtransform.h"

namespace {
/// The sequences of a query's results, and of the outputs of libraries that it calls.
constexpr int maxQuerySequence = 99999;
constexpr int minLibrarySequence = 1000000000;

// Accepts -4 to -1, 0 to 99999, and 1000000000 or more. So -5 and 100000 both throw.
void checkSequence(int sequence)
{
    bool special = sequence >= -4 && sequence < 0;
    bool numbered = sequence >= 0 && (sequence <= maxQuerySequence || sequence >= minLibrarySequence);
    if (!special && !numbered)
        throwErrorf(WUErrResultSequence, "Invalid result sequence %d", sequence);
}

/// Reads the element at each call, so that a large result is only copied when it is needed.
class Result final : public CInterfaceOf<IWorkUnitResult>
{
public:
    // The element is read here without a WorkUnitReading, so the caller's lock has to cover the
    // construction. The getters for these four values then need no lock.
    Result(WorkUnitState &state, IPropertyTree &result)
        : state(&state), result(&result), name(state.keepText(result.queryAttribute("@name"))),
          type(state.keepText(result.queryAttribute("@type"))), sequence(result.readInt("@seq"))
    {
        if (const char *given = result.queryAttribute("@xmlns"))
            xmlns = state.keepText(given);
    }

    const char *queryName() const override { return name; }
    int getSequence() const override { return sequence; }
    const char *queryTypeText() const override { return type; }
    const char *queryXmlns() const override { return xmlns; }
    WUResultStatus getStatus() const override
    {
        WorkUnitReading reading(*state);
        return result->readInt("@status") ? ResultStatusCalculated : ResultStatusUndefined;
    }
    int64_t getInt() const override
    {
        WorkUnitReading reading(*state);
        return result->readInt64(nullptr);
    }
    uint64_t getTotalRows() const override
    {
        WorkUnitReading reading(*state);
        return uint64_t(result->readInt64("@rows"));
    }
    unsigned getHash() const override
    {
        WorkUnitReading reading(*state);
        // Tests for the attribute and not for its value, because 0 can be a stored hash. Without
        // the attribute, the hash is computed from the content at each call and is not written
        // back.
        if (result->queryAttribute("@hash"))
            return unsigned(result->readInt("@hash"));
        MemoryBuffer content;
        result->readBinary(nullptr, content);
        return hashc(content.toByteArray(), content.length(), 0);
    }
    void getRaw(IDataVal &out, CXmlToRawTransformer *ifXml) const override
    {
        WorkUnitReading reading(*state);
        if (const char *format = result->queryAttribute("@format"); format && !strcmp(format, "xml"))
            return transformMarkup(out, ifXml);
        MemoryBuffer content;
        result->readBinary(nullptr, content);
        out.set(content.length(), content.toByteArray());
    }
    IPropertyTree *getStoredValue() const override
    {
        WorkUnitReading reading(*state);
        // A copy lets the caller use the value after the reading has ended.
        return copyStoredValue(*result);
    }

private:
    // Takes no WorkUnitReading, because getRaw still holds its own during the call.
    void transformMarkup(IDataVal &out, CXmlToRawTransformer *transformer) const
    {
        if (!transformer)
            throwErrorf(errorInternal, "Result %s is kept as XML and can only be read with a format", name);
        bool isSet = beginsWithNoCase(type, "set<");
        transformer->transformTree(out, *result, !isSet);
    }

    Linked<WorkUnitState> state; // owns the texts
    Linked<IPropertyTree> result;
    const char *name;
    const char *type;
    const char *xmlns = nullptr;
    int sequence;
};
} // namespace

// A sequence from 0 up identifies a result alone, and `name` is ignored. Negative sequences can be
// shared, so there the name has to match too, including its case; a missing name equals an empty
// one. With 5 and "a", the result 5 is found whatever its name is; with -1 and "a", only the one
// named "a".
IPropertyTree *findResult(const IPropertyTree &results, const char *name, int sequence)
{
    StringBuffer wanted;
    wanted.append(sequence);
    if (sequence >= 0)
        return results.findChild("Result", "@seq", wanted.text());
    for (IPropertyTree &result : eachMatch(results, "Result")) {
        const char *seq = result.queryAttribute("@seq");
        const char *itsName = result.queryAttribute("@name");
        if (seq && !strcmp(seq, wanted.text()) && !strcmp(itsName ? itsName : "", name ? name : ""))
            return &result;
    }
    return nullptr;
}

IPropertyTree *createResult(const char *element, const char *name, int sequence)
{
    checkSequence(sequence);
    Owned<IPropertyTree> made(createPTree(element));
    made->writeInt("@seq", sequence);
    if (name && *name)
        made->setAttribute("@name", name);
    return made.detach();
}

// @status stays as well, so getStatus gives the same answer as before until the caller writes a
// new status.
void clearResult(IPropertyTree &result)
{
    for (const char *attribute : {"@format", "@isAll", "@rows", "@hash", "@file", "@resultFile"})
        result.setAttribute(attribute, nullptr);
    // Children of the old value, such as those of a result in XML, would otherwise remain beside
    // the new one.
    while (result.remove("*")) {
    }
    result.writeText(nullptr, nullptr);
}

IPropertyTree *copyStoredValue(const IPropertyTree &result)
{
    Owned<IPropertyTree> value(copyPTree(&result));
    // @format, @isAll, @file and @resultFile are not in this list, so the copy still tells how its
    // value is kept.
    for (const char *attribute : {"@name", "@key", "@seq", "@status", "@type", "@rows", "@hash", "@xmlns"})
        value->setAttribute(attribute, nullptr);
    return value.detach();
}

IWorkUnitResult *createWorkUnitResult(WorkUnitState &state, IPropertyTree &result) { return new Result(state, result); }
