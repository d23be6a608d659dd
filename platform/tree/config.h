#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/tree/tree.h"

/// The configuration of this process: one element named as the component, its options being attributes.
/// Later sources win: the legacy XML file when it exists, else the default YAML; the YAML file of "--config=FILE"; the
/// environment (PREFIX_option, PREFIX_child__option); the command line (--option=value, --child.option=value,
/// --option). argv ends with a null, and entry 0 is the program. Errors are 3014 and name the source.
[[nodiscard]] IPropertyTree *loadConfiguration(const char *defaultYaml, const char *const *argv, const char *component,
                                               const char *envPrefix, const char *legacyFile); // new reference
[[nodiscard]] IPropertyTree *getComponentConfig(); // new reference to the same tree; an empty one before loading
void releaseComponentConfig();

/// A tree that its owner renews, such as certificates.
class ISyncedPropertyTree : public IInterface
{
public:
    [[nodiscard]] virtual IPropertyTree *
    getTree() const = 0;                     // new reference to the present tree; null when there is none
    virtual bool isValid() const = 0;        // there is a tree
    virtual unsigned getVersion() const = 0; // grows with each renewal: rebuild what was made from the tree
    virtual void setTree(IPropertyTree *taken) = 0;
};
ISyncedPropertyTree *createSyncedPropertyTree(IPropertyTree *taken); // null allowed

// ---- Places and values that the configuration gives --------------------------------------------------------------

/// The category ("query", "data", "data2" ... "data4", "spill", "temp") is an attribute of `directories`, in whose
/// value
/// "{component}" and "{instance}" are replaced. False: not configured.
bool getConfigurationDirectory(const IPropertyTree *directories, const char *category, const char *component,
                               const char *instance, StringBuffer &out);

/// Where data files lie, by replication level 0 to 3. Not set: "data" to "data4" below the working directory.
void setBaseDirectory(const char *directory, unsigned replicationLevel);
const char *queryBaseDirectory(unsigned replicationLevel);

/// The configured directory, else a private one of this user below $TMPDIR or /tmp. Made when missing; no separator at
/// the end.
StringBuffer &getSpillFilePath(StringBuffer &out, const char *component);
StringBuffer &getTempFilePath(StringBuffer &out, const char *component);

bool getPackageFolder(StringBuffer &out); // ends in a separator; false: unknown
/// A malloc text of the caller, or null: "@value" of the element "EnvironmentValue" with that "@name".
char *getPlatformEnvironmentValue(const char *name, const char *defaultValue);
int getExpertOptionInt(const char *name, int defaultValue); // attribute `name`, without "@", of the element "expert"
