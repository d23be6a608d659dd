/*
 * Describes the options of a node as data: each row gives a name, a type, a default, a check, a
 * target and a description. A check may change a value in place or throw, and a target is a
 * variable or an action that receives the value. Rows are grouped by the step that reads them, and
 * sections give the groups their headings. Some defaults and checks read globals that other rows
 * set, such as `traceLevel`, `localAgent` or `maxFilesOpen`, so those rows have to take effect
 * first. The helpers stand above the table because its initializer uses them, and the last
 * definition applies the defaults while the program's globals are initialized.
 */
#include "kzn/kznmain/optiontable.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznmain/options.h"
#include "platform/core/clock.h"
#include "platform/core/error.h"
#include "platform/core/process.h"
#include "platform/environment/nas.h"
#include "platform/index/keycache.h"
#include "platform/io/crypt.h"
#include "platform/io/secret.h"
#include "platform/observe/log.h"
#include "platform/observe/span.h"
#include "platform/remotefile/remotefile.h"
#include "platform/rowmem/rowmem.h"
#include "platform/threads/cpu.h"
#include "platform/tree/tree.h"
#include "platform/udp/topology.h"
#include "platform/web/websettings.h"
#include "platform/workunit/graphcache.h"

#include <algorithm>

// These are targets in the table, so they have to exist before it.
StartupOptions startupOptions;
// Receives values from rows of the steps Places, Logging and Main. Some of them only make sense
// together: `mtuPayload` 0, for example, leaves the size of a datagram to `jumboFrames`, and
// `totalMemoryLimit` is weighed against `memory`. A row that stores here has therefore not yet put
// its option into effect.
PendingOptions pendingOptions;
// One object serves the whole list of listeners, because the rows of the step Farm describe a
// single entry of `QuirnFarmProcess`. The values of one listener have to be used or copied before
// the rows are read for the next entry, which overwrites them.
FarmOptions farmOptions;
// Holds one access rule at a time, like `farmOptions` holds one listener. The default of
// `@allowBlind` is taken from `allow` in this object, so `allow` has to be stored first. The row
// of `@allow` stands above that of `@allowBlind`; keep them in this order.
AccessOptions accessOptions;
// Filled by two groups of the step Topology that stand far apart in the table: the layout of the
// cluster, and `expert/@addDummyNode` among the options for a single query.
TopologyOptions topologyOptions;

