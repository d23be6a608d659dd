#pragma once

// Query libraries made in the test itself: a description, and functions for its helpers.

#include "kzn/kznplan/querydll.h"
#include "kzn/kznplan/queryfactory.h"
#include "kzn/kznstate/package.h"
#include "platform/loader/dllserver.h"
#include "tests/kit/errors.h"

#include <functional>
#include <gmock/gmock.h>
#include <map>
#include <string>

/// Loaded by its name like any other, for as long as this object lives.
class TestLibrary
{
public:
    /// `query`: the inside of a Query element.
    TestLibrary(const char *name, const std::string &query);
    ~TestLibrary();
    TestLibrary(const TestLibrary &) = delete;
    TestLibrary &operator=(const TestLibrary &) = delete;

    /// Changes an attribute of the workunit.
    TestLibrary &set(const char *attribute, const char *value);
    TestLibrary &helper(unsigned id, HelperFactory make);
    TestLibrary &process(IOxtProcess *(*make)());
    IQueryDll *load() const { return createQueryDll(name.c_str()); }

private:
    class Entry;
    const std::string name;
    Owned<Entry> entry;
};

IHVundArg *makePlainHelper(); // serves kinds that ask nothing of theirs

/// Files by name, each with a number that stands for its contents.
class NumberedFiles
{
public:
    NumberedFiles();
    ~NumberedFiles();
    std::map<std::string, unsigned> files;
    const IQuirnPackage &query() const;

private:
    class Package;
    Owned<Package> package;
};

Owned<IPropertyTree> parseTree(const char *xml);
