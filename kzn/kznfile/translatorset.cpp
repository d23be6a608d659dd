/*
 * Decides for each subfile whether its stored rows can be read as they are, must be converted, or
 * are refused with an error. createTranslatorSet passes the subfiles in order through one
 * TranslatorMaker, which first picks the layout to believe, then compares format numbers, and
 * builds translators only if these do not settle the matter. The maker remembers its last result,
 * so that alike neighbours share the same translator objects. The finished set relies on this: it
 * compares those pointers to tell whether all subfiles are treated alike.
 */
#include "kzn/kznfile/translatorset.h"
#include "kzn/kzn/errors.h"

#include "kzn/kzn/settings.h"
#include "platform/core/error.h"
#include "platform/observe/log.h"
#include "platform/runtime/record.h"
#include "platform/runtime/serialize.h"
#include "platform/runtime/translate.h"

#include <algorithm>

namespace {

struct Translation
{
    // The layout by which the bytes of the subfile are read. It is the expected one if the file
    // does not tell its own.
    Linked<IOutputMetaData> stored;
    // These are both set, or both null
    Linked<const IDynamicTransform> rows;
    Linked<const IKeyTranslator> conditions;
    // Set by createTranslatorSet and not by the maker, because a shared translation may have been
    // made for another subfile.
    bool isGrouped = false;
};

class CTranslatorSet final : public CInterfaceOf<ITranslatorSet>
{
public:
    CTranslatorSet(std::vector<Translation> &&given, int targetFormatCrc, IOutputMetaData *target)
        : subFiles(std::move(given)), targetFormatCrc(targetFormatCrc), target(target)
    {
        for (const Translation &sub : subFiles) {
            translating |= bool(sub.rows);
            translatingKeyed |= sub.rows && sub.rows->changesKeyedFields();
            // Compares pointers, not contents. Layouts A, B, A give three translators, as only the
            // last one is remembered, and so count as inconsistent. So does a translated subfile
            // beside one that needs no translation.
            consistent &= sub.rows.get() == subFiles[0].rows.get();
        }
    }

    const IDynamicTransform *queryTranslator(unsigned subFile) const override
    {
        return subFile < subFiles.size() ? subFiles[subFile].rows.get() : nullptr;
    }
    const IKeyTranslator *queryKeyTranslator(unsigned subFile) const override
    {
        return subFile < subFiles.size() ? subFiles[subFile].conditions.get() : nullptr;
    }
    ISourceRowPrefetcher *getPrefetcher(unsigned subFile) const override
    {
        // Uses the stored layout, since the prefetcher has to walk over the bytes as they lie in
        // the file.
        return queryActualLayout(subFile)->createDiskPrefetcher();
    }
    IOutputMetaData *queryActualLayout(unsigned subFile) const override
    {
        if (subFiles.empty()) // a superfile may lose its last member
            return rtlDiskForm(target.get());
        // The other queries by number have a harmless answer past the end. This one has none, and
        // getPrefetcher uses the result at once.
        REQUIRE_AS(subFile < subFiles.size(), "actualLayout");
        return subFiles[subFile].stored.get();
    }
    bool isGrouped(unsigned subFile) const override { return subFile < subFiles.size() && subFiles[subFile].isGrouped; }
    int queryTargetFormatCrc() const override { return targetFormatCrc; }
    const RtlRecord &queryTargetFormat() const override { return target->queryRecordAccessor(true); }
    bool isTranslating() const override { return translating; }
    bool isTranslatingKeyed() const override { return translatingKeyed; }
    bool hasConsistentTranslation() const override { return consistent; }

private:
    const std::vector<Translation> subFiles;
    // This number belongs to the projected rows, while target is the expected layout, so the two
    // may describe different formats.
    const int targetFormatCrc;
    const Linked<IOutputMetaData> target;
    bool translating = false, translatingKeyed = false, consistent = true;
};

/// Creates the translations. Pass the subfiles in order: neighbours with the same layout share their translators.
class TranslatorMaker
{
public:
    // Keeps a reference to wanted, which must outlive the maker.
    explicit TranslatorMaker(const WantedRows &wanted)
        : wanted(wanted), projected(rtlDiskForm(wanted.projected)), expected(rtlDiskForm(wanted.expected))
    {
    }

