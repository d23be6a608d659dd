/*
 * Builds the configuration tree of a component from several sources, where a later one overrides
 * an earlier one: built-in YAML or an XML file, then the files named by --config=, environment
 * variables and the command line. Single values become attributes and maps become child elements.
 * If there is an option form, all sources but the XML file are checked against it, the environment
 * less strictly, and a mistake ends the loading with an exception. The finished tree is shared
 * through a variable under a lock, and callers get counted references to it.
 */
#include "platform/tree/config.h"

#include "platform/core/error.h"
#include "platform/threads/lock.h"
#include "platform/tree/element.h"
#include "platform/tree/optionform.h"
#include "platform/tree/path.h"
#include "platform/tree/xml.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <string>
#include <unistd.h>

#include <yaml-cpp/yaml.h>

namespace {

// Every tree made here has these flags, so the sources can write the name of an option in
// different case and still mean the same one.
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

/// Returns whether the text is an option and its value without the blank between them, as in "allow:false".
bool lacksBlank(const std::string &text)
{
    // YAML needs a blank after the colon, so "allow:false" arrives as one text. Its colon is at
    // position 5 and "allow" is a valid name, so the result is true. "allow:" gives false, because
    // nothing follows the colon.
    const size_t colon = text.find(':');
    return colon != text.npos && colon + 1 < text.size() && isPathName(text.substr(0, colon));
}

// The text has to contain a colon. Without one, npos + 1 wraps to 0 and the blank would go to the
// front. In "allow:false" it goes to position 6.
std::string addBlank(std::string text) { return text.insert(text.find(':') + 1, " "); }

// Applies one YAML text to `target`. Mistakes in single options are collected, so that the user
// sees them together, while errors in the structure throw at once. An object is for one text,
// since `mistakes` is not cleared.
class YAMLSource
{
public:
    YAMLSource(IPropertyTree &target, const char *source, const OptionForm *form)
        : target(target), source(source), form(form)
    {
    }

    void apply(const std::string &text)
    {
        try {
            const YAML::Node document = YAML::Load(text);
            // An empty text, or one with nothing but comments, is accepted and changes nothing.
            // This has to come before checkDocument(), which demands a section.
            if (document.IsNull())
                return;
            checkDocument(document);
            // checkDocument() has to run first: IsMap() throws on the node of a missing key. A
            // section without content is null and not a map, so it is skipped.
            if (const YAML::Node section = document[target.queryName()]; section.IsMap())
                applyMap(target, section, 1, form);
        } catch (const YAML::Exception &e) {
            StringBuffer reason;
            if (!e.mark.is_null())
                reason.appendFormat("line %d, column %d: ", e.mark.line + 1, e.mark.column + 1);
            reason.append(e.msg.c_str());
            if (dynamic_cast<const YAML::ParserException *>(&e))
                reason.append(". Check this line and the spaces before it");
            fail(source, reason.text());
        }
        // `target` already contains the options that were accepted before, so it must not be used
        // after this exception. loadConfiguration() then drops it, and the shared tree stays as it
        // was.
        if (!mistakes.empty())
            fail(source, mistakes.c_str());
    }

private:
    void checkDocument(const YAML::Node &document)
    {
        if (!document.IsMap())
            fail(source, "the file has to consist of named sections");
        const YAML::Node version = document["version"];
        // This compares the text and not a number, so 1 is refused while 1.0 and "1.0" pass. The
        // version may also be left out.
        if (version && (!version.IsScalar() || version.Scalar() != "1.0"))
            fail(source, "the version has to be 1.0");
        const char *component = target.queryName();
        const YAML::Node section = document[component];
        for (const auto &entry : document) {
            refuseSecond(document, entry.first);
            // Without a form, this loop refuses only repeated names and names that are not texts.
            if (const std::string name = nameOf(entry.first);
                form && name != "version" && name != component && !isForOthers(name, entry.second))
                note(entry.first, lacksBlank(name) ? "write \"" + addBlank(name) + "\", below " + component + ":"
                                  : form->find(name)
                                      ? name + " is ignored here: write it below " + component + ":, after two spaces"
                                      : "there is no section " + name);
        }
        // A key with nothing below it exists and is null, which is accepted. Only a key that is
        // missing altogether is an error here.
        if (!section) {
            StringBuffer reason;
            fail(source, reason.appendFormat("no section \"%s\"", component).text());
        }
        if (!section.IsNull() && !section.IsMap())
            failAt(section, "the section has to consist of named options");
    }

