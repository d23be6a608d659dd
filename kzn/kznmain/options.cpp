#include "kzn/kznmain/options.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzn/traceoptions.h"
#include "kzn/kznmain/optiontable.h"
#include "platform/core/descriptor.h"
#include "platform/core/error.h"
#include "platform/formats/pipeprograms.h"
#include "platform/index/keycache.h"
#include "platform/io/file.h"
#include "platform/io/socket.h"
#include "platform/loader/pluginpath.h"
#include "platform/observe/log.h"
#include "platform/observe/monitor.h"
#include "platform/observe/statistics.h"
#include "platform/remotefile/remotefile.h"
#include "platform/rowmem/blocks.h"
#include "platform/rowmem/rowmem.h"
#include "platform/store/planes.h"
#include "platform/tree/config.h"
#include "platform/tree/tree.h"
#include "platform/udp/topology.h"
#include "platform/web/replypart.h"
#include "platform/web/websettings.h"
#include "platform/workunit/workunit.h"
#include <cstring>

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
    if (!text || (type != OptionType::Text && !text[strspn(text, " \t\r\n")]))
        return false;
    value.text = text;
    if (const char *wanted = parseOption(type, text, value.number, value.real))
        throwErrorf(MSGAUD_operator, errorSettings, "Invalid settings - %s should be %s, not '%s'%s", plainName(path),
                    wanted, text, strcmp(text, "true") == 0 ? " (on the command line, write --NAME=VALUE)" : "");
    return true;
}

