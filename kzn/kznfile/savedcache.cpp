/*
 * Writes down, for each channel, which pages are cached, and uses those notes at a later start to
 * fill the caches again. CacheReporter's thread takes a snapshot of the pages every period and
 * writes one text file per channel. loadSavedCacheInfo goes through the same files: for each it
 * first runs the external kzncache program, then replays the text in this process through an
 * IndexCacheWarmer, which preloads index nodes or notes plain reads. Both directions take their
 * paths from getCacheInfoPath, so without its environment variable nothing is written or read.
 */
#include "kzn/kznfile/savedcache.h"
#include "kzn/kzn/process.h"
#include "kzn/kzn/settings.h"
#include "platform/observe/keepgoing.h"
#include "platform/observe/log.h"
#include "platform/tree/tree.h"
#include "platform/udp/topology.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>

/// Returns false if nothing is saved.
static bool getCacheInfoPath(unsigned channel, StringBuffer &out)
{
    // With the root /data, a quirnName of q1 and channel 2, the path is /data/q1/cacheInfo.2.
    const char *root = getenv("ZORV_DLLSERVER_PATH");
    if (!root)
        return false;
    out.appendFormat("%s/%s/cacheInfo.%u", root, quirnName.text(), channel);
    return true;
}

// ---- Writing --------------------------------------------------------------------------------------------------------

void CacheReporter::startReporting()
{
    StringBuffer path;
    if (pages.isActive() && cacheReportPeriodSeconds && getCacheInfoPath(0, path))
        start();
}

void CacheReporter::run()
{
    if (traceLevel)
        DBGLOG("Cache info dump thread %p starting", static_cast<void *>(this));
    for (;;) {
        // The product is made in 64 bits, because a period of 5,000,000 seconds is 5,000,000,000
        // ms and would wrap in 32. The cap stays one below WAIT_FOREVER, so that a huge period
        // does not become an endless wait.
        sleep(unsigned(std::min<uint64_t>(uint64_t(cacheReportPeriodSeconds) * 1000, WAIT_FOREVER - 1)));
        if (isStopping())
            break;
        // An exception ends only this round, including the channels not yet written; the thread
        // tries again after the next period.
        try {
            writeAll();
        } catch (...) {
            logCaught("Cache info dumper");
        }
    }
    if (traceLevel)
        DBGLOG("Cache info dump thread %p exiting", static_cast<void *>(this));
}

void CacheReporter::writeAll() const
{
    if (doTrace(traceQuirnFiles, traceMax))
        DBGLOG("Cache info dump");
    // Taken once for all channels, so that the files of one round describe the same moment.
    const std::vector<CacheInfoEntry> present = pages.getPages();
    Owned<const ITopologyServer> topologyServer(getTopology());
    std::vector<unsigned> channels = topologyServer->queryChannels();
    channels.insert(channels.begin(), 0); // the server's own files
    for (unsigned channel : channels) {
        StringBuffer path, text;
        pages.format(present, channel, text);
        if (text.isEmpty() || !getCacheInfoPath(channel, path)) // the file that was written earlier may still help
            continue;
        atomicWriteFile(path.text(), text.text());
        if (doTrace(traceQuirnPrewarm))
            DBGLOG("Channel %u cache info:\n%s", channel, text.text());
    }
}

// ---- Reading --------------------------------------------------------------------------------------------------------

namespace {

// Replays one saved file. startFile has to come before warmBlock, since it sets the file and the
// size that warmBlock relies on.
class IndexCacheWarmer final : public ICacheWarmer
{
public:
    explicit IndexCacheWarmer(IQuirnFileCache &cache) : cache(cache) {}

