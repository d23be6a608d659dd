#include "platform/tree/config.h"

#include "platform/core/error.h"
#include "platform/threads/lock.h"
#include "platform/tree/element.h"
#include "platform/tree/path.h"
#include "platform/tree/xml.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <string>
#include <unistd.h>

#include <yaml-cpp/yaml.h>

namespace {

constexpr unsigned configurationFlags = ipt_caseInsensitive | ipt_liveAttributes;

[[noreturn]] void fail(const char *source, const char *reason)
{
    constexpr int errorConfiguration = 3014;
    throwErrorf(MSGAUD_operator, errorConfiguration, "Configuration error in %s: %s", source, reason);
}

void requireName(const char *source, const std::string &name)
{
    if (isPathName(name))
        return;
    StringBuffer reason;
    reason.appendFormat("\"%.80s\" is not a valid name of an option", name.c_str());
    fail(source, reason.text());
}

// ---- YAML ----------------------------------------------------------------------------------------------------------

/// These options list who has access. If such an option is missing, everybody has access. So an option of this list
/// without a value counts as an empty list, not as missing. Other options without a value count as missing.
constexpr const char *closedWhenEmpty[] = {"trusted_peers", "tokenHosts", "Access"};

bool isEmptyList(const std::string &name, const YAML::Node &value)
{
    if (value.IsNull())
        return std::any_of(std::begin(closedWhenEmpty), std::end(closedWhenEmpty),
                           [&](const char *option) { return equalNoCase(option, name.c_str()); });
    return value.IsSequence() &&
           std::all_of(value.begin(), value.end(), [](const auto &item) { return item.IsNull(); });
}

class YAMLSource
{
public:
    YAMLSource(IPropertyTree &target, const char *source) : target(target), source(source) {}

    void apply(const std::string &text)
    {
        try {
            applyDocument(YAML::Load(text));
        } catch (const YAML::Exception &e) {
            StringBuffer reason;
            if (!e.mark.is_null())
                reason.appendFormat("line %d, column %d: ", e.mark.line + 1, e.mark.column + 1);
            reason.append(e.msg.c_str());
            if (dynamic_cast<const YAML::ParserException *>(&e))
                reason.append(". Check this line and the spaces before it");
            fail(source, reason.text());
        }
    }

private:
    void applyDocument(const YAML::Node &document)
    {
        if (document.IsNull())
            return;
        if (!document.IsMap())
            fail(source, "the file has to consist of named sections");
        const YAML::Node version = document["version"];
        if (version && (!version.IsScalar() || version.Scalar() != "1.0"))
            fail(source, "the version has to be 1.0");
        const YAML::Node section = document[target.queryName()];
        if (!section) {
            StringBuffer reason;
            fail(source, reason.appendFormat("no section \"%s\"", target.queryName()).text());
        }
        for (const auto &entry : document)
            refuseSecond(document, entry.first);
        if (section.IsNull())
            return;
        if (!section.IsMap())
            failAt(section, "the section has to consist of named options");
        applyMap(target, section, 1);
    }

    void applyMap(IPropertyTree &element, const YAML::Node &map, unsigned depth)
    {
        if (depth == maxPTreeDepth)
            failAt(map, "nested too deeply");
        for (const auto &entry : map) {
            if (!entry.first.IsScalar())
                failAt(entry.first, "the name of an option has to be a text");
            const std::string &name = entry.first.Scalar();
            requireName(source, name);
            const YAML::Node &value = entry.second;
            if (value.IsSequence())
                refuseSecond(map, entry.first);
            if (isEmptyList(name, value))
                applyEmptyList(element, name);
            else if (value.IsScalar())
                element.setAttribute(("@" + name).c_str(), value.Scalar().c_str());
            else if (value.IsMap())
                applyMap(*element.ensureChild(name.c_str()), value, depth + 1);
            else if (value.IsSequence())
                applyList(element, name.c_str(), value, depth + 1);
        }
    }

    /// Refuses a section or a list that was given before, because one of the two would be lost. It could say who has
    /// access.
    void refuseSecond(const YAML::Node &map, const YAML::Node &name) const
    {
        for (const auto &entry : map) {
            if (entry.first.is(name))
                return;
            if (entry.first.IsScalar() && name.IsScalar() &&
                equalNoCase(entry.first.Scalar().c_str(), name.Scalar().c_str()))
                failAt(name,
                       (name.Scalar() + " is given twice. Write a single one with what you need of both").c_str());
        }
    }

    static void removeAll(IPropertyTree &element, const std::string &name)
    {
        element.setAttribute(("@" + name).c_str(), nullptr);
        while (IPropertyTree *old = element.queryChildNamed(name.c_str()))
            element.removeChild(old);
    }

    // Stores an empty list as an empty attribute. Otherwise it would look like an option that is missing.
    static void applyEmptyList(IPropertyTree &element, const std::string &name)
    {
        removeAll(element, name);
        element.setAttribute(("@" + name).c_str(), "");
    }

    // Replaces everything that had the name of the list.
    void applyList(IPropertyTree &element, const char *name, const YAML::Node &list, unsigned depth)
    {
        removeAll(element, name);
        for (const YAML::Node &item : list) {
            if (item.IsNull())
                continue;
            if (item.IsSequence())
                failAt(item, "a list cannot contain a list");
            Owned<IPropertyTree> child(createPTree(name, configurationFlags));
            if (item.IsMap())
                applyMap(*child, item, depth);
            else
                child->writeText(nullptr, item.Scalar().c_str());
            element.addChild(nullptr, child.detach());
        }
    }