    /// Returns whether a section may be for another program, or have what anchors refer to.
    bool isForOthers(const std::string &name, const YAML::Node &section) const
    {
        // If the comparison finds a name that was probably meant, the section counts as misspelt
        // and is reported, instead of being skipped as foreign. A single value at the top level is
        // never taken as belonging to others.
        MeantName meant = form->compare(name);
        meant.compare(target.queryName());
        return (section.IsMap() || section.IsSequence()) && !form->find(name) && meant.queryMeant().empty();
    }

    std::string nameOf(const YAML::Node &node) const
    {
        if (!node.IsScalar())
            failAt(node, "the name of an option has to be a text");
        return node.Scalar();
    }

    /// `known` describes the options of this map; null: they are not checked.
    void applyMap(IPropertyTree &element, const YAML::Node &map, unsigned depth, const OptionForm *known)
    {
        // The section itself has depth 1. applyMap() and applyList() call each other, so this
        // check also limits the recursion.
        if (depth == maxPTreeDepth)
            failAt(map, "nested too deeply");
        for (const auto &entry : map) {
            const std::string name = nameOf(entry.first);
            const YAML::Node &value = entry.second;
            const OptionForm *option = known ? known->find(name) : nullptr;
            // A wrong option is left out and the loop goes on, so that one attempt shows the
            // mistakes in the other options too.
            if (const std::string mistake = known ? findMistake(element, name, value, *known) : ""; !mistake.empty()) {
                note(entry.first, mistake);
                continue;
            }
            requireName(source, name);
            if (!value.IsMap()) // two maps are merged
                refuseSecond(map, entry.first);
            // A null value fits none of these cases, so what an earlier source has set stays.
            if (value.IsScalar())
                element.setAttribute(("@" + name).c_str(), value.Scalar().c_str());
            else if (value.IsMap())
                applyMap(*element.ensureChild(name.c_str()), value, depth + 1, option);
            else if (value.IsSequence())
                applyList(element, name.c_str(), value, depth + 1, option);
        }
    }

    /// Returns what is wrong with an option, or an empty text.
    std::string findMistake(const IPropertyTree &element, const std::string &name, const YAML::Node &value,
                            const OptionForm &place) const
    {
        const OptionForm *option = place.find(name);
        if (!option)
            return value.IsNull() && lacksBlank(name) ? "write \"" + addBlank(name) + "\", with a space after the colon"
                                                      : form->describeUnknown(name, place, element.queryName());
        if (value.IsNull()) // a section whose lines are all comments says nothing
            return option->kind == OptionForm::Section ? "" : name + " has no value. Write one, or remove this line";
        // A list is accepted for a value too; applyList() checks its entries.
        if (option->kind == OptionForm::Value) {
            if (value.IsMap())
                return name + " has to be a value, without options below it";
            const std::string wanted = value.IsScalar() ? option->refuseValue(value.Scalar().c_str()) : "";
            return wanted.empty() ? "" : name + " should be " + wanted + ", not '" + value.Scalar() + "'";
        }
        // A single text cannot hold options, so it is refused for every kind that gets here. A
        // list is refused only for a Section.
        if (value.IsScalar() || (value.IsSequence() && option->kind == OptionForm::Section))
            return name + " has to be followed by lines with its options, such as \"" + option->names.begin()->first +
                   ": VALUE\"";
        return {};
    }

