#pragma once
#include "kzn/kzn/setting.h"
#include "platform/core/containers.h"
#include "platform/core/text.h"
#include <atomic>
#include <cstdint>
#include <string>
#include <type_traits>
#include <vector>

// How the options of the configuration are declared. A row of the table says all there is to know of one option; the
// reading, the values that settings have before any configuration, and the reference are made from it.

class IPropertyTree;
struct AccessOptions;
struct FarmOptions;

enum class OptionType
{
    Bool,
    Int,
    Int64,
    Real,
    Text,
    Size
};

struct OptionValue
{
    int64_t number = 0; // also of a bool, and the bytes of a size
    double real = 0;
    const char *text = nullptr; // null: absent. Borrowed from the configuration
    const char *name = nullptr; // of the option; null: it is a default
};

/// What an option is worth when the configuration does not have it.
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
    /// Worked out by whoever uses the value.
    OptionDefault(std::nullptr_t, const char *says) : says(says) {}
    /// Depends on options read before, or on how the process runs.
    OptionDefault(Rule rule, const char *says) : says(says), rule(rule) {}
    /// The value with which the platform's library starts.
    static OptionDefault builtIn()
    {
        OptionDefault value(nullptr);
        value.fromSetting = true;
        return value;
    }

    StringAttr says; // for the reference; null: none
    OptionValue fixed;
    Rule rule = nullptr;
    bool fromSetting = false;
};

/// Where the value goes.
class OptionTarget
{
public:
    using Action = void (*)(const OptionValue &value);

    /// No variable: the action is all that happens. Null: the option is read elsewhere or has no effect.
    OptionTarget(Action also = nullptr) : also(also) {}
    /// A variable, and what is to be told of its new value.
    template <class T>
    explicit OptionTarget(T &variable, Action also)
        : store(&storeInto<T>), variable(&variable), numeric(isNumeric<T>), also(also)
    {
        if constexpr (isNumeric<T>)
            initial = int64_t(static_cast<ValueOf<T>>(variable));
    }

    void (*store)(void *variable, const OptionValue &value) = nullptr;
    void *variable = nullptr;
    bool numeric = false;
    int64_t initial = 0;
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

/// Corrects a value, or throws when the node must not start with it.
using OptionCheck = void (*)(OptionValue &value);

struct Option
{
    const char *name; // attribute, or path of one
    const char *legacy;
    OptionType type;
    OptionDefault missing;
    OptionCheck check;
    OptionTarget target;
    const char *help;              // understood without the rows around it. Empty: the option has no effect
    const char *example = nullptr; // for options that most installations set, as in the configuration file
};

/// The step of start-up, or the element, to which options belong.
enum class OptionStep
{
    Store,
    Mode,
    Logging,
    Main,
    Topology,
    Farm,
    Access,
    Elsewhere
};

/// A heading of the reference and the text below it. Without a title, the section of the group before continues.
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

/// Values that start-up works with after their step has been read, and nobody later.
struct PendingOptions
{
    // Logging
    StringAttr channels;
    bool stdlog, forceStdLog, minlog;
    StringAttr logfile;
    bool useLogQueue, enableSysLog;
    unsigned logQueueLen, logQueueDrop;
    // Memory
    uint64_t totalMemoryLimit, memory, serverMemory, channelMemory;
    bool hugePages, transparentHugePages, retainMemory, lockMemory;
    // Network
    StringAttr preferredSubnet, preferredSubnetMask;
    unsigned mtuPayload;
    bool jumboFrames;
    uint64_t udpNetworkSpeed;
    unsigned udpQueueSize, udpSendQueueSize;
    // Others
    unsigned systemMonitorInterval;
    StringAttr pluginDirectory, queryDir;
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

extern FarmOptions farmOptions; // of the element read last
extern AccessOptions accessOptions;

/// False when nothing is said: a number or a bool without text is as good as absent.
bool readPresent(const char *path, OptionType type, const IPropertyTree &from, OptionValue &value);
/// Returns the value that the option has now.
OptionValue setOption(const Option &option, OptionValue value);

/// Reads every option of the step from that element, in the order of the table.
void readOptionStep(OptionStep step, const IPropertyTree &from);

/// As users write it: "expert.perftrace" for "expert/@perftrace".
std::string getShownName(const char *option);

/// Gives all settings their defaults, but for those that need an action. Runs when the library is loaded.
void applyOptionDefaults();