namespace {

// Fills two different columns of a row: the second name, if an option has just one, and the
// default of a text option that has no value unless it is configured. Code behind such a text
// target has to expect a null pointer.
constexpr const char *none = nullptr;
// The check of rows that take each value as it was read. Like the other constants here that have
// constructors, it is initialized in the order of definition within this file, so it has to stay
// above `optionTable`, whose initializer uses it.
const OptionCheck any = nullptr;
// Which section such a group continues depends on its position alone. If a group with this
// constant is moved, or a group with a heading of its own is put before it, its options appear
// under another heading, although they are still read in the same step.
constexpr OptionSection sameSection = {nullptr, nullptr}; // the options belong to the previous section, but another
                                                          // step reads them
constexpr const char *withoutEffect = "";                 // older configurations may have such an option
using enum OptionType;

// Makes a target that calls a function with the checked value instead of storing it in a variable.
// Rows use it if a value needs a conversion or a setter, with a lambda or with one of the
// functions below, such as `readLazyOpen`. The actions get the value as const: changing it is the
// task of the checks.
OptionTarget by(OptionTarget::Action action) { return OptionTarget(action); }
// Both are default-constructed and so have the same content: neither names a variable or an
// action. The two names tell the reader of the table why nothing is stored. A row that gets a real
// target must not keep a second reader elsewhere, or the two could disagree. The description
// `withoutEffect` is independent of this: `@topologyServers` has it together with a variable as
// target.
const OptionTarget noEffect, readElsewhere; // options with `readElsewhere` are read by name, and the code that reads
                                            // them repeats the default

// ---- Defaults that depend on something --------------------------------------------------------------------------

int64_t quietOnce(int64_t level) { return runOnce ? 0 : level; }
// The function yields the value and the text describes it for readers, so a change to one needs
// the same change to the other. `runOnce` is read when the function is called, not when this
// constant is built. Four trace levels share this default, and each gets it on its own:
// `traceLevel: 5` leaves `udpTraceLevel` at 1.
const OptionDefault levelUnlessOnce([] { return quietOnce(1); }, "1; 0 when a single query runs");
// Default of `@stdlog`. It looks at the variable `traceLevel`, so that has to hold its final value
// before this default is asked for; the row of `@traceLevel` stands above in the same group. With
// `traceLevel` 3 the result is 1, with 0 it is 0, and standard error stays quiet unless
// `@forceStdLog` is set.
const OptionDefault whenTracing([] { return int64_t(traceLevel != 0); }, "true unless `traceLevel` is 0");
// Builds the default for the number of files that stay open after a cleanup. The result holds a
// function, so the division happens when the default is needed and follows a configured maximum.
// The maximum has to be stored by then, which is why the rows of the maxima stand above those of
// the minima.
OptionDefault halfOf(SettingLocality where)
{
    // The lambda names its array index itself and captures nothing, so it does not depend on
    // `where`, which no longer exists when the lambda runs. With the default maximum of 20000 the
    // result is 10000.
    if (where == LocalFiles)
        return OptionDefault([] { return int64_t(maxFilesOpen[LocalFiles] / 2); }, "half of `maxLocalFilesOpen`");
    // Every value of `where` other than `LocalFiles` ends here. The default maximum of 1000 gives
    // 500, and an odd maximum is rounded down: 5 gives 2. For a maximum of at least 1 the half is
    // always smaller, so the default passes `belowMaximum`.
    return OptionDefault([] { return int64_t(maxFilesOpen[RemoteFiles] / 2); }, "half of `maxRemoteFilesOpen`");
}

// ---- Checks -----------------------------------------------------------------------------------------------------

/// Limits a number by what this machine has. Other machines may have the same configuration.
void keepBelow(OptionValue &value, int64_t most)
{
    // A value without a name is cut without a message, and the test also keeps a null pointer away
    // from `%s`. The warning has to come before the assignment below, because it shows the number
    // as it was given.
    if (value.number > most && value.name)
        logOperatorWarning("%s cannot be %lld - using %lld", value.name, (long long)value.number, (long long)most);
    // Works for values with and without a name. Only the upper end is handled: a number below
    // `most`, also a negative one, stays as it is. With `most` 32, 100 becomes 32 and 8 stays 8.
    value.number = std::min(value.number, most);
}

// Both ends belong to the ranges. Port 0 has to be accepted, because for a listener it means that
// workunits are taken from queues. In `bits32`, -1 and 4294967295 are two spellings of the same 32
// bits, so a user can ask for all bits without knowing the large number.
constexpr OptionRange portNumber{0, 65535}, bits32{-1, UINT32_MAX}; // -1: all bits
/// Refuses what is less, because the node could not work with it. What is more than any machine needs is cut.
OptionCheck within(int64_t least, int64_t most, OptionCheck::Correct correct = nullptr)
{
    // The two ends are given to different mechanisms. `OptionRange` gets only the lower end, and
    // `OptionLimits` only the upper one: its own lower end is INT64_MIN, so that it never raises a
    // number that should be refused. With `within(1, 5000)`, 0 is refused and 6000 becomes 5000.
    // `correct` is an extra function for what the two cannot express, such as `atLeastOne`.
    return {OptionRange{least}, OptionLimits{INT64_MIN, most}, correct};
}

// Bounds `numThreads` of a listener, `serverThreads` and `agentThreads`, each for itself. It is no
// limit for the sum: several listeners and the agents can together have more threads than this.
constexpr int64_t mostThreads = 5000; // of one kind
// Bounds `requestArrayThreads` and `parallelQueryLoadThreads`. A configured 300 becomes 256, and
// the node starts all the same.
constexpr int64_t mostHelpers = 256;  // threads for one purpose
// Bounds numbers of waiting packets, requests and rows, such as `udpQueueSize` and
// `perChannelFlowLimit`. The two options of the log queue allow ten times as much, 1000000
// messages.
constexpr int64_t mostQueued = 100000;

/// Sets the number of threads for each packet of such a request.
void threadsOfAggregate(OptionValue &value)
{
    // At least 1, even if the number of cores is reported as 0. Otherwise the limit below would be
    // 0, and the option would end up with 0 threads instead of one for each core.
    const int64_t cpus = std::max(queryMachineCpus(), 1u);
    // On a machine with 8 cores the limit is 32, so a configured 100 becomes 32. The limit is
    // taken from the machine and not from a constant, as the same configuration may be used on
    // machines of different size.
    keepBelow(value, 4 * cpus);
    // 0 stands for "one for each core" in the configuration and is replaced here, so the code that
    // reads `parallelAggregate` gets a real number of threads. With 8 cores, 0 becomes 8, which is
    // below the limit of 32 and needs no further check.
    if (value.number == 0)
        value.number = cpus;
}

/// Limits a size in MiB to the machine's memory.
void cacheSize(OptionValue &value)
{
    // Queried once, in the first call, and kept for the three cache options that share this check.
    // The shift turns bytes into MiB, the unit of these options: 17179869184 bytes are 16384 MiB.
    static const int64_t memory = int64_t(queryMachineMemory() >> 20);
    // If the memory is reported as 0 or as less than 1 MiB, there is nothing to compare with, and
    // INT32_MAX takes its place instead of a limit of 0 that would turn the caches off. Each cache
    // is compared on its own, so the three sizes together can still exceed the memory.
    keepBelow(value, memory > 0 ? memory : INT32_MAX);
}

// Turns the option off if the agents run inside the node's process. Since the check changes the
// value before the target sees it, the action of `@encryptInTransit` does not ask for a key in
// that case. `localAgent` has to be known by then; its row belongs to the same step and stands
// further up.
void notWithLocalAgent(OptionValue &value) { value.number = value.number && !localAgent; }

// Overrides the configuration, not only the default: `copyResources: true` still gives 0 when
// `oneShotQuirn` is set. Otherwise the value keeps its meaning and becomes exactly 0 or 1.
// `oneShotQuirn` has to be set before the step Main reads its options.
void offWhenOneShot(OptionValue &value) { value.number = value.number && !oneShotQuirn; }

// Counterpart of `offWhenOneShot`. The two belong together: when files are not copied to this
// machine, reading them where they are has to be allowed, or a single query could not use files of
// other machines. Change one only with a look at the other.
void onWhenOneShot(OptionValue &value) { value.number = value.number || oneShotQuirn; }

// Converts milliseconds to nanoseconds. 0 and all ones mean "never".
constexpr OptionRange msOrNever{-1, UINT32_MAX};
// Check for `@localFilesExpire` and `@remoteFilesExpire`. It changes the unit of the value, so it
// must run exactly once for each value, and `maxFileAgeNS` holds nanoseconds although the options
// are given in milliseconds. Every spelling of "never" leaves as -1.
void fileAge(OptionValue &value)
{
    // The conversion to 32 bits makes -1 and 4294967295 the same number, so that one comparison
    // covers both. Nothing else is lost, because `msOrNever` admits only numbers that fit into 32
    // bits, and -1.
    uint32_t ms = uint32_t(value.number);
    // The product is calculated with 64 bits, since 32 bits would overflow from 4295 ms on. An
    // hour, 3600000 ms, becomes 3600000000000 ns, and the largest possible input, 4294967294 ms,
    // gives about 4.3e15, far below the end of int64_t.
    value.number = ms == 0 || ms == UINT32_MAX ? -1 : int64_t(ms) * 1000000;
}

// Refuses a minimum that is not below the maximum, because closing files down to the minimum would
// then close none. It compares with the variable `maxFilesOpen`, not with the configuration, so
// the maximum has to be stored before this check runs. The kind of file is a template argument, so
// each instance is a plain function that fits the check column of a row.
template <SettingLocality where> void belowMaximum(OptionValue &value)
{
    // Completes both option names in the message, which is shared by the two instances:
    // `minLocalFilesOpen` and `maxLocalFilesOpen`, or the same with `Remote`.
    const char *what = where == LocalFiles ? "Local" : "Remote";
    // Equal numbers are refused, too: with a maximum of 20000, 19999 passes and 20000 does not.
    // The conversion to unsigned makes a negative number very large, so -1 becomes 4294967295 and
    // is refused without a test of its own. A maximum of 0 leaves no valid minimum, not even the
    // default, so it stops the node here.
    if (unsigned(value.number) >= maxFilesOpen[where])
        throwErrorf(MSGAUD_operator, errorSettings,
                    "Invalid settings - min%sFilesOpen should be less than max%sFilesOpen", what, what);
}

// Raises 0 to 1 for `@parallelQueryLoadThreads`, whose range admits 0, so older habits of writing
// 0 do no harm and loading always has a thread. The template argument is needed because
// `value.number` and the literal 1 have different types, from which std::max cannot deduce a
// single one.
void atLeastOne(OptionValue &value) { value.number = std::max<int64_t>(value.number, 1); }

// Corrects both ends with a warning and lets the node start, unlike `within`, which refuses a
// number that is too small. The row passes an empty `OptionRange()` along with this function, so
// that a wrong number gets as far as this.
void timeToLive(OptionValue &value)
{
    // The time to live is a field of eight bits in an IP header, so 255 is the largest number that
    // a datagram can carry.
    constexpr int64_t most = 255;
    if (value.number < 0) {
        // Reports the number as it was configured and therefore comes before the assignment. The
        // name is written out in the text, as this check belongs to one option.
        logOperatorWarning("multicastTTL value (%lld) invalid, must be >=0, resetting to %u", (long long)value.number,
                           1);
        // A negative number becomes 1, the default of the option, and not the nearest valid number
        // 0: datagrams with 0 would not leave the machine. An explicit 0 is valid and stays.
        value.number = 1;
    } else if (value.number > most) {
        // The cast is needed for the format: `most` has 64 bits, while `%u` takes an unsigned int.
        logOperatorWarning("multicastTTL value (%lld) invalid, must be <=%u, resetting to maximum",
                           (long long)value.number, unsigned(most));
        // Here the nearest valid number is taken, as a large number asks for a long way: 300
        // becomes 255.
        value.number = most;
    }
}

// Replaces a timeout of 0, so that the transport always has a time within which datagrams are
// acknowledged. The default of the row is built in, so 0 can come from the configuration or from
// that default; the message covers both with "bad or missing".
void flowAckTimeout(OptionValue &value)
{
    // Only 0 is replaced. Each other number, however small or large, passes without a message.
    if (value.number != 0)
        return;
    // Set in every case, also with a local agent, so later code need not handle 0. The number
    // appears again in the message below; change both together.
    value.number = 5;
    // With a local agent the message is left out, because the agents run inside the process and
    // the setting is then of little interest to the user.
    if (!localAgent)
        logUserError("Bad or missing value for udpFlowAckTimeout - using %u", 5);
}

/// With 0, which is possible, the node waits for silent nodes without end.
void warnOfEndlessWait(OptionValue &value)
{
    // Only warns: the 0 stays in force, as the message says. `value.name + 1` leaves out the first
    // character, which is the `@` of the two options that use this check, so the user reads
    // `udpRequestDeadTimeout`. An option with a path such as `expert/@...` would lose its first
    // letter instead and needs another way to print its name.
    if (value.number == 0 && !localAgent)
        logUserError("Bad value for %s - using 0", value.name + 1);
}

// Refuses a wrong size instead of correcting it. All nodes have to get along with each other's
// datagrams, so a node should not silently choose a size that differs from the configured one.
void payloadSize(OptionValue &value)
{
    // Both ends are valid: 1400 and 9000 pass, 1399 and 9001 throw. 0 is let through because it is
    // the default and means that the size follows from `jumboFrames`; without the first test,
    // every node without this option would fail to start.
    if (value.number != 0 && (value.number < 1400 || value.number > 9000))
        throwError(MSGAUD_operator, errorSettings, "Invalid settings - mtuPayload should be between 1400 and 9000");
}

// Makes an option that is present but empty look like one that is missing. Code behind options
// such as `aclName`, `passphrase` or `loadWorkunit` can then decide by a test for null alone. Text
// options with the check `any` do not get this treatment, and their readers have to tell the two
// cases apart themselves if it matters.
void noneWhenEmpty(OptionValue &value)
{
    // The pointer is tested before the character, because an option that is not configured has no
    // text at all. Only the pointer in the value changes; the text it pointed to is left alone.
    if (value.text && !*value.text)
        value.text = nullptr;
}

// Catches a size without a unit. The row has the type Size, so a plain number counts as bytes:
// `totalMemoryLimit: 4` asks for 4 bytes, which hardly anybody means. The check stops the node
// with a message that shows the likely intention.
void memorySize(OptionValue &value)
{
    // The limit is 1 MiB, 1048576 bytes, which itself is accepted. 0 is left out because it
    // selects the default size. For 4, the message proposes `4M` and explains that 4 are bytes,
    // which is why the number is passed twice. A negative number is refused as well.
    if (value.number && value.number < 1 << 20)
        throwErrorf(MSGAUD_operator, errorSettings,
                    "Invalid settings - %s should be a size such as %lldM, but %lld are bytes", value.name + 1,
                    (long long)value.number, (long long)value.number);
}

// ---- Actions ----------------------------------------------------------------------------------------------------

void readLazyOpen(const OptionValue &value)
{
    // The option is a text because it has three values, of which `smart` is no boolean. A missing
    // text is treated like `smart`, the default of the row, and upper and lower case make no
    // difference.
    if (!value.text || equalNoCase(value.text, "smart")) {
        // `smart` depends on the number of restarts: 0, the first start, opens all files before
        // serving, while 1 or more serves at once. `restarts` is stored by the step Logging and
        // this option is read in the step Main, so Logging has to run first.
        lazyOpen = restarts != 0;
        // Leaves before the configuration is read as a boolean, since `smart` would not be a
        // meaningful one.
        return;
    }
    // Reads the same option again, this time as a boolean, so that `true` and `false` are
    // understood in the same spellings as for other options. It goes to `topology` by name and not
    // through `value`, so the name here has to match the row, and a new second name for the option
    // would have to be added here, too.
    lazyOpen = topology->readBool("@lazyOpen");
}

// Turns the name of a mode into the setting for files with a different layout. The names are known
// to `getTranslationMode` alone, so a new mode needs no change here, only in the description of
// the row.
void readFieldTranslation(const OptionValue &value)
{
    // The exception is caught to be replaced: the one from the parser need not name the option,
    // and whoever wrote the configuration needs to know which line to change.
    try {
        // If the text is no known mode, this throws before the assignment, so
        // `fieldTranslationEnabled` keeps its previous value.
        fieldTranslationEnabled = getTranslationMode(value.text, false);
    } catch (IException *e) {
        // The exception is a pointer to a counted object, and whoever catches it owns a reference.
        // It has to be given back here, since the next statement leaves the handler and the
        // pointer would be lost.
        e->Release();
        // Throws a new exception with the text as it was configured. A wrong mode therefore stops
        // the node, unlike a wrong `backgroundCopyClass`, which is only ignored: reading files
        // with the wrong translation would affect results, while the copy class only affects
        // speed.
        throwErrorf(MSGAUD_operator, errorSettings, "Invalid settings - fieldTranslationEnabled should not be '%s'",
                    value.text);
    }
}

// Stores the number that belongs to a class name. The numbers are those of the I/O scheduling
// classes of Linux. Number 1 is the real-time class there, and no name selects it, so copying
// files cannot push aside the reads of queries.
void readBackgroundCopyClass(const OptionValue &value)
{
    // A short name for the text, which is compared up to three times and shown in the warning.
    const char *name = value.text;
    // Without a text, the variable keeps what it had. The null test has to come first, as the
    // second one reads the first character.
    if (!name || !*name)
        return;
    // The comparisons ignore case, so `Idle` works like `idle`. `none` is handled as a class of
    // its own with the number 0, so it resets an earlier value instead of leaving it. A name that
    // matches nothing gives a warning, and the previous class stays in force.
    if (equalNoCase(name, "none"))
        backgroundCopyClass = 0;
    else if (equalNoCase(name, "best-effort"))
        backgroundCopyClass = 2;
    else if (equalNoCase(name, "idle"))
        backgroundCopyClass = 3;
    else
        logOperatorWarning("Invalid backgroundCopyClass %s specified - ignored", name);
}

// Switches the translation of file names of other machines on or off. Its row has a step of its
// own, Places, and must run before files of other machines are looked up, since names that were
// resolved earlier are not translated again by this.
void useNAS(const OptionValue &value)
{
    // Passes the configuration on before the translator is installed below, so `translateNASName`
    // is not called before `useNASTranslation` has run. `topology` keeps its ownership; only the
    // plain pointer is handed over. If the option is off, the mounts are not looked at.
    if (value.number)
        useNASTranslation(topology.get());
    // Is called in both cases. With the option off, the null pointer removes a translator that may
    // have been set before, so the result depends only on the current value and not on earlier
    // calls.
    setRemoteNameTranslator(value.number ? translateNASName : nullptr);
}

// Converts the size options of the index caches to the bytes that the setters expect: 100 becomes
// 104857600. The cast comes before the shift, so the calculation has 64 unsigned bits. The check
// `cacheSize` has limited the number before, in MiB; a limit must not be applied to the result,
// which has another unit.
uint64_t mebibytes(const OptionValue &value) { return uint64_t(value.number) << 20; }

} // namespace

