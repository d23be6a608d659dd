#pragma once

enum FileError : int
{
    errorFile = 1410,
    errorFileVersion = 1411, // another version of it is in use
    errorFileOpen = 1420,
    errorFileInCatalogue = 4125 // another file has that name
};
