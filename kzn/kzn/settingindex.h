#pragma once

// What the settings that are arrays are indexed by.

enum SettingPriority
{
    LowPriority = 0,
    HighPriority = 1,
    SLAPriority = 2,
    NumPriorities = 3
};

enum SettingLocality
{
    LocalFiles = 0,
    RemoteFiles = 1,
    NumLocalities = 2
};