// The columns of a row are name, second name, type, default, check, target, description and, for
// some, an example. An `@` marks a single value, and a path before it names the enclosing section,
// as in `resources/@memory`; names without `@` stand for lists or sections. A name is unique only
// within its step: `@port`, `@passphrase` and the certificate files occur in Farm and again in
// Mode or Main, with different targets. Defaults given as functions read other options, so put a
// new row below the rows that its default or check depends on.
const std::vector<OptionGroup> optionTable = {
    {OptionStep::Main,
     {"The node", "What a node is called, what it serves, and where it keeps its own files."},
     {
         {"@querySets", none, Text, none, any, to(allQuerySetNames),
          "Query sets that the node serves, separated by commas. A query set is a named group of published queries",
          "querySets: examples"},
         {"@affinity", none, Int64, 0, OptionRange(), to(startupOptions.affinity),
          "Bit mask of the processor cores that the process may use. 0: all cores"},
         {"@pluginDirectory", none, Text, OptionDefault(nullptr, "`plugins` in the package folder"), any,
          to(pendingOptions.pluginDirectory), "Directories with plug-ins, separated by `:`"},
         {"@linuxOS", none, Bool, true, any, noEffect, withoutEffect},
         {"expert/@useLegacyAES", none, Bool, false, any,
          by([](const OptionValue &value) { setLegacyAES(value.number != 0); }), withoutEffect},
     }},
    {OptionStep::Places,
     sameSection,
     {
         {"@preferredSubnet", none, Text, none, noneWhenEmpty, to(pendingOptions.preferredSubnet),
          "If the machine has several addresses, the node is known by the one in this subnet"},
         {"@preferredSubnetMask", none, Text, "255.255.255.0", any, to(pendingOptions.preferredSubnetMask),
          "Mask of `preferredSubnet`"},
     }},
    {OptionStep::Mode,
     sameSection,
     {
         {"@name", none, Text, none, any, to(quirnName), "Name of the node's process and of its cluster"},
         {"@localAgent", "@localSlave", Bool, false, any, to(localAgent),
          "Run the agents inside the node's process. Agents are the part of a node that reads data files. The cluster "
          "must have a single channel",
          "localAgent: true"},
     }},
    {OptionStep::Elsewhere,
     sameSection,
     {
         {"@targetAliases", none, Text, none, any, readElsewhere,
          "Other names for query sets, written `alias=target` and separated by commas"},
         {"@queryDir", none, Text, OptionDefault(nullptr, "`queries` in the working directory"), any, readElsewhere,
          "Directory for the node's copies of query libraries, unless `Directories` names one"},
         {"Directories", none, Text, none, any, readElsewhere,
          "Directories of the node: `query`, `data`, `data2`, `data3`, `data4`, `store`, `spill` and `temp`. Write "
          "each as a line below this one, such as `spill: /srv/spill`. `spill` is for what does not fit into memory. "
          "By default, it is beside the directory of the query libraries"},
         {"preload", none, Text, none, any, readElsewhere,
          "List of plug-ins to load. Without this list, all plug-ins are loaded; `none` loads none"},
         {"@packageFolder", none, Text, none, any, readElsewhere, "Directory where the platform is installed"},
         {"EnvironmentValue", none, Text, none, any, readElsewhere,
          "List of values that queries can ask for. Each has a `name` and a `value`"},
         {"@daemon", none, Bool, false, any, readElsewhere, "Run in the background"},
     }},
    {OptionStep::Logging,
     sameSection,
     {
         {"@restarts", none, Int, 0, any, to(restarts),
          "How often the node has been restarted. `control/alive` shows this number"},
         {"@updateSecretsInBackground", none, Bool,
          OptionDefault([] { return int64_t(!runOnce); }, "true; false when a single query runs"), any,
          to(startupOptions.updateSecretsInBackground), "Use changed secrets without a restart"},
     }},

    {OptionStep::Farm,
     {"Listeners", "A listener accepts connections on one port. Each entry of the list `QuirnFarmProcess` is a "
                   "listener. The options of this table belong to such an entry."},
     {
         {"@port", "@servicePort", Int, 9876, portNumber, to(farmOptions.port),
          "Port of the listener. 0: run workunits from their queues instead. If a listener with `public: false` has no "
          "`port`, it uses the clients' port plus 10",
          "port: 9876"},
         {"@public", none, Bool, true, any, to(farmOptions.isPublic),
          "The listener is for clients. If one listener has `public: false`, only that one accepts commands. It can be "
          "reached from its own machine or, on a cluster, at the address that the other nodes know"},
         {"@numThreads", none, Int, 0, within(0, mostThreads), to(farmOptions.numThreads),
          "Requests that may run at the same time on this listener. While all run, further requests get status 503. 0: "
          "the value of `serverThreads`",
          "numThreads: 64"},
         {"@listenQueue", none, Int, 600, any, to(farmOptions.listenQueue),
          "Clients that may wait to be accepted. If more connect at the same moment, some of them wait for a second"},
         {"@protocol", none, Text, "native", any, to(farmOptions.protocol),
          "Protocol of the listener: `native`, or `ssl` for TLS"},
         {"@tls", none, Bool, false, any, to(farmOptions.tls), "Use TLS on this listener"},
         {"@issuer", none, Text, OptionDefault(nullptr, "`local` if `public: false`, otherwise `public`"), any,
          to(farmOptions.issuer),
          "Issuer of the listener's certificate. The certificate is the secret `certificates/ISSUER`"},
         {"@certificateFileName", none, Text, none, any, to(farmOptions.certificateFileName),
          "File with the listener's certificate, used if there is no secret for its `issuer`"},
         {"@privateKeyFileName", none, Text, none, any, to(farmOptions.privateKeyFileName),
          "File with the private key of the listener's certificate"},
         {"@passphrase", none, Text, none, noneWhenEmpty, to(farmOptions.passphrase),
          "Pass phrase of the listener's private key"},
         {"@selfSigned", none, Bool, false, any, to(farmOptions.selfSigned),
          "Other nodes accept a self-signed certificate from this listener"},
         {"@disableMtls", none, Bool, false, any, to(farmOptions.disableMtls), "Do not ask clients for a certificate"},
         {"trusted_peers", none, Text, none, any, to(farmOptions.trustedPeers),
          "Common names of the client certificates that are accepted, separated by commas. This needs an `issuer` "
          "other than `public`, because `public` asks clients for no certificate"},
         {"@aclName", none, Text, none, noneWhenEmpty, to(farmOptions.aclName),
          "Name of the access list for this listener"},
         {"@suspended", none, Bool, false, any, to(farmOptions.suspended),
          "Start the listener, but refuse all queries"},
         {"@so", none, Text, none, noneWhenEmpty, to(farmOptions.so),
          "Library of a protocol plug-in that replaces the built-in protocol"},
         {"@config", none, Text, none, any, to(farmOptions.config), "Text that is passed to the protocol plug-in"},
     }},

    {OptionStep::Access,
     {"Access lists", "An access list decides which clients may run which queries. Each entry of the list `ACL` has a "
                      "`name` and a list of `Access` rules. The options of this table belong to a rule. See "
                      "[security.md](security.md) for an example."},
     {
         {"@base", none, Text, none, any, readElsewhere, "Insert the rules of the access list with this name here"},
         {"@allow", none, Bool, true, any, to(accessOptions.allow),
          "Allow or deny the requests that match this rule. If several rules match, the last one decides"},
         {"@allowBlind", none, Bool, OptionDefault([] { return int64_t(accessOptions.allow); }, "`allow`"), any,
          to(accessOptions.allowBlind), "Allow or deny matching requests that ask not to be logged"},
         {"@ip", none, Text, none, any, to(accessOptions.ip), "IP address of the clients that this rule is for"},
         {"@mask", none, Text, none, any, to(accessOptions.mask), "Network mask for `ip`"},
         {"@query", none, Text, none, any, to(accessOptions.query),
          "Regular expression that is searched for in the name of the query. If the rule denies, the text of the "
          "request is searched, too"},
         {"@error", none, Text, none, any, to(accessOptions.error), "Message for clients that this rule denies"},
         {"@errorCode", none, Int, OptionDefault([] { return int64_t(-1); }, "none"), any, to(accessOptions.errorCode),
          "Error code for clients that this rule denies"},
     }},

    {OptionStep::Store,
     {"Cluster store", "The cluster store keeps what all nodes share: published queries, package maps, the list of "
                       "data files and workunits. Options and messages also call it `pilk`."},
     {
         {"@pilkServers", none, Text, none, any, to(fileNameServicePilk),
          "Servers of the cluster store, separated by commas. `.` is this machine", "pilkServers: \".\""},
         {"@lockPilk", none, Bool, false, any, to(startupOptions.lockPilk),
          "Work without the cluster store, from the state that was last saved on this machine"},
     }},
    {OptionStep::Elsewhere,
     sameSection,
     {
         {"expert/@storeBackend", none, Text, "embedded", any, readElsewhere,
          "Where the cluster store is: `embedded` (a file, for a single machine) or `postgres` (a PostgreSQL "
          "database)"},
         {"@storeDatabase", none, Text, none, any, readElsewhere,
          "Connection settings of the PostgreSQL database, such as `dbname=quirn user=quirn`"},
         {"@storeDirectory", none, Text, OptionDefault(nullptr, "`store` in the working directory"), any, readElsewhere,
          "Directory for the file of the embedded cluster store"},
         {"@ldapUser", none, Text, "quirn", any, readElsewhere,
          "User name with which the node reads the cluster store"},
         {"@ldapPassword", none, Text, none, any, readElsewhere, "Password of `ldapUser`"},
     }},

    {OptionStep::Topology,
     {"Layout of the cluster",
      "Data is divided into channels, and each channel is served by the agents of one or more nodes. The list "
      "`QuirnServerProcess` has an entry with `netAddress` for each node. See [cluster.md](cluster.md)."},
     {
         {"@agentConfig", "@slaveConfig", Text, "simple", any, to(topologyOptions.agentConfig),
          "How channels are assigned to nodes. `simple`: the nodes take the channels in turn. `cyclic`: one channel "
          "for each node, with copies on the next nodes. `overloaded`: several channels for each node",
          "agentConfig: cyclic"},
         {"@numDataCopies", none, Int, 1, any, to(topologyOptions.numDataCopies),
          "Number of nodes that serve each channel", "numDataCopies: 2"},
         {"@channelsPerNode", none, Int, 1, any, to(topologyOptions.channelsPerNode),
          "Channels of each node if `agentConfig` is `overloaded`"},
         {"@cyclicOffset", none, Int, 1, any, to(topologyOptions.cyclicOffset),
          "Distance between a channel's node and its copy in the list of nodes, if `agentConfig` is `cyclic`"},
     }},
    {OptionStep::Logging,
     sameSection,
     {
         {"@numChannels", none, Int, 0, any, to(numChannels),
          "Expected number of channels. The node does not start if the layout has another number. 0: no check"},
         {"@channels", none, Text, none, any, to(pendingOptions.channels),
          "Channels of this node, separated by commas. A number can be followed by `:` and the replication level"},
     }},
    {OptionStep::Mode,
     sameSection,
     {
         {"@encryptInTransit", none, Bool, false, notWithLocalAgent,
          to(encryptInTransit,
             [](const OptionValue &value) {
                 // Runs in addition to storing the value. The key is fetched only if encryption is
                 // on, so a node without it needs no `system/udp/aes` in its secret store.
                 // `notWithLocalAgent` has already turned the value to 0 for a node with local
                 // agents, which therefore does not need the key either.
                 if (value.number)
                     initSecretUdpKey();
             }),
          "Encrypt the packets between nodes with the key `system/udp/aes` of the secret store"},
     }},

    {OptionStep::Logging,
     {"Log", "What the node logs, and where."},
     {
         {"@traceLevel", none, Int, levelUnlessOnce, OptionLimits{0, 100, 100}, to(traceLevel),
          "How much is logged, from 0 (least) to 100 (most)", "traceLevel: 2"},
         {"@logfile", none, Text, none, any, to(pendingOptions.logfile),
          "Write the log to this file. If it is a directory, a new file is started there each day",
          "logfile: /var/log/quirn"},
         {"@stdlog", none, Bool, whenTracing, any, to(pendingOptions.stdlog), "Write the log to standard error"},
         {"@forceStdLog", none, Bool, false, any, to(pendingOptions.forceStdLog),
          "Write the log to standard error, even if `stdlog` is false"},
         {"@minlog", none, Bool, false, any, to(pendingOptions.minlog),
          "Leave out the time and the thread in log lines on standard error"},
         {"logging/@disabled", none, Bool, false, any, readElsewhere,
          "Turn off logging. A `traceLevel` above 0 turns it on again"},
         {"@enableSysLog", none, Bool, true, any, to(pendingOptions.enableSysLog),
          "If there is a `logfile`, also send messages for the operator to the system log"},
         {"@useLogQueue", none, Bool, true, any, to(pendingOptions.useLogQueue), "Let a separate thread write the log"},
         {"@logQueueLen", none, Int, 512, within(0, 10 * mostQueued), to(pendingOptions.logQueueLen),
          "Log messages that may wait to be written"},
         {"@logQueueDrop", none, Int, 32, within(0, 10 * mostQueued), to(pendingOptions.logQueueDrop),
          "Log messages to drop when `logQueueLen` messages are waiting"},
         {"@traceSpans", none, Bool, false, any,
          by([](const OptionValue &value) { setSpanLogging(value.number != 0); }),
          "Log one line for each request and workunit, with its ids, times and statistics"},
         {"@miscDebugTraceLevel", none, Int, 0, any, to(miscDebugTraceLevel),
          "Log where files are searched for, if this is above 5"},
         {"@traceRemoteFiles", none, Bool, false, any, to(traceRemoteFiles), "Log the locations of file parts"},
         {"@memTraceLevel", none, Int, levelUnlessOnce, any,
          by([](const OptionValue &value) { quirnmem::setMemTraceLevel(unsigned(value.number)); }),
          "How much the row memory logs"},
         {"@soapTraceLevel", none, Int, levelUnlessOnce, any, to(soapTraceLevel),
          "How much calls to web services log. From 5 on, requests and responses are logged, too"},
         {"@soapLogSepString", none, Text, none, any, by([](const OptionValue &value) {
              // The row has no default text, so the separator is set only if one is configured.
              // Without the test, a null pointer would be handed to the setter, and the separator
              // that is built in would not be kept.
              if (value.text)
                  setSoapSepString(value.text);
          }),
          "Text that replaces line breaks in logged calls to web services"},
         {"@udpTraceLevel", none, Int, levelUnlessOnce, any, to(udpTraceLevel),
          "0: the transport between nodes logs only warnings and errors"},
         {"@udpTraceFlow", none, Bool, false, any, to(udpTraceFlow),
          "Log the flow control of the transport between nodes"},
         {"@udpTraceTimeouts", none, Bool, false, any, to(udpTraceTimeouts),
          "Log the timeouts of the transport between nodes"},
         {"@udpStatsReportInterval", none, Int,
          OptionDefault([] { return int64_t(traceLevel ? 60000 : 0); }, "60000; 0 when `traceLevel` is 0"), any,
          to(udpStatsReportInterval),
          "Milliseconds between log lines with the counters of the transport between nodes. 0: none"},
     }},
    {OptionStep::Main,
     sameSection,
     {
         {"@logFullQueries", none, Bool, false, any, to(logFullQueries),
          "Log every request with its text, client and time. Otherwise only requests that fail or are refused are "
          "logged, and GET requests with a `traceLevel` of 2 or more"},
         {"@blindLogging", none, Bool, false, any, to(blindLogging),
          "Replace the values in logged requests, also in those that fail"},
         {"@trapTooManyActiveQueries", none, Bool, true, any, to(trapTooManyActiveQueries),
          "Log an error when a request is refused because too many are running"},
         {"@memTraceSizeLimit", none, Int64, 0, any,
          by([](const OptionValue &value) { quirnmem::setMemTraceSizeLimit(memsize_t(value.number)); }),
          "Log each row that has at least this many bytes. 0: none"},
         {"@systemMonitorInterval", none, Int, 60000, any, to(pendingOptions.systemMonitorInterval),
          "Milliseconds between log lines with processor, memory and disk use. 0: none"},
         {"@memoryStatsInterval", none, Int64, 60, any,
          by([](const OptionValue &value) { quirnmem::setMemoryStatsInterval(uint64_t(value.number)); }),
          "Seconds between log lines with the use of the row memory. 0: none"},
     }},
    {OptionStep::Elsewhere,
     sameSection,
     {
         {"UserMetric", none, Text, none, any, readElsewhere,
          "List of metrics. Each has a `name` and a `regex`, and counts the log lines that match"},
     }},

    {OptionStep::Main,
     {"Memory", "Row memory holds the rows of running queries."},
     {
         {"@totalMemoryLimit", none, Size, 0, memorySize, to(pendingOptions.totalMemoryLimit),
          "Size of the row memory, such as `4G`. Replies over HTTP may use as much again, and requests half as much. "
          "0: 1 GiB. At most 75% of `resources.memory` is used",
          "totalMemoryLimit: 4G"},
         {"resources/@memory", none, Size, 0, any, to(pendingOptions.memory),
          "Memory that the node may use in total. 0: not limited here"},
         {"serverResources/@memory", none, Size, 0, any, to(pendingOptions.serverMemory),
          "Memory that the process may use in total if it runs with `--server` and `resources.memory` is not set"},
         {"channelResources/@memory", none, Size, 0, any, to(pendingOptions.channelMemory),
          "Memory that the process may use in total if it runs without `--server` and `resources.memory` is not set"},
         {"@heapUseHugePages", none, Bool, false, any, to(pendingOptions.hugePages),
          "Use huge pages for the row memory"},
         {"@heapUseTransparentHugePages", none, Bool, true, any, to(pendingOptions.transparentHugePages),
          "Let the operating system use transparent huge pages for the row memory"},
         {"@heapRetainMemory", none, Bool, false, any, to(pendingOptions.retainMemory),
          "Keep unused pages of the row memory instead of returning them to the operating system"},
         {"@heapLockMemory", none, Bool, true, any, to(pendingOptions.lockMemory),
          "Prevent the row memory from being swapped out, if the system allows it. The node then keeps unused pages, "
          "too"},
     }},
    {OptionStep::Elsewhere,
     sameSection,
     {
         {"@heapCheckRows", none, Bool, false, any, readElsewhere,
          "Check every row of the process for damage. This is slow"},
     }},

    {OptionStep::Main,
     {"Indexes and the page cache",
      "Indexes are read through caches in the node, or through the page cache of the operating system."},
     {
         {"@useMemoryMappedIndexes", none, Bool, false, any, to(useMemoryMappedIndexes),
          "Map index files into memory. This is fast if most of them fit into the page cache of the operating system",
          "useMemoryMappedIndexes: true"},
         {"@nodeCacheMem", none, Int, 100, cacheSize,
          by([](const OptionValue &value) { setNodeCacheMem(mebibytes(value)); }),
          "Size of the cache for the branch nodes of indexes, in MiB"},
         {"@leafCacheMem", none, Int, 50, cacheSize,
          by([](const OptionValue &value) { setLeafCacheMem(mebibytes(value)); }),
          "Size of the cache for the leaf nodes of indexes, in MiB"},
         {"@blobCacheMem", none, Int, 0, cacheSize,
          by([](const OptionValue &value) { setBlobCacheMem(mebibytes(value)); }),
          "Size of the cache for the blobs of indexes, in MiB"},
         {"@compressPayloadInMemory", none, Bool, false, any, noEffect, withoutEffect},
         {"@flushKeyvexCacheOnOOM", none, Bool, true, any, to(flushKeyvexCacheOnOOM),
          "Empty the index caches when the row memory is used up"},
         {"@nodeFetchThresholdNs", none, Int64, nullptr, any, by([](const OptionValue &value) {
              // The number alone cannot tell whether the option was configured, so the presence of
              // the text decides. The default of the row is a null pointer for the same reason. If
              // the option is missing, the threshold that is built into the index code stays,
              // while a configured 0 is passed on as a real threshold.
              if (value.text)
                  setNodeFetchThresholdNs(value.number);
          }),
          "Log each read of an index node that takes more nanoseconds than this"},
         {"@cacheReportPeriodSeconds", none, Int, 300, any, to(cacheReportPeriodSeconds),
          "Seconds between two saves of the list of pages in the page cache. 0: never"},
         {"@disableCachePrewarming", none, Bool, false, any, to(startupOptions.disableCachePrewarming),
          "Do not read ahead at the start what the previous run had in its caches"},
     }},
    {OptionStep::Elsewhere,
     sameSection,
     {
         {"expert/@maxSeeksPerMatch", none, Int, 0, any, readElsewhere,
          "Log index reads that need more seeks than this for each match. 0: none"},
         {"expert/@blockedRandomIOKB", none, Int, 0, any, readElsewhere,
          "KiB to read at once for index lookups, unless the storage plane has its own value. 0: one page"},
         {"@cacheTrackSize", none, Int64, OptionDefault(nullptr, "depends on the memory of the machine"), any,
          readElsewhere,
          "Size of the part of the page cache whose pages are listed for the next start, in bytes. 0: none"},
         {"@warmOsCache", none, Bool, true, any, readElsewhere,
          "Read ahead at the start what the previous run had in the page cache"},
     }},

    {OptionStep::Main,
     {"Time limits and priorities", "A query has low, high or SLA priority; SLA is the highest. A query or a request "
                                    "can override the limits that begin with `default`."},
     {
         {"@defaultLowPriorityTimeLimit", none, Int64, 0, any, to(defaultTimeLimit[LowPriority]),
          "Milliseconds after which a query of low priority fails. 0: never", "defaultLowPriorityTimeLimit: 10000"},
         {"@defaultHighPriorityTimeLimit", none, Int64, 0, any, to(defaultTimeLimit[HighPriority]),
          "Milliseconds after which a query of high priority fails. 0: never"},
         {"@defaultSLAPriorityTimeLimit", none, Int64, 0, any, to(defaultTimeLimit[SLAPriority]),
          "Milliseconds after which a query of SLA priority fails. 0: never"},
         {"@defaultLowPriorityTimeWarning", none, Int64, 0, any, to(defaultWarnTimeLimit[LowPriority]),
          "Milliseconds after which a query of low priority is logged as slow. 0: never",
          "defaultLowPriorityTimeWarning: 100"},
         {"@defaultHighPriorityTimeWarning", none, Int64, 0, any, to(defaultWarnTimeLimit[HighPriority]),
          "Milliseconds after which a query of high priority is logged as slow. 0: never"},
         {"@defaultSLAPriorityTimeWarning", none, Int64, 0, any, to(defaultWarnTimeLimit[SLAPriority]),
          "Milliseconds after which a query of SLA priority is logged as slow. 0: never"},
         {"@defaultLowPriorityTimeMinimum", none, Int64, 0, any, to(defaultMinTimeLimit[LowPriority]),
          "Milliseconds that a query of low priority takes at least. Faster replies are held back"},
         {"@defaultHighPriorityTimeMinimum", none, Int64, 0, any, to(defaultMinTimeLimit[HighPriority]),
          "Milliseconds that a query of high priority takes at least. Faster replies are held back"},
         {"@defaultSLAPriorityTimeMinimum", none, Int64, 0, any, to(defaultMinTimeLimit[SLAPriority]),
          "Milliseconds that a query of SLA priority takes at least. Faster replies are held back"},
         {"@lowTimeout", none, Int, 10000, any, to(lowTimeout),
          "If no agent answers for so many milliseconds, a request of low priority fails"},
         {"@highTimeout", none, Int, 2000, any, to(highTimeout),
          "If no agent answers for so many milliseconds, a request of high priority fails"},
         {"@slaTimeout", none, Int, 2000, any, to(slaTimeout),
          "If no agent answers for so many milliseconds, a request of SLA priority fails"},
         {"@dynPriorityAdjustTime", none, Int, 0, any, by([](const OptionValue &value) {
              // The option is given in milliseconds but compared in cycles of the processor's
              // clock, so it is converted once here and not during each query. 0 is kept apart
              // from the conversion because it means that the priority is never changed. The cast
              // is there because `msToCycles` is given an unsigned number.
              dynPriorityAdjustCycles = value.number ? msToCycles(uint64_t(value.number)) : 0;
          }),
          "Milliseconds after which a query of low priority continues in the background. 0: never"},
     }},

    {OptionStep::Elsewhere,
     {"Requests", "How the node treats clients and their requests."},
     {
         {"@maxHttpConnectionRequests", none, Int, 0, any, readElsewhere,
          "Requests that a client may send on one HTTP connection. 0: one", "maxHttpConnectionRequests: 1000"},
         {"@maxHttpKeepAliveWait", none, Int, 5000, any, readElsewhere,
          "Milliseconds that an HTTP connection stays open while it waits for the next request. After a long reply, "
          "the client gets 100 ms more for each KB, at most 5 minutes"},
         {"@tokenHosts", none, Text, "*", any, readElsewhere,
          "Hosts that receive the client's login when a query calls a web service, separated by commas"},
         {"@allowedPipePrograms", none, Text, none, any, readElsewhere,
          "Programs that queries may start, separated by commas"},
     }},
    {OptionStep::Main,
     sameSection,
     {
         {"@serverThreads", none, Int, 30, within(1, mostThreads), to(numServerThreads),
          "Requests that may run at the same time on a listener without `numThreads`"},
         {"@requestArrayThreads", none, Int, 5, within(1, mostHelpers), to(numRequestArrayThreads),
          "Requests of one array that may run at the same time"},
         {"@maxBlockSize", none, Int, 10000000, any, to(maxBlockSize), "Size of the largest request, in bytes"},
         {"@readTimeout", none, Int, 300, any, to(readTimeout), "Seconds to wait for the rest of a request"},
         {"@socketCheckInterval", none, Int,
          OptionDefault([] { return quietOnce(5000); }, "5000; 0 when a single query runs"), any,
          to(socketCheckInterval),
          "Milliseconds between checks whether the client of a running query is still connected. 0: no checks"},
         {"@enableHeartBeat", none, Bool, true, any, to(enableHeartBeat),
          "Tell clients that connect without HTTP from time to time that their query is still running"},
         {"@defaultStripLeadingWhitespace", none, Bool, true, any, to(defaultXmlReadFlags),
          "Ignore white space around values in requests"},
         {"@leaveTime", none, Int,
          OptionDefault([] { return int64_t(-1); }, "5000 if the health check was ever requested; otherwise 0"), any,
          to(leaveTime),
          "Milliseconds for which a node that was told to stop keeps serving, while its health check already fails"},
         {"@debugPermitted", none, Bool, true, any, to(debugPermitted), "Allow queries to run under the debugger"},
         {"expert/@alwaysSendSummaryStats", none, Bool, false, any, to(alwaysSendSummaryStats),
          "Add a summary of the statistics to each reply"},
         {"@certificateFileName", none, Text, none, any, to(pendingOptions.certificate),
          "File with the certificate that the node shows when a query calls a web service"},
         {"@privateKeyFileName", none, Text, none, any, to(pendingOptions.privateKey),
          "File with the private key for the certificate that the node shows to web services"},
         {"@passphrase", none, Text, none, any, to(pendingOptions.passphrase),
          "Pass phrase of the private key for web services"},
     }},

    {OptionStep::Main,
     {"Loading queries", "When a query is published or changed, the nodes load it."},
     {
         {"@parallelQueryLoadThreads", none, Int, 1, within(0, mostHelpers, atLeastOne), to(parallelQueryLoadThreads),
          "Queries that are loaded at the same time"},
         {"@reloadRetriesSuspended", none, Bool, true, any, to(reloadRetriesFailed),
          "On a reload, also try queries again that could not be loaded before"},
         {"@preloadOnceData", none, Bool, true, any, to(preloadOnceData),
          "Compute ONCE values when a query is loaded, not in its first run"},
         {"@agentQueryReleaseDelaySeconds", "@slaveQueryReleaseDelaySeconds", Int, 60, any,
          to(agentQueryReleaseDelaySeconds), "Seconds for which agents keep a replaced query loaded"},
         {"@maxLockAttempts", none, Int, 5, any, to(maxLockAttempts),
          "Attempts to lock all nodes for a control command"},
         {"@statsExpiryTime", none, Int, 3600, any, to(statsExpiryTime),
          "Seconds for which the statistics of single runs are kept"},
         {"expert/@workunitGraphCacheEnabled", none, Bool, OptionDefault::builtIn(), any, to(workunitGraphCacheEnabled),
          "Keep the parsed graphs of workunits"},
     }},

    {OptionStep::Main,
     {"Running queries", "A query is a graph of activities, such as index reads, joins and sorts. A query can override "
                         "most options of this table."},
     {
         {"@defaultMemoryLimit", none, Int64, 0, any, to(defaultMemoryLimit),
          "Row memory that one query may use, in bytes. 0: no limit"},
         {"@sinkMode", none, Text, "Automatic", any,
          by([](const OptionValue &value) { defaultSinkMode = getSinkMode(value.text); }),
          "How the outputs of a graph run: `sequential`, `parallel`, `parallelpersistent`, `automatic`, "
          "`automatic-parallel` or `automatic-persistent`"},
         {"@coresPerQuery", none, Int, 0, any, to(coresPerQuery),
          "Number of processor cores that a query is bound to. 0: not bound"},
         {"@fieldTranslationEnabled", none, Text, "PayloadRemoveOnly", any, by(readFieldTranslation),
          "How files are read whose layout differs from the one that the query expects: `None`, `Payload`, "
          "`AlwaysDisk`, `AlwaysOXT` or `PayloadRemoveOnly`"},
         {"@ignoreMissingFiles", none, Bool, false, any, to(pretendAllOpt),
          "Treat all files as optional: a missing file has no rows"},
         {"@defaultParallelJoinPreload", none, Int, 0, any, to(defaultParallelJoinPreload),
          "Rows that parallel joins read ahead. -1: all"},
         {"@defaultConcatPreload", none, Int, 0, any, to(defaultConcatPreload),
          "Rows that concatenations read ahead. -1: all"},
         {"@defaultFetchPreload", none, Int, 0, any, to(defaultFetchPreload), "Rows that fetches read ahead. -1: all"},
         {"@defaultFullKeyedJoinPreload", none, Int, 0, any, to(defaultFullKeyedJoinPreload),
          "Rows that full keyed joins read ahead. -1: all"},
         {"@defaultKeyedJoinPreload", none, Int, 0, any, to(defaultKeyedJoinPreload),
          "Rows that half keyed joins read ahead. -1: all"},
         {"@defaultPrefetchProjectPreload", none, Int, 10, any, to(defaultPrefetchProjectPreload),
          "Rows that prefetch projects read ahead. -1: all"},
         {"@defaultStrandBlockSize", none, Int, 512, OptionLimits{1, INT32_MAX, 512}, to(defaultStrandBlockSize),
          "Rows in one block of a strand. Strands are the parallel parts of an activity"},
         {"@defaultForceNumStrands", none, Int, 0, any, to(defaultForceNumStrands),
          "Number of strands of each activity. 0: the activity decides"},
         {"@executeDependenciesSequentially", none, Bool, false, any, to(defaultExecuteDependenciesSequentially),
          "Run the dependencies of an activity one after another"},
         {"@startInputsSequentially", none, Bool, false, any, to(defaultStartInputsSequentially),
          "Start the inputs of an activity one after another"},
         {"@disableLocalOptimizations", none, Bool, false, any, to(defaultDisableLocalOptimizations),
          "Read data on this machine in the same way as data on other machines"},
         {"@noSeekBuildIndex", none, Bool, false, any, to(defaultNoSeekBuildIndex),
          "Write index files from beginning to end, without going back. Storage that only appends needs this"},
         {"@parallelLoopFlowLimit", none, Int, 100, within(1, mostQueued), to(parallelLoopFlowLimit),
          "Rows that a parallel LOOP processes at the same time"},
         {"@maxEmptyLoopIterations", none, Int, 1000, any, to(maxEmptyLoopIterations),
          "A LOOP fails if it has had no rows for more than this number of iterations"},
         {"@maxGraphLoopIterations", none, Int, 1000, any, to(maxGraphLoopIterations),
          "A graph loop fails if it needs more iterations than this"},
         {"@parallelAggregate", none, Int, 0, threadsOfAggregate, to(parallelAggregate),
          "Threads for totals over a file, up to four for each core. 0: one for each core"},
         {"@simpleLocalKeyedJoins", none, Bool, true, any, to(simpleLocalKeyedJoins),
          "Look rows up directly if the index of a keyed join is on this machine"},
         {"@preabortKeyedJoinsThreshold", none, Int, 100, any, to(preabortKeyedJoinsThreshold),
          "If a keyed join has a limit above this number, its matches are counted before they are read"},
         {"@preabortIndexReadsThreshold", none, Int, 100, any, to(preabortIndexReadsThreshold),
          "If an index read has a limit above this number, its matches are counted before they are read"},
         {"@linuxYield", none, Bool, false, any, to(linuxYield),
          "Let other threads run each time that a query checks whether it was aborted"},
     }},

    {OptionStep::Main,
     {"Statistics and checks of activities", "These options help to find out why a query is slow or fails."},
     {
         {"@timeActivities", none, Bool, true, any, to(defaultTimeActivities), "Measure the time of each activity"},
         {"@collectFactoryStatistics", none, Bool, true, any, to(defaultCollectFactoryStatistics),
          "Add up the statistics of all runs of a query"},
         {"@traceEnabled", none, Bool, false, any, to(defaultTraceEnabled), "Let TRACE activities log rows"},
         {"@traceLimit", none, Int, 10, any, to(defaultTraceLimit), "Rows that each TRACE activity logs"},
         {"@traceStartStop", none, Bool, false, any, to(traceStartStop), "Log when activities start and stop"},
         {"@watchActivityId", none, Int, 0, any, to(watchActivityId),
          "Log when the activity with this id starts and stops. 0: none"},
         {"@minimumInterestingActivityMs", none, Int64, 10, any,
          by([](const OptionValue &value) { minimumInterestingActivityCycles = msToCycles(uint64_t(value.number)); }),
          "Leave activities that take fewer milliseconds than this out of traces"},
         {"@traceStrands", none, Bool, false, any, to(traceStrands), "Log when strands are created"},
         {"@traceActivityCharacteristics", none, Bool, false, any, to(traceActivityCharacteristics),
          "Log what activities know about the rows of their inputs"},
         {"@checkingHeap", none, Bool, false, any, to(defaultCheckingHeap),
          "Check the rows of queries for damage. This is slow"},
         {"@alwaysFailOnLeaks", none, Bool, false, any, to(alwaysFailOnLeaks),
          "Fail a query if one of its activities was not stopped"},
         {"@actResetLogPeriod", none, Int, 300, any, to(actResetLogPeriod),
          "Seconds between two runs of a query that may log errors from stopping activities. 0: these errors are not "
          "logged"},
     }},

    {OptionStep::Logging,
     {"Files", "Where data files are found, and how files of other machines are used. A storage plane is a named place "
               "for files."},
     {
         {"@resolveLocally", none, Bool, OptionDefault(nullptr, "true if there are no `pilkServers`"), any,
          readElsewhere, "Let queries name files by their path on this machine"},
     }},
    {OptionStep::Elsewhere,
     sameSection,
     {
         {"storage/Plane", none, Text, none, any, readElsewhere,
          "List of storage planes. Each has a `name` and a `directory`, and can have `hosts` (this machine), `default` "
          "(for new files), `defaultPersist` (for persists), `compressLogicalFiles` and `blockedRandomIOKB`"},
         {"@preferredPlanes", none, Text, none, any, readElsewhere,
          "Storage planes whose copies of a file are read first, separated by commas"},
         {"PreferredCluster", none, Text, none, any, readElsewhere,
          "List of clusters whose copies of a file are read first. Each has a `name` and a `priority` (default 100)"},
         {"Environment/Cluster", none, Text, none, any, readElsewhere,
          "List of the clusters of the platform. Each has a `name`, `type`, `size` and `process`"},
         {"RemoteFiles/Host", none, Text, none, any, readElsewhere,
          "List of machines whose files this machine can read. The files of `address` are found below `directory`, and "
          "nothing outside of it is read"},
         {"NAS/Mount", none, Text, none, any, readElsewhere,
          "List of mounted shared storage. Files below `prefix` are found below `local`, and nothing outside of it is "
          "read"},
     }},
    {OptionStep::Places,
     sameSection,
     {
         {"@useNASTranslation", none, Bool, true, any, by(useNAS),
          "Find files of other machines through the mounts in `NAS.Mount`"},
     }},
    {OptionStep::Main,
     sameSection,
     {
         {"@copyResources", none, Bool, true, offWhenOneShot, to(copyResources),
          "Copy files from other machines to this machine. Always off when a single query runs"},
         {"@useRemoteResources", none, Bool, true, onWhenOneShot, to(useRemoteResources),
          "Read files on other machines directly. Always on when a single query runs"},
         {"@useHardLink", none, Bool, false, any, to(useHardLink),
          "Create a hard link instead of copying a file, where possible"},
         {"@minFreeDiskSpace", none, Int64, 1073741824, any, to(minFreeDiskSpace),
          "Bytes that must stay free on the disk when files are copied"},
         {"@backgroundCopyClass", none, Text, "none", any, by(readBackgroundCopyClass),
          "I/O scheduling class for copying files: `none`, `best-effort` or `idle`"},
         {"@backgroundCopyPrio", none, Int, 0, OptionLimits{0, 7}, to(backgroundCopyPrio),
          "I/O priority within `backgroundCopyClass`, from 0 to 7"},
         {"@lazyOpen", none, Text, "smart", any, by(readLazyOpen),
          "Start to serve before all files are open: `true`, `false`, or `smart` (only after a restart)"},
         {"@allFilesDynamic", none, Bool, false, any, to(allFilesDynamic),
          "Look up files again for each run of a query, unless it has a `once` step"},
         {"@lockSuperFiles", none, Bool, false, any, to(lockSuperFiles),
          "Keep using the files that a superfile had when the query was loaded. A superfile is a name for several "
          "files"},
         {"@inMemoryKeysEnabled", none, Bool, true, any, to(inMemoryKeysEnabled),
          "Use the indexes that package maps keep in memory"},
         {"@alwaysTrustFormatCrcs", none, Bool, true, any, to(alwaysTrustFormatCrcs),
          "Treat two layouts as equal if their checksums are equal"},
         {"@traceTranslations", none, Bool, true, any, to(traceTranslations),
          "Log when a file is read whose layout differs from the expected one"},
         {"@checkFileDate", none, Bool, true, any, to(checkFileDate),
          "Use a copy of a file only if it has the same time as the original"},
         {"@fileTimeFuzzySeconds", none, Int, 0, any, to(fileTimeFuzzySeconds),
          "Seconds by which the times of two equal files may differ"},
         {"@ignoreFileDateMismatches", none, Bool, false, any, to(ignoreFileDateMismatches),
          "Use a file even if its time is not the expected one, and log the difference"},
         {"@ignoreFileSizeMismatches", none, Bool, false, any, to(ignoreFileSizeMismatches),
          "Use a file even if its size is not the expected one, and log the difference"},
         {"@ignoreOrphans", none, Bool, true, any, to(ignoreOrphans),
          "Ignore outdated copies on this machine. If false, a query that finds one fails"},
         {"@localFilesExpire", none, Int, OptionDefault([] { return int64_t(-1); }, "never"),
          OptionCheck(msOrNever, fileAge), to(maxFileAgeNS[LocalFiles]),
          "Milliseconds after which an unused file on this machine is closed. 0: never"},
         {"@remoteFilesExpire", none, Int, 3600000, OptionCheck(msOrNever, fileAge), to(maxFileAgeNS[RemoteFiles]),
          "Milliseconds after which an unused file on another machine is closed. 0: never"},
         {"@maxLocalFilesOpen", none, Int, 20000, any, to(maxFilesOpen[LocalFiles]),
          "Files on this machine that may be open at the same time"},
         {"@maxRemoteFilesOpen", none, Int, 1000, any, to(maxFilesOpen[RemoteFiles]),
          "Files on other machines that may be open at the same time"},
         {"@minLocalFilesOpen", none, Int, halfOf(LocalFiles), belowMaximum<LocalFiles>, to(minFilesOpen[LocalFiles]),
          "If more than `maxLocalFilesOpen` files on this machine are open, all but this number are closed"},
         {"@minRemoteFilesOpen", none, Int, halfOf(RemoteFiles), belowMaximum<RemoteFiles>,
          to(minFilesOpen[RemoteFiles]),
          "If more than `maxRemoteFilesOpen` files on other machines are open, all but this number are closed"},
         {"@kestroveLookupTimeout", none, Int, 10000, any, noEffect, withoutEffect},
         {"@callbackRetries", none, Int, 3, any, to(callbackRetries),
          "Attempts of an agent to ask the server about a file that a query names at run time"},
         {"@callbackTimeout", none, Int, 5000, any, to(callbackTimeout),
          "Milliseconds to wait in each attempt of `callbackRetries`"},
     }},

    {OptionStep::Main,
     {"Agents", "A node has a server part, which runs the queries, and agents, which read the data files. Servers send "
                "requests to the agents of all nodes. If several agents serve a channel, another one steps in when the "
                "first does not answer."},
     {
         {"@agentThreads", "@slaveThreads", Int, 30, within(1, mostThreads), to(numAgentThreads),
          "Threads for each queue of the agents"},
         {"@prestartAgentThreads", "@prestartSlaveThreads", Bool, false, any, to(prestartAgentThreads),
          "Start all threads of the agents when the node starts"},
         {"@limitWaitingWorkers", none, Bool, false, any, to(limitWaitingWorkers),
          "Let only one idle agent thread at a time wait for work"},
         {"@traceThreadStartDelay", none, Bool, true, any, to(traceThreadStartDelay),
          "Log agent threads that are slow to start"},
         {"@adjustBGThreadNiceValue", none, Int, 5, OptionLimits{0, 19}, to(adjustBGThreadNiceValue),
          "Nice value of background threads, from 0 to 19"},
         {"@perChannelFlowLimit", none, Int, 10, within(1, mostQueued), to(perChannelFlowLimit),
          "Requests to agents that one activity may have in progress for each channel"},
         {"@indexReadChunkSize", none, Int, 60000, within(0, 100000000), to(indexReadChunkSize),
          "Size of one reply of an agent, in bytes. Longer results continue in another reply"},
         {"@continuationCompressThreshold", none, Int64, 1024, any, to(continuationCompressThreshold),
          "Compress the saved state of a continued read if it is longer than this number of bytes. 0: never"},
         {"@minPayloadSize", none, Int, 800, within(0, 60000), to(minPayloadSize),
          "Smallest size of the buffer for a request to agents, in bytes"},
         {"@mergeAgentStatistics", "@mergeSlaveStatistics", Bool, true, any, to(mergeAgentStatistics),
          "Let agents send their statistics with their replies"},
         {"@blockedLocalAgent", none, Bool, true, any, to(blockedLocalAgent),
          "Pack the replies of agents into blocks if the agents run inside the node's process"},
         {"@fastLaneQueue", none, Bool, true, any, to(fastLaneQueue),
          "Use a separate queue for replies of high priority"},
         {"@doIbytiDelay", none, Bool, true, any, to(doIbytiDelay),
          "If several agents serve a channel, let all but the first wait before they take a request"},
         {"@minIbytiDelay", none, Int, 2, any, to(minIbytiDelay),
          "Shortest time that an agent waits for the agents before it, in milliseconds"},
         {"@initIbytiDelay", none, Int, 50, any, to(initIbytiDelay),
          "Time that an agent waits at first for the agents before it, in milliseconds"},
         {"@IBYTIbufferSize", none, Int, 10, within(0, mostQueued), to(IBYTIbufferSize),
          "Notices that an agent keeps if they arrive before their request. A notice says that another agent has taken "
          "a request"},
         {"@IBYTIbufferLifetime", none, Int, OptionDefault([] { return int64_t(initIbytiDelay); }, "`initIbytiDelay`"),
          any, to(IBYTIbufferLifetime),
          "Milliseconds for which an agent keeps notices that arrive before their request"},
         {"@checkCompleted", none, Bool, true, any, to(checkCompleted),
          "Ignore a repeated request if its reply is already waiting to be sent"},
         {"@acknowledgeAllRequests", none, Bool, true, any, to(acknowledgeAllRequests),
          "Let agents acknowledge requests, so that lost requests are sent again"},
         {"@packetAcknowledgeTimeout", none, Int, 100, any, to(packetAcknowledgeTimeout),
          "Milliseconds to wait for an agent's acknowledgement before a request is sent again"},
         {"@delaySubchannelPackets", none, Bool, false, any, to(delaySubchannelPackets),
          "Pause for 100 ms after each request. For tests only"},
     }},
    {OptionStep::Logging,
     sameSection,
     {
         {"expert/@testAgentFailure", none, Int, 0, bits32, to(testAgentFailure),
          "Bits that make agents fail in certain ways. For tests only"},
     }},

    {OptionStep::Elsewhere,
     {"Transport between nodes",
      "Nodes exchange requests and replies in UDP datagrams. All nodes need the same ports."},
     {
         {"@serverFlowPort", none, Int, 9000, portNumber, readElsewhere,
          "UDP port on which servers receive flow control messages"},
         {"@dataPort", none, Int, 9001, portNumber, readElsewhere,
          "UDP port on which servers receive the replies of agents"},
         {"@clientFlowPort", none, Int, 9002, portNumber, readElsewhere,
          "UDP port on which agents receive flow control messages"},
         {"@udpSendFlowOnDataPort", none, Bool, true, any, readElsewhere,
          "Let agents send flow control messages to `dataPort` instead of `serverFlowPort`"},
         {"@sendMaxRate", none, Int, 0, any, readElsewhere,
          "KiB of requests to agents that may be sent in each period of `sendMaxRatePeriod`. 0: no limit"},
         {"@sendMaxRatePeriod", none, Int, 1, any, readElsewhere,
          "Length of the period for `sendMaxRate`, in milliseconds"},
     }},
    {OptionStep::Main,
     sameSection,
     {
         {"@multicastPort", none, Int, 8887, portNumber, to(kznMulticastPort),
          "UDP port on which agents receive the requests of servers"},
         {"@jumboFrames", none, Bool, false, any, to(pendingOptions.jumboFrames), "The network supports jumbo frames"},
         {"@mtuPayload", none, Int, 0, payloadSize, to(pendingOptions.mtuPayload),
          "Size of the largest datagram, from 1400 to 9000 bytes. 0: 1400, or 9000 with `jumboFrames`"},
         {"@multicastTTL",
          none,
          Int,
          1,
          {OptionRange(), timeToLive},
          to(multicastTTL),
          "Time to live of multicast datagrams, from 0 to 255"},
         {"@udpMulticastBufferSize", none, Int, 262142, any, to(udpMulticastBufferSize),
          "Size of the socket buffer for requests that an agent receives, in bytes"},
         {"@udpLocalWriteSocketSize", none, Int, OptionDefault::builtIn(), any, to(udpLocalWriteSocketSize),
          "Size of the socket buffer for datagrams to send, in bytes"},
         {"@udpFlowSocketsSize", none, Int, OptionDefault::builtIn(), any, to(udpFlowSocketsSize),
          "Size of the socket buffers for flow control, in bytes"},
         {"@udpQueueSize", none, Int, 100, within(0, mostQueued), to(pendingOptions.udpQueueSize),
          "Datagrams that a receiver has room for"},
         {"@udpSendQueueSize", none, Int, 50, within(0, mostQueued), to(pendingOptions.udpSendQueueSize),
          "Datagrams that may wait to be sent to one receiver"},
         {"@udpNetworkSpeed", none, Int64, 10737418240, any, to(pendingOptions.udpNetworkSpeed),
          "Speed of the network in bits per second. At the start, the node uses it to check the other settings"},
         {"@udpOutQsPriority", none, Int, 0, any, to(udpOutQsPriority),
          "Datagrams that are sent from one priority's queue before the next lower queue gets a turn. 0: all"},
         {"@udpMinSlotsPerSender", none, Int, OptionDefault::builtIn(), any, to(udpMinSlotsPerSender),
          "Datagrams that a sender may send without a permit from the receiver"},
         {"@udpMaxPendingPermits", none, Int, OptionDefault::builtIn(), any, to(udpMaxPendingPermits),
          "Senders that may have a permit for more than `udpMinSlotsPerSender` datagrams at the same time"},
         {"@udpMaxClientPercent", none, Int, OptionDefault::builtIn(), any, to(udpMaxClientPercent),
          "Percentage of a receiver's room that one sender can get"},
         {"@udpAllowAsyncPermits", none, Bool, OptionDefault::builtIn(), any, to(udpAllowAsyncPermits),
          "Renew a sender's permit before it is used up"},
         {"@udpPermitTimeout", none, Int, OptionDefault::builtIn(), any, to(udpPermitTimeout),
          "Milliseconds after which a silent sender loses its permit"},
         {"@udpMaxPermitDeadTimeouts", none, Int, OptionDefault::builtIn(), warnOfEndlessWait,
          to(udpMaxPermitDeadTimeouts),
          "A sender is considered gone if it is silent for this number of `udpPermitTimeout` periods. 0: never"},
         {"@udpRequestTimeout", none, Int, OptionDefault::builtIn(), any, to(udpRequestTimeout),
          "Milliseconds after which a sender repeats a question that the receiver has not answered"},
         {"@udpRequestDeadTimeout", none, Int, OptionDefault::builtIn(), warnOfEndlessWait, to(udpRequestDeadTimeout),
          "Milliseconds after which replies to a silent server are dropped. 0: never"},
         {"@udpDataSendTimeout", none, Int, OptionDefault::builtIn(), any, to(udpDataSendTimeout),
          "Milliseconds that a reply may wait to be sent before it is dropped"},
         {"@udpFlowAckTimeout", none, Int, OptionDefault::builtIn(), flowAckTimeout, to(udpFlowAckTimeout),
          "Milliseconds within which a receiver acknowledges datagrams"},
         {"@udpResendLostPackets", none, Bool, true, any, to(udpResendLostPackets), "Send lost datagrams again"},
         {"@udpResendAllMissingPackets", none, Bool, OptionDefault::builtIn(), any, to(udpResendAllMissingPackets),
          "Send all lost datagrams again at once, not one after another"},
         {"@udpAssumeSequential", none, Bool, false, any, to(udpAssumeSequential),
          "The network delivers datagrams in order, so a gap means that one was lost"},
         {"@udpAdjustThreadPriorities", none, Bool, OptionDefault::builtIn(), any, to(udpAdjustThreadPriorities),
          "Run the threads of the transport with a higher priority"},
         {"@udpSendTraceThresholdMs", none, Int, OptionDefault::builtIn(), any, to(udpSendTraceThresholdMs),
          "Log each datagram that takes at least this many milliseconds to send"},
         {"@udpRemoveDuplicatePermits", none, Bool, true, any, noEffect, withoutEffect},
         {"@udpResendDelay", none, Int, 1, any, noEffect, withoutEffect},
         {"expert/@udpEncryptOnSendThread", none, Bool, true, any, noEffect, withoutEffect},
         {"@chunkingHeap", none, Bool, true, any, noEffect, withoutEffect},
         {"@defaultVundConnectTimeout", none, Int64, 60, any, noEffect, withoutEffect},
     }},
    {OptionStep::Mode,
     sameSection,
     {
         {"@topologyServers", none, Text, none, any, to(startupOptions.topologyServers), withoutEffect},
     }},

    {OptionStep::Mode,
     {"A single query or workunit", "`start_query` runs one query and stops. A node can also take workunits from "
                                    "queues. A workunit is a stored job with its query, its state and its results."},
     {
         {"@loadWorkunit", none, Text, none, noneWhenEmpty, to(startupOptions.loadWorkunit),
          "Query library to run once"},
         {"@server", none, Bool, false, any, to(startupOptions.server),
          "Serve the query of `loadWorkunit` or `workunit` under the name `quirn`, instead of running it once"},
         {"@port", none, Int, 9876, portNumber, to(startupOptions.port),
          "Port for `--server`, if the configuration has no listener"},
     }},
    {OptionStep::Store,
     sameSection,
     {
         {"@workunit", none, Text, none, noneWhenEmpty, to(startupOptions.workunit),
          "Id of a workunit to run once. If the workunit has a debug value `quirn:NAME`, it overrides the option "
          "`NAME`"},
     }},
    {OptionStep::Elsewhere,
     sameSection,
     {
         {"@resetWorkflow", none, Bool, false, any, readElsewhere, "Run a workunit again from its beginning"},
         {"@xml", none, Bool, false, any, readElsewhere, "Print the result of a single query as XML"},
         {"@csv", none, Bool, false, any, readElsewhere, "Print the result of a single query as CSV"},
         {"@raw", none, Bool, false, any, readElsewhere, "Print the result of a single query as raw bytes"},
         {"@queueNames", none, Text, OptionDefault(nullptr, "those of the cluster"), any, readElsewhere,
          "Queues from which the node takes workunits, separated by commas"},
     }},
    {OptionStep::Main,
     sameSection,
     {
         {"@format", none, Text,
          OptionDefault(nullptr, "the first of `xml`, `csv` and `raw` that is true; otherwise `ascii`"), any,
          to(startupOptions.format), "Output format of a single query: `ascii`, `xml`, `csv` or `raw`"},
         {"expert/@perftrace", none, Bool, false, any, to(startupOptions.perftrace),
          "Write a flame graph of a single query"},
         {"expert/@perftraceFileName", none, Text, "perftrace.svg", any, to(startupOptions.perftraceFileName),
          "File for the flame graph of `expert.perftrace`"},
     }},
    {OptionStep::Topology,
     sameSection,
     {
         {"expert/@addDummyNode", none, Bool, false, any, to(topologyOptions.addDummyNode),
          "Pretend that the cluster of a single query has a second node. For tests only"},
     }},

    {OptionStep::Mode,
     {"Recordings", "For developers of Quirn who look for slow places in it."},
     {
         {"expert/@profileStartup", none, Bool, false, any, to(startupOptions.profileStartup),
          "Write a flame graph of the node's start"},
         {"expert/@profileStartupInterval", none, Real, 0.2, any, to(startupOptions.profileStartupInterval),
          "Seconds between the samples for the flame graph of `expert.profileStartup`"},
     }},
    {OptionStep::Main,
     sameSection,
     {
         {"expert/@profileStartupFileName", none, Text, "startuptrace.svg", any,
          to(startupOptions.profileStartupFileName), "File for the flame graph of `expert.profileStartup`"},
         {"expert/@recordStartupEvents", none, Bool, false, any, to(startupOptions.recordStartupEvents),
          "Record events until the node has started"},
         {"expert/@recordAllEvents", none, Bool, false, any, to(startupOptions.recordAllEvents),
          "Record events as long as the node runs"},
         {"expert/@recordEventOptions", none, Text, none, any, to(startupOptions.recordEventOptions),
          "Options of the event recorder"},
         {"expert/@recordEventFilename", none, Text, none, any, to(startupOptions.recordEventFilename),
          "File for recorded events"},
     }},

};

