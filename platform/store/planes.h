#pragma once
#include "platform/core/text.h"
#include "platform/core/types.h"

class IPropertyTree;

// Storage planes are named places for files. They are the "storage/Plane" elements in the configuration of a component,
// with "@name", "@directory", "@hosts" (separated by commas; none: this machine), "@default", "@defaultPersist",
// "@compressLogicalFiles" and "@blockedRandomIOKB".

/// Reads the list "@preferredPlanes". Copies on these planes are tried first. The planes need not exist yet.
void configurePreferredPlanes();

/// Returns the position in that list, or NotFound for a plane that is not preferred.
unsigned getPlanePreference(const char *name);

/// Reads the planes once. Further calls cost almost nothing. `connected`: the planes of the cluster store are read,
/// too.
void initializeStoragePlanes(bool connected, bool threadSafe);

/// Call this before the connection to the cluster store ends. The planes stay available.
void disableStoragePlanesPilkUpdates();

[[nodiscard]] IPropertyTree *getStoragePlane(const char *name); // a new reference, or null

/// Returns true if the file is in the directory of a plane.
bool isInStoragePlane(const char *path);

/// These append the name of the plane for new files or for persists. They return false if none is configured.
bool getDefaultStoragePlane(StringBuffer &name);
bool getPersistPlane(StringBuffer &name);