    /// Refuses an option that was given before, because one of the two would be lost. It could say who has access.
    void refuseSecond(const YAML::Node &map, const YAML::Node &name) const
    {
        // is() compares identity, so the search stops at the entry itself and only looks at those
        // before it. With "allow" and then "Allow", the second one is refused and its position is
        // reported.
        for (const auto &entry : map) {
            if (entry.first.is(name))
                return;
            if (entry.first.IsScalar() && name.IsScalar() &&
                equalNoCase(entry.first.Scalar().c_str(), name.Scalar().c_str()))
                failAt(name, (name.Scalar() + " is given twice. " +
                              (entry.second.IsScalar() ? "Write it once, or begin another entry with \"- \""
                                                       : "Write a single one with what you need of both"))
                                 .c_str());
        }
    }

    // Replaces everything that had the name of the list. An empty list is an empty attribute: otherwise it would look
    // like an option that is missing, and a list of those who have access would let everybody in.
    void applyList(IPropertyTree &element, const char *name, const YAML::Node &list, unsigned depth,
                   const OptionForm *option)
    {
        element.setAttribute((std::string("@") + name).c_str(), list.size() ? nullptr : "");
        // Lists of two sources are not joined: if the defaults have the entries a and b and a file
        // has only c, then only c remains.
        while (IPropertyTree *old = element.queryChildNamed(name))
            element.removeChild(old);
        for (const YAML::Node &item : list) {
            if (item.IsSequence())
                failAt(item, "a list cannot contain a list");
            if (const std::string mistake = option ? findMistake(name, item, *option) : ""; !mistake.empty()) {
                note(item.IsNull() ? list : item, mistake); // an empty entry has no place of its own
                continue;
            }
            // Only reached without a form, because findMistake() reports empty entries.
            if (item.IsNull())
                continue;
            // Each entry becomes a child with the name of the list: "allow: [a, b]" gives two
            // elements "allow" with the texts a and b.
            Owned<IPropertyTree> child(createPTree(name, configurationFlags));
            // The depth is not raised again, because the caller of applyList() has already counted
            // this level.
            if (item.IsMap())
                applyMap(*child, item, depth, option);
            else
                child->writeText(nullptr, item.Scalar().c_str());
            element.addChild(nullptr, child.detach());
        }
    }

    /// Returns what is wrong with an entry of a list, or an empty text.
    static std::string findMistake(const char *list, const YAML::Node &item, const OptionForm &option)
    {
        const std::string entry = std::string("an entry of ") + list;
        if (item.IsNull())
            return entry + " is empty. Write what belongs there, or remove this line";
        if (option.kind == OptionForm::Value)
            return item.IsMap() ? entry + " has to be a text" : "";
        if (item.IsMap())
            return {};
        // Only a text is left here: applyList() has thrown for a list within a list.
        return lacksBlank(item.Scalar())
                   ? "write \"" + addBlank(item.Scalar()) + "\", with a space after the colon"
                   : entry + " has to consist of options, such as \"" + option.names.begin()->first + ": VALUE\"";
    }

    static StringBuffer &describePlace(const YAML::Node &node, StringBuffer &out)
    {
        return out.appendFormat("line %d, column %d: ", node.Mark().line + 1, node.Mark().column + 1);
    }

    /// Adds a mistake to those that the reader reports together at the end.
    void note(const YAML::Node &node, const std::string &what)
    {
        StringBuffer place;
        mistakes.append(mistakes.empty() ? "" : "\n  ").append(describePlace(node, place).text()).append(what);
    }

    // For errors after which reading cannot go on. The message contains this error alone, without
    // the collected mistakes.
    [[noreturn]] void failAt(const YAML::Node &node, const char *what) const
    {
        StringBuffer reason;
        fail(source, describePlace(node, reason).append(what).text());
    }

