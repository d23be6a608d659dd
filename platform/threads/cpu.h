#pragma once

#include <bitset>

/// A set of cores, with one bit for each.
using CpuSet = std::bitset<1024>;

unsigned getAffinityCpus(); // how many cores the process may use, at least 1; the result is cached
void clearAffinityCpusCache();
unsigned queryMachineCpus(); // 0: unknown
bool readProcessCpus(CpuSet &out);

/// These return 0 or the system's error number.
int setProcessCpus(const CpuSet &cpus);    // affects every thread of the process, including later ones
int bindCurrentThread(const CpuSet &cpus); // does not affect threads that this thread starts
bool isCurrentThreadBound();               // returns whether the thread may use fewer cores than the process
int setCurrentThreadNice(int level);

/// The priority class is 0 (none), 2 (best effort) or 3 (idle). The level goes from 0 (first) to 7. Both functions
/// return 0 or the system's error number.
int setCurrentThreadIoPriority(int priorityClass, int level);
int readCurrentThreadIoPriority(int &priorityClass, int &level);
