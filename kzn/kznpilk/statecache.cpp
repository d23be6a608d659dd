#include "kzn/kznpilk/statecache.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "platform/core/error.h"
#include "platform/io/file.h"
#include "platform/observe/hint.h"
#include "platform/store/storeplace.h"
#include "platform/threads/lock.h"
#include "platform/tree/xml.h"

#include <map>
#include <set>
#include <string>

// The file has the element <Quirn>, with one element for each section. These contain the trees as they are in the
// store, but files are named by their key. "@database" tells the store of a cluster from an embedded one: a node that
// has joined a cluster must not serve what it served when it was alone. The address does not count, because a database
// can move to another host.

namespace {

constexpr const char *stateFileName = "QuirnLocalState.xml";
constexpr size_t numSections = size_t(StateSection::count);
constexpr const char *sectionNames[numSections] = {"QuerySets", "PackageSets", "PackageMaps",
                                                   "Files",     "Versions",    "MissingFiles"};

bool isOneTree(StateSection section)
{
    return section == StateSection::PackageSets || section == StateSection::Versions;
}
bool isOfFiles(StateSection section) { return section == StateSection::Files || section == StateSection::MissingFiles; }

std::string stateFile(const char *suffix = "") { return queryDirectory.text() + std::string(stateFileName) + suffix; }

/// Returns the key in the form of an element's name: "F." and the logical name. A point in the name becomes two points.
/// Any other byte that an element's name cannot have becomes a point and its decimal value.
std::string fileKey(const char *name)
{
    std::string key("F.");
    for (; *name; ++name) {
        auto c = uint8_t(*name);
        if (c == '.')
            key += "..";
        else if (isalnum(c) || c == '-' || c == ':' || c == '_')
            key += char(c);
        else
            key.append(".").append(std::to_string(c));
    }
    return key;
}

std::string keyIn(StateSection section, const char *key)
{
    return isOfFiles(section) ? fileKey(key) : std::string(key ? key : "");
}

class StateCache
{
public:
    IPropertyTree *get(StateSection section, const char *key)
    {
        std::string wanted = keyIn(section, key);
        LockScope block(crit);
        ensureRead();
        auto found = sections[size_t(section)].find(wanted);
        return found == sections[size_t(section)].end() ? nullptr : found->second.getLink();
    }
    bool hasFile()
    {
        LockScope block(crit);
        ensureRead();
        return isSaved;
    }
    void set(StateSection section, const char *key, IPropertyTree *taken)
    {
        std::string place = keyIn(section, key);
        Owned<IPropertyTree> tree(taken); // holds the old tree afterwards, and releases it without the lock
        LockScope block(crit);
        if (tree || !fileRead)
            std::swap(sections[size_t(section)][place], tree);
        else
            sections[size_t(section)].erase(place);
    }
    void keepFiles(const std::vector<std::string> &names)
    {
        std::set<std::string> kept;
        for (const std::string &name : names)
            kept.insert(fileKey(name.c_str()));
        Section dropped; // declared before the lock, so that it is released without it
        LockScope block(crit);
        Section &files = sections[size_t(StateSection::Files)];
        for (auto at = files.begin(); at != files.end();) {
            const auto next = std::next(at);
            const bool isSource = at->first.starts_with("F.foreign::") || at->first.starts_with("F.remote::");
            if (!isSource && !kept.count(at->first))
                dropped.insert(files.extract(at));
            at = next;
        }
    }
    void save();
    void clear()
    {
        LockScope block(crit);
        for (Section &section : sections)
            section.clear();
        fileRead = false;
    }

private:
    using Section = std::map<std::string, Owned<IPropertyTree>>; // null: the file's entry is out of date

    void ensureRead() NEEDS_LOCK(crit)
    {
        if (!fileRead)
            readFile();
        fileRead = true;
    }
    void readFile() NEEDS_LOCK(crit);
    void addSaved(StateSection section, std::string key, IPropertyTree &tree) NEEDS_LOCK(crit)
    {
        sections[size_t(section)].emplace(std::move(key), Owned<IPropertyTree>(linked(&tree)));
    }
    IPropertyTree *build();