    Translation translate(const StoredRows &sub)
    {
        if (!sub.isPresent) {
            if (doTrace(traceQuirnFiles))
                DBGLOG("In query %s: Assume no translation required, subfile is null", wanted.queryName);
        } else if (sub.fileMode != wanted.fileMode) {
            if (traceLevel && traceTranslations)
                DBGLOG("In query %s: Not translating %s as file type does not match", wanted.queryName, sub.fileName);
        } else if (wanted.projectedFormatCrc) {
            return translateKnown(sub);
        }
        // These cases bypass the remembered translation, so a subfile that is absent between two
        // alike ones does not keep them from sharing.
        return {Linked(expected), {}, {}};
    }

private:
    struct Source
    {
        // May be the file's own number even where layout is the query's; 0 if unknown.
        int formatCrc;
        IOutputMetaData *layout;
        bool isGuess;     // whether this is the query's own layout, because the stored one is unknown
        bool mustConvert; // whether to translate even from a guess
    };

    Source findSource(const StoredRows &sub) const
    {
        const int expectedCrc = wanted.expectedFormatCrc;
        if (wanted.mode == RecordTranslationMode::AlwaysOXT) {
            if (sub.formatCrc && expectedCrc && sub.formatCrc != expectedCrc)
                DBGLOG("Overriding stored record layout reading file %s", sub.fileName);
            // The file's own format is ignored here, so the translation leads from the expected
            // rows to the projected ones, whatever is stored.
            return {expectedCrc, expected, true, !expectedCrc};
        }
        if (sub.layout)
            return {sub.formatCrc, rtlDiskForm(sub.layout), false, false};
        const bool isAsExpected = sub.formatCrc && sub.formatCrc == expectedCrc;
        // The expected layout stands in for the unknown one. File 7 and expected 7 confirm it, so
        // it is no guess. File 7 and expected 9 make a guess that makeTranslation refuses. File 0
        // is a guess too, and is converted only if the projected number differs from the expected
        // one.
        return {sub.formatCrc, expected, !isAsExpected, !sub.formatCrc && wanted.projectedFormatCrc != expectedCrc};
    }

    Translation translateKnown(const StoredRows &sub)
    {
        Source source = findSource(sub);
        // Equal numbers other than 0 are taken for equal layouts. Two unknown formats are alike
        // only if they share the same layout object. hasLast is needed because lastFormatCrc
        // starts at 0, which is also the number of an unknown format.
        if (hasLast && source.formatCrc == lastFormatCrc &&
            (source.formatCrc || source.layout == last.stored.get())) // 0 means that the format is unknown
            return last;
        last = makeTranslation(sub.fileName, source);
        lastFormatCrc = source.formatCrc;
        hasLast = true;
        return last;
    }

    Translation makeTranslation(const char *fileName, const Source &source) const
    {
        const int expectedCrc = wanted.expectedFormatCrc;
        const Translation asIs{Linked(source.layout), {}, {}};
        // Only a mismatch between file and expectation is refused here. Going from expected to
        // projected rows remains possible in this mode, and a number of 0 leaves the decision to
        // the checks below.
        if (wanted.mode == RecordTranslationMode::None && source.formatCrc && expectedCrc &&
            source.formatCrc != expectedCrc)
            throwTranslationError(source.layout->queryRecordAccessor(true), expected->queryRecordAccessor(true),
                                  fileName);
        // Equal numbers suffice only for the query's own layout or if the setting trusts them.
        // Otherwise makeTranslators compares the fields, and may still find that nothing has to be
        // converted.
        if (source.formatCrc == expectedCrc && expectedCrc == wanted.projectedFormatCrc &&
            (source.isGuess || alwaysTrustFormatCrcs)) {
            if (doTrace(traceQuirnFiles))
                DBGLOG("In query %s: Assume no translation required for file %s, crc's match", wanted.queryName,
                       fileName);
            return asIs;
        }
        if (source.isGuess && !source.mustConvert && wanted.mode != RecordTranslationMode::AlwaysOXT) {
            // A number that is not 0 is known to differ from the expected one at this point, so
            // reading by the guessed layout would misread the rows.
            if (source.formatCrc)
                throwErrorf(errorVersion,
                            "Untranslatable record layout mismatch detected for file %s (disk format not serialized)",
                            fileName);
            if (doTrace(traceQuirnFiles))
                DBGLOG("In query %s: Assume no translation required for %s, disk format unknown", wanted.queryName,
                       fileName);
            return asIs;
        }
        return makeTranslators(fileName, source.layout);
    }