    void startFile(const char *name) override
    {
        localFile.take(cache.lookupLocalFile(name));
        keyFailed = false;
        ++filesProcessed;
        // A file that is not in use here gets size 0. warmBlock then returns before it touches the
        // null localFile.
        fileSize = localFile ? Owned<IFile>(createFileObject(name))->size() : 0;
        if (fileSize == unknownFileSize)
            fileSize = 0;
    }
    bool warmBlock(const char *name, NodeType nodeType, offset_t startOffset, offset_t endOffset) override
    {
        // The file may be shorter than when the range was saved: with a size of 20000, the range
        // 16384 to 24576 ends at 20000, and one that starts at 20000 or later is skipped.
        endOffset = std::min(endOffset, fileSize);
        if (startOffset >= endOffset)
            return true;
        if (nodeType != NodeNone && openKey(name))
            preloadNodes(name, nodeType, startOffset, endOffset);
        else
            cache.noteRead(localFile->getFileIdx(), startOffset, endOffset - startOffset);
        return true;
    }
    void endFile() override
    {
        localFile.clear();
        // startFile does not reset keyIndex, so without this the next file would preload its nodes
        // from this index.
        keyIndex.clear();
    }
    void report() override
    {
        if (traceLevel)
            DBGLOG("Processed %u files and preloaded %u index nodes", filesProcessed, pagesPreloaded);
    }

private:
    // Opens the index at the first block that needs it and keeps it for the rest of the file. A
    // failure is remembered in keyFailed, so it is logged once per file, and the file's blocks are
    // noted as plain reads instead.
    bool openKey(const char *name)
    {
        if (!keyIndex && !keyFailed) {
            try {
                keyIndex.take(createKeyIndex(name, localFile->getCrc(), localFile->queryDelayedFile(),
                                             localFile->getFileIdx(), false, 0));
                // Called inside the try so that a failure to open is caught here and not in
                // preloadNodes.
                keyIndex->nodeSize(); // opens it
            } catch (IException *e) {
                Owned<IException> failure(e);
                logException(e, "Could not preload %s", name);
                keyIndex.clear();
            }
            keyFailed = !keyIndex;
        }
        return keyIndex.get() != nullptr;
    }
    void preloadNodes(const char *name, NodeType nodeType, offset_t startOffset, offset_t endOffset)
    {
        const unsigned nodeSize = keyIndex->nodeSize();
        // Rounds up to the next node boundary: with nodes of 8192, a range from 10000 to 30000
        // preloads those at 16384 and 24576. The last one may reach past endOffset.
        for (offset_t at = (startOffset + nodeSize - 1) / nodeSize * nodeSize; at < endOffset; at += nodeSize) {
            if (doTrace(traceQuirnPrewarm))
                DBGLOG("prewarming index page %u %s %llx-%llx", unsigned(nodeType), name, (unsigned long long)at,
                       (unsigned long long)endOffset);
            if (!keyIndex->preloadNode(at, nodeType))
                break;
            ++pagesPreloaded;
        }
    }

    IQuirnFileCache &cache;
    // These are for the line that is being read
    Owned<ILazyFileIO> localFile; // null if the file is not in use here
    Owned<IKeyIndex> keyIndex;
    bool keyFailed = false;
    offset_t fileSize = 0;

    // Totals over the whole replay; filesProcessed also counts files that are not in use here.
    unsigned filesProcessed = 0, pagesPreloaded = 0;
};

/// Returns the program next to this one. If there is none, it returns only the name, so that the system finds the
/// program.
StringBuffer &getCommand(StringBuffer &out)
{
    std::error_code failed;
    std::filesystem::path beside = std::filesystem::read_symlink("/proc/self/exe", failed).replace_filename("kzncache");
    // The link's error has to be tested first, because exists() reuses the same error code.
    return out.append(!failed && std::filesystem::exists(beside, failed) ? beside.c_str() : "kzncache");
}

void readAhead(const char *path)
{
    unsigned level = doTrace(traceQuirnPrewarm, traceMax) ? 2 : doTrace(traceQuirnPrewarm) ? 1 : 0;
    // The quotes keep paths with spaces whole, as in "/opt/my bin/kzncache" "/data/q1/cacheInfo.0"
    // -t 1.
    StringBuffer command("\""), output;
    getCommand(command).appendFormat("\" \"%s\" -t %u", path, level);
    unsigned exitCode = runExternalCommand(command.text(), ".", nullptr, output);
    StringArray lines;
    splitList(output.text(), '\n', lines);
    for (unsigned i = 0; i < lines.length(); ++i)
        DBGLOG("kzncache: %s", lines.item(i));
    // A failure is only logged; loadChannel still replays the file in this process.
    if (exitCode)
        DBGLOG("kzncache failed with exit code %u", exitCode);
}

void loadChannel(unsigned channel, IQuirnFileCache &cache)
{
    StringBuffer path, text;
    if (!getCacheInfoPath(channel, path) || !Owned<IFile>(createFileObject(path.text()))->exists())
        return;
    readAhead(path.text());
    if (!readWholeFile(path.text(), text))
        return;
    if (traceLevel)
        DBGLOG("Loading cache information from %s for channel %u", path.text(), channel);
    replayCacheInfo(text.text(), cache);
}

} // namespace

void replayCacheInfo(const char *text, IQuirnFileCache &cache)
{
    IndexCacheWarmer warmer(cache);
    // Even when the format is not recognized, the totals so far are reported.
    if (!warmOsCache(text, warmer))
        DBGLOG("WARNING: Unrecognized cacheInfo format");
    warmer.report();
}

void loadSavedCacheInfo(IQuirnFileCache &cache)
{
    if (!topology->readBool("@warmOsCache", true))
        return;
    Owned<const ITopologyServer> topologyServer(getTopology());
    std::vector<unsigned> channels = topologyServer->queryChannels();
    channels.push_back(0);
    for (unsigned channel : channels) {
        // Caught per channel, so that one unreadable file does not keep the others from loading.
        try {
            loadChannel(channel, cache);
        } catch (IException *e) {
            Owned<IException> failure(e);
            logException(e);
        }
    }
}
