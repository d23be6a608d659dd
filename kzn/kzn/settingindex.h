#pragma once

// The indexes of settings that are arrays.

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
