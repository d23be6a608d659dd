/*
 * Stands in for compiled queries and for a package of files, so that tests need neither a real
 * library nor published data. A query's text is compiled to a workunit and registered under a
 * name; the loader then asks the entry for symbols and for the workunit as XML. Changes made
 * through the setters go straight into that entry, so they have to come before the loader looks up
 * what they change. The package part resolves names through a map of the test.
 */
#include "tests/kit/library.h"
#include "platform/loader/embed.h"
#include "platform/runtime/conversions.h"
#include "platform/tree/xml.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/file.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace {

IOxtProcess *createTestProcess() { return new CVundProcess({}); }

// The caller owns the returned tree. The file is named after the process, so calls within one
// process must not overlap.
IPropertyTree *compile(const std::string &query, const char *name)
{
    const std::string file = std::filesystem::temp_directory_path() / ("query" + std::to_string(getpid()) + ".xml");
    // The temporary stream closes at the end of this statement, so the whole text is on disk
    // before it is compiled.
    std::ofstream(file) << "<Query>" << query << "</Query>";
    Owned<IPropertyTree> workunit(compileQueryDescription(file.c_str(), name));
    unlink(file.c_str());
    return workunit.detach();
}

} // namespace

class TestLibrary::Entry final : public CInterfaceOf<ILoadedDllEntry>
{
public:
    Entry(const char *name, const std::string &query) : name(name), workunit(compile(query, name))
    {
        // A default that process() can replace.
        symbols["createProcess"] = reinterpret_cast<void *>(createTestProcess);
    }
    void *getEntry(const char *symbol) const override
    {
        // An unknown symbol gives null, which is how a helper that the test did not define shows
        // up.
        auto found = symbols.find(symbol);
        return found == symbols.end() ? nullptr : found->second;
    }
    const char *queryName() const override { return name.c_str(); }
    const char *queryPath() const override { return name.c_str(); }
    bool getResource(size_t &length, const void *&data, const char *type, unsigned) const override
    {
        if (strcmp(type, "WORKUNIT") != 0)
            return false;
        // Written anew on each call, so attributes set after construction are included. The data
        // belongs to this entry and stays valid until the next call.
        text.clear();
        toXML(workunit.get(), text);
        length = text.length();
        data = text.text();
        return true;
    }
    const char *loadResource(unsigned) const override { return nullptr; }
    bool getManifestFiles(const char *, const char *, const char *, StringArray &) const override { return false; }

    const std::string name;
    std::map<std::string, void *> symbols;
    Owned<IPropertyTree> workunit;
    mutable StringBuffer text;
};

TestLibrary::TestLibrary(const char *name, const std::string &query) : name(name), entry(new Entry(name, query))
{
    registerBuiltinDll(name, entry.get());
}

// Uses the same name as the constructor, so that the loader's registration no longer refers to
// this entry.
TestLibrary::~TestLibrary() { registerBuiltinDll(name.c_str(), nullptr); }

TestLibrary &TestLibrary::set(const char *attribute, const char *value)
{
    entry->workunit->setAttribute(attribute, value);
    return *this;
}

TestLibrary &TestLibrary::helper(unsigned id, HelperFactory make)
{
    // Activity 3 is found as "fAc3". A second helper for the same id replaces the first.
    entry->symbols["fAc" + std::to_string(id)] = reinterpret_cast<void *>(make);
    return *this;
}

TestLibrary &TestLibrary::process(IOxtProcess *(*make)())
{
    entry->symbols["createProcess"] = reinterpret_cast<void *>(make);
    return *this;
}

IHVundArg *makePlainHelper() { return new CVundArgOf<IHVundArg>; }

// ---- Files ---------------------------------------------------------------------------------------------------------

namespace {

// Keeps a reference to the map, which therefore has to outlive the node. Files added later are
// found without building the package again.
class NumberedFilesNode : public CPackageNodeOf<IQuirnPackage>
{
public:
    explicit NumberedFilesNode(const std::map<std::string, unsigned> &files) : CPackageNodeOf(nullptr), files(files) {}

    const IResolvedFile *lookupFileName(const char *name, bool opt, bool, bool, IConstWorkUnit *, bool, bool,
                                        const KnownVersions *) const override
    {
        auto found = files.find(name);
        // Each lookup makes a new object, even for the same name, from the number stored in the
        // map.
        if (found != files.end())
            return new TestFile(name, found->second);
        // A missing file is an error unless the activity declared it optional, in which case it
        // gets null.
        if (!opt)
            throwErrorf(1410, "Could not resolve filename %s", name);
        return nullptr;
    }
    IQuirnWriteHandler *createWriteHandler(const char *, bool, bool, const StringArray &, IConstWorkUnit *,
                                           bool) const override
    {
        return nullptr;
    }
    IPTreeIterator *getInMemoryIndexInfo(const IPropertyTree &) const override { return nullptr; }
    void setHash(hash64_t) override {}
    RecordTranslationMode getSysFieldTranslationEnabled() const override { return RecordTranslationMode::None; }
    void checkPreload() override {}

private:
    const std::map<std::string, unsigned> &files;
};

} // namespace

class NumberedFiles::Package : public CResolvedPackage<NumberedFilesNode>
{
    using CResolvedPackage::CResolvedPackage;
};

// Has to stay below Package, which is a complete type only from there on.
NumberedFiles::NumberedFiles() : package(new Package(files)) {}
NumberedFiles::~NumberedFiles() = default;
// The reference is borrowed, so this object has to outlive the runs that use it.
const IQuirnPackage &NumberedFiles::query() const { return *package; }

// ---- Small things --------------------------------------------------------------------------------------------------

Owned<IPropertyTree> parseTree(const char *xml) { return Owned<IPropertyTree>(createPTreeFromXMLString(xml)); }
