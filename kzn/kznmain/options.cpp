#include "kzn/kznmain/options.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzn/traceoptions.h"
#include "kzn/kznmain/optiontable.h"
#include "platform/core/error.h"
#include "platform/core/misspelt.h"
#include "platform/formats/pipeprograms.h"
#include "platform/index/keycache.h"
#include "platform/io/socket.h"
#include "platform/loader/pluginpath.h"
#include "platform/observe/log.h"
#include "platform/observe/monitor.h"
#include "platform/observe/statistics.h"
#include "platform/rowmem/blocks.h"
#include "platform/rowmem/rowmem.h"
#include "platform/tree/config.h"
#include "platform/tree/tree.h"
#include "platform/udp/topology.h"
#include "platform/web/replypart.h"
#include "platform/web/websettings.h"
#include "platform/workunit/workunit.h"
#include <charconv>
#include <string_view>

const TraceOptions quirnTraceOptions = {
    {"traceNone", traceNone},
    {"traceStandard", traceStandard},
    {"traceDetailed", traceDetailed},
    {"traceMax", traceMax},
    {"traceHttp", traceHttp},
    {"traceSockets", traceSockets},
    {"traceCassandra", 0x10},
    {"traceMongoDB", 0x20},
    {"traceCouchbase", 0x40},
    {"traceFilters", traceFilters},
    {"traceKafka", 0x100},
    {"traceJava", 0x200},
    {"traceQuirnLock", traceQuirnLock},
    {"traceQueryHashes", traceQueryHashes},
    {"traceSubscriptions", traceSubscriptions},
    {"traceQuirnFiles", traceQuirnFiles},
    {"traceQuirnActiveQueries", traceQuirnActiveQueries},
    {"traceQuirnPackets", traceQuirnPackets},
    {"traceIBYTI", traceIBYTI},
    {"traceQuirnPings", traceQuirnPings},
    {"traceLimitExceeded", traceLimitExceeded},
    {"traceQuirnPrewarm", traceQuirnPrewarm},
    {"traceMissingOptFiles", traceMissingOptFiles},
    {"traceAffinity", traceAffinity},
    {"traceSmartStepping", traceSmartStepping},
    {"traceAborts", traceAborts},
    {"traceAcknowledge", traceAcknowledge},
    {"traceRufsClient", 0x800},
};

// ---- Reading the table ------------------------------------------------------------------------------------------

namespace {

std::string_view trimmed(const char *text)
{
    std::string_view value = text;
    constexpr const char *blanks = " \t\r\n";
    size_t begin = value.find_first_not_of(blanks);
    return begin == value.npos ? std::string_view() : value.substr(begin, value.find_last_not_of(blanks) - begin + 1);
}

template <class T> bool isWhole(std::string_view text, T &value)
{
    if (text.starts_with('+'))
        text.remove_prefix(1);
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() && end == text.data() + text.size();
}

bool readNumber(std::string_view text, int64_t least, uint64_t most, int64_t &value)
{
    if (isWhole(text, value))
        return value >= least && (value < 0 || uint64_t(value) <= most);
    uint64_t large; // a bit mask
    if (!isWhole(text, large) || large > most)
        return false;
    value = int64_t(large);
    return true;
}

bool readFlag(const char *text, int64_t &value)
{
    for (const char *yes : {"true", "yes", "on"}) {
        if (equalNoCase(text, yes)) {
            value = 1;
            return true;
        }
    }
    for (const char *no : {"false", "no", "off"}) {
        if (equalNoCase(text, no)) {
            value = 0;
            return true;
        }
    }
    if (!isWhole(std::string_view(text), value))
        return false;
    value = value != 0;
    return true;
}

// Returns null, or a description of what the text should be.
const char *parseValue(OptionType type, const char *text, OptionValue &value)
{
    value.text = text;
    if (type == OptionType::Text)
        return nullptr;
    std::string word(trimmed(text));
    switch (type) {
    case OptionType::Bool:
        return readFlag(word.c_str(), value.number) ? nullptr : "true or false";
    case OptionType::Int: // unsigned settings may use the upper half of the range
        return readNumber(word, INT32_MIN, UINT32_MAX, value.number) ? nullptr : "a whole number";
    case OptionType::Int64:
        return readNumber(word, INT64_MIN, UINT64_MAX, value.number) ? nullptr : "a whole number";
    case OptionType::Real: {
        auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), value.real);
        return error == std::errc() && end == word.data() + word.size() ? nullptr : "a number";
    }
    default:
        try {
            value.number = int64_t(parseSize(word.c_str()));
            return nullptr;
        } catch (IException *e) {
            e->Release();
            return "a size such as 500M or 4G";
        }
    }
}