    Mutex crit; // not held while a file is written
    Section sections[numSections] GUARDED_BY(crit);
    bool isSaved GUARDED_BY(crit) = false;  // there is a file of this store
    bool fileRead GUARDED_BY(crit) = false; // `sections` has everything that is in the file, unless it is out of date
    Mutex saving;
};

IPropertyTree *readStateFile()
{
    Owned<IException> damage;
    for (const char *suffix : {"", ".bak"}) {
        std::string file = stateFile(suffix);
        try {
            if (!Owned<IFile>(createFileObject(file.c_str()))->exists())
                continue; // if only the second one exists, a process died while it saved
            Owned<IPropertyTree> saved(createPTreeFromXMLFile(file.c_str()));
            if (saved->readBool("@database") == isStoreInDatabase())
                return saved.detach();
        } catch (IException *e) {
            logException(e, "Local state file %s", file.c_str());
            damage.take(e);
        }
    }
    if (damage)
        throw damage.detach();
    return nullptr;
}

void StateCache::readFile()
{
    Owned<IPropertyTree> saved(readStateFile());
    isSaved = bool(saved);
    if (!saved)
        return;
    for (StateSection section : {StateSection::QuerySets, StateSection::PackageMaps})
        if (const IPropertyTree *parent = saved->queryChildNamed(sectionNames[size_t(section)]))
            for (IPropertyTree &tree : eachMatch(parent, "*"))
                if (const char *id = tree.queryAttribute("@id"))
                    addSaved(section, id, tree);
    for (StateSection section : {StateSection::PackageSets, StateSection::Versions})
        if (IPropertyTree *tree = saved->queryChildNamed(sectionNames[size_t(section)]))
            addSaved(section, "", *tree);
    for (StateSection section : {StateSection::Files, StateSection::MissingFiles})
        if (const IPropertyTree *files = saved->queryChildNamed(sectionNames[size_t(section)]))
            for (IPropertyTree &file : eachMatch(files, "*"))
                addSaved(section, file.queryName(), file);
}

IPropertyTree *StateCache::build()
{
    Owned<IPropertyTree> root(createPTree("Quirn"));
    root->writeBool("@database", isStoreInDatabase());
    LockScope block(crit);
    isSaved = fileRead = true; // the new file will contain exactly these entries
    for (Section &section : sections)
        std::erase_if(section, [](const auto &entry) { return !entry.second; });
    for (size_t i = 0; i < numSections; ++i) {
        if (isOneTree(StateSection(i))) {
            auto tree = sections[i].find("");
            bool known = tree != sections[i].end();
            root->addChild(nullptr, known ? tree->second.getLink() : createPTree(sectionNames[i]));
            continue;
        }
        IPropertyTree *parent = root->addChild(nullptr, createPTree(sectionNames[i]));
        for (auto &[key, tree] : sections[i])
            parent->addChild(isOfFiles(StateSection(i)) ? key.c_str() : nullptr, tree.getLink());
    }
    return root.detach();
}

void StateCache::save()
{
    if (!makeDirectoryPath(queryDirectory.text()))
        throwErrorf(MSGAUD_operator, errorFile, "Unable to create directory %s (%s)", queryDirectory.text(),
                    strerrordesc_np(errno));
    LockScope block(saving);
    Owned<IPropertyTree> tree(build());
    std::string present = stateFile(), next = stateFile(".new"), before = stateFile(".bak");
    savePTreeAsXML(next.c_str(), tree.get());
    Owned<IFile> presentFile(createFileObject(present.c_str()));
    if (presentFile->exists())
        presentFile->moveTo(before.c_str()); // if the process dies here, the next one finds the file under this name
    Owned<IFile>(createFileObject(next.c_str()))->moveTo(present.c_str());
}

StateCache &stateCache()
{
    static StateCache &cache = *new StateCache; // never destroyed, because it is used until the process's last objects
                                                // are gone
    return cache;
}

} // namespace

IPropertyTree *getStateCacheEntry(StateSection section, const char *key) { return stateCache().get(section, key); }
void setStateCacheEntry(StateSection section, const char *key, IPropertyTree *taken)
{
    stateCache().set(section, key, taken);
}
IPropertyTree *readSavedPackageMap(const char *id)
{
    Owned<IPropertyTree> saved(readStateFile());
    IPropertyTree *maps = saved ? saved->queryChildNamed("PackageMaps") : nullptr;
    return maps ? linked(maps->findChild("PackageMap", "@id", id)) : nullptr;
}
void forgetFilesExcept(const std::vector<std::string> &names) { stateCache().keepFiles(names); }
void saveQuirnStateCache() { stateCache().save(); }
void releaseQuirnStateCache() { stateCache().clear(); }
bool hasSavedStateCache()
{
    if (queryDirectory.isEmpty())
        return false;
    return getHint(true, [] { return stateCache().hasFile(); });
}