    [[noreturn]] void failAt(const YAML::Node &node, const char *what) const
    {
        StringBuffer reason;
        reason.appendFormat("line %d, column %d: %s", node.Mark().line + 1, node.Mark().column + 1, what);
        fail(source, reason.text());
    }

    IPropertyTree &target;
    const char *source;
};

std::string readFile(const char *path)
{
    std::string text;
    FILE *file = fopen(path, "re");
    if (!file)
        fail(path, strerror(errno));
    char buffer[8192];
    while (size_t got = fread(buffer, 1, sizeof(buffer), file))
        text.append(buffer, got);
    int error = ferror(file) ? errno : 0;
    fclose(file);
    if (error)
        fail(path, strerror(error));
    return text;
}

// ---- Environment and command line ----------------------------------------------------------------------------------

// Sets an option. The last step is an attribute, and those before it are elements.
void applyOption(IPropertyTree &target, const char *source, std::string_view option, std::string_view separator,
                 const char *value)
{
    IPropertyTree *element = &target;
    for (;;) {
        size_t end = option.find(separator);
        std::string step(option.substr(0, end));
        requireName(source, step);
        if (end == std::string_view::npos) {
            element->setAttribute(("@" + step).c_str(), value);
            return;
        }
        element = element->ensureChild(step.c_str());
        option.remove_prefix(end + separator.size());
    }
}

/// These variables are not options. They are read where they are needed, before the configuration is loaded.
constexpr std::string_view notOptions[] = {"HOST", "SECRETS", "SENTINEL"};

void applyEnvironment(IPropertyTree &target, const char *prefix)
{
    std::string start = std::string(prefix) + "_";
    for (char **entry = environ; entry && *entry; ++entry) {
        std::string_view variable = *entry;
        size_t assign = variable.find('=');
        if (!variable.starts_with(start) || assign == std::string_view::npos || assign <= start.size())
            continue;
        const std::string_view name = variable.substr(start.size(), assign - start.size());
        const char *value = *entry + assign + 1;
        if (*value && std::find(std::begin(notOptions), std::end(notOptions), name) == std::end(notOptions))
            applyOption(target, "the environment", name, "__", value);
    }
}

constexpr std::string_view configOption = "--config=";

void applyArguments(IPropertyTree &target, const char *const *argv)
{
    for (; *argv; ++argv) {
        std::string_view argument = *argv;
        if (argument == "--config")
            fail("the command line", "--config has no file; write --config=FILE");
        if (!argument.starts_with("--") || argument.size() == 2 || argument.starts_with(configOption))
            continue;
        size_t assign = argument.find('=');
        const char *value = assign == std::string_view::npos ? "true" : *argv + assign + 1;
        applyOption(target, "the command line", argument.substr(0, assign).substr(2), ".", value);
    }
}

IPropertyTree *readLegacyFile(const char *path)
{
    try {
        return createPTreeFromXMLFile(path, configurationFlags);
    } catch (IException *e) {
        Owned<IException> failure(e);
        StringBuffer reason;
        fail(path, e->errorMessage(reason).text());
    }
}

// ---- The process's configuration -----------------------------------------------------------------------------------

Mutex componentLock;
Owned<IPropertyTree> componentConfig GUARDED_BY(componentLock);

} // namespace

IPropertyTree *loadConfiguration(const char *defaultYaml, const char *const *argv, const char *component,
                                 const char *envPrefix, const char *legacyFile)
{
    Owned<IPropertyTree> config;
    if (legacyFile && access(legacyFile, F_OK) == 0) {
        config.take(readLegacyFile(legacyFile));
        config->rename(component);
    } else {
        config.take(createPTree(component, configurationFlags));
        if (defaultYaml)
            YAMLSource(*config, "the built-in defaults").apply(defaultYaml);
    }

    const char *const *arguments = argv && *argv ? argv + 1 : nullptr;
    for (const char *const *argument = arguments; argument && *argument; ++argument)
        if (std::string_view(*argument).starts_with(configOption)) {
            const char *path = *argument + configOption.size();
            YAMLSource(*config, path).apply(readFile(path));
        }
    if (envPrefix)
        applyEnvironment(*config, envPrefix);
    if (arguments)
        applyArguments(*config, arguments);

    Owned<IPropertyTree> old(config.getLink());
    LockScope lock(componentLock);
    std::swap(componentConfig, old);
    return config.detach();
}

IPropertyTree *getComponentConfig()
{
    LockScope lock(componentLock);
    if (!componentConfig)
        componentConfig.take(createPTree("", configurationFlags));
    return componentConfig.getLink();
}

void releaseComponentConfig()
{
    Owned<IPropertyTree> old;
    LockScope lock(componentLock);
    std::swap(componentConfig, old);
}

// ---- Other trees ---------------------------------------------------------------------------------------------------

namespace {

class SyncedPropertyTree final : public CInterfaceOf<ISyncedPropertyTree>
{
public:
    explicit SyncedPropertyTree(IPropertyTree *taken) : tree(taken) {}

    IPropertyTree *getTree() const override { return tree.getLink(); }
    bool isValid() const override { return bool(tree); }
    unsigned getVersion() const override { return 1; }

private:
    const Owned<IPropertyTree> tree;
};

} // namespace

ISyncedPropertyTree *createSyncedPropertyTree(IPropertyTree *taken) { return new SyncedPropertyTree(taken); }