const char *plainName(const char *path)
{
    const char *at = strchr(path, '@');
    return at ? at + 1 : path;
}

OptionValue getDefault(const Option &option)
{
    OptionValue value = option.missing.fixed;
    if (option.missing.rule)
        value.number = option.missing.rule();
    else if (option.missing.fromSetting)
        value.number = option.target.initial;
    return value;
}

void readOption(const Option &option, const IPropertyTree &from)
{
    OptionValue value;
    bool present = readPresent(option.name, option.type, from, value) ||
                   (option.legacy && readPresent(option.legacy, option.type, from, value));
    setOption(option, present ? value : getDefault(option));
}

} // namespace

bool readPresent(const char *path, OptionType type, const IPropertyTree &from, OptionValue &value)
{
    const char *text = from.queryText(path);
    if (!text || (type != OptionType::Text && trimmed(text).empty()))
        return false;
    if (const char *wanted = parseValue(type, text, value))
        throwErrorf(MSGAUD_operator, errorSettings, "Invalid settings - %s should be %s, not '%s'%s", plainName(path),
                    wanted, text, strcmp(text, "true") == 0 ? " (on the command line, write --NAME=VALUE)" : "");
    return true;
}

OptionValue setOption(const Option &option, OptionValue value)
{
    value.name = option.name;
    if (option.check)
        option.check(value);
    if (option.target.store)
        option.target.store(option.target.variable, value);
    if (option.target.also)
        option.target.also(value);
    return value;
}

void readOptionStep(OptionStep step, const IPropertyTree &from)
{
    for (const OptionGroup &group : optionTable) {
        if (group.step != step)
            continue;
        for (const Option &option : group.options)
            readOption(option, from);
    }
}

void applyOptionDefaults()
{
    for (const OptionGroup &group : optionTable) {
        for (const Option &option : group.options) {
            if (!option.target.numeric)
                continue;
            OptionValue value = getDefault(option);
            if (option.check)
                option.check(value);
            option.target.store(option.target.variable, value);
        }
    }
}

// ---- The forms of the configuration -----------------------------------------------------------------------------

// In YAML, `name: a` is an attribute, while `name: [a, b]` makes elements. An option is only read in one of these two
// forms. In the other form it would be ignored, and could let in clients that it should keep out.

// Returns false if there are no such elements, or if one of them is more than a text.
static bool readTexts(const IPropertyTree &element, const char *name, StringArray &texts)
{
    for (const IPropertyTree &child : eachMatch(element, name)) {
        if (child.queryChild("*") || Owned<IPTreeAttributeIterator>(child.getAttributes())->first())
            return false;
        texts.append(child.queryText(nullptr));
    }
    return texts.length() != 0;
}

static void settleForm(const Option &option, IPropertyTree &element)
{
    const bool isAttribute = *option.name == '@';
    const char *name = option.name + isAttribute;
    const std::string attribute = std::string("@") + name;
    const char *single = element.queryAttribute(attribute.c_str());
    if (strchr(name, '/') || (isAttribute && single))
        return;
    StringArray texts;
    if (single)
        texts.append(single);
    else if (!(isAttribute || option.target.store) || !readTexts(element, name, texts))
        return;
    StringBuffer text;
    texts.join(",", text);
    while (IPropertyTree *child = element.queryChildNamed(name))
        element.removeChild(child);
    element.setAttribute(attribute.c_str(), isAttribute ? text.text() : nullptr);
    if (!isAttribute)
        element.addChild(name, createPTree(name))->writeText(nullptr, text.text());
}

void settleForms(IPropertyTree &options)
{
    for (const OptionGroup &group : optionTable)
        for (const Option &option : group.options)
            if (group.step == OptionStep::Farm)
                for (IPropertyTree &farm : eachMatch(options, "QuirnFarmProcess"))
                    settleForm(option, farm);
            else if (group.step != OptionStep::Access) // the statements of Access only take single values
                settleForm(option, options);
}

// ---- The steps of start-up --------------------------------------------------------------------------------------

