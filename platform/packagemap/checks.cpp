// Checks what a package map says about the queries of its query set.

#include "platform/packagemap/packagemap.h"
#include "platform/packagemap/referencedfiles.h"
#include "platform/workunit/queryregistry.h"
#include "platform/workunit/workunit.h"
#include <set>

namespace {

// Makes package ids that differ only in case count as the same id.
struct IgnoringCase
{
    bool operator()(const std::string &a, const std::string &b) const { return strcasecmp(a.c_str(), b.c_str()) < 0; }
};

const char *orEmpty(const char *text) { return text ? text : ""; }

__attribute__((format(printf, 2, 3))) void addLine(StringArray &lines, const char *format, ...)
{
    StringBuffer text;
    va_list arguments;
    va_start(arguments, format);
    text.appendFormatV(format, arguments);
    va_end(arguments);
    lines.append(text.text());
}

// Holds the state of one validation. checkPackages and checkQueries both add to the set of used
// packages, so listUnused must come after them. The content and the result lists are borrowed and
// must outlive the object.
class MapCheck
{
public:
    MapCheck(const PackageMapContent &content, StringArray &warn, StringArray &err, StringArray &unmatchedQueries,
             StringArray &unmatchedFiles, bool ignoreOptionalFiles)
        : content(content), warn(warn), err(err), unmatchedQueries(unmatchedQueries), unmatchedFiles(unmatchedFiles),
          ignoreOptionalFiles(ignoreOptionalFiles),
          registry(content.querySet ? getQueryRegistry(content.querySet) : nullptr)
    {
        // A missing query set name and an unknown one both end here, so the other methods can rely
        // on registry.
        if (!registry)
            throwErrorf(errorNoQuerySet, "Target %s not found", orEmpty(content.querySet));
    }

    void checkPackages()
    {
        for (const CPackageNode *package : content.packages) {
            // The &= operator does not short-circuit, so every package is validated and reports
            // its problems even after one has failed.
            ok &= package->validate(warn, err);
            for (const IPropertyTree &base : eachMatch(package->queryTree(), "Base")) {
                const char *id = base.queryAttribute("@id");
                if (id && *id)
                    used.insert(id);
                else
                    addLine(err, "Package '%s' contains Base element with no id attribute", package->queryId());
            }
        }
    }

    /// Returns false if there are no queries.
    bool checkQueries(const StringArray &wanted, const StringArray &ignored)
    {
        IArrayOf<IPropertyTree> queries;
        gatherQueries(wanted, queries);
        // Returning false makes the caller skip the list of unused packages, which without queries
        // would name each package that is not a base.
        if (!queries.length()) {
            warn.append("No Queries found");
            return false;
        }
        factory.take(getWorkUnitFactory());
        for (const IPropertyTree *query : queries) {
            const char *id = query->queryAttribute("@id");
            // Ignored queries mark no package as used. If all queries are ignored the result is
            // still true, because the query set was not empty.
            if (id && *id && !isIgnored(id, ignored))
                checkQuery(id, orEmpty(query->queryAttribute("@wuid")));
        }
        return true;
    }

    void listUnused(StringArray &unusedPackages) const
    {
        for (const CPackageNode *package : content.packages)
            if (!used.count(package->queryId()))
                unusedPackages.append(package->queryId());
    }

    // Cleared when a package fails to validate or a compulsory query lacks files; other lines
    // added to err leave it alone.
    bool ok = true;

private:
    void gatherQueries(const StringArray &wanted, IArrayOf<IPropertyTree> &queries)
    {
        // An empty list of wanted ids selects all queries of the set, and the loop below then does
        // nothing.
        if (!wanted.length())
            for (IPropertyTree &query : eachMatch(registry.get(), "Query"))
                queries.append(linked(&query));
        for (unsigned i = 0; i < wanted.length(); i++) {
            // An unknown id is reported and skipped, so one wrong name does not stop the check of
            // the others.
            if (IPropertyTree *query = registry->findChild("Query", "@id", wanted.item(i)))
                queries.append(linked(query));
            else
                addLine(err, "Query %s not found in %s queryset", wanted.item(i), orEmpty(content.querySet));
        }
    }
    static bool isIgnored(const char *id, const StringArray &ignored)
    {
        for (unsigned i = 0; i < ignored.length(); i++) {
            const char *entry = ignored.item(i);
            // Entries with wildcards are patterns, while others must equal the id exactly,
            // including case. An empty entry matches nothing.
            if (*entry && (containsWildcard(entry) ? WildMatch(id, entry, true) : !strcmp(id, entry)))
                return true;
        }
        return false;
    }

