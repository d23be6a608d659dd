// Plug-in libraries that queries call, loaded once at start-up.
#pragma once

void loadPlugins(); ///< the libraries that "preload" names, or all libraries in `pluginDirectory`
void cleanupPlugins();