void readStoreOptions()
{
    settleForms(*topology);
    readOptionStep(OptionStep::Store, *topology);
    allowedPipePrograms.clear();
    getAllowedPipePrograms(allowedPipePrograms);
}

static void readPreferredClusters()
{
    preferredClusters.clear();
    for (IPropertyTree &cluster : eachMatch(*topology, "PreferredCluster")) {
        const char *name = cluster.queryText("@name");
        if (name && *name)
            preferredClusters[name] = cluster.readInt("@priority", 100);
    }
}

void readModeOptions()
{
    readOptionStep(OptionStep::Mode, *topology);
    // This is read again with the log's options. But before that, a query library is loaded, which may log.
    traceLevel = unsigned(topology->readInt("@traceLevel", int(traceLevel)));
    readPreferredClusters();
    setStatisticsComponentName(SCTquirn, quirnName.isEmpty() ? "quirn" : quirnName.text());
}

static bool readChannel(std::string_view item, std::pair<unsigned, unsigned> &channel)
{
    size_t colon = item.find(':');
    channel.second = 0;
    return isWhole(item.substr(0, colon), channel.first) &&
           (colon == item.npos || isWhole(item.substr(colon + 1), channel.second));
}

static void readAgentChannels(const char *text)
{
    agentChannels.clear();
    StringArray items;
    splitList(text, ',', items);
    for (unsigned i = 0; i < items.length(); i++) {
        std::pair<unsigned, unsigned> channel;
        if (!readChannel(items.item(i), channel))
            throwErrorf(errorInternal, "Invalid channel specification %s", text);
        agentChannels.push_back(channel);
    }
}

static void readTraceFlags()
{
    TraceFlags start = (traceLevel ? traceStandard : traceNone) | traceQuirnActiveQueries;
    updateTraceFlags(loadTraceFlags(topology.get(), quirnTraceOptions, start));
}

static void openLog()
{
    const PendingOptions &log = pendingOptions;
    if (log.stdlog || log.forceStdLog)
        setStdErrLogFields(log.minlog ? MSGFIELD_prefix
                                      : MSGFIELD_prefix | MSGFIELD_time | MSGFIELD_milliTime | MSGFIELD_thread);
    else
        removeLog();
    logDirectory.clear();
    if (log.useLogQueue && !runOnce) // the output of a single query stays in order
        setLogQueue(log.logQueueLen, log.logQueueDrop);
    if (!log.logfile.get())
        return;
    openComponentLog("quirn", log.logfile.get(), logDirectory);
    if (log.enableSysLog)
        UseSysLogForOperatorMessages(true);
}

static void readUserMetrics()
{
    startupOptions.userMetrics.clear();
    for (IPropertyTree &metric : eachMatch(*topology, "UserMetric")) {
        const char *name = metric.queryText("@name");
        const char *regex = metric.queryText("@regex");
        if (!name || !regex)
            throwError(errorInternal, "Invalid UserMetric element in topology file - name or regex missing");
        startupOptions.userMetrics.emplace_back(name, regex);
    }
}

void readLoggingOptions()
{
    if (!topology->exists("@resolveLocally"))
        topology->writeBool("@resolveLocally", !topology->exists("@pilkServers"));
    readOptionStep(OptionStep::Logging, *topology);
    readAgentChannels(pendingOptions.channels.get());
    if (traceLevel && topology->exists("logging/@disabled"))
        topology->writeBool("logging/@disabled", false);
    readTraceFlags();
    openLog();
    readUserMetrics();
}

static void choosePreferredSubnet()
{
    const char *subnet = pendingOptions.preferredSubnet.get();
    const char *mask = pendingOptions.preferredSubnetMask.get();
    if (subnet && !setPreferredSubnet(subnet, mask))
        throwErrorf(errorInternal, "Error setting preferred subnet %s mask %s", subnet, mask);
}

// Returns 75% of the memory that the configuration gives the node, or 0 if it does not say.
static uint64_t getMemoryCap()
{
    const PendingOptions &options = pendingOptions;
    uint64_t resources = options.memory          ? options.memory
                         : startupOptions.server ? options.serverMemory
                                                 : options.channelMemory;
    return uint64_t(double(resources) / 100.0 * 75);
}