    IPropertyTree &target;
    // Borrowed, and has to outlive this object. For a --config file it points into the argument
    // itself.
    const char *source;
    const OptionForm *const form;
    std::string mistakes;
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
    // fread() returns 0 both at the end and after an error, and ferror() tells them apart. The
    // code is saved before fclose(), which may change errno.
    int error = ferror(file) ? errno : 0;
    fclose(file);
    if (error)
        fail(path, strerror(error));
    return text;
}

// ---- Environment and command line ----------------------------------------------------------------------------------

/// Variables with this prefix may be for other programs, so those that are no options stay in the tree, and do no harm.
constexpr const char *environmentSource = "the environment";

// Sets an option. The last step is an attribute, and those before it are elements.
void applyOption(IPropertyTree &target, const char *source, std::string_view option, std::string_view separator,
                 const char *value, const OptionForm *form)
{
    // With the separator ".", "log.level" takes two rounds: "log" finds or creates a child
    // element, and "level" is the last step and becomes its attribute "@level".
    IPropertyTree *element = &target;
    for (const OptionForm *place = form;;) {
        size_t end = option.find(separator);
        std::string step(option.substr(0, end));
        requireName(source, step);
        const OptionForm *known = place ? place->find(step) : nullptr;
        // This compares pointers, not texts, so a caller has to pass `environmentSource` itself to
        // get the milder rules. After an unknown step `place` is null, and the steps below it are
        // not checked.
        if (place && !known && source != environmentSource)
            fail(source, form->describeUnknown(step, *place, element->queryName()).c_str());
        const bool isLast = end == std::string_view::npos;
        // A value has to be the last step and any other kind must not be. The environment may end
        // at a section, but steps below a value are refused there too.
        const bool isWhole = !known || isLast == (known->kind == OptionForm::Value);
        if (!isWhole && !(isLast && source == environmentSource))
            fail(source,
                 (step + (isLast ? " is a section: add the name of one of its options" : " has no options")).c_str());
        // A recognised option with a bad value is an error even if it comes from the environment.
        if (const std::string wanted = known && isLast ? known->refuseValue(value) : ""; !wanted.empty())
            fail(source, (step + " should be " + wanted + ", not '" + value + "'").c_str());
        place = known;
        if (isLast) {
            element->setAttribute(("@" + step).c_str(), value);
            return;
        }
        element = element->ensureChild(step.c_str());
        option.remove_prefix(end + separator.size());
    }
}

/// These variables are not options. They are read where they are needed, before the configuration is loaded.
constexpr std::string_view notOptions[] = {"HOST", "SECRETS", "SENTINEL"};

void applyEnvironment(IPropertyTree &target, const char *prefix, const OptionForm *form)
{
    std::string start = std::string(prefix) + "_";
    for (char **entry = environ; entry && *entry; ++entry) {
        std::string_view variable = *entry;
        size_t assign = variable.find('=');
        // With the prefix QUIRN, `start` has 6 characters. QUIRN_LOG__LEVEL=3 has its "=" at 16,
        // which leaves the name LOG__LEVEL. QUIRN_=3 has it at 6 and is skipped, since its name is
        // empty.
        if (!variable.starts_with(start) || assign == std::string_view::npos || assign <= start.size())
            continue;
        const std::string_view name = variable.substr(start.size(), assign - start.size());
        const std::string_view value = variable.substr(assign + 1);
        // Kubernetes sets QUIRN_PORT=tcp://10.0.0.1:9876 for a service called "quirn".
        const bool isAddress = value.starts_with("tcp://") || value.starts_with("udp://");
        // An empty variable is ignored, so it cannot clear an option. value.data() may be passed
        // as a C string because the view reaches to the end of the variable.
        if (!value.empty() && !isAddress &&
            std::find(std::begin(notOptions), std::end(notOptions), name) == std::end(notOptions))
            applyOption(target, environmentSource, name, "__", value.data(), form);
    }
}

constexpr std::string_view configOption = "--config=";

void applyArguments(IPropertyTree &target, const char *const *argv, const OptionForm *form)
{
    for (; *argv; ++argv) {
        std::string_view argument = *argv;
        if (argument == "--config")
            fail("the command line", "--config has no file; write --config=FILE");
        size_t assign = argument.find('=');
        if (!argument.starts_with("--") || argument.size() == 2 || argument.starts_with(configOption)) {
            // Catches options with too few dashes. "port=80" has start 0 and "-port=80" has start
            // 1; both give the name "port" and the advice to write --port=80. Other arguments
            // without two dashes are ignored.
            const size_t start = argument.starts_with('-');
            if (form && assign != argument.npos && form->find(argument.substr(start, assign - start)))
                fail("the command line", ("write --" + std::string(argument.substr(start))).c_str());
            continue;
        }
        const char *value = assign == std::string_view::npos ? "true" : *argv + assign + 1; // "--NAME" is for flags
        // "--log.level=3" has its "=" at 11, so the option is "log.level". Without a "=", the
        // first substr() keeps the whole argument.
        applyOption(target, "the command line", argument.substr(0, assign).substr(2), ".", value, form);
    }
}

IPropertyTree *readLegacyFile(const char *path)
{
    try {
        return createPTreeFromXMLFile(path, configurationFlags);
    } catch (IException *e) {
        // Exceptions are thrown as counted pointers, so this releases the old one when fail()
        // throws its replacement.
        Owned<IException> failure(e);
        fail(path, messageOf(*e).c_str());
    }
}

// ---- The process's configuration -----------------------------------------------------------------------------------

Mutex componentLock;
Owned<IPropertyTree> componentConfig GUARDED_BY(componentLock);

} // namespace