    // Compares the files that a query refers to with the package map, then finds the package that
    // serves the query. Without a workunit it stops early, so the query neither marks a package as
    // used nor appears as unmatched.
    void checkQuery(const char *id, const char *wuid)
    {
        Owned<IConstWorkUnit> wu(factory->open(wuid));
        if (!wu) {
            addLine(warn, "Query %s has no workunit %s: its files are not checked", id, wuid);
            return;
        }
        std::vector<const IZorvPackage *> libraryPackages = findLibraryPackages(*wu);
        Owned<IReferencedFileList> files(createReferencedFileList());
        bool compulsory = files->gatherFromQuery(*wu, content.map, id);
        unsigned undefined = 0;
        for (unsigned i = 0; i < files->count(); i++) {
            const IReferencedFile &file = files->item(i);
            if (!(file.getFlags() & RefFileInPackage))
                undefined += noteUndefinedFile(id, file, compulsory);
            else if (file.getFlags() & RefFileSuper && file.queryPackageId())
                warnOfRedefinitions(id, file, libraryPackages);
        }

        // The match comes after the file loop, so a query without a package still has its
        // undefined files listed.
        const IZorvPackage *package = content.map.matchPackage(id);
        if (!package) {
            unmatchedQueries.append(id);
            return;
        }
        used.insert(package->queryId());
        // Ignored optional files are not in the count, so a compulsory package passes if they are
        // all that is undefined.
        if (undefined && package->isCompulsory()) {
            addLine(err, "Compulsory query %s has query files not defined in package %s", id, package->queryId());
            ok = false;
        }
    }
    // Returns the packages that match the libraries of the query. A library without a package is
    // listed among the unmatched queries under its own name.
    std::vector<const IZorvPackage *> findLibraryPackages(const IConstWorkUnit &wu)
    {
        StringArray names, unresolved;
        gatherLibraryNames(names, unresolved, *factory, wu, registry.get());
        std::vector<const IZorvPackage *> found;
        for (unsigned i = 0; i < names.length(); i++) {
            if (const IZorvPackage *package = content.map.matchPackage(names.item(i)))
                found.push_back(package);
            else
                unmatchedQueries.append(names.item(i));
        }
        return found;
    }
    // Returns true if the file was listed. For a query q1 and a file f, the line is q1/f/Optional
    // for an optional file, q1/f/Compulsory if both file and query are compulsory, and plain q1/f
    // if only the file is.
    bool noteUndefinedFile(const char *queryId, const IReferencedFile &file, bool compulsory)
    {
        const char *mark = "";
        if (file.getFlags() & RefFileCompulsory)
            mark = compulsory ? "/Compulsory" : "";
        else if (ignoreOptionalFiles)
            return false;
        else
            mark = "/Optional";
        addLine(unmatchedFiles, "%s/%s%s", queryId, file.queryName(), mark);
        return true;
    }
    void warnOfRedefinitions(const char *queryId, const IReferencedFile &file,
                             const std::vector<const IZorvPackage *> &libraryPackages)
    {
        for (const IZorvPackage *library : libraryPackages) {
            const char *other = library->locateSuperFile(file.queryName());
            // Warns only if the library's package finds the superfile in a different package than
            // the query does; both using the same definition is no conflict.
            if (other && !equalNoCase(other, file.queryPackageId()))
                addLine(warn, "For query %s SuperFile %s defined in package %s redefined for library %s in package %s",
                        queryId, file.queryName(), file.queryPackageId(), library->queryId(), other);
        }
    }

    const PackageMapContent &content;
    StringArray &warn, &err, &unmatchedQueries, &unmatchedFiles;
    const bool ignoreOptionalFiles;
    Owned<IPropertyTree> registry;
    Owned<IWorkUnitFactory> factory;
    std::set<std::string, IgnoringCase> used; // the ids of packages
};

void addSuperFile(IPropertyTree &fileInfo, const char *name, const ISimpleNameList &subFiles)
{
    IPropertyTree *entry = fileInfo.addChild("SuperFile", createPTree("SuperFile"));
    entry->setAttribute("@name", name);
    // Adds the subfiles from last to first. Testing before decrementing keeps the unsigned index
    // from wrapping, and a count of 0 adds nothing.
    for (unsigned i = subFiles.count(); i-- > 0;)
        entry->addChild("SubFile", createPTree("SubFile"))->writeText(nullptr, subFiles.item(i));
}

} // namespace

bool validatePackageMap(const PackageMapContent &content, const StringArray &queriesToCheck,
                        const StringArray &queriesToIgnore, StringArray &warn, StringArray &err,
                        StringArray &unmatchedQueries, StringArray &unusedPackages, StringArray &unmatchedFiles,
                        bool ignoreOptionalFiles)
{
    // Package checks come first because they record the bases, and the unused list comes last
    // because it needs the packages of the queries as well.
    MapCheck check(content, warn, err, unmatchedQueries, unmatchedFiles, ignoreOptionalFiles);
    check.checkPackages();
    if (check.checkQueries(queriesToCheck, queriesToIgnore))
        check.listUnused(unusedPackages);
    return check.ok;
}

// Describes the files of one query as children of fileInfo: a File for each one outside the
// package, and a SuperFile with its subfiles for each one that the package resolves. A packaged
// file that resolves to no subfiles is left out.
void gatherFileMapping(const PackageMapContent &content, const char *queryname, IPropertyTree *fileInfo)
{
    Owned<IPropertyTree> query(content.querySet ? resolveQueryAlias(content.querySet, queryname) : nullptr);
    Owned<IConstWorkUnit> wu;
    if (query)
        wu.take(Owned<IWorkUnitFactory>(getWorkUnitFactory())->open(orEmpty(query->queryAttribute("@wuid"))));
    // Also reached if there is no query set or the name does not resolve, since wu then stays
    // null.
    if (!wu)
        throwErrorf(errorNoQuery, "Query %s not found", queryname);
    // Matches by the id of the resolved query, because queryname may be an alias.
    const IZorvPackage *package = content.map.matchPackage(query->queryAttribute("@id"));
    Owned<IReferencedFileList> files(createReferencedFileList());
    files->gatherFromQuery(*wu, package);
    for (unsigned i = 0; i < files->count(); i++) {
        const IReferencedFile &file = files->item(i);
        if (!(file.getFlags() & RefFileInPackage)) {
            fileInfo->addChild("File", createPTree("File"))->writeText(nullptr, file.queryName());
            continue;
        }
        Owned<ISimpleNameList> subFiles(package->resolveSuperFile(file.queryName()));
        if (subFiles && subFiles->count())
            addSuperFile(*fileInfo, file.queryName(), *subFiles);
    }
}
