#pragma once
#include "kzn/kzn/setting.h"
#include "platform/core/containers.h"
#include "platform/core/text.h"
#include "platform/tree/optionform.h"
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

// Declares the options of the configuration. A row of the table has everything about one option. The table is used to
// read the options, to set the defaults before any configuration is read, and to make the reference.

class IPropertyTree;
struct AccessOptions;
struct FarmOptions;

struct OptionValue
{
    int64_t number = 0; // also the value of a bool, and a size in bytes
    double real = 0;
    const char *text = nullptr; // null: not set. Borrowed from the configuration
    const char *name = nullptr; // name of the option; null: the value is a default
};

/// The value of an option that the configuration does not have.
class OptionDefault
{
public:
    using Rule = int64_t (*)();

    OptionDefault(bool value) : says(value ? "true" : "false") { fixed.number = value; }
    OptionDefault(int value) : OptionDefault(int64_t(value)) {}
    OptionDefault(int64_t value) : says(StringBuffer().append(value).text()) { fixed.number = value; }
    OptionDefault(double value) : says(StringBuffer().append(value).text()) { fixed.real = value; }
    OptionDefault(const char *text) : says(text) { fixed.text = text; }
    OptionDefault(std::nullptr_t) {}
    /// The code that uses the value computes the default.
    OptionDefault(std::nullptr_t, const char *says) : says(says) {}
    /// The default depends on options that were read before, or on how the process runs.
    OptionDefault(Rule rule, const char *says) : says(says), rule(rule) {}
    /// Returns the value with which the platform's library starts.
    static OptionDefault builtIn()
    {
        OptionDefault value(nullptr);
        value.fromSetting = true;
        return value;
    }

    StringAttr says; // text for the reference; null: there is none
    OptionValue fixed;
    Rule rule = nullptr;
    bool fromSetting = false;
};

/// Decides what happens with the value of an option.
class OptionTarget
{
public:
    using Action = void (*)(const OptionValue &value);

    /// There is no variable, only the action. If this is null, the option is read elsewhere, or has no effect.
    OptionTarget(Action also = nullptr) : also(also) {}
    /// Sets a variable, and calls an action with the new value.
    template <class T>
    explicit OptionTarget(T &variable, Action also)
        : store(&storeInto<T>), variable(&variable), numeric(isNumeric<T>), also(also)
    {
        if constexpr (isNumeric<T>) {
            using Limits = std::numeric_limits<ValueOf<T>>;
            initial = int64_t(static_cast<ValueOf<T>>(variable));
            range = {int64_t(Limits::min()), int64_t(std::min<uint64_t>(Limits::max(), INT64_MAX))};
        }
    }

    void (*store)(void *variable, const OptionValue &value) = nullptr;
    void *variable = nullptr;
    bool numeric = false;
    int64_t initial = 0;
    OptionRange range{0}; // what the variable can hold
    Action also = nullptr;

private:
    template <class T> struct Inner
    {
        using type = T;
    };
    template <class T> struct Inner<Setting<T>>
    {
        using type = T;
    };
    template <class T> struct Inner<std::atomic<T>>
    {
        using type = T;
    };
    template <class T> using ValueOf = typename Inner<T>::type;
    template <class T> static constexpr bool isNumeric = std::is_integral_v<ValueOf<T>>;

    template <class T> static void storeInto(void *to, const OptionValue &value)
    {
        T &variable = *static_cast<T *>(to);
        if constexpr (isNumeric<T>)
            variable = static_cast<ValueOf<T>>(value.number);
        else if constexpr (std::is_same_v<T, double>)
            variable = value.real;
        else if constexpr (std::is_same_v<T, StringAttr>)
            variable.set(value.text);
        else if constexpr (std::is_same_v<T, StringArray>) {
            variable.clear();
            splitList(value.text, ',', variable, true);
        } else {
            variable.clear();
            variable.append(value.text);
        }
    }
};

template <class T> OptionTarget to(T &variable, OptionTarget::Action also = nullptr)
{
    return OptionTarget(variable, also);
}

