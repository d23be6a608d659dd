/*
 * Gives tests a resolved file for code that needs little more than a name and a hash. The name,
 * the hash and the time stamp come from the fields, and the other methods give fixed answers: no
 * parts, no subfiles, no indexes, but a file that exists, is alive and is current. A derived class
 * overrides those methods for which its tests need real answers, as DataFile does.
 */
#pragma once

#include "kzn/kznfile/resolvedfile.h"
#include "platform/core/clock.h"
#include "platform/runtime/conversions.h"

#include <string>

/// A resolved file that only has a name, and a number that stands for its contents.
class TestFile : public CInterfaceOf<IResolvedFile, FindableRefCount>
{
public:
    // Files get the same time stamp, so a test cannot tell two of them apart by it.
    TestFile(const char *name, unsigned contents) : name(name), contents(contents) { time.set(1); }
    const char *queryFileName() const override { return name.c_str(); }
    // Only the number goes into the hash, on top of the one passed in. Two files with different
    // names but the same number therefore give the same result from the same start.
    hash64_t addHash64(hash64_t hash) const override { return rtlHash64Data(sizeof(contents), &contents, hash); }
    bool isSuperFile() const override { return false; }

    // Tests do not use these.
    unsigned numSubFiles() const override { return 0; }
    bool getSubFileName(unsigned, StringBuffer &) const override { return false; }
    unsigned findSubName(const char *) const override { return NotFound; }
    unsigned getContents(StringArray &) const override { return 0; }
    void serializePartial(MemoryBuffer &, unsigned, bool) const override {}
    ITranslatorSet *getTranslators(int, IOutputMetaData *, int, IOutputMetaData *, RecordTranslationMode,
                                   FileFormatMode, const char *, const IKeyArray *) const override
    {
        return nullptr;
    }
    IFileIOArray *getIFileIOArray(bool, unsigned) const override { return nullptr; }
    IKeyArray *getKeyArray(bool, unsigned) const override { return nullptr; }
    IKeyArray *getSmallKeyArray() const override { return nullptr; }
    bool isLeftAlone() const override { return false; }
    std::string findFault() const override { return ""; }
    IFilePartMap *getFileMap() const override { return nullptr; }
    bool keepOpen() const override { return true; }
    unsigned getNumParts() const override { return 0; }
    IInMemoryIndexManager *getIndexManager(bool, unsigned, IOutputMetaData *, bool) const override { return nullptr; }
    offset_t getFileSize() const override { return 0; }
    // The reference points into this object, so it is valid only as long as the file lives.
    const CDateTime &queryTimeStamp() const override { return time; }
    unsigned queryCheckSum() const override { return 0; }
    const char *queryPhysicalName() const override { return nullptr; }
    void setCache(IResolvedFileCache *) override {}
    bool isAliveAndLink() const override { return true; }
    bool isCurrent() const override { return true; }
    bool leaveIfReplaced(const CatalogueChanges &) override { return false; }
    const IPropertyTree *queryProperties() const override { return nullptr; }
    void remove() override {}
    bool exists() const override { return true; }
    bool isKey() const override { return false; }
    bool isRestrictedAccess() const override { return false; }
    const IResolvedFile *findVersion(const char *) const override { return nullptr; }

private:
    // A copy, so the pointer from queryFileName() does not depend on the text that the constructor
    // got.
    const std::string name;
    const unsigned contents;
    CDateTime time;
};
