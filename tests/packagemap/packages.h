/*
 * Gives tests a package map that loads itself from XML text, with packages that count their
 * preloads instead of loading anything.
 */
#pragma once

// A package that only answers, for maps without an engine.

#include "platform/packagemap/packagemap.h"
#include "platform/tree/xml.h"

class TestPackage : public CPackageNodeOf<IZorvPackage>
{
public:
    using CPackageNodeOf::CPackageNodeOf;

    RecordTranslationMode getSysFieldTranslationEnabled() const override { return RecordTranslationMode::None; }
    void checkPreload() override { preloaded += isPreload(); }

    unsigned preloaded = 0;
};

class TestMap : public CPackageMapOf<TestPackage, TestPackage>
{
public:
    explicit TestMap(const char *xml, const char *querySet = "set1") : CPackageMapOf("map1", querySet, true)
    {
        // What load throws leaves the constructor, so a refused map does not come into being.
        load(Owned<IPropertyTree>(createPTreeFromXMLString(xml)).get());
    }
};
