#pragma once

#include <bitset>

/// One bit a core.
using CpuSet = std::bitset<1024>;

unsigned getAffinityCpus(); // cores that the process may run on, at least 1; cached
void clearAffinityCpusCache();
unsigned queryMachineCpus(); // 0 = unknown
bool readProcessCpus(CpuSet &out);

/// These return 0 or the system's error number.
int setProcessCpus(const CpuSet &cpus);    // every thread of the process, and later ones
int bindCurrentThread(const CpuSet &cpus); // not those that it starts
bool isCurrentThreadBound();               // to less than the process may use
int setCurrentThreadNice(int level);

/// Priority class: none 0, best effort 2, idle 3. Level: 0 (first) to 7. Both return 0 or the system's error number.
int setCurrentThreadIoPriority(int priorityClass, int level);
int readCurrentThreadIoPriority(int &priorityClass, int &level);