static void sizeRowMemory()
{
    const PendingOptions &options = pendingOptions;
    size_t limit = options.totalMemoryLimit ? options.totalMemoryLimit : 1073741824;
    size_t cap = getMemoryCap();
    if (cap && cap < limit) {
        logOperatorWarning("quirn.totalMemoryLimit(%zu) is greater than %.1f%% of resources/@memory, limiting to %zu",
                           limit, 75.0, cap);
        limit = cap;
    }
    quirnmem::setTotalMemoryLimit(options.hugePages, options.transparentHugePages, options.retainMemory,
                                  options.lockMemory, limit, 0, nullptr);
    quirnmem::setMemoryOptions(topology.get());
    replyMemory.set(limit);
    requestMemory.set(limit / 2);
}

static void sizeDatagrams()
{
    unsigned payload = pendingOptions.mtuPayload;
    mtu_size = payload ? payload : pendingOptions.jumboFrames ? 9000 : 1400;
    size32_t alignment = 1024;
    while (alignment * 2 < mtu_size)
        alignment *= 2;
    quirnmem::configureDataBlocks(alignment * 2); // so that a block has room for a whole datagram
}

static void startMonitor()
{
    perfMonHook.take(quirnmem::createQuirnMemStatsPerfMonHook());
    if (pendingOptions.systemMonitorInterval)
        startPerformanceMonitor(pendingOptions.systemMonitorInterval, PerfMonStandard, perfMonHook.get());
}

static const IPropertyTree *findDirectories()
{
    const IPropertyTree *own = topology->queryChild("Directories");
    return own ? own : topology->queryChild("Environment/Software/Directories");
}

static void readConfiguredDirectories()
{
    const IPropertyTree *directories = findDirectories();
    if (!directories)
        return;
    getConfigurationDirectory(directories, "query", "quirn", quirnName.text(), queryDirectory);
    static constexpr const char *dataCategories[] = {"data", "data2", "data3", "data4"};
    for (unsigned level = 0; level < std::size(dataCategories); level++) {
        StringBuffer directory;
        if (getConfigurationDirectory(directories, dataCategories[level], "quirn", quirnName.text(), directory))
            setBaseDirectory(directory.text(), level);
    }
}

static void findPlugins()
{
    pluginDirectory.clear();
    pluginDirectory.append(pendingOptions.pluginDirectory.get());
    StringBuffer packageFolder;
    if (!getPackageFolder(packageFolder))
        return;
    addPathSeparator(packageFolder);
    if (pluginDirectory.isEmpty())
        pluginDirectory.append(packageFolder).append("plugins");
    getAdditionalPluginsPath(pluginDirectory, packageFolder.text());
}

static void findQueries()
{
    if (queryDirectory.isEmpty())
        queryDirectory.append(pendingOptions.queryDir.get());
    if (queryDirectory.isEmpty())
        queryDirectory.append(codeDirectory).append("queries");
    addPathSeparator(queryDirectory);
}

static void noteHardware()
{
    readHardwareInfo(hdwInfo, queryBaseDirectory(0), queryBaseDirectory(1));
    if (traceLevel)
        DBGLOG("Current Hardware Info: CPUs=%i, speed=%i MHz, Mem=%i MB , primDisk=%i GB, primFree=%i GB, "
               "secDisk=%i GB, secFree=%i GB, NIC=%i",
               hdwInfo.cpus, hdwInfo.speedMHz, hdwInfo.memoryMB, hdwInfo.primaryDiskGB, hdwInfo.primaryFreeGB,
               hdwInfo.secondaryDiskGB, hdwInfo.secondaryFreeGB, hdwInfo.nic);
}

static void chooseDirectories()
{
    queryDirectory.clear();
    readConfiguredDirectories();
    findPlugins();
    findQueries();
    spillDirectory.clear();
    getSpillFilePath(spillDirectory, "quirn");
    DiskText::setSpace(spillDirectory.text(), 8 * replyMemory.queryLimit());
    tempDirectory.clear();
    getTempFilePath(tempDirectory, "quirn");
    noteHardware();
}

static void takeClientCertificate()
{
    clientCert.take(new ClientCertificate);
    clientCert->certificate = pendingOptions.certificate;
    clientCert->privateKey = pendingOptions.privateKey;
    clientCert->passphrase = pendingOptions.passphrase;
}

static const char *chooseFormat()
{
    for (const char *flag : {"@xml", "@csv", "@raw"}) {
        if (topology->readBool(flag))
            return flag + 1;
    }
    return "ascii";
}