/// Numbers outside of these are replaced, with a warning.
struct OptionLimits
{
    OptionLimits() = default;
    constexpr OptionLimits(int64_t least, int64_t most) : OptionLimits(least, most, least) {}
    constexpr OptionLimits(int64_t least, int64_t most, int64_t whenBelow)
        : least(least), most(most), whenBelow(whenBelow)
    {
    }

    int64_t least = INT64_MIN, most = INT64_MAX;
    int64_t whenBelow = 0; // replaces what is below `least`
};

/// What values an option can have. A value that is outside of the range stops the start.
struct OptionCheck
{
    using Correct = void (*)(OptionValue &value); // may also throw

    OptionCheck(Correct correct) : correct(correct) {}
    OptionCheck(const OptionRange &range, Correct correct = nullptr) : correct(correct), range(range) {}
    OptionCheck(const OptionRange &range, const OptionLimits &limits, Correct correct = nullptr)
        : correct(correct), range(range), limits(limits)
    {
    }
    OptionCheck(const OptionLimits &limits) : range(OptionRange()), limits(limits) {}

    Correct correct = nullptr;        // null: values are used as they are
    std::optional<OptionRange> range; // without it, the target's
    OptionLimits limits;
};

struct Option
{
    const char *name; // an attribute, or the path of one
    const char *legacy;
    OptionType type;
    OptionDefault missing;
    OptionCheck check;
    OptionTarget target;
    const char *help;              // has to be clear without the rows around it. Empty: the option has no effect
    const char *example = nullptr; // a line of the configuration file, for options that most installations set

    const OptionRange &range() const { return check.range ? *check.range : target.range; }
};

/// The step of start-up to which options belong, or their element.
enum class OptionStep
{
    Store,
    Places,
    Mode,
    Logging,
    Main,
    Topology,
    Farm,
    Access,
    Elsewhere
};

/// A heading of the reference, and the text below it. If there is no title, the options belong to the previous section.
struct OptionSection
{
    const char *title, *text;
};

struct OptionGroup
{
    OptionStep step;
    OptionSection section;
    std::vector<Option> options;
};
extern const std::vector<OptionGroup> optionTable;

/// The options of a section, or of each entry of a list, that have no rows of their own.
struct SectionNames
{
    const char *path;
    OptionForm::Kind kind;
    const char *names; // separated by blanks; # precedes that of a whole number, and ? that of a bool
};
extern const std::vector<SectionNames> sectionNames;

/// Values that start-up uses after their step has been read, and that are not needed later.
struct PendingOptions
{
    // Logging.
    StringAttr channels;
    bool stdlog, forceStdLog, minlog;
    StringAttr logfile;
    bool useLogQueue, enableSysLog;
    unsigned logQueueLen, logQueueDrop;
    // Memory.
    uint64_t totalMemoryLimit, memory, serverMemory, channelMemory;
    bool hugePages, transparentHugePages, retainMemory, lockMemory;
    // Network.
    StringAttr preferredSubnet, preferredSubnetMask;
    unsigned mtuPayload;
    bool jumboFrames;
    uint64_t udpNetworkSpeed;
    unsigned udpQueueSize, udpSendQueueSize;
    // Others.
    unsigned systemMonitorInterval;
    StringAttr pluginDirectory;
    StringAttr certificate, privateKey, passphrase;
};
extern PendingOptions pendingOptions;

struct TopologyOptions
{
    bool addDummyNode;
    int numDataCopies, channelsPerNode;
    StringAttr agentConfig;
    int cyclicOffset;
};
extern TopologyOptions topologyOptions;

extern FarmOptions farmOptions; // the options of the element that was read last
extern AccessOptions accessOptions;

/// Returns false if the option is not set. A number or a bool without text counts as not set.
bool readPresent(const char *path, OptionType type, const IPropertyTree &from, OptionValue &value);
/// Sets the option, and returns the value that it has now.
OptionValue setOption(const Option &option, OptionValue value);

/// Reads every option of the step from that element, in the order of the table.
void readOptionStep(OptionStep step, const IPropertyTree &from);

/// Sets all settings to their defaults, except those that need an action. This runs when the library is loaded.
void applyOptionDefaults();