    Translation makeTranslators(const char *fileName, IOutputMetaData *stored) const
    {
        const RtlRecord &from = stored->queryRecordAccessor(true), &to = projected->queryRecordAccessor(true);
        Owned<const IDynamicTransform> rows(createRecordTranslator(from, to));
        if (traceLevel && traceTranslations) {
            DBGLOG("In query %s: Record layout translator created for %s", wanted.queryName, fileName);
            rows->describe();
        }
        if (!rows->isPossible())
            throwErrorf(errorVersion, "Untranslatable record layout mismatch detected for file %s", fileName);
        if (wanted.mode == RecordTranslationMode::PayloadRemoveOnly && rows->addsMissingFields())
            throwErrorf(0,
                        "Translatable file layout mismatch reading file %s but translation disabled when expected "
                        "fields are missing from source. It lacks: %s. Write the file again, or remove these fields "
                        "from the query",
                        fileName, listMissing(from, to).c_str());
        // Leaves both translators null, so that the subfile counts as untranslated although a
        // translator was built to find this out.
        if (!rows->isNeeded())
            return {Linked(stored), {}, {}};
        // The entries of an index are ordered by their stored keyed fields. Lookups rely on that
        // order, so a change is refused even where single rows could be converted.
        if (wanted.fileMode == FileFormatMode::index && rows->changesKeyedFields())
            throwErrorf(errorVersion, "Record layout mismatch detected in keyed fields for file %s%s", fileName,
                        describeKeyedMismatch(from, to).c_str());
        Owned<const IKeyTranslator> conditions(createKeyTranslator(from, to));
        return {Linked(stored), Linked(rows.get()), Linked(conditions.get())};
    }

    // Describes the first keyed field that differs, counted from 1. It goes up to the larger
    // count, so that a surplus field is found too: if the file has one keyed field and the query
    // has the same one and a second, field 2 is "missing in the file".
    static std::string describeKeyedMismatch(const RtlRecord &stored, const RtlRecord &wanted)
    {
        const auto describe = [](const RtlRecord &record, unsigned field) {
            return field < record.countKeyedFields()
                       ? "\"" + record.typeOf(field).text + " " + record.nameOf(field) + "\""
                       : std::string("missing");
        };
        for (unsigned i = 0; i < std::max(stored.countKeyedFields(), wanted.countKeyedFields()); ++i)
            if (const std::string here = describe(wanted, i), there = describe(stored, i); here != there)
                return ": field " + std::to_string(i + 1) + " is " + there + " in the file, and " + here +
                       " in the query";
        // Reached if the types and names read the same although the translator reports a change;
        // the error then names just the file.
        return {};
    }
    static std::string listMissing(const RtlRecord &stored, const RtlRecord &wanted)
    {
        std::string names;
        // Fields of a virtual kind do not count as missing. With a and b stored, and a, c and d
        // wanted, the result is "c, d".
        for (const RtlField &field : wanted.queryFields())
            if (field.virtualKind == RtlVirtual::none && stored.findField(field.name) == NotFound)
                names += (names.empty() ? "" : ", ") + field.name;
        return names;
    }

    const WantedRows &wanted;
    IOutputMetaData *const projected, *const expected;
    bool hasLast = false;
    int lastFormatCrc = 0;
    Translation last;
};

} // namespace

ITranslatorSet *createTranslatorSet(const std::vector<StoredRows> &subFiles, const WantedRows &wanted)
{
    REQUIRE_AS(wanted.projected, "projected != nullptr");
    TranslatorMaker maker(wanted);
    std::vector<Translation> translations;
    for (const StoredRows &sub : subFiles) {
        translations.push_back(maker.translate(sub));
        IOutputMetaData *known = sub.layout ? sub.layout : rtlDiskForm(wanted.expected);
        // Changes the copy in the vector, not the one the maker remembers. Grouping follows the
        // subfile's own layout, even if its translation is shared.
        translations.back().isGrouped = known && known->isGrouped();
    }
    // Nothing is read from a subfile without parts on this node. It gets the same translation as the others, so that it
    // does not count as a different one.
    auto present = std::find_if(subFiles.begin(), subFiles.end(), [](const StoredRows &sub) { return sub.isPresent; });
    // Replaces the whole entry, isGrouped included, by that of the first present subfile. If none
    // is present, the loop does not run and the entries keep the expected layout.
    for (size_t i = 0; present != subFiles.end() && i < subFiles.size(); ++i)
        if (!subFiles[i].isPresent)
            translations[i] = translations[size_t(present - subFiles.begin())];
    return new CTranslatorSet(std::move(translations), wanted.projectedFormatCrc, wanted.expected);
}