OptionValue setOption(const Option &option, OptionValue value)
{
    value.name = option.name;
    const OptionLimits &limits = option.check.limits;
    if (const int64_t given = value.number; given < limits.least || given > limits.most) {
        value.number = given > limits.most ? limits.most : limits.whenBelow;
        logOperatorWarning("Invalid %s %lld specified - using %lld", plainName(option.name), (long long)given,
                           (long long)value.number);
    }
    if (const std::string wanted = option.range().refuse(value.number); !wanted.empty())
        throwErrorf(MSGAUD_operator, errorSettings, "Invalid settings - %s should be %s, not %lld",
                    plainName(option.name), wanted.c_str(), (long long)value.number);
    if (option.check.correct)
        option.check.correct(value);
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
            if (option.check.correct)
                option.check.correct(value);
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

void readPlaces()
{
    readOptionStep(OptionStep::Places, *topology);
    const char *subnet = pendingOptions.preferredSubnet.get();
    const char *mask = pendingOptions.preferredSubnetMask.get();
    if (subnet && !setPreferredSubnet(subnet, mask))
        throwErrorf(errorInternal, "Error setting preferred subnet %s mask %s", subnet, mask);
    installDefaultFileHooks(topology.get());
    configurePreferredPlanes();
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

static bool readChannel(const std::string &item, std::pair<unsigned, unsigned> &channel)
{
    const size_t colon = item.find(':');
    const auto read = [](const std::string &text, unsigned &value) {
        int64_t number = 0;
        double real;
        const bool isNumber = !parseOption(OptionType::Int, text.c_str(), number, real) && number >= 0;
        value = unsigned(number);
        return isNumber;
    };
    channel.second = 0;
    return read(item.substr(0, colon), channel.first) &&
           (colon == item.npos || read(item.substr(colon + 1), channel.second));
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

static void noteHardware()
{
    readHardwareInfo(hdwInfo, getDataDirectory(0).c_str(), getDataDirectory(1).c_str());
    if (const size_t limitMB = pendingOptions.totalMemoryLimit >> 20;
        hdwInfo.memoryMB && limitMB > size_t(hdwInfo.memoryMB))
        logOperatorWarning(
            "totalMemoryLimit is %zu MB, but this machine has %i MB of memory. Set a lower limit, or the "
            "system may end the node",
            limitMB, hdwInfo.memoryMB);
    if (traceLevel)
        DBGLOG("Current Hardware Info: CPUs=%i, speed=%i MHz, Mem=%i MB , primDisk=%i GB, primFree=%i GB, "
               "secDisk=%i GB, secFree=%i GB, NIC=%i",
               hdwInfo.cpus, hdwInfo.speedMHz, hdwInfo.memoryMB, hdwInfo.primaryDiskGB, hdwInfo.primaryFreeGB,
               hdwInfo.secondaryDiskGB, hdwInfo.secondaryFreeGB, hdwInfo.nic);
}

static void chooseDirectories()
{
    findPlugins();
    queryDirectory = StringBuffer(getQueryDirectory().c_str());
    addPathSeparator(queryDirectory);
    spillDirectory = StringBuffer(getSpillDirectory().c_str());
    // The default directory is made when it is needed. A mistake in the configuration has to be found now.
    if (topology->exists("Directories/@spill") && !makeDirectoryPath(spillDirectory.text()))
        throwSystemError(errno, "Cannot make directory", spillDirectory.text());
    DiskText::setSpace(spillDirectory.text(), 8 * replyMemory.queryLimit());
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

static OptionForm makeOptionForm()
{
    OptionForm form{OptionForm::Section};
    for (const OptionGroup &group : optionTable)
        for (const Option &option : group.options)
            for (const char *name : {option.name, option.legacy}) {
                std::string path = group.step == OptionStep::Farm     ? "QuirnFarmProcess/"
                                   : group.step == OptionStep::Access ? "ACL/Access/"
                                                                      : "";
                path += name ? name : option.name;
                std::erase(path, '@');
                form.add(path, OptionForm::Value, option.type).range = option.range();
            }
    for (const TraceOption &flag : quirnTraceOptions)
        form.add(flag.name, OptionForm::Value, OptionType::Bool);
    for (const SectionNames &section : sectionNames) {
        OptionForm &part = form.add(section.path, section.kind);
        StringArray names;
        splitList(section.names, ' ', names);
        for (unsigned i = 0; i < names.length(); ++i) {
            const char *name = names.item(i);
            const OptionType type = *name == '#' ? OptionType::Int : *name == '?' ? OptionType::Bool : OptionType::Text;
            part.add(name + (type != OptionType::Text), OptionForm::Value, type);
        }
    }
    return form;
}

const OptionForm &queryOptionForm()
{
    static const OptionForm form = makeOptionForm();
    return form;
}

static void addUnknownOptions(const IPropertyTree &element, const OptionForm &place, std::vector<std::string> &unknown)
{
    const auto check = [&](const char *name) {
        const OptionForm *known = place.find(name);
        if (!known)
            unknown.push_back(queryOptionForm().describeUnknown(name, place, element.queryName()));
        return known;
    };
    for (const IPropertyTree &child : eachMatch(element, "*"))
        if (const OptionForm *known = check(child.queryName()); known && known->kind != OptionForm::Value)
            addUnknownOptions(child, *known, unknown);
    Owned<IPTreeAttributeIterator> attribute(element.getAttributes());
    for (bool ok = attribute->first(); ok; ok = attribute->next())
        if (const OptionForm *known = check(attribute->queryName() + 1);
            known && known->kind != OptionForm::Value && *attribute->queryValue()) // an empty list has no entries
            unknown.push_back(std::string(attribute->queryName() + 1) + " is a section, and cannot have a value");
}

void readOptions()
{
    std::vector<std::string> unknown;
    addUnknownOptions(*topology, queryOptionForm(), unknown);
    for (const std::string &mistake : unknown)
        logOperatorWarning("The configuration has a name that is ignored: %s", mistake.c_str());
    readOptionStep(OptionStep::Main, *topology);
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

/// Refuses unknown names. In an older configuration they usually cause a warning only, but here the name may be that of
/// a list of allowed clients, and without that list every client would get in.
static void refuseUnknown(const IPropertyTree &element, const OptionForm &place, int code)
{
    std::vector<std::string> unknown;
    addUnknownOptions(element, place, unknown);
    if (!unknown.empty())
        throwError(MSGAUD_operator, code, unknown.front().c_str());
}

FarmOptions readFarmOptions(const IPropertyTree &farm)
{
    refuseUnknown(farm, *queryOptionForm().find("QuirnFarmProcess"), errorSettings);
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
        if (farm.isPublic && (!clients || !clients->port)) // without clients, it may take workunits from queues
            clients = &farm;
        else if (!farm.isPublic && farm.port && !operators)
            operators = &farm;
    if (operators && !clients)
        throwError(
            MSGAUD_operator, errorSettings,
            "Invalid settings - there is no listener for clients: QuirnFarmProcess only has one with "
            "`public: false`, which is for commands. Write `- public: false` as an entry of its own, beside that "
            "of the clients. If you only want the certificate of the issuer \"local\", write `issuer: local`");
    if (!clients || !operators)
        return farms;
    size_t i = 0;
    for (const IPropertyTree &element : eachMatch(options, "QuirnFarmProcess")) {
        FarmOptions &farm = farms[i++];
        farm.role = farm.isPublic ? ListenerRole::clients : ListenerRole::operators;
        if (farm.isPublic)
            continue;
        farm.only = findInnerAddress(options);
        if (const unsigned port = clients->port ? clients->port : farm.port;
            !element.queryText("@port") && !element.queryText("@servicePort"))
            farm.port = port + (port + distance <= UINT16_MAX ? distance : -distance);
    }
    return farms;
}

/// Refuses lists, too. Without them, the statement would apply to other clients than intended.
static void checkStatement(const IPropertyTree &access)
{
    refuseUnknown(access, *queryOptionForm().find("ACL")->find("Access"), errorInvalidRule);
    if (const IPropertyTree *child = access.queryChild("*"))
        throwErrorf(MSGAUD_operator, errorInvalidRule, "%s has to be a single value", child->queryName());
}

AccessOptions readAccessOptions(const IPropertyTree &access)
{
    checkStatement(access);
    readOptionStep(OptionStep::Access, access);
    return accessOptions;
}