// Shared by the two sections for directories below, so that both know the same names. The names
// are separated by single spaces. The description of the row `Directories` lists the same eight
// names for users; a new directory has to be added in both places.
static constexpr char directoryNames[] = "query data data2 data3 data4 store spill temp";

// Says which names may appear inside the lists and sections that `optionTable` mentions only as a
// whole, or not at all. `Entries` is a list whose items each have these names, while `Section` has
// them once. A `#` stands before names with a number, such as `priority`, and a `?` before
// switches, such as `defaultPersist`; the marks are not part of the names. The entries of
// `ACL/Access` and `QuirnFarmProcess` have their options as rows in the steps Access and Farm
// instead. The paths are in alphabetical order without regard to case.
const std::vector<SectionNames> sectionNames = {
    {"ACL", OptionForm::Entries, "name"},
    {"ACL/Access", OptionForm::Entries, ""},
    {"Directories", OptionForm::Section, directoryNames},
    {"Environment/Cluster", OptionForm::Entries, "name type #size process queues"},
    {"Environment/Cluster/Vund", OptionForm::Entries, "name group"},
    {"Environment/Software/Directories", OptionForm::Section, directoryNames},
    {"EnvironmentValue", OptionForm::Entries, "name value"},
    {"NAS/Mount", OptionForm::Entries, "prefix local"},
    {"PreferredCluster", OptionForm::Entries, "name #priority"},
    {"QuirnFarmProcess", OptionForm::Entries, ""},
    {"QuirnServerProcess", OptionForm::Entries, "netAddress"},
    {"RemoteFiles/Host", OptionForm::Entries, "address directory"},
    {"storage/Plane", OptionForm::Entries,
     "name directory hosts ?default ?defaultPersist ?compressLogicalFiles #blockedRandomIOKB"},
    {"UserMetric", OptionForm::Entries, "name regex"},
};

// Exists for the call in its initializer: the comma operator drops the result of
// `applyOptionDefaults` and yields true, which gives the variable something to hold. Globals of
// one file are initialized from top to bottom, so this line has to stay last, below the tables and
// the option objects. The call runs before `main`, so code there already finds defaults in the
// targets, even before a configuration is read. Between files C++ fixes no such order, so a target
// defined elsewhere should have a constant initial value, and a function for a default must not
// rely on anything that `main` prepares.
static const bool defaultsApplied = (applyOptionDefaults(), true);