/// Visits the options of an element's step. Main stands for all other steps.
template <class F> static void forEachOptionOf(OptionStep step, F visit)
{
    for (const OptionGroup &group : optionTable) {
        const bool isOfElement = group.step == OptionStep::Access || group.step == OptionStep::Farm;
        if ((isOfElement ? group.step : OptionStep::Main) == step)
            for (const Option &option : group.options)
                visit(option);
    }
}

/// Returns "expert" for "expert/@perftrace", and "port" for "@port". An attribute is the only one of its name, while a
/// list makes several elements.
static std::string_view firstStepOf(const char *name)
{
    const std::string_view plain = name + (*name == '@');
    return plain.substr(0, plain.find('/'));
}

/// Compares a name with those that may appear directly in the element: single values, lists and sections.
static void compareOptions(MeantName &name, OptionStep step)
{
    if (step == OptionStep::Main)
        for (std::string_view layout : {"QuirnServerProcess", "QuirnFarmProcess", "ACL"})
            name.compare(layout);
    forEachOptionOf(step, [&](const Option &option) {
        name.compare(firstStepOf(option.name));
        if (option.legacy)
            name.compare(firstStepOf(option.legacy));
    });
}

void compareOptions(MeantName &name) { compareOptions(name, OptionStep::Main); }

static bool isOptionOf(const char *attribute, OptionStep step)
{
    bool is = false;
    forEachOptionOf(step, [&](const Option &option) {
        is |= equalNoCase(option.name, attribute) || (option.legacy && equalNoCase(option.legacy, attribute));
    });
    return is;
}

static MeantName findMeant(std::string_view written, OptionStep step)
{
    MeantName name(written);
    compareOptions(name, step);
    return name;
}

/// Adds the unknown names in a section whose options are in the table. For other sections, the table does not list the
/// names that they may contain.
static void addUnknownInSection(const IPropertyTree &section, std::vector<std::string> &unknown)
{
    const std::string start = std::string(section.queryName()) + "/";
    bool isKnown = false;
    forEachOptionOf(OptionStep::Main,
                    [&](const Option &option) { isKnown |= beginsWithNoCase(option.name, (start + "@").c_str()); });
    Owned<IPTreeAttributeIterator> attribute(section.getAttributes());
    for (bool ok = isKnown && attribute->first(); ok; ok = attribute->next())
        if (!isOptionOf((start + attribute->queryName()).c_str(), OptionStep::Main))
            unknown.push_back(start + (attribute->queryName() + 1));
}

static void addUnknownOptions(const IPropertyTree &element, bool isFarm, std::vector<std::string> &unknown)
{
    const OptionStep step = isFarm ? OptionStep::Farm : OptionStep::Main;
    auto add = [&](const char *name) {
        const bool isOfFarm = !isFarm && findMeant(name, OptionStep::Farm).exists();
        unknown.push_back(isOfFarm ? std::string(name) + " outside of the entries of QuirnFarmProcess"
                                   : (isFarm ? "QuirnFarmProcess/" : "") + findMeant(name, step).describe());
    };
    for (const IPropertyTree &child : eachMatch(element, "*"))
        if (!findMeant(child.queryName(), step).exists())
            add(child.queryName());
        else if (!isFarm)
            addUnknownInSection(child, unknown);
    Owned<IPTreeAttributeIterator> attribute(element.getAttributes());
    for (bool ok = attribute->first(); ok; ok = attribute->next()) {
        const char *name = attribute->queryName();
        const bool isTraceFlag =
            std::any_of(quirnTraceOptions.begin(), quirnTraceOptions.end(),
                        [name](const TraceOption &flag) { return equalNoCase(flag.name, name + 1); });
        if (!isOptionOf(name, step) && !isTraceFlag)
            add(name + 1);
    }
}

std::vector<std::string> findUnknownOptions(const IPropertyTree &options)
{
    std::vector<std::string> unknown;
    addUnknownOptions(options, false, unknown);
    for (const IPropertyTree &farm : eachMatch(options, "QuirnFarmProcess"))
        addUnknownOptions(farm, true, unknown);
    unknown.erase(std::unique(unknown.begin(), unknown.end()), unknown.end()); // a list has the same name several times
    return unknown;
}

