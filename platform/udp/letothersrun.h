#pragma once

/// Call this before a thread sleeps for data that will probably arrive soon. On a busy machine, the data has often
/// arrived after that, so the thread does not have to be woken. Waking a thread costs as much as everything else that a
/// datagram needs. If threads compute for a long time, the function returns immediately, because each of them could run
/// first for milliseconds. A thread that sleeps is woken earlier in that case.
void letOthersRun();
