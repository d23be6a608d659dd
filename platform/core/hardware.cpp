/*
 * Collects the facts about the machine from sysconf, from text files under /sys and /proc, and
 * from statvfs. Nothing here throws on a failed reading: a missing file counts as 0, and a disk
 * that cannot be found leaves its two sizes as they were. So the structure is reset before the
 * readings are filled in.
 */
#include "platform/core/process.h"

#include <algorithm>
#include <cstdio>
#include <dirent.h>
#include <string>
#include <sys/statvfs.h>
#include <unistd.h>

namespace {

/// Returns the first number that `format` finds in a line of the file, or 0 if there is none.
double numberInFile(const char *path, const char *format)
{
    double value = 0;
    if (FILE *file = fopen(path, "re")) {
        char line[256];
        while (fgets(line, sizeof(line), file))
            if (sscanf(line, format, &value) == 1)
                break;
        fclose(file);
    }
    return value;
}

int processorMHz()
{
    double kHz = numberInFile("/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq", "%lf");
    // The first file holds kHz, so 3500000 becomes 3500. Where it is missing, the speed comes from
    // /proc/cpuinfo, and the blanks in that format also match tabs.
    return int(kHz > 0 ? kHz / 1000 : numberInFile("/proc/cpuinfo", "cpu MHz : %lf"));
}

int fastestNetworkMbit()
{
    constexpr const char *cards = "/sys/class/net";
    double fastest = 0;
    if (DIR *directory = opendir(cards)) {
        while (const dirent *entry = readdir(directory)) {
            if (entry->d_name[0] == '.')
                continue;
            StringBuffer path(cards);
            path.append('/').append(entry->d_name).append("/speed");
            fastest = std::max(fastest, numberInFile(path.text(), "%lf")); // the speed is -1 while the card has no link
        }
        closedir(directory);
    }
    return int(fastest);
}

void readDisk(const char *directory, int &sizeGB, int &freeGB)
{
    struct statvfs disk;
    std::string at = directory ? directory : "";
    // A directory that does not exist yet will be on the disk of its parent.
    while (at.empty() || statvfs(at.c_str(), &disk) != 0) {
        size_t parent = at.rfind('/');
        // For "/data/new/x" this tries "/data/new" and then "/data". It gives up before the root,
        // or at once if the directory is null or empty.
        if (parent == at.npos || !parent)
            return;
        at.resize(parent);
    }
    // Multiplies before it shifts, to keep the fraction: 2621440 blocks of 4096 bytes are 10 GB.
    auto inGB = [&](uint64_t blocks) { return int(blocks * disk.f_frsize >> 30); };
    sizeGB = inGB(disk.f_blocks);
    freeGB = inGB(disk.f_bavail);
}

} // namespace

uint64_t queryMachineMemory()
{
    const long pages = sysconf(_SC_PHYS_PAGES);
    // sysconf returns -1 if it does not know the number, which must not become a huge unsigned
    // size.
    return pages > 0 ? uint64_t(pages) * uint64_t(sysconf(_SC_PAGESIZE)) : 0;
}

void readHardwareInfo(HardwareInfo &info, const char *primaryDirectory, const char *secondaryDirectory)
{
    info = {};
    info.cpus = int(std::max(sysconf(_SC_NPROCESSORS_ONLN), 0L));
    info.speedMHz = processorMHz();
    info.memoryMB = int(queryMachineMemory() >> 20);
    readDisk(primaryDirectory, info.primaryDiskGB, info.primaryFreeGB);
    readDisk(secondaryDirectory, info.secondaryDiskGB, info.secondaryFreeGB);
    info.nic = fastestNetworkMbit();
}
