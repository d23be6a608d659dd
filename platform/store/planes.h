#pragma once
#include "platform/core/text.h"
#include "platform/core/types.h"

class IPropertyTree;

// Storage planes: named places for files, "storage/Plane" elements of the component's configuration with "@name",
// "@directory", "@hosts" (comma list; none: this machine), "@default", "@defaultPersist", "@compressLogicalFiles" and
// "@blockedRandomIOKB".

/// Takes over the list "@preferredPlanes": copies on these planes are tried first. The planes need not exist yet.
void configurePreferredPlanes();

/// Position in that list; NotFound for a plane that is not preferred.
unsigned getPlanePreference(const char *name);

/// Reads the planes once; further calls cost next to nothing. `connected`: also those of the cluster store.
void initializeStoragePlanes(bool connected, bool threadSafe);

/// Before the connection to the cluster store ends; the planes stay.
void disableStoragePlanesPilkUpdates();

[[nodiscard]] IPropertyTree *getStoragePlane(const char *name); // new reference or null

/// Whether the file is below the directory of a plane.
bool isInStoragePlane(const char *path);

/// Append the name of the plane for new files and for persists; false when none is configured.
bool getDefaultStoragePlane(StringBuffer &name);
bool getPersistPlane(StringBuffer &name);
