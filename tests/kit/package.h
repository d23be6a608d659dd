/*
 * Answers file lookups from a map, and nearly everything else with a fixed, mostly empty answer. A
 * test fills `files`, and sets `translation` if it matters, before the code under test asks
 * through the const interface. No superfiles or environment values stand behind it, so a name is
 * either in the map or missing.
 */
#pragma once

#include "kzn/kzn/errors.h"
#include "kzn/kznfile/resolvedfile.h"
#include "kzn/kznstate/package.h"

#include <map>
#include <string>

/// A package with only these files.
class TestPackage final : public CInterfaceOf<IQuirnPackage>
{
public:
    std::map<std::string, Linked<const IResolvedFile>> files;
    RecordTranslationMode translation = RecordTranslationMode::Unspecified;

    const IResolvedFile *lookupFileName(const char *name, bool isOpt, bool, bool, IConstWorkUnit *, bool, bool,
                                        const KnownVersions *) const override
    {
        // The name must match exactly, and must not be null, since it becomes a std::string for
        // the search.
        auto found = files.find(name);
        // The caller gets a reference of its own to release, while the map keeps its link.
        if (found != files.end())
            return found->second.getLink();
        // Only an optional file may be missing without an error; the caller then has to expect
        // null.
        if (!isOpt)
            throwErrorf(errorFile, "No file %s", name);
        return nullptr;
    }
    IQuirnWriteHandler *createWriteHandler(const char *, bool, bool, const StringArray &, IConstWorkUnit *,
                                           bool) const override
    {
        throwUnexpectedCall("createWriteHandler");
    }
    IPTreeIterator *getInMemoryIndexInfo(const IPropertyTree &) const override { return nullptr; }
    void setHash(hash64_t) override {}
    ISimpleNameList *resolveSuperFile(const char *) const override { return nullptr; }
    bool hasSuperFile(const char *) const override { return false; }
    const char *locateSuperFile(const char *) const override { return nullptr; }
    const char *queryEnv(const char *) const override { return nullptr; }
    RecordTranslationMode getEnableFieldTranslation() const override { return translation; }
    bool isCompulsory() const override { return false; }
    bool isPreload() const override { return false; }
    const IPropertyTree *queryTree() const override { return nullptr; }
    hash64_t queryHash() const override { return 0; }
    const char *queryId() const override { return "test"; }
};