IPropertyTree *loadConfiguration(const char *defaultYaml, const char *const *argv, const char *component,
                                 const char *envPrefix, const char *legacyFile, const OptionForm *form)
{
    Owned<IPropertyTree> config;
    // An existing XML file replaces the built-in defaults completely. If it exists but cannot be
    // read, the loading fails and does not fall back to them.
    if (legacyFile && access(legacyFile, F_OK) == 0) {
        config.take(readLegacyFile(legacyFile));
        // YAMLSource looks for the section that has the name of the root, so the root needs the
        // component's name whatever the file calls it.
        config->rename(component);
    } else {
        config.take(createPTree(component, configurationFlags));
        if (defaultYaml)
            YAMLSource(*config, "the built-in defaults", form).apply(defaultYaml);
    }

    // Skips the program name. An argv that is null or empty gives null, and both uses below are
    // skipped.
    const char *const *arguments = argv && *argv ? argv + 1 : nullptr;
    // The files are applied in the order given, and before the environment and the other options,
    // wherever they stand on the command line.
    for (const char *const *argument = arguments; argument && *argument; ++argument)
        if (std::string_view(*argument).starts_with(configOption)) {
            const char *path = *argument + configOption.size();
            YAMLSource(*config, path, form).apply(readFile(path));
        }
    if (envPrefix)
        applyEnvironment(*config, envPrefix, form);
    if (arguments)
        applyArguments(*config, arguments, form);

    // One reference goes to the shared variable and one to the caller. `old` is declared before
    // the lock, so it is destroyed after it, and the previous tree is released without holding the
    // lock.
    Owned<IPropertyTree> old(config.getLink());
    LockScope lock(componentLock);
    std::swap(componentConfig, old);
    return config.detach();
}

IPropertyTree *getComponentConfig()
{
    LockScope lock(componentLock);
    // Before the first load, or after a release, callers share one empty tree and do not get null.
    // The caller owns the returned reference.
    if (!componentConfig)
        componentConfig.take(createPTree("", configurationFlags));
    return componentConfig.getLink();
}

void releaseComponentConfig()
{
    // Declared before the lock for the same reason as in loadConfiguration(). Those who still hold
    // a reference keep the old tree.
    Owned<IPropertyTree> old;
    LockScope lock(componentLock);
    std::swap(componentConfig, old);
}

// ---- Other trees ---------------------------------------------------------------------------------------------------

namespace {

// Presents a fixed tree through the interface for trees that can change. The tree is never
// replaced, so the version can be constant.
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

// Takes over the caller's reference to the tree; it is released together with the returned object.
ISyncedPropertyTree *createSyncedPropertyTree(IPropertyTree *taken) { return new SyncedPropertyTree(taken); }
