// Plug-in libraries that queries call, loaded once at start-up.
#pragma once

void loadPlugins(); ///< those that "preload" names, else all of `pluginDirectory`
void cleanupPlugins();
