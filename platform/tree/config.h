#pragma once

#include "platform/core/refcount.h"
#include "platform/core/text.h"
#include "platform/tree/tree.h"

#include <string>

struct OptionForm;

/// Loads the configuration of this process. It is one element that has the name of the component, and its options are
/// attributes.
///
/// The sources are, in this order, and later ones override earlier ones:
/// - the legacy XML file if it exists, otherwise the default YAML
/// - the YAML file of "--config=FILE"
/// - the environment (PREFIX_option, PREFIX_child__option)
/// - the command line (--option=value, --child.option=value, --option).
///
/// `argv` ends with a null, and its first entry is the program. Errors have the code 3014 and name the source.
///
/// If `form` is not null, everything that it does not have is refused. There are two exceptions, of which a node only
/// warns (readOptions in kzn/kznmain/options.cpp): the legacy file, and variables of the environment, because they may
/// be for other programs.
[[nodiscard]] IPropertyTree *loadConfiguration(const char *defaultYaml, const char *const *argv, const char *component,
                                               const char *envPrefix, const char *legacyFile,
                                               const OptionForm *form = nullptr); // new reference
/// New reference to the same tree, which is empty before the configuration is loaded.
[[nodiscard]] IPropertyTree *getComponentConfig();
void releaseComponentConfig();

/// A tree that its owner renews, such as certificates.
class ISyncedPropertyTree : public IInterface
{
public:
    /// Returns a new reference to the current tree, or null if there is none.
    [[nodiscard]] virtual IPropertyTree *getTree() const = 0;
    virtual bool isValid() const = 0; // returns whether there is a tree
    /// Increases when the tree is renewed; objects made from the old tree then have to be made again.
    virtual unsigned getVersion() const = 0;
};
/// Returns one that is never renewed. `taken` may be null.
ISyncedPropertyTree *createSyncedPropertyTree(IPropertyTree *taken);

// ---- Places and values that the configuration gives --------------------------------------------------------------

// The directories of the node. All programs ask here, and so find what the node has. `Directories` in the configuration
// can name each of them: "data", "data2" to "data4", "store", "query", "spill" and "temp". "{component}" and
// "{instance}" are replaced in these texts. The paths are absolute, and have no separator at the end. The directories
// need not exist.

std::string getDataDirectory(unsigned replicationLevel); // from 0 to 3. Default: "data" in the working directory
std::string getStoreDirectory();                         // default: "store" in the working directory
std::string getQueryDirectory();                         // default: "queries" in the working directory
std::string getSpillDirectory();                         // default: beside the queries
/// Default: a private directory of this user in $TMPDIR or /tmp, which is made if it does not exist.
std::string getTempDirectory();

bool getPackageFolder(StringBuffer &out); // ends with a separator; returns false if the folder is not known
/// Returns "@value" of the element "EnvironmentValue" that has this "@name": null, or a malloc text that the caller
/// owns.
char *getPlatformEnvironmentValue(const char *name);
/// Reads an attribute of the element "expert"; `name` has no "@".
int getExpertOptionInt(const char *name, int defaultValue);