void readOptions()
{
    for (const std::string &name : findUnknownOptions(*topology)) {
        logOperatorWarning("There is no option %s", name.c_str());
        if (oneShotQuirn) // a one-shot run has no log
            fprintf(stderr, "There is no option %s\n", name.c_str());
    }
    readOptionStep(OptionStep::Main, *topology);
    choosePreferredSubnet();
    setIndexWarningThresholds(topology.get());
    setKeyIndexCacheSize(~0u);
    sizeRowMemory();
    sizeDatagrams();
    sanityCheckUdpSettings(pendingOptions.udpQueueSize, pendingOptions.udpSendQueueSize, numChannels,
                           pendingOptions.udpNetworkSpeed);
    startMonitor();
    chooseDirectories();
    takeClientCertificate();
    if (startupOptions.format.isEmpty())
        startupOptions.format.set(chooseFormat());
    topology->writeBool("@linuxOS", true);
}

// ---- Elements ---------------------------------------------------------------------------------------------------

/// Refuses misspelt names. Elsewhere they only cause a warning, but here the name may be that of a list of allowed
/// clients, and without that list every client would get in.
static void checkFarm(const IPropertyTree &farm)
{
    std::vector<std::string> unknown;
    addUnknownOptions(farm, true, unknown);
    if (!unknown.empty())
        throwErrorf(MSGAUD_operator, errorSettings, "There is no option %s", unknown.front().c_str());
}

FarmOptions readFarmOptions(const IPropertyTree &farm)
{
    checkFarm(farm);
    readOptionStep(OptionStep::Farm, farm);
    if (!farmOptions.numThreads)
        farmOptions.numThreads = numServerThreads;
    if (farmOptions.issuer.isEmpty())
        farmOptions.issuer.set(farmOptions.isPublic ? "public" : "local");
    if (strcmp(farmOptions.protocol.get(), "ssl") == 0)
        farmOptions.tls = true;
    if (farmOptions.tls)
        farmOptions.protocol.set("ssl");
    return farmOptions;
}

/// Returns the address at which only this machine, or in a cluster also the other nodes, can reach the node.
static IpAddress findInnerAddress(const IPropertyTree &options)
{
    unsigned numNodes = 0;
    IpAddress own, loopback("127.0.0.1");
    for (const IPropertyTree &server : eachMatch(options, "QuirnServerProcess")) {
        ++numNodes;
        if (IpAddress address(server.queryText("@netAddress")); own.isNull() && address.isLocal())
            own = address;
    }
    return numNodes > 1 ? own : loopback.isLocal() ? loopback : queryHostAddress();
}

std::vector<FarmOptions> readFarms(const IPropertyTree &options)
{
    constexpr unsigned distance = 10; // so far apart because nodes on neighbouring ports may share a machine
    std::vector<FarmOptions> farms;
    const FarmOptions *clients = nullptr, *operators = nullptr;
    for (const IPropertyTree &farm : eachMatch(options, "QuirnFarmProcess"))
        farms.push_back(readFarmOptions(farm));
    for (const FarmOptions &farm : farms)
        if (const FarmOptions *&first = farm.isPublic ? clients : operators; farm.port && !first)
            first = &farm;
    if (!clients || !operators)
        return farms;
    size_t i = 0;
    for (const IPropertyTree &element : eachMatch(options, "QuirnFarmProcess")) {
        FarmOptions &farm = farms[i++];
        farm.role = farm.isPublic ? ListenerRole::clients : ListenerRole::operators;
        if (farm.isPublic)
            continue;
        farm.only = findInnerAddress(options);
        if (!element.queryText("@port") && !element.queryText("@servicePort"))
            farm.port = clients->port + (clients->port + distance <= UINT16_MAX ? distance : -distance);
    }
    return farms;
}

/// Refuses misspelt names and lists. Without them, the statement would apply to other clients than intended.
static void checkStatement(const IPropertyTree &access)
{
    Owned<IPTreeAttributeIterator> attribute(access.getAttributes());
    for (bool ok = attribute->first(); ok; ok = attribute->next())
        if (!isOptionOf(attribute->queryName(), OptionStep::Access))
            throwErrorf(MSGAUD_operator, errorInvalidRule, "there is no option %s",
                        findMeant(attribute->queryName() + 1, OptionStep::Access).describe().c_str());
    if (const IPropertyTree *child = access.queryChild("*"))
        throwErrorf(MSGAUD_operator, errorInvalidRule, "%s has to be a single value", child->queryName());
}

AccessOptions readAccessOptions(const IPropertyTree &access)
{
    checkStatement(access);
    readOptionStep(OptionStep::Access, access);
    return accessOptions;
}
